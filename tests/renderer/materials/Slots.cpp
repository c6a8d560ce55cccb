/*
 * Checks the slot that the pool keeps per material: how raw data becomes a handle, when it is
 * rebuilt, and what stands in when there is nothing to show. Tests add materials with given data,
 * request them through build() and compare handles by identity, so a cached or fallback material
 * is recognised as the same object. Others ask a slot for derived things, namely a submaterial for
 * a ray type, a variant with other flags, the opacity or an environment colour. The last two
 * convert host area lights, which have no material of their own.
 */
#include "MaterialPoolTest.h"
#include "renderer/materials/EnvironmentMaterials.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Special = Kestal::Nubrix::Detail::MaterialPoolSpecialMaterial;

namespace {

using MaterialSlots = MaterialPoolTest;

TEST_F(MaterialSlots, RawDataBecomesTheMaterialOfItsKindBehindItsVisibility) {
  RawMaterialData raw = native();
  auto const plain = dynamicPointerCast<NativeMtlHandle>(raw.createMaterial());
  ASSERT_TRUE(plain);

  // The last of the four flags belongs to direct rays. As soon as one is off, the material is
  // wrapped in a ray switcher that has it as its normal material.
  raw.visibility = {true, true, true, false};
  auto const hidden = dynamicPointerCast<RaySwitcherMtlHandle>(raw.createMaterial());
  ASSERT_TRUE(hidden);
  EXPECT_TRUE(dynamicPointerCast<NativeMtlHandle>(hidden->data.normalMaterial.get()));
  EXPECT_FALSE(hidden->data.directVisible.get());
  EXPECT_TRUE(hidden->data.reflectedVisible.get());

  // A ray switcher is not wrapped again.
  RaySwitcherMtlData data;
  data.reflectedVisible = false;
  // The raw data still carries the visibility set above. The result joins both sources: reflected
  // rays are off through the switcher's own data, direct rays through the raw visibility, and
  // refracted rays stay on because neither forbids them. The empty normal material shows that no
  // second switcher was put around it.
  raw.data = data;
  auto const switcher = dynamicPointerCast<RaySwitcherMtlHandle>(raw.createMaterial());
  ASSERT_TRUE(switcher);
  EXPECT_FALSE(switcher->data.normalMaterial.get());
  EXPECT_FALSE(switcher->data.reflectedVisible.get());
  EXPECT_FALSE(switcher->data.directVisible.get());
  EXPECT_TRUE(switcher->data.refractedVisible.get());

  EXPECT_FALSE(RawMaterialData().createMaterial());
}

TEST_F(MaterialSlots, AMaterialIsBuiltOnceUntilItChanges) {
  BaseMaterial* const material = add(native());
  EXPECT_TRUE(dynamicPointerCast<NativeMtlHandle>(build(material)));
  build(material);
  EXPECT_EQ(dataOf(material).builds, 1);
  // Changed data is not noticed by itself; the mark makes the next request build again, and the
  // count goes from 1 to 2.
  pool.getMaterialSlot(material)->dirty = true;
  build(material);
  EXPECT_EQ(dataOf(material).builds, 2);
}

TEST_F(MaterialSlots, WhatHasNoMaterialOfItsOwnShowsASpecialOne) {
  BaseMaterial* const empty = add(RawMaterialData());
  EXPECT_EQ(build(empty), defaultMaterial());
  EXPECT_EQ(build(nullptr), defaultMaterial());
  // Null is given the default material on request, but it has no slot that could be looked up.
  EXPECT_EQ(pool.getMaterialSlot(nullptr), nullptr);
  EXPECT_FALSE(pool.preserveMaterial(nullptr, true, true));

  // A host's material that nothing translates.
  BaseMaterial* const foreign = BaseMaterial::Alloc(NodeType::HairMaterial);
  document->InsertMaterial(foreign);
  EXPECT_EQ(build(foreign), special(Special::Unsupported));
}

TEST_F(MaterialSlots, MaterialsThatLinkEachOtherInACircleEndInTheDefault) {
  BaseMaterial* const first = add({});
  BaseMaterial* const second = add(linkTo({first}));
  // The first material has to exist before the second can link to it, so its own link is added
  // afterwards, still ahead of any build.
  dataOf(first).raw = linkTo({second});
  EXPECT_EQ(build(first), defaultMaterial());
  EXPECT_EQ(build(second), defaultMaterial());

  // Walks along a circle of finished slots end as well.
  MaterialPool::MaterialSlot& slot = *pool.getMaterialSlot(first);
  // The builds above ended in the default. Writing the links straight into the finished slots
  // closes the circle without another build, so the calls below meet it while walking and must
  // stop by themselves.
  slot.data = linkTo({second});
  pool.getMaterialSlot(second)->data = linkTo({first});
  ASSERT_TRUE(pool.getSubmaterialForRay(slot, RayType::normal));
  EXPECT_EQ(pool.getSubmaterialForRay(slot, RayType::normal)->material, defaultMaterial());
  EXPECT_EQ(pool.getSlotOpacity(slot, RayType::normal), MaterialMapSlot(1.f));
  EXPECT_TRUE(pool.createModifiedMaterial(slot, MaterialFlag::PropagationOn, {}));
  EXPECT_FALSE(pool.getVolumeMaterial(first, nullptr));
}

TEST_F(MaterialSlots, ARaySwitcherTakesTheMaterialsThatItLinks) {
  BaseMaterial* const normal = add(native());
  BaseMaterial* const direct = add(native());
  // Links stand for normal, reflected, refracted and direct rays. The null in second place makes
  // reflected rays see nothing.
  RawMaterialData raw = linkTo({normal, nullptr, nullptr, direct});
  raw.data = RaySwitcherMtlData();
  auto const switcher = dynamicPointerCast<RaySwitcherMtlHandle>(build(add(raw)));
  ASSERT_TRUE(switcher);
  EXPECT_EQ(switcher->data.normalMaterial.get(), build(normal));
  EXPECT_EQ(switcher->data.directMaterial.get(), build(direct));
  EXPECT_FALSE(switcher->data.reflectedVisible.get());
  EXPECT_TRUE(switcher->data.directVisible.get());
}

TEST_F(MaterialSlots, FlagsMakeAVariantOnlyWhereTheyChangeSomething) {
  DisplacementMaterialData displacement;
  displacement.enabled = true;
  displacement.maxLevel = 2.f;
  BaseMaterial* const opaque = add(native());
  BaseMaterial* const clear = add(nativeWithOpacity(0.5f));
  Flags<MaterialFlag> const all = MaterialFlag::Default;
  Flags<MaterialFlag> const withoutOpacity = all & ~Flags(MaterialFlag::KeepOpacity);
  // A variant is a handle other than the one from build(). Flags or displacement that ask for what
  // the material already has must return the original: the opaque one loses nothing without
  // KeepOpacity, and default displacement data changes nothing.
  struct {
    char const* name;
    BaseMaterial* material;
    Flags<MaterialFlag> flags;
    Optional<DisplacementMaterialData> displacement;
    bool isVariant;
  } const cases[] = {{"default", clear, all, {}, false},
                     {"propagation as it is", opaque, all | MaterialFlag::PropagationOff, {}, false},
                     {"propagation", opaque, all | MaterialFlag::PropagationOn, {}, true},
                     {"opacity as it is", opaque, withoutOpacity, {}, false},
                     {"opacity", clear, withoutOpacity, {}, true},
                     {"no displacement", opaque, all, DisplacementMaterialData(), false},
                     {"displacement", opaque, all, displacement, true}};
  for (auto const& c : cases) {
    build(c.material);
    auto const material =
        dynamicPointerCast<NativeMtlHandle>(pool.getMaterial(c.material, {}, c.flags, c.displacement));
    ASSERT_TRUE(material) << c.name;
    EXPECT_EQ(!(material == build(c.material)), c.isVariant) << c.name;
    CommonMtlData const common = material->data.common.get();
    // Holds with and without a variant, since the opaque material has an opacity of 1 from the
    // start and the clear one is changed from 0.5 to 1.
    if (!c.flags.has(MaterialFlag::KeepOpacity)) {
      EXPECT_EQ(MaterialMapSlot::Evaluator(common.opacity.get()).constantMono, 1) << c.name;
    }
    if (c.displacement) {
      EXPECT_EQ(common.displacement.get().maxLevel.get(), c.displacement->maxLevel.get()) << c.name;
    }
  }
}

TEST_F(MaterialSlots, TheOpacityOfLayersIsThatOfTheStack) {
  BaseMaterial* const opaque = add(native());
  BaseMaterial* const clear = add(nativeWithOpacity(0.25f));
  auto getOpacity = [&](std::initializer_list<BaseMaterial*> materials) {
    RawMaterialData raw = linkTo(materials);
    LayeredMtlData layers;
    // The first material is the base, so n materials make n - 1 layers, each with an amount of
    // 0.5. Starting at 1 also leaves the list empty for no materials. The layers name no material,
    // as these come from the links.
    for (size_t i = 1; i < materials.size(); ++i) layers.layers.appendItem({nullptr, 0.5f});
    raw.data = layers;
    return pool.getSlotOpacity(pool.getOrCreateMaterialSlot(add(raw), nullptr), RayType::normal);
  };
  EXPECT_EQ(getOpacity({}), MaterialMapSlot(0.f));
  EXPECT_EQ(getOpacity({clear}), MaterialMapSlot(0.25f));
  // Constants that cover completely fold into a plain colour, and the same value in three channels
  // is expected here. With a clear layer over the opaque base the result below needs a map.
  EXPECT_EQ(getOpacity({opaque, opaque}), MaterialMapSlot(Rgb(1, 1, 1)));
  EXPECT_TRUE(getOpacity({opaque, clear}).map);
}

TEST_F(MaterialSlots, AnEnvironmentShowsTheLightOfAMaterialElseItsSurface) {
  auto getColor = [&](Rgb const& light, bool emits) {
    NativeMtlData data;
    data.diffuse = Rgb(0.2f, 0.4f, 0.6f);
    EmissionData emission;
    emission.color = light;
    data.emission = emission;
    RawMaterialData raw;
    raw.data = data;
    raw.emits = emits;
    MaterialPool::EnvironmentMap const shown = pool.getEnvironmentMap(add(raw), nullptr);
    EXPECT_TRUE(shown.flag) << "its light makes caustics";
    return shown.map.color;
  };
  // Black light falls back to the diffuse colour. With emits set, black counts as intended and is
  // shown, and a light that is not black wins even without that flag.
  EXPECT_EQ(getColor(Rgb(), false), Rgb(0.2f, 0.4f, 0.6f));
  EXPECT_EQ(getColor(Rgb(), true), Rgb());
  EXPECT_EQ(getColor(Rgb(1, 0, 0), false), Rgb(1, 0, 0));
}

TEST_F(MaterialSlots, AHostsAreaLightKeepsItsBrightnessAtTheFalloffDistance) {
  auto getRadiance = [&](double width) {
    BaseObject* light = BaseObject::Alloc(Olight);
    light->SetParameter(DescID(100010), GeData(width));
    light->SetParameter(DescID(100011), GeData(200.0));
    light->SetParameter(DescID(90025), GeData(5.0));
    auto const material = dynamicPointerCast<NativeMtlHandle>(pool.getCinemaLightMaterial(nullptr, light));
    // This light was not put into a document, so the test frees it. The material is read
    // afterwards and must not depend on it.
    BaseObject::Free(light);
    return MaterialMapSlot::Evaluator(material->data.emission.get().color.get()).constantColor.r;
  };
  // The expected number equals pi * 5 * 5 / (200 * 200), about 78.54 / 40000, from the values set
  // above. A width of zero must give plain black instead of a division by zero.
  EXPECT_NEAR(getRadiance(200), 0.0019635, 1e-6);
  EXPECT_EQ(getRadiance(0), 0);
}

TEST_F(MaterialSlots, AHostsAreaLightFollowsTheColorsOfItsDocument) {
  BaseObject* const light = BaseObject::Alloc(Olight);
  light->SetParameter(DescID(90000), GeData(::Vector(0.735357, 1, 0)));
  // The light takes its colour settings from the document it stands in, so it is inserted before
  // the conversion, and the document owns it from here on.
  document->InsertObject(light, nullptr, nullptr);
  constexpr Int32 COLOR_SETTINGS = 2, PROFILE = 2101;
  // In sRGB, 0.735357 is the encoded form of the linear value 0.5. Profile 0 expects the decoded
  // number and profile 1 the number as entered. The same light is converted twice, so a change of
  // the setting alone has to show in the result.
  for (auto const& [profile, red] : {std::pair(0, 0.5f), {1, 0.735357f}}) {
    document->GetSettingsInstance(COLOR_SETTINGS)->SetInt32(PROFILE, profile);
    auto const material = dynamicPointerCast<NativeMtlHandle>(pool.getCinemaLightMaterial(nullptr, light));
    RgbAlpha const shown = MaterialMapSlot::Evaluator(material->data.emission.get().color.get()).constantColor;
    // Dividing by green, which was entered as 1, cancels the brightness of the light and leaves
    // the colour conversion.
    EXPECT_NEAR(shown.r / shown.g, red, 1e-4f);
  }
}

}
