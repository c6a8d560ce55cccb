#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "dataobjects/GeometryObjects.h"
#include "dataobjects/MaterialHandles.h"
#include "dataobjects/RenderElementParams.h"
#include "dataobjects/Sun.h"
#include "tintora/UvMapper.h"

using namespace Kestal;
using namespace Kestal::DataObjects;
using namespace Kestal::Nubrix;

namespace {

std::string toUtf8(StringView text) { return std::string(text.begin(), text.end()); }

// a line for the group, then "name type" for each property, with the default of numbers, switches and enumerations
template<class Group> std::string describe() {
  Group group;
  auto definition = asGeneric(group).getTypeDefinition();
  std::string text = toUtf8(definition->getName()) + "\n";
  for (auto const& property : definition->getLayout().properties) {
    text += "  " + toUtf8(property->name) + " " + toUtf8(property->type->getName());
    if (property->kind == PropertyKind::List)
      text += " list";
    else if (property->type->getSize() <= 4) {  // numbers and names
      SimpleTextSerializer value(" ", SimpleTextSerializer::Hidden);
      SerializationVisitor visitor(value);
      property->type->serialize(visitor, const_cast<void*>(asGeneric(group).getValueData(*property)));
      text += " " + toUtf8(value.getResult());
    }
    text += "\n";
  }
  return text;
}
template<class... Groups> std::string describeAll() { return (describe<Groups>() + ...); }

// what the property of a new group holds after a write
template<class Group, class T> T store(StringView name, T value) {
  Group group;
  GenericDataObject& generic = asGeneric(group);
  EXPECT_TRUE(generic.setValue(name, value));
  return *generic.getValue<T>(name);
}

}

// Stored scenes and the render core find the properties by these names, types and defaults.
TEST(Schemas, StayAsFilesAndTheCoreKnowThem) {
  namespace Params = RenderElementParams;
  std::string text =
      describeAll<Params::ZDepth, Params::Uvws, Params::Map, Params::IdInfo, Params::Mask, Params::Components,
                  Params::RawComponent, Params::SourceColor, Params::Normals, Params::VirtualBeauty,
                  Params::SamplingFocus, Params::Velocity, Params::LightSelect, Params::Albedo, TriangleObject::Data,
                  TriangleObject::MbSnapshot, TriangleObject::MappingChannel, HairObject::Data, HairObject::MbSnapshot,
                  HairObject::MappingChannel, ParticleObject::Data, ParticleObject::MbSnapshot,
                  VolumeFractalObject::Data, SimpleMediumParams::MediumParamsData, BumpData, MaterialIds,
                  UvMapper::UvMapperData, Sun>();
  std::ifstream file(FIXTURES "/schemas.txt");
  std::stringstream expected;
  expected << file.rdbuf();
  EXPECT_EQ(text, expected.str());
}

TEST(Schemas, OptionsKeepValuesInRange) {
  using Fractal = VolumeFractalObject::Data;
  using Medium = SimpleMediumParams::MediumParamsData;
  using Uv = UvMapper::UvMapperData;
  struct {
    float stored, expected;
  } floats[] = {{store<Fractal>(L"cdgEpsilon", 0.f), 0.001f},
                {store<Fractal>(L"valueAdaptivity", 1e9f), 100},
                {store<Medium>(L"attenuationDist", -1.f), 0},
                {store<Medium>(L"emissionDist", -1.f), 0},
                {store<Medium>(L"meanCosine", 2.f), 1},
                {store<Medium>(L"stepSize", -1.f), 0},
                {store<Uv>(L"dome_radius", 0.f), 1e-6f},
                {store<Uv>(L"dome_cameraHeight", -1.f), 0},
                {store<Uv>(L"blur", 1e6f), 1e6f},
                {store<Sun>(L"turbidity", 0.f), 1.37f}};
  for (auto const& value : floats) EXPECT_EQ(value.stored, value.expected);
  struct {
    int stored, expected;
  } numbers[] = {{store<Fractal>(L"maxIterations", 500), 200}, {store<Fractal>(L"mandelbulb_powFactor", 0), 1},
                 {store<Fractal>(L"raymarchingSteps", 0), 10}, {store<Fractal>(L"precisionSteps", 9), 8},
                 {store<Uv>(L"uvwMapChannel", 10000), 9999},   {store<RenderElementParams::Uvws>(L"channel", -5), 0}};
  for (auto const& value : numbers) EXPECT_EQ(value.stored, value.expected);
}

TEST(Schemas, EnumerationsKnowTheirNames) {
  auto items = getTypeDefinition<RenderElementParams::SourceColorType>()->getEnumItems();
  ASSERT_EQ(items.size(), 5u);
  EXPECT_EQ(items[4].name, StringView(L"opacity"));
  EXPECT_EQ(getTypeDefinition<RenderElementParams::Mask::Mode>()->getEnumItems()[1].name, StringView(L"Rgb"));
  EXPECT_EQ(getTypeDefinition<SimpleMediumParams::TextureMappingMode>()->getSize(), 1);
  EXPECT_EQ(getTypeDefinition<VolumeFractalObject::Type>()->getSize(), 4);
}

TEST(Entities, EveryMaterialAndGeometryClassIsThereByName) {
  for (StringView name :
       {NativeMtlHandle::CLASS_NAME, PhysicalMtlHandle::CLASS_NAME, LayeredMtlHandle::CLASS_NAME,
        RaySwitcherMtlHandle::CLASS_NAME, HairMtlHandle::CLASS_NAME, SkinMtlHandle::CLASS_NAME,
        ShadowCatcherMtlHandle::CLASS_NAME, UnsupportedMtlHandle::CLASS_NAME, ParticleMtlHandle::CLASS_NAME,
        EmissiveMtlHandle::CLASS_NAME, TriangleObject::CLASS_NAME, HairObject::CLASS_NAME,
        VolumeFractalObject::CLASS_NAME, ParticleObject::CLASS_NAME, SimpleMediumParams::CLASS_NAME}) {
    auto entity = Entity::createByClassName(name);
    ASSERT_TRUE(entity) << toUtf8(name);
    EXPECT_EQ(entity->getClassName(), name);
    EXPECT_TRUE(entity->getDataObject());
  }
  EXPECT_EQ(Entity::createByClassName(SphereObject::CLASS_NAME)->getDataObject(), nullptr);
  EXPECT_FALSE(Entity::createByClassName(IMaterialHandle::CLASS_NAME));

  // A plain handle makes plain ones, and an instance is never a copy.
  auto plain = makeEntity<IMaterialHandle>()->createInstance();
  EXPECT_TRUE(dynamicPointerCast<IMaterialHandle>(plain));
  EXPECT_EQ(plain->getDataObject(), nullptr);
  auto native = makeEntity<NativeMtlHandle>();
  native->data.anisotropyIndex = 3;
  EXPECT_EQ(dynamicPointerCast<NativeMtlHandle>(native->createInstance())->data.anisotropyIndex.get(), 0);
}

TEST(HairObject, GuidesBecomeStrandsInEverySnapshot) {
  auto hair = makeEntity<HairObject>();
  hair->data.mbSnapshots.setItems({HairObject::MbSnapshot(), HairObject::MbSnapshot()});
  auto addGuides = [&] {
    hair->addPrimitivesFromGuidePoints(
        [](int guide, Stack<HairObject::GuidePoint>& points) {
          EXPECT_TRUE(points.empty());
          points.resize(guide + 2);
          points.back().position[1] = float(guide);
          points.back().radius = 0.5f;
        },
        2);
  };
  addGuides();
  addGuides();
  auto strands = hair->data.strands.get();
  ASSERT_EQ(strands.size(), 4);
  EXPECT_EQ(strands[3], (HairObject::Strand{7, 3}));
  for (HairObject::MbSnapshot snapshot : hair->data.mbSnapshots.get()) {
    auto vertices = snapshot.vertices.get();
    ASSERT_EQ(vertices.size(), 10);
    EXPECT_EQ(vertices[9], (HairObject::PositionAndRadius{0, 1, 0, 0.5f}));
  }
}
