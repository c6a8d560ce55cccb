/*
 * Tests the sky object, together with the sky tag, the sky shader and the suns it can be linked
 * to. The fixture makes a document with one sky; tests add suns, tags or shaders, often call
 * evaluate() so that the host runs its passes, and look at the links, parameters and caches that
 * result. Much depends on this step, since the sky looks for its sun and corrects its texture tag
 * during the passes.
 */
#include <cmath>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "lights/NubrixSkyObject.h"
#include "lights/NubrixSkyUi.h"
#include "lights/NubrixSun.h"
#include "lights/SkyParameters.h"
#include "lights/SunParameters.h"
#include "materials/HostSample.h"
#include "support/RunningPlugin.h"
#include "tags/SkyTag.h"
#include "utils/TextureTagParameters.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace SkyParameter;
namespace Own = SkyObjectParameter;
using Type = NubrixSkyObject::EnvironmentType;

class Skies : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    sky = add(NubrixSkyObject::PLUGIN_ID, "Sky");
    node = sky->GetNodeData<NubrixSkyObject>();
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  // Inserts the object at the head of its list, before its siblings. The document owns it from
  // then on, so tests do not free it.
  BaseObject* add(Int32 type, char const* name, BaseObject* parent = nullptr) {
    BaseObject* const object = BaseObject::Alloc(type);
    object->SetName(name);
    document->InsertObject(object, parent, nullptr);
    return object;
  }
  // A failed ASSERT in here ends this helper and not the calling test, which goes on with the
  // failure recorded.
  void evaluate() { ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {})); }
  // Returns the stored link alone; getAttachedSun() can also fall back to the sun passed to it.
  BaseObject* getSun() { return sky->GetDataInstance()->GetObjectLink(SunLink, document); }

  BaseDocument* document = nullptr;
  BaseObject* sky = nullptr;
  NubrixSkyObject* node = nullptr;
};

TEST_F(Skies, AllBeginAlike) {
  BaseObject* const hostSky = add(Osky, "Host");
  auto* const tag = hostSky->MakeTag(SkyTag::PLUGIN_ID);
  // The preset is built by default and serves as the reference for both the tag and the object.
  SkyMap::SkyMapData const ofTag = tag->GetNodeData<SkyTag>()->getSkyParams(),
                           ofObject = NubrixSkyUi::readSkyParams(sky, Own::Intensity, CinemaColorProfile::AsStored),
                           preset;
  for (SkyMap::SkyMapData const* data : {&ofTag, &ofObject}) {
    EXPECT_EQ(data->mode.get(), preset.mode.get());
    EXPECT_EQ(data->multiplier.get(), 1);
    EXPECT_EQ(data->turbidity.get(), preset.turbidity.get());
    EXPECT_EQ(data->skyAffectGround.get(), preset.skyAffectGround.get());
    EXPECT_NEAR(data->groundColor.get().g, preset.groundColor.get().g, 1e-6);
    EXPECT_NEAR(data->razovovi.zenith.get().b, preset.razovovi.zenith.get().b, 1e-6);
    EXPECT_NEAR(data->razovovi.horizon.get().r, preset.razovovi.horizon.get().r, 1e-6);
  }
  // Numbers that stand for no model, as a damaged file may hold, fall back to hosek.
  for (int const unknown : {-1, 7}) {
    tag->GetDataInstance()->SetInt32(SkyModel, unknown);
    EXPECT_EQ(tag->GetNodeData<SkyTag>()->getSkyParams().mode.get(), SkyMap::Model::hosek);
  }
}

TEST_F(Skies, ShowTheMaterialOnThem) {
  constexpr Int32 STORED_FOR_TEXTURE = 3;
  EXPECT_EQ(node->getEnvironmentType(), Type::PhysicalSky);
  BaseTag* tag = sky->MakeTag(NodeType::TextureTag);
  tag->GetDataInstance()->SetInt32(TextureParameter::Projection, TextureProjection::Uvw);
  EXPECT_EQ(node->getEnvironmentType(), Type::Material);
  // A material overrides the type, so the parameter cannot be edited while the tag is there.
  EXPECT_FALSE(sky->GetEnabling(Own::EnvironmentType, {}, {}, nullptr));
  evaluate();
  EXPECT_EQ(tag->GetDataInstance()->GetInt32(TextureParameter::Projection), TextureProjection::Spherical);
  tag->Remove();
  BaseTag::Free(tag);
  EXPECT_EQ(node->getEnvironmentType(), Type::PhysicalSky);
  // The stored type asks for a texture, but no tag supplies one any more, so a plain colour is
  // shown.
  sky->GetDataInstance()->SetInt32(Own::EnvironmentType, STORED_FOR_TEXTURE);
  EXPECT_EQ(node->getEnvironmentType(), Type::Color);
}

TEST_F(Skies, FindTheSunThatBelongsToThem) {
  BaseObject* const far = add(NubrixSun::PLUGIN_ID, "Evening");
  evaluate();
  EXPECT_EQ(getSun(), far);
  // Each sun added here takes over the link: first any sun, then one whose name starts with that
  // of the sky, last a child of the sky, whatever its name.
  BaseObject* const named = add(NubrixSun::PLUGIN_ID, "Sky sun");
  evaluate();
  EXPECT_EQ(getSun(), named);
  BaseObject* const below = add(NubrixSun::PLUGIN_ID, "Quite another name", sky);
  evaluate();
  EXPECT_EQ(getSun(), below);
  EXPECT_EQ(node->getAttachedSun({}), below);

  // In manual mode the passes leave the chosen link alone, though a child is still there. With an
  // empty link, the sun given as argument is used.
  sky->SetParameter(SunLinkMode, Int32(Manual));
  sky->SetParameter(SunLink, far);
  evaluate();
  EXPECT_EQ(node->getAttachedSun(named), far);
  sky->SetParameter(SunLink, nullptr);
  EXPECT_EQ(node->getAttachedSun(named), named);

  // Former skies had the first sun.
  EXPECT_TRUE(node->Read(sky, nullptr, 0));
  // The old level is noted by Read and the link is made once the document has loaded, when the
  // suns can be found. The mode becomes Manual, so that later passes do not replace this sun.
  DocumentInfoData loaded{DocumentEvent::Loaded, document};
  sky->Message(NodeMessage::DocumentInfo, &loaded);
  EXPECT_EQ(getSun(), NubrixSkyUi::getSunForNode(sky, {}));
  EXPECT_EQ(sky->GetDataInstance()->GetInt32(SunLinkMode), Manual);
}

TEST_F(Skies, KeepTheSunThatIsIncluded) {
  BaseObject* const sun = add(NubrixSun::PLUGIN_ID, "Sun");
  sun->SetParameter(SunParameter::Azimuth, 1.0);
  SkyMap::SkyMapData with, without;
  // Empty braces let the function look for the sun itself, whereas the Optional holding a null
  // pointer below says that there is none, so the values kept in the sky are used.
  NubrixSkyUi::fillSunParamsForNode(sky, {}, with);
  EXPECT_GT(with.sun.totalFlux.get().g, 10);

  // Copies the sun's values into the sky with half the strength, hence the ratio of 0.5 below. The
  // direction is not scaled.
  NubrixSkyUi::includeSunParams(sky, 0.5, nullptr);
  NubrixSkyUi::fillSunParamsForNode(sky, Optional<BaseObject*>(nullptr), without);
  EXPECT_EQ(without.sun.dirTo.get(), with.sun.dirTo.get());
  EXPECT_NEAR(without.sun.totalFlux.get().g / with.sun.totalFlux.get().g, 0.5, 1e-5);
}

TEST_F(Skies, ShareOneAtmosphere) {
  BaseObject* const other = add(NubrixSkyObject::PLUGIN_ID, "Other");
  sky->SetParameter(Atmosphere, true);
  EXPECT_TRUE(node->hasAtmosphericShader());
  // The sky switched on last takes the atmosphere over from the other.
  other->SetParameter(Atmosphere, true);
  EXPECT_FALSE(node->hasAtmosphericShader());
  EXPECT_TRUE(other->GetNodeData<NubrixSkyObject>()->hasAtmosphericShader());
}

TEST_F(Skies, DescribeWhatTheirTypeAndModelHave) {
  struct {
    Type type;
    int model;
    std::vector<Int32> shown, hidden;
  } const CASES[] = {{Type::PhysicalSky, 3, {Own::SkyGroup, Turbidity, Atmosphere, SunLink}, {Own::ColorGroup, Zenith}},
                     {Type::PhysicalSky, 1, {Zenith, SunGlow}, {Turbidity, Atmosphere, Altitude}},
                     {Type::Color, 3, {Own::ColorGroup}, {Own::SkyGroup, Own::ShaderGroup, Own::MaterialGroup}}};
  for (auto const& c : CASES) {
    sky->SetParameter(Own::EnvironmentType, Int32(c.type));
    sky->SetParameter(SkyModel, c.model);
    Description description;
    ASSERT_TRUE(sky->GetDescription(&description, {}));
    EXPECT_FALSE(description.GetParameterI(Multiplier));  // its intensity is that of every type
    // A parameter counts as hidden if the description lacks it or marks it as hidden.
    auto const isHidden = [&](Int32 id) {
      BaseContainer const* const entry = description.GetParameterI(id);
      return !entry || entry->GetBool(DESC_HIDE);
    };
    for (Int32 const id : c.shown) EXPECT_FALSE(isHidden(id)) << id;
    for (Int32 const id : c.hidden) EXPECT_TRUE(isHidden(id)) << id;
    DescID id, group;
    BaseContainer* entry = nullptr;
    for (description.BrowseInit(); description.GetNext(&entry, id, group);) {
      // Turbidity has to stay within the group of the sky, not merely be present somewhere.
      if (id[0].id == Turbidity) { EXPECT_EQ(group[0].id, Own::SkyGroup); }
    }
  }
}

// By a hidden material, whose shaders are the physical sky and a copy of the custom one.
TEST_F(Skies, ShowThemselvesInTheViewport) {
  constexpr Int32 COLOUR = 1000;
  add(NubrixSun::PLUGIN_ID, "Sun");
  evaluate();
  BaseShader* const preview = node->getFirstPreviewShader();
  ASSERT_TRUE(preview && sky->GetCache());
  EXPECT_NEAR(preview->GetDataInstance()->GetFloat(Multiplier), 0.05, 1e-6);
  auto* const tag = static_cast<TextureTag*>(sky->GetCache()->GetTag(NodeType::TextureTag));
  ASSERT_TRUE(tag && tag->GetMaterial(true));
  EXPECT_EQ(tag->GetMaterial(true)->GetFirstShader(), preview);
  UInt32 const changes = document->GetHDirty(~0);
  evaluate();
  EXPECT_EQ(document->GetHDirty(~0), changes);  // or the host would never rest

  BaseShader* const colour = BaseShader::Alloc(NodeType::ColourShader);
  sky->InsertShader(colour);
  sky->SetParameter(Own::Shader, colour);
  colour->GetDataInstance()->SetVector(COLOUR, {1, 0.5, 0});
  // The colour was written straight into the container, so this message tells the sky to renew the
  // copy in its hidden material.
  sky->Message(NodeMessage::Changed);
  BaseObject* copy = sky->GetClone({});
  for (BaseObject* each : {sky, copy}) {
    BaseShader* const custom = each->GetNodeData<NubrixSkyObject>()->getFirstPreviewShader()->GetNext();
    ASSERT_TRUE(custom);
    EXPECT_EQ(custom->GetDataInstance()->GetVector(COLOUR), ::Vector(1, 0.5, 0));
    // There is one copy of the custom shader; updates replace it instead of adding another.
    EXPECT_FALSE(custom->GetNext());
  }
  // The clone was not inserted into the document, so it has to be freed here.
  BaseObject::Free(copy);

  // Undo brings the shader back.
  document->AddUndo(UNDOTYPE::CHANGE_SMALL, sky);
  sky->SetParameter(Own::Shader, GeData(static_cast<BaseList2D*>(nullptr)));
  sky->Message(NodeMessage::Changed);
  EXPECT_FALSE(node->getFirstPreviewShader()->GetNext());
  document->Undo();
  EXPECT_TRUE(node->getFirstPreviewShader()->GetNext());
}

// On a sphere, as in the viewport, the sky is brightest around its sun.
TEST_F(Skies, ShadersHaveTheSunInItsPlace) {
  BaseShader* shader = BaseShader::Alloc(ShaderType::Sky);
  sky->InsertShader(shader);
  BaseObject* const sun = add(NubrixSun::PLUGIN_ID, "Sun");
  for (double const azimuth : {0.0, 1.0, 4.0}) {
    SCOPED_TRACE(azimuth);
    sun->SetParameter(SunParameter::Azimuth, azimuth);
    // Made anew in each round, after the sun has moved, so that the shader is prepared with the
    // current azimuth.
    HostSample sample(shader, document);
    // The host's longitude begins at +z and grows towards -x, as the azimuth does.
    float const toSun = float(azimuth / (2 * std::numbers::pi)), latitude = 0.25f;
    float const brightest = sample.at({toSun, latitude, 0}).g;
    for (float const aside : {0.25f, 0.5f, 0.75f})
      EXPECT_GT(brightest, 1.5f * sample.at({std::fmod(toSun + aside, 1.f), latitude, 0}).g) << aside;
  }
}
