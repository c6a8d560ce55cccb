/*
 * Follows the data of a host object into a render instance and back out of a hit.
 * constructAsProperties writes a hash, a colour, a buffer id and the data itself as properties;
 * InstanceData::get finds the data again through a shading context, and retrieveC4DHitInfo turns
 * the hit into a host id. StoredProperties and ContextOfInstance play the renderer's part, and the
 * context needs its `instance` before any lookup. One test takes a light, the other an object with
 * polygons.
 */
#include "nubrix/utils/InstanceData.h"

#include <gtest/gtest.h>

#include <map>

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "conversion/ObjectConverter.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// keeps the properties, as an instance of the core does
struct StoredProperties : IInstance {
  std::map<uint64_t, Any> values;
  void setTransform(AnimatedType<AffineTm> const&) override {}
  void addMaterial(EntityHolder<IMaterialHandle>) override {}
  int getMaterialCount() const override { return 0; }
  void dropMaterials() override {}
  OpaqueHandle getSource() const override { return {}; }
  // Keys and items belong together by index; a key that is set again gets the new value.
  void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> items) override {
    for (size_t i = 0; i < keys.size(); ++i) values[keys[i]] = items[i];
  }
  // The pointer leads into the map, whose entries stay in place when others are added.
  Any const* getUserProperty(uint64_t key) const override {
    auto found = values.find(key);
    return found == values.end() ? nullptr : &found->second;
  }
};
struct ContextOfInstance : FixedShadeContext {
  StoredProperties const* instance = nullptr;
  SharedPtr<CustomGeometryGroupData> group;
  // Kind 1 asks for the data of the geometry group, any other for that of the instance. The
  // address comes back without its type, so the caller must expect a SharedPtr; null means there
  // is no such property.
  void const* getUserPropertyImpl(int kind, uint64_t key) const override {
    if (kind == 1) return key == CustomGeometryGroupData::KEY && group ? &group : nullptr;
    Any const* value = instance->getUserProperty(key);
    return value ? value->getIf<SharedPtr<InstanceData>>() : nullptr;
  }
};

}

TEST(InstanceData, ALightIsKnownByItsHostObject) {
  BaseObject* object = BaseObject::Alloc(Olight);
  RayLight light{};
  light.link = object;
  light.colour = Vector(1, 0.5, 0);
  StoredProperties instance;
  InstanceData::constructAsProperties(instance, light, nullptr);

  EXPECT_EQ(*instance.values[InstanceData::HASH_KEY].getIf<uint64_t>(), C4DNodeUuid(object).getHash());
  EXPECT_EQ(*instance.values[InstanceData::COLOR_KEY].getIf<Rgb>(), Rgb(1, 0.5f, 0));
  EXPECT_EQ(*instance.values[InstanceData::BUFFER_ID_KEY].getIf<uint32_t>(), 0u);

  ContextOfInstance context;
  context.instance = &instance;
  InstanceData const* data = InstanceData::get(context);
  ASSERT_TRUE(data);
  ManualRayObject const* rayObject = nullptr;
  // Filled beforehand, so that the zero below shows it was cleared.
  RayHitID hit(1, 1, true);
  data->retrieveC4DHitInfo(context, rayObject, hit);
  EXPECT_EQ(rayObject, nullptr);
  EXPECT_EQ(hit.bits, 0u);
  EXPECT_EQ(data->getSubmaterialIndex(0), -1);
  BaseObject::Free(object);
}

TEST(InstanceData, AHitNamesThePolygonOfTheHostObject) {
  auto& functions = GetVolumeDataFunctions();
  // The function table is shared, so the original has to be put back at the end.
  auto original = functions.objectNumber.exchange([](VolumeData const*, RayObject const*) -> Int32 { return 2; });

  RayObject hostObject{};
  hostObject.type = 3;
  ManualRayObject rayObject(&hostObject);
  VolumeData* volumeData = VolumeData::Alloc();
  TexData fallback{};
  StoredProperties instance;
  InstanceData::constructAsProperties(instance, rayObject, *volumeData, GeometryMaterialAssignmentsConverter(),
                                      fallback, nullptr);
  EXPECT_EQ(*instance.values[InstanceData::HASH_KEY].getIf<uint64_t>(), 0u);  // registered with no frame

  ContextOfInstance context;
  context.instance = &instance;
  context.group = makeSharedPtr<CustomGeometryGroupData>();
  context.group->triangles.resize(2);
  context.group->triangles[1] = {7, 1};
  // Checks on the way that the ray object is found even where the id of the hit is 0.
  auto getHit = [&](int primitive, int hitType = HitType::Surface) {
    context.primitiveIndex = primitive;
    context.hitType = hitType;
    ManualRayObject const* found = nullptr;
    RayHitID hit;
    InstanceData::get(context)->retrieveC4DHitInfo(context, found, hit);
    EXPECT_EQ(found, &rayObject);
    return hit.bits;
  };
  // Triangle 1 is {7, 1} in the list: the 7 goes into the upper 32 bits and the 1 into bit 31. The
  // 3 below them is the same for each polygon.
  EXPECT_EQ(getHit(1), uint64_t(7) << 32 | uint64_t(1) << 31 | 3);
  EXPECT_EQ(getHit(2), 3u);  // no such triangle: polygon 0
  context.group->triangles.resize(0);
  EXPECT_EQ(getHit(2), uint64_t(2) << 32 | 3) << "only triangles: no list is needed";
  EXPECT_EQ(getHit(1, HitType::Environment), 0u);
  // Read at the time of the hit through the pointer, so a change after construction still counts.
  hostObject.type = 2;
  EXPECT_EQ(getHit(1), 0u);

  VolumeData::Free(volumeData);
  functions.objectNumber = original;
}
