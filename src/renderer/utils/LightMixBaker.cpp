/*
 * Multiplies a colour and an intensity into the parameters of light sources. bake() first puts its
 * distinct objects into mBaked, then notes the materials that other objects wear, and only then
 * changes one object after the other. bakeObject() tries the kinds of source in turn: materials of
 * a sky, host skies, lights with a tag of Tarv's, the table of plain lights, and at last glowing
 * materials. Pairs of colour and level go through scale(), which multiplies them as light and
 * returns them as the document stores them.
 */
#include "renderer/utils/LightMixBaker.h"

#include <algorithm>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "conversion/ContainerConverter.h"
#include "conversion/scene/Conversion.h"
#include "conversion/scene/converters/Suns.h"
#include "conversion/scene/converters/TarvLightValues.h"
#include "lights/LightParameters.h"
#include "lights/SkyParameters.h"
#include "lights/SunParameters.h"
#include "materials/LightMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

struct LightParameters {
  Int32 type, level, color;
  Int32 useRgb = 0, useTemperature = 0, temperature = 0;  // 0: it knows no temperature
};
constexpr LightParameters LIGHTS[] = {
    {ObjectType::Light, LightParameter::Intensity, LightParameter::Color, LightParameter::UseRgb,
     LightParameter::UseTemperature, LightParameter::Temperature},
    {Olight, HostLightParameter::Brightness, HostLightParameter::Colour},
    {ObjectType::Sun, SunParameter::Intensity, SunParameter::Color, SunParameter::UseRgb, SunParameter::UseTemperature,
     SunParameter::Temperature},
    {ObjectType::Sky, SkyObjectParameter::Intensity, SkyObjectParameter::Color},
};

// The preset serves both when the read fails and when it succeeds with an empty value.
GeData getValue(BaseList2D& node, Int32 id, GeData const& preset) {
  GeData value;
  return node.GetParameter(DescID(id), value) && value.GetType() != DataType::None ? value : preset;
}

// Physical suns and skies, and textures of skies.
bool hasFixedColor(BaseObject& object) {
  if (object.IsInstanceOf(Osky)) return object.GetTag(TagType::Sky);
  // A sun without this parameter counts as one whose colour is free; the same goes for the
  // environment type of a sky below.
  if (object.IsInstanceOf(ObjectType::Sun)) return getValue(object, SunParameter::Realistic, GeData(0)).GetBool();
  constexpr Int32 PLAIN = 0;
  return object.IsInstanceOf(ObjectType::Sky) &&
         getValue(object, SkyObjectParameter::EnvironmentType, GeData(PLAIN)).GetInt32() != PLAIN;
}

}

LightMixBaker::LightMixBaker(BaseDocument& document, Rgb const& color, float intensity, UndoHandleRef undo)
    : mDocument(document),
      mColor(Converter::toVector(color)),
      mIntensity(intensity),
      mIsDisplay(hasDisplayColors(InitRenderStruct(&document))),
      mUndo(undo) {}

// Without an undo handle nothing is recorded. Changes have to be announced before they are made,
// new nodes after they are inserted.
void LightMixBaker::addUndo(Int32 type, BaseList2D& node) const {
  if (mUndo) mUndo->addUndo(type, &node);
}

// --- colours ---

Vector LightMixBaker::toLight(Vector const& stored) const { return changeColorSpace(stored, mIsDisplay, false); }
Vector LightMixBaker::toStored(Vector const& light) const { return changeColorSpace(light, false, mIsDisplay); }

// Where the level is a display value, too, only its product with the colour is light.
LightMixBaker::Strength LightMixBaker::scale(Strength const& old, bool hasDisplayLevel) const {
  Vector const color = toStored(toLight(old.color) * mColor);
  // Here the level is a plain factor. In a document that stores linear colours, colour (0.5, 0.5,
  // 0.5) at level 2, baked with (1, 0.5, 0.5) and intensity 3, becomes (0.5, 0.25, 0.25) at level
  // 6.
  if (!hasDisplayLevel || !mIsDisplay) return {color, old.level * mIntensity};
  constexpr double DARK = 0.001;
  // The level is converted as a grey, so one component is enough.
  double const level = toStored(toLight(Vector(old.level, old.level, old.level)) * mIntensity).x;
  // Below this the division in the next step would blow up the colour, so the colour is scaled on
  // its own.
  if (level <= DARK) return {color, level};
  // Dividing by the new level makes colour times level, both as stored, give exactly the scaled
  // light again.
  return {toStored(toLight(old.color * old.level) * mColor * mIntensity) * (1 / level), level};
}

// --- objects ---

bool LightMixBaker::bake(Stack<BaseObject*> const& objects) {
  Stack<BaseObject*> once;
  for (BaseObject* object : objects)
    if (mBaked.insert(object).second) once.push_back(object);
  // This needs mBaked to hold all objects of the call already: whoever is not in it counts as a
  // foreign wearer, and its materials would be copied without need.
  findForeignMaterials();
  bool isBaked = false;
  // The result is collected with |= so that a success does not keep the remaining objects from
  // being baked.
  for (BaseObject* object : once) isBaked |= bakeObject(*object);
  return isBaked;
}

bool LightMixBaker::bakeObject(BaseObject& object) {
  // The material of a sky object comes before its own colour.
  if (object.IsInstanceOf(ObjectType::Sky) && bakeMaterials(object, true)) return true;
  // This only warns. The intensity is still baked below, and a white mix needs no warning as it
  // changes no colour.
  if (isTinted() && hasFixedColor(object))
    reportWarning("\"" + Converter::convertString(object.GetName()) +
                  "\" has taken over the intensity of the light mix, but its colour cannot be changed.");
  if (object.IsInstanceOf(Osky)) {
    bakeSky(object);
    return true;
  }
  if (bakeTarvLight(object)) return true;
  for (LightParameters const& light : LIGHTS) {
    if (!object.IsInstanceOf(light.type)) continue;
    addUndo(UNDOTYPE::CHANGE_SMALL, object);
    Strength old{getValue(object, light.color, GeData(Vector(1, 1, 1))).GetVector(),
                 getValue(object, light.level, GeData(1.0)).GetFloat()};
    // While the light goes by its temperature, a tint of the stored colour would be lost. So the
    // colour of the temperature becomes the one that is tinted, and the light is switched to RGB.
    // Without a tint the temperature stays in use.
    if (isTinted() && light.temperature && getValue(object, light.useTemperature, GeData(0)).GetBool()) {
      double const kelvin = getValue(object, light.temperature, GeData(6500.0)).GetFloat();
      old.color = toStored(Converter::toVector(getTemperatureColor(kelvin)));
      object.SetParameter(light.useRgb, true);
    }
    Strength const baked = scale(old, false);
    object.SetParameter(light.color, baked.color);
    object.SetParameter(light.level, baked.level);
    return true;
  }
  return bakeMaterials(object, false);
}

// Area lights and suns of Tarv's have their light in its tag. False: this one shines as the host's light does.
bool LightMixBaker::bakeTarvLight(BaseObject& light) {
  using Conversion::Tags::Tarv::LightTag;
  BaseTag* const tag = light.GetType() == Olight ? light.GetTag(LightTag::TYPE) : nullptr;
  if (!tag) return false;
  LightTag values(*tag);
  values.kind.load(*tag);
  if (Conversion::isTarvSun(*tag)) {
    addUndo(UNDOTYPE::CHANGE_SMALL, *tag);
    values.sun.load(*tag);
    Strength const baked = scale({values.sun.color.get(), values.sun.intensity.get()}, false);
    values.sun.color = baked.color;
    values.sun.intensity = baked.level;
    // Both intensities of the sun and that of its sky get the same factor, which keeps their
    // proportions.
    values.sun.intensityForPhysicalCamera = values.sun.intensityForPhysicalCamera.get() * mIntensity;
    values.sun.skyIntensity = values.sun.skyIntensity.get() * mIntensity;
    values.sun.save(*tag);
    if (values.sun.hasSky && isTinted())
      reportWarning("The sky of \"" + Converter::convertString(light.GetName()) +
                    "\" has taken over the intensity of the light mix, but its colour cannot be changed.");
    return true;
  }
  // On false, bakeObject() goes on to the table, where the entry for Olight changes the host's own
  // brightness and colour instead.
  if (values.kind.kind != LightTag::LightKind::Area || !Conversion::allowNewImplicit(&mDocument)) return false;
  addUndo(UNDOTYPE::CHANGE_SMALL, *tag);
  values.common.load(*tag);
  Conversion::setColor(values.common.color, values);
  Strength const baked = scale({values.common.color.get(), values.common.intensity.get()}, false);
  // The baked colour is the light's own, so the preset has to change along with it.
  values.common.colorPreset = LightTag::ColorPreset::Own;
  values.common.color = baked.color;
  values.common.intensity = baked.level;
  values.common.save(*tag);
  return true;
}

void LightMixBaker::bakeSky(BaseObject& sky) {
  // A physical sky has no colour that could be changed.
  if (BaseTag* const tag = sky.GetTag(TagType::Sky)) {
    addUndo(UNDOTYPE::CHANGE_SMALL, *tag);
    tag->SetParameter(SkyParameter::Multiplier,
                      getValue(*tag, SkyParameter::Multiplier, GeData(1.0)).GetFloat() * mIntensity);
    return;
  }
  if (bakeMaterials(sky, true)) return;

  // Its own colour ends at white; what is brighter needs a material.
  enum { OfDocument = 0, Always = 2 };
  addUndo(UNDOTYPE::CHANGE_SMALL, sky);
  Vector const old = ContainerConverter::getObjectColor(sky, &mDocument, CinemaColorProfile::AsStored);
  // The sky has a single colour and no level. It starts at level 1, and the product of both
  // results is written back as the colour.
  Strength const baked = scale({old, 1}, true);
  ObjectColorProperties shown;
  sky.GetColorProperties(&shown);
  shown.mode = Always;
  shown.colour = baked.color * baked.level;
  // The small margin keeps rounding from turning a plain white into a material. In a linear
  // document a white sky at intensity 2 reaches 2 and gets one.
  constexpr float WHITE = 1.000001f;
  if (float(std::max({shown.colour.x, shown.colour.y, shown.colour.z})) > WHITE) {
    BaseMaterial* material = BaseMaterial::Alloc(MaterialType::Light);
    auto* const tag = material ? static_cast<TextureTag*>(sky.MakeTag(NodeType::TextureTag)) : nullptr;
    // The sky's own colour is written last, so without memory it stays as it was.
    if (!tag) return BaseMaterial::Free(material);
    material->SetName(sky.GetName() + "Material");
    material->SetParameter(LightMaterialParameter::Intensity, mIntensity);
    material->SetParameter(LightMaterialParameter::Emission.color, toStored(toLight(old) * mColor));
    mDocument.InsertMaterial(material);
    tag->SetMaterial(material);
    addUndo(UNDOTYPE::NEWOBJ, *tag);
    addUndo(UNDOTYPE::NEWOBJ, *material);
    // From here on the material gives the light, no longer the object's colour.
    shown.mode = OfDocument;
  }
  sky.SetColorProperties(&shown);
}

}
