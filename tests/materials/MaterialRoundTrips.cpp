// Materials after their way into the core and back.
#include "cinema/BaseDocument.h"
#include "conversion/Converter.h"
#include "dataobjects/MaterialHandles.h"
#include "dataobjects/PropertyAccess.h"
#include "materials/LightMaterialParameters.h"
#include "materials/RandomNodes.h"
#include "materials/utils/MaterialImporter.h"
#include "renderer/MaterialPool.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

class MaterialRoundTrips : public RandomNodes {
 protected:
  void SetUp() override {
    RandomNodes::SetUp();
    document = BaseDocument::Alloc();
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RandomNodes::TearDown();
  }

  // Textures by what they show, since they become new ones on the way.
  template<class T> bool isSame(T const& a, T const& b) {
    if constexpr (requires { typename T::Evaluator; }) {
      typename T::Evaluator const first(a), second(b);
      for (int point = 0; point < 20; ++point) {
        FixedShadeContext const context = pickPoint();
        auto const x = getRgb(first.evalColor(context, nullptr)), y = getRgb(second.evalColor(context, nullptr));
        if (std::max({std::abs(x.r - y.r), std::abs(x.g - y.g), std::abs(x.b - y.b)}) > 1e-3f) return false;
      }
      return true;
    } else if constexpr (requires { a.valueA; }) {
      return isSame(a.amount, b.amount) && isSame(a.valueA, b.valueA) && isSame(a.valueB, b.valueB);
    } else if constexpr (requires { a.radius; }) {
      return isSame(a.amount, b.amount) && isSame(a.color, b.color) && isSame(a.radius, b.radius);
    } else if constexpr (requires { a.begin(); }) {
      return std::equal(a.begin(), a.end(), b.begin(), [&](auto& x, auto& y) { return isSame(x, y); });
    } else if constexpr (std::is_same_v<T, float>) {
      return std::abs(a - b) <= 1e-4f * std::max(1.f, std::abs(a));
    } else if constexpr (std::is_same_v<T, EntityHolder<IMediumParams>>) {
      if (a && b) expectSame(*a->getDataObject(), *b->getDataObject());
      return bool(a) == bool(b);
    } else {
      if (!hasEffect(a) && !hasEffect(b)) return true;
      expectSame(asGeneric(const_cast<T&>(a)), asGeneric(const_cast<T&>(b)));
      return true;
    }
  }
  template<class T> static bool hasEffect(T const& group) {
    if constexpr (requires { group.intensity; }) return group.enabled.get() && group.map.get().hasMap();
    if constexpr (requires { group.minLevel; }) return group.minLevel.get() != 0 || group.maxLevel.get() != 0;
    return true;
  }
  void expectSame(GenericDataObject const& a, GenericDataObject const& b) {
    for (auto const& property : a.getTypeDefinition()->getLayout().properties) {
      SCOPED_TRACE(property->name.toUtf8());
      bool isCompared = false, same = true;
      auto const compare = [&]<class T>(std::type_identity<T>) {
        if (auto const value = a.getValue<T>(property->name)) {
          isCompared = true;
          same = isSame(*value, *b.getValue<T>(property->name));
        }
      };
      [&]<class... T>(std::type_identity<std::tuple<T...>>) {
        (compare(std::type_identity<T>()), ...);
      }(std::type_identity<
          std::tuple<float, MaterialMapSlot, ColorOrMap, CommonMtlData, EmissionData, BumpData,
                     DisplacementMaterialData, EntityHolder<IMediumParams>,
                     StaticArray<SkinMtlData::SubsurfaceLayer, 3>, StaticArray<SkinMtlData::ReflectionLayer, 2>>>());
      if (!isCompared) same = property->storedType->valuesEqual(a.getValueData(*property), b.getValueData(*property));
      EXPECT_TRUE(same);
    }
  }
  static Rgb getRgb(Rgb const& color) { return color; }
  static Rgb getRgb(RgbAlpha const& color) { return color.getRgb(); }

  BaseDocument* document = nullptr;
};

}

TEST_F(MaterialRoundTrips, KeepTheirLook) {
  using Flag = MaterialPool::Flag;
  MaterialPool pool;
  pool.initialize(document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  auto const build = [&](BaseMaterial* material) {
    document->InsertMaterial(material);
    RawMaterialData look = pool.getOrCreateMaterialSlot(material, nullptr).data;
    look.visibility = {};
    return look.createMaterial();
  };
  textureShare = 0.3;
  for (Int32 const type : {MaterialType::General, MaterialType::Hair, MaterialType::Skin, MaterialType::Physical,
                           MaterialType::Volume, MaterialType::Light})
    for (int i = 0; i < 40; ++i) {
      SCOPED_TRACE(testing::Message() << type << ", " << i);
      auto* const node = makeNode<BaseMaterial>(type);
      auto const former = build(node);
      BaseMaterial* const imported =
          MaterialImporter::importMaterial(former, document, {float(getDocumentToMmUnitScale(document))});
      ASSERT_TRUE(imported);
      bool const onlyGlows =
          type == MaterialType::Light && !node->GetDataInstance()->GetBool(LightMaterialParameter::GivesLight);
      EXPECT_TRUE(imported->GetType() == type || onlyGlows);
      expectSame(*former->getDataObject(), *build(imported)->getDataObject());
    }
  pool.finalize();
}
