// Shaders of the renderer look the same in the core, in the host's previews, and after their way into the core and
// back.
#include "cinema/BaseDocument.h"
#include "materials/HostSample.h"
#include "materials/RandomNodes.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

class RoundTrips : public RandomNodes {};
}

TEST_F(RoundTrips, LookTheSame) {
  BaseDocument* document = BaseDocument::Alloc();
  // As when a document is converted: nothing may need the host.
  using Flag = MaterialPool::Flag;
  MaterialPool pool;
  pool.initialize(document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  // The document owns the shader from here on, and frees both the random and the imported ones at
  // the end.
  auto const build = [&](BaseShader* shader) {
    document->InsertShader(shader);
    return ColorOrMap::Evaluator(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
  };
  constexpr int SHADERS = 20, POINTS = 500;
  for (int const type : BaseNubrixShader::registeredShaders) {
    if (AutoAlloc<BaseShader> const probe(type); !probe) continue;  // of another test, in a host that is gone
    for (int i = 0; i < SHADERS; ++i) {
      ColorOrMap::Evaluator const former = build(makeNode<BaseShader>(type));
      ASSERT_TRUE(former.map) << type;
      BaseShader* imported =
          MaterialImporter::importMap(former.map, document, {float(getDocumentToMmUnitScale(document))});
      ASSERT_TRUE(imported) << type;
      if (!BaseNubrixShader::isNubrixShader(imported)) {  // a colour of the host, which is not asked here
        // It was not inserted into the document, so nobody else would free it.
        BaseShader::Free(imported);
        continue;
      }
      ColorOrMap::Evaluator const latter = build(imported);
      double difference = 0;
      for (int point = 0; point < POINTS; ++point) {
        FixedShadeContext const context = pickPoint();
        Rgb const a = former.evalColor(context, nullptr).getRgb(), b = latter.evalColor(context, nullptr).getRgb();
        // Sums up to the mean difference per channel. One point that is off by 1 in all three
        // channels adds 3 / 1500 = 0.002, which is already above the limit.
        difference += (std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b)) / (3 * POINTS);
      }
      EXPECT_LT(difference, 1e-3) << type << ", " << i;
    }
  }
  // The pool works on the document and has to finish before that is freed.
  pool.finalize();
  BaseDocument::Free(document);
}

TEST_F(RoundTrips, PreviewsShowTheColorsOfTheRender) {
  BaseDocument* document = BaseDocument::Alloc();
  MaterialPool pool;
  pool.initialize(document, MaterialPool::Flag::NoHostShading);
  constexpr int SHADERS = 20, POINTS = 100;
  int compared = 0;
  for (int const type : BaseNubrixShader::registeredShaders) {
    AutoAlloc<BaseShader> const probe(type);
    // The order of the conditions matters: without a probe there is nothing to cast, and the type
    // is skipped.
    bool const needsSurface =
        !probe || BaseNubrixShader::nubrixShaderCast(probe)->looksAtSurface() || type == ShaderType::Wire;
    if (needsSurface) continue;  // previews have none
    for (int i = 0; i < SHADERS; ++i) {
      BaseShader* const shader = makeNode<BaseShader>(type);
      document->InsertShader(shader);
      // A trial run, released whatever its result. If it fails, the loop is done with this type;
      // the shader stays in the document, which frees it.
      bool const hasPreview = shader->InitRender(InitRenderStruct(document)) == InitRenderResult::Ok;
      shader->FreeRender();
      if (!hasPreview) break;
      HostSample preview(shader, document);
      ColorOrMap::Evaluator const map(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
      double difference = 0;
      for (int point = 0; point < POINTS; ++point) {
        FixedShadeContext context;
        // Stays within one tile, and the rest of the context keeps its defaults, since a preview
        // knows nothing but uvw.
        context.uvw = vectorCast<Pos>(pickVector(0, 1));
        Rgb const a = map.evalColor(context, nullptr).getRgb(), b = preview.at(context.uvw);
        difference += (std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b)) / (3 * POINTS);
      }
      EXPECT_LT(difference, 1e-3) << type << ", " << i;
      ++compared;
    }
  }
  // Types may be skipped above for several reasons, so this keeps the test from passing with next
  // to nothing compared: 4 * 20 = 80 shaders are the least.
  EXPECT_GE(compared, 4 * SHADERS);
  pool.finalize();
  BaseDocument::Free(document);
}
