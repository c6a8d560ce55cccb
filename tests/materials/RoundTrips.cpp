// Shaders of the renderer look the same in the core, in the host's previews, and after their way into the core and
// back.
#include <random>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "materials/HostSample.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "tintora/testing/FixedShadeContext.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

class RoundTrips : public RunningPlugin {
 protected:
  double pick(double low, double high) { return std::uniform_real_distribution<>(low, high)(random); }
  ::Vector pickVector(double low, double high) { return {pick(low, high), pick(low, high), pick(low, high)}; }

  // What an artist might choose for a parameter.
  void setParameter(BaseShader& shader, DescID const& id, BaseContainer& entry) {
    double const low = std::max(entry.GetFloat(DESC_MINSLIDER), entry.GetFloat(DescKey::Minimum, -1e9));
    double const high = std::min(entry.GetFloat(DESC_MAXSLIDER, low + 1), entry.GetFloat(DescKey::Maximum, 1e9));
    BaseContainer& parameters = *shader.GetDataInstance();
    switch (id[0].dataType) {
      case DataType::Real:
        return parameters.SetFloat(id[0].id, pick(low, high));
      case DataType::Switch:
        return parameters.SetBool(id[0].id, pick(0, 1) < 0.5);
      case DataType::Filename:
        if (shader.GetType() == ShaderType::Bitmap) parameters.SetFilename(id[0].id, IMAGE);
        return;
      case DataType::Colour:
        return parameters.SetVector(id[0].id, pickVector(0, 1));
      case DataType::Vector:
        return parameters.SetVector(id[0].id, pickVector(-1, 1));
      case DataType::Integer: {
        BaseContainer const* const choices = entry.FindContainer(DescKey::Choices);
        int count = 0;
        while (choices && choices->DataAt(count)) ++count;
        if (count) parameters.SetInt32(id[0].id, choices->IdAt(int(pick(0, count))));
        return;
      }
      case DataType::Link: {
        if (!entry.GetBool(DescKey::TakesShaders)) return;
        BaseShader* const texture = BaseShader::Alloc(ShaderType::Bitmap);
        texture->GetDataInstance()->SetFilename(BitmapParameter::File, IMAGE);
        texture->InsertUnder(&shader);
        shader.SetParameter(id, GeData(texture));  // as when the user links it
        return;
      }
      default:
        return;
    }
  }
  BaseShader* makeShader(Int32 type) {
    BaseShader* const shader = BaseShader::Alloc(type);
    AutoAlloc<Description> description;
    shader->GetDescription(description, {});
    BaseContainer* entry = nullptr;
    DescID id, group;
    for (description->BrowseInit(); description->GetNext(&entry, id, group);) setParameter(*shader, id, *entry);
    return shader;
  }
  FixedShadeContext pickPoint() {
    FixedShadeContext context;
    context.uvw = vectorCast<Pos>(pickVector(-2, 2));
    context.worldPosition = vectorCast<WorldPos>(pickVector(-100, 100));
    context.localPosition = vectorCast<Pos>(context.worldPosition);
    context.normal = vectorCast<Dir>(pickVector(-1, 1).GetNormalized());
    context.rayType = RayType(int(pick(0, 4)));
    return context;
  }

  Filename const IMAGE{SOURCE_DIR "/examples/cloth.png"};
  std::mt19937 random{1};
};

}

TEST_F(RoundTrips, LookTheSame) {
  BaseDocument* document = BaseDocument::Alloc();
  // As when a document is converted: nothing may need the host.
  using Flag = MaterialPool::Flag;
  MaterialPool pool;
  pool.initialize(document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  auto const build = [&](BaseShader* shader) {
    document->InsertShader(shader);
    return ColorOrMap::Evaluator(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
  };
  constexpr int SHADERS = 20, POINTS = 500;
  for (int const type : BaseNubrixShader::registeredShaders) {
    if (AutoAlloc<BaseShader> const probe(type); !probe) continue;  // of another test, in a host that is gone
    for (int i = 0; i < SHADERS; ++i) {
      ColorOrMap::Evaluator const former = build(makeShader(type));
      ASSERT_TRUE(former.map) << type;
      BaseShader* imported =
          MaterialImporter::importMap(former.map, document, {float(getDocumentToMmUnitScale(document))});
      ASSERT_TRUE(imported) << type;
      if (!BaseNubrixShader::isNubrixShader(imported)) {  // a colour of the host, which is not asked here
        BaseShader::Free(imported);
        continue;
      }
      ColorOrMap::Evaluator const latter = build(imported);
      double difference = 0;
      for (int point = 0; point < POINTS; ++point) {
        FixedShadeContext const context = pickPoint();
        Rgb const a = former.evalColor(context, nullptr).getRgb(), b = latter.evalColor(context, nullptr).getRgb();
        difference += (std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b)) / (3 * POINTS);
      }
      EXPECT_LT(difference, 1e-3) << type << ", " << i;
    }
  }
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
    bool const needsSurface =
        !probe || BaseNubrixShader::nubrixShaderCast(probe)->looksAtSurface() || type == ShaderType::Wire;
    if (needsSurface) continue;  // previews have none
    for (int i = 0; i < SHADERS; ++i) {
      BaseShader* const shader = makeShader(type);
      document->InsertShader(shader);
      bool const hasPreview = shader->InitRender(InitRenderStruct(document)) == InitRenderResult::Ok;
      shader->FreeRender();
      if (!hasPreview) break;
      HostSample preview(shader, document);
      ColorOrMap::Evaluator const map(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
      double difference = 0;
      for (int point = 0; point < POINTS; ++point) {
        FixedShadeContext context;
        context.uvw = vectorCast<Pos>(pickVector(0, 1));
        Rgb const a = map.evalColor(context, nullptr).getRgb(), b = preview.at(context.uvw);
        difference += (std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b)) / (3 * POINTS);
      }
      EXPECT_LT(difference, 1e-3) << type << ", " << i;
      ++compared;
    }
  }
  EXPECT_GE(compared, 4 * SHADERS);
  pool.finalize();
  BaseDocument::Free(document);
}
