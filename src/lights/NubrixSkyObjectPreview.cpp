// How the sky object shows itself in the viewport.
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "lights/NubrixSkyObject.h"
#include "lights/NubrixSkyUi.h"
#include "lights/SkyParameters.h"
#include "materials/utils/CinemaMaterialParameters.h"
#include "utils/NodeUtils.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

using namespace SkyObjectParameter;

namespace {

constexpr double VIEWPORT_BRIGHTNESS = 0.05;  // of a physical sky, which is as bright as a real one
constexpr Int32 PREVIEW_SIZE = 500, LARGE = 7;
constexpr ColorMapIdSet Channel = CinemaMaterial::Color;
using MixMode = C4DColorMixedMapSlot::MixMode;

// Without a mapping the tag is projected spherically and keeps its own offsets and lengths. With
// one, the projection and all four lengths come from the sky object, each copied from its sky id
// to the matching tag id.
void showMaterial(BaseObject& hostSky, BaseMaterial& material, ConstContainerWrapper const& mapping) {
  constexpr struct {
    Int32 sky, tag;
  } LENGTHS[] = {{OffsetX, TextureParameter::OffsetU},
                 {OffsetY, TextureParameter::OffsetV},
                 {LengthX, TextureParameter::LengthU},
                 {LengthY, TextureParameter::LengthV}};
  auto* const tag = static_cast<TextureTag*>(hostSky.MakeTag(NodeType::TextureTag));
  if (!tag) return;
  tag->SetMaterial(&material);
  BaseContainer& container = *tag->GetDataInstance();
  container.SetInt32(TextureParameter::Projection,
                     mapping ? mapping->GetInt32(Projection) : TextureProjection::Spherical);
  if (!mapping) return;
  for (auto const& [ofSky, ofTag] : LENGTHS) container.SetFloat(ofTag, mapping->GetFloat(ofSky));
}

void showColor(BaseObject& hostSky, ::Vector const& color) {
  constexpr Int32 ALWAYS = 2;
  ObjectColorProperties const display{.mode = ALWAYS, .colour = color};
  hostSky.SetColorProperties(&display);
}

}

// Null until initializePreview() has put a material into the list, so callers check for that or
// run initializePreview() first.
BaseMaterial* NubrixSkyObject::getPreviewMaterial() const { return static_cast<BaseMaterial*>(mMaterials.GetFirst()); }

BaseShader* NubrixSkyObject::getFirstPreviewShader() const {
  BaseMaterial const* const material = getPreviewMaterial();
  return material ? material->GetFirstShader() : nullptr;
}

// Returns the sky shader that heads the preview material's shader list and makes material and
// shader if they are not there yet. The order in that list matters: the sky shader comes first and
// the copy of a custom shader directly behind it, where showCustomShader() looks for it. Null
// means that an allocation failed.
BaseShader* NubrixSkyObject::initializePreview() {
  constexpr Int32 COLOR = 0, REFLECTANCE = 3;
  BaseMaterial* material = getPreviewMaterial();
  if (!material) {
    material = BaseMaterial::Alloc(NodeType::StandardMaterial);
    if (!material) return nullptr;
    material->SetChannelState(COLOR, true);
    material->SetChannelState(REFLECTANCE, false);
    mMaterials.InsertLast(material);
  }
  BaseShader* const first = material->GetFirstShader();
  if (first && first->GetType() == ShaderType::Sky) return first;
  deleteRemainingNodes(first);
  BaseShader* const sky = BaseShader::Alloc(ShaderType::Sky);
  if (sky) material->InsertShader(sky);
  return sky;
}

// Copies the custom shader into the preview material, but only when it is another shader or its
// data has changed since the last copy. If the count was 12 at the last copy, a call that still
// finds 12 returns at once, while 13 brings a new copy. No shader counts as -1.
void NubrixSkyObject::updateCustomShader(BaseShader* shader, bool force) {
  Int32 const changes = shader ? Int32(shader->GetDirty(Dirty::Data)) : -1;
  if (!force && mCustomShader.ForceGetLink() == shader && mCustomShaderDirty == changes) return;
  mCustomShader.SetLink(shader);
  mCustomShaderDirty = changes;
  BaseShader* const sky = initializePreview();
  if (!sky) return;
  // The former copy has to go before the new one comes in. With a null shader nothing follows the
  // sky shader any more, and showCustomShader() then shows black.
  deleteRemainingNodes(sky->GetNext());
  if (BaseShader* const copy = shader ? shader->GetClone({}) : nullptr) getPreviewMaterial()->InsertShader(copy, sky);
}

BaseObject* NubrixSkyObject::GetVirtualObjects(BaseObject* object, HierarchyHelp*) {
  constexpr Int32 OFF = 1;
  BaseObject* const hostSky = BaseObject::Alloc(Osky);
  if (!hostSky) return nullptr;
  hostSky->SetRenderMode(OFF);
  ConstContainerWrapper const container = ContainerWrapper(object);
  if (!container) return hostSky;

  switch (getEnvironmentType()) {
    case EnvironmentType::Color:
      // The intensity has no place of its own in the display colour, so it is multiplied in.
      showColor(*hostSky, container->GetVector(Color) * container->GetFloat(Intensity));
      break;
    case EnvironmentType::PhysicalSky:
      showPhysicalSky(*hostSky);
      break;
    case EnvironmentType::Shader:
      showCustomShader(*hostSky);
      break;
    case EnvironmentType::Material: {
      // Each copy goes in behind the one before it, which keeps the tags in the order they have on
      // the object. The host layers texture tags in that order, so reversing it would change which
      // material covers which.
      BaseTag* last = nullptr;
      for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext()) {
        BaseTag* const copy = tag->IsInstanceOf(NodeType::TextureTag) ? tag->GetClone({}) : nullptr;
        if (!copy) continue;
        hostSky->InsertTag(copy, last);
        last = copy;
      }
      break;
    }
  }
  return hostSky;
}

void NubrixSkyObject::showPhysicalSky(BaseObject& hostSky) {
  BaseShader* const shader = initializePreview();
  if (!shader) return;
  BaseObject& object = *getObject();
  // The object keeps its brightness under Intensity and the shader under Multiplier, hence the
  // different ids for reading and writing. Colours go through AsStored on both sides.
  SkyMap::SkyMapData data = NubrixSkyUi::readSkyParams(&object, Intensity, CinemaColorProfile::AsStored);
  // An intensity of 2 becomes a multiplier of 0.1. The sun gets the same factor below, so that sky
  // and sun keep their proportion.
  data.multiplier = data.multiplier.get() * float(VIEWPORT_BRIGHTNESS);
  NubrixSkyUi::writeSkyParams(data, shader, CinemaColorProfile::AsStored, SkyParameter::Multiplier);
  // writeSkyParams() does not carry the sun link over. It must be set before includeSunParams(),
  // which looks for the sun through the link of the node it is given.
  shader->GetDataInstance()->SetLink(
      SkyParameter::SunLink, object.GetDataInstance()->GetObjectLink(SkyParameter::SunLink, object.GetDocument()));
  NubrixSkyUi::includeSunParams(shader, VIEWPORT_BRIGHTNESS, nullptr);

  BaseContainer& material = *getPreviewMaterial()->GetDataInstance();
  material.SetVector(Channel.colorId, {});
  // The shader replaces the black colour at full strength, because its multiplier already contains
  // the intensity.
  material.SetInt32(Channel.mixModeId, int(MixMode::Normal));
  material.SetFloat(Channel.colorScaleId, 1);
  material.SetLink(Channel.shaderId, shader);
  material.SetInt32(PREVIEW_SIZE, LARGE);
  showMaterial(hostSky, *getPreviewMaterial(), {});
}

void NubrixSkyObject::showCustomShader(BaseObject& hostSky) {
  BaseShader* const sky = getFirstPreviewShader();
  if (!sky) return;
  BaseShader* const copy = sky->GetNext();
  ConstContainerWrapper const own = getContainer();
  BaseContainer& material = *getPreviewMaterial()->GetDataInstance();
  // The copy is multiplied by this colour: white leaves it as it is, and without a copy black
  // remains. The intensity acts through the channel's scale here, not through the shader.
  material.SetVector(Channel.colorId, copy ? ::Vector(1, 1, 1) : ::Vector());
  material.SetInt32(Channel.mixModeId, int(MixMode::Multiply));
  material.SetFloat(Channel.colorScaleId, own->GetFloat(Intensity));
  material.SetLink(Channel.shaderId, copy);
  material.SetInt32(PREVIEW_SIZE, own->GetInt32(PreviewSize));
  showMaterial(hostSky, *getPreviewMaterial(), own);
}

}
