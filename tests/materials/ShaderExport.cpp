// Host shaders in a scene that leaves the host.
#include "materials/shaders/ShaderExport.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "foundation/ImageIterators.h"
#include "kestal/Image.h"
#include "materials/HostSample.h"
#include "materials/shaders/BitmapParameters.h"
#include "support/RunningPlugin.h"
#include "tintora/UnsupportedMap.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

using ShaderExport = RunningPlugin;

TEST_F(ShaderExport, ImagesLookTheSameOutside) {
  using namespace HostBitmapParameter;
  AutoAlloc<BaseShader> const shader(NodeType::BitmapShader);
  BaseContainer& c = *shader->GetDataInstance();
  // The same picture is used twice, as it is and written anew as an HDR file, because profiles may
  // act differently on bytes and on floats.
  std::string const bytes = SOURCE_DIR "/examples/cloth.png", floats = (folder / "cloth.hdr").string();
  Image const cloth(Io::Path(Kestal::String::fromUtf8(bytes)), {}, TaskProgress());
  saveImage(Io::Path(Kestal::String::fromUtf8(floats)), RgbImageIterator(cloth.getBitmap()), false, {}, {},
            TaskProgress());
  struct {
    std::string file;
    Int32 profile;
    double exposure;
  } const CASES[] = {{bytes, EmbeddedProfile, 0},  {bytes, LinearProfile, 0},  {bytes, DisplayProfile, 0},
                     {bytes, EmbeddedProfile, -1}, {floats, LinearProfile, 0}, {floats, DisplayProfile, 0}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(testing::Message() << test.file << ", " << test.profile << ", " << test.exposure);
    // File, profile and exposure must be set before the two lines that make the host's sampler and
    // the exported map, as both start from these parameters.
    c.SetFilename(File, Filename(test.file.c_str()));
    c.SetInt32(Profile, test.profile);
    c.SetFloat(Exposure, test.exposure);
    HostSample host(shader, nullptr);
    ColorOrMap::Evaluator const exported{ColorOrMap(exportC4DShader(*shader))};
    FixedShadeContext context;
    for (int i = 0; i < 50; ++i) {
      // u runs up to 49 * 0.037 = 1.813, so points beyond the first tile are compared as well.
      context.uvw = {float(i) * 0.037f, float(i) * 0.021f, 0};
      expectNear(exported.evalColor(context, nullptr).getRgb(), host.at(context.uvw), 0.01);
    }
  }
}

TEST_F(ShaderExport, NamesWhatItCannotTranslate) {
  AutoAlloc<BaseShader> const noise(NodeType::NoiseShader);
  // Export gives a map even for a shader it cannot translate; its type tells users of the scene
  // what is absent.
  EXPECT_TRUE(dynamicPointerCast<UnsupportedMap>(exportC4DShader(*noise)));
}
