#include "materials/shaders/ShaderExport.h"

#include <cmath>

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "kestal/Image.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/shaders/BitmapTexture.h"
#include "tintora/ColorMathMap.h"
#include "tintora/TextureMap.h"
#include "tintora/UnsupportedMap.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

EntityHolder<IMap> exportC4DShader(BaseShader& shader) {
  if (!shader.IsInstanceOf(NodeType::BitmapShader)) return makeEntity<UnsupportedMap>();
  using namespace HostBitmapParameter;
  BaseContainer const& c = *shader.GetDataInstance();

  // The host's images begin at the top, and it reads one place of them.
  auto const image = makeEntity<TextureMap>();
  AffineTm mirror;
  mirror.m[1][1] = -1;
  mirror.m[1][3] = 1;
  image->data.uvMapper.get()->data.uvTransform = mirror;
  image->data.filtered = false;
  image->data.alphaSource = 2;  // none
  if (c.GetInt32(Sampling, 1) == 0) image->data.interpolation = TextureMap::InterpolationMode::Nearest;

  // Named where it is found: the scene may be saved far from the document
  Io::Path path;
  Converter::convertPath(c.GetFilename(File), path);
  Io::Path const found = TextureFinder({.document = shader.GetDocument()}).find(path);
  if (!found.empty()) path = found;
  Optional<String> const type = getImageMimeTypeFromFileName(path);
  image->data.dataSource =
      makeEntity<FileDataSource>(path, type ? Optional<StringView>(*type) : Optional<StringView>());
  // Without a gamma the core goes by the image: it takes HDR ones for linear.
  Int32 const profile = c.GetInt32(Profile);
  if (profile == LinearProfile) image->data.gamma = 1.f;
  if (profile == DisplayProfile) image->data.gamma = BitmapParameter::DisplayGamma;

  float const exposure = float(c.GetFloat(Exposure));
  if (std::abs(exposure) < 1e-5f) return image;
  auto const exposed = makeEntity<ColorMathMap>();
  exposed->data.input = ColorOrMap(image);
  float const factor = std::exp2(exposure);
  exposed->data.multiplier.rgb = Rgb(factor, factor, factor);
  exposed->data.multiplier.bump = Dir(factor, factor, factor);
  return exposed;
}

}
