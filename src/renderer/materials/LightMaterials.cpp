/*
 * Turns light objects into emitting materials, one function for the plugin's own lights and one
 * for the host's. createNubrixLightMaterial reads the light's container, loads an IES profile if
 * asked and may split the result in two, one material for direct view and one for other rays.
 * createCinemaLightMaterial reads single parameters, each with a preset, and converts the host's
 * brightness to radiance.
 */
#include "renderer/materials/LightMaterials.h"

#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "lights/LightParameters.h"
#include "lights/NubrixLight.h"
#include "materials/utils/RawMaterialData.h"
#include "nubrixcore/IesLight.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/AssetHelper.h"
#include "utils/C4DFileInputStream.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

EntityHolder<Io::IesLight> readIesLight(Filename const& documentPath, Filename const& file) {
  Io::C4DFileInputStream stream(documentPath, file);
  // A file with an accessible path is read from there; otherwise its bytes go through memory.
  if (Io::C4DFileInputStream::hasAccessibleFilePath(stream.getFilePath()))
    return Io::createIesLightFromFile(stream.getFilePath());

  // 64 << 20 is 67108864 bytes. The limit also keeps the size within the int that the array below
  // takes.
  constexpr int64_t LARGEST = 64 << 20;
  int64_t const size = stream.getSize();
  if (size > LARGEST) throw Exception("IES file is too big!");
  Array<uint8_t> bytes{int(size)};
  stream.read(bytes.data(), size);
  return Io::createIesLightFromMemory({bytes.data(), size_t(size)});
}

template<class T> T getValue(BaseObject const& object, int id, T preset) {
  // The type of the preset picks the getter, so a caller chooses it by the type of its variable.
  // If GetParameter fails, the preset comes back.
  GeData value;
  if (!const_cast<BaseObject&>(object).GetParameter(DescID(id), value)) return preset;
  if constexpr (std::is_same_v<T, ::Vector>)
    return value.GetVector();
  else if constexpr (std::is_same_v<T, int>)
    return value.GetInt32();
  else
    return T(value.GetFloat());
}

}

EntityHolder<IMaterialHandle> createNubrixLightMaterial(MaterialPool const& pool, ManualRayLight const& rayLight,
                                                        BaseObject const& object) {
  RawMaterialData data;
  data.data = NativeMtlData();
  BaseContainer const* const container = const_cast<BaseObject&>(object).GetDataInstance();
  NubrixLight const* const light =
      object.IsInstanceOf(NubrixLight::PLUGIN_ID) ? object.GetNodeData<NubrixLight>() : nullptr;
  // An object that is not a NubrixLight, or has no container, gets a default native material.
  if (!container || !light) return data.createMaterial();
  BaseContainer const& c = *container;

  // Light
  EmissionData emission;
  emission.color = light->getMultipliedColor();
  if (NubrixLight::isDirectionalityEnabled(c))
    emission.directionality = float(c.GetFloat(LightParameter::Directionality));
  // Lights of a kind other than 0 stay one-sided, whatever their TwoSided setting.
  emission.twoSided = c.GetInt32(LightParameter::Kind) == 0 && c.GetBool(LightParameter::TwoSided);
  emission.shadowless = c.GetBool(LightParameter::Shadowless);
  emission.unsampled = c.GetBool(LightParameter::Unsampled);
  emission.generatesCaustics = c.GetBool(LightParameter::Caustics);
  ExcludedNodes excluded;
  light->GetExcludedNodes(excluded, container);
  emission.excludedNodes = excluded;
  Filename file = c.GetFilename(LightParameter::ProfileFile);
  bool const hasProfile = c.GetBool(LightParameter::UseProfile) && file.IsSet();
  // Depends on the settings alone, not on whether the file can be loaded below.
  rayLight.setMaterialRefresh(hasProfile);
  if (hasProfile) {
    // Without a session there is nothing to resolve the asset with, and the file name is used as
    // it is.
    VideoPostStruct const* const call = pool.getSession() ? pool.getSession()->frameData.videoPostStruct : nullptr;
    if (call) file = AssetHelper::resolveAsset(file, *call);
    // A profile that fails to load is logged and the light goes on without it.
    try {
      emission.iesProfile = readIesLight(pool.getDocument() ? pool.getDocument()->GetDocumentPath() : Filename(), file);
    } catch (std::exception const& error) { logInfo("Failed to load IES profile: %s", error.what()); }
  }

  // Surface
  NativeMtlData native;
  native.diffuse = Rgb();
  native.emission = emission;
  // Just the opacity drops to zero; the emission stays set.
  if (!c.GetBool(LightParameter::VisibleSurface)) {
    CommonMtlData common;
    common.opacity = 0.f;
    native.common = common;
  }
  data.visibility = {true, c.GetBool(LightParameter::VisibleInReflections),
                     c.GetBool(LightParameter::VisibleThroughRefractions), c.GetBool(LightParameter::VisibleDirectly)};
  data.data = native;

  // A directed light would look dark from most sides: the camera sees an evenly glowing surface instead.
  bool const isDirected = emission.iesProfile.get() || emission.directionality.get() > 0;
  if (c.GetBool(LightParameter::VisibleDirectly) && c.GetBool(LightParameter::EvenSurface) && isDirected) {
    RaySwitcherMtlData switcher;
    // Made before the emission is changed, so that it keeps the profile and directionality. The
    // one for direct view is made after both are cleared.
    switcher.normalMaterial = RawMaterialData::createMaterial<NativeMtlHandle>(native);
    emission.directionality = 0.f;
    emission.iesProfile = EntityHolder<Io::IesLight>();
    emission.emissive = true;
    native.emission = emission;
    switcher.directMaterial = RawMaterialData::createMaterial<NativeMtlHandle>(native);
    data.data = switcher;
  }
  return data.createMaterial();
}

EntityHolder<IMaterialHandle> createCinemaLightMaterial(BaseObject const* object) {
  ::Vector colour(1, 1, 1);
  // These values double as presets for a null object or a parameter that cannot be read.
  float brightness = 1, width = 200, height = 200, falloff = 5;
  int oneSided = 1;
  if (object) {
    bool const isDisplay = hasDisplayColors(InitRenderStruct(object->GetDocument()));
    colour = changeColorSpace(getValue(*object, HostLightParameter::Colour, colour), isDisplay, false);
    brightness = getValue(*object, HostLightParameter::Brightness, brightness);
    width = getValue(*object, HostLightParameter::Width, width);
    height = getValue(*object, HostLightParameter::Height, height);
    falloff = getValue(*object, HostLightParameter::Falloff, falloff);
    oneSided = getValue(*object, HostLightParameter::OneSided, oneSided);
  }

  // The host's brightness holds at the falloff distance; the core wants radiance. Host lengths are centimetres.
  constexpr float METRE = 0.01f;
  // Brightness times pi times the squared falloff distance, divided by the area. The presets give
  // 1 * 3.1416 * 0.05 * 0.05 / (2 * 2), about 0.00196. A width or height of zero or less leaves
  // the radiance at 0, which also avoids a division by zero.
  float radiance = 0;
  if (width > 0 && height > 0)
    radiance = brightness * std::numbers::pi_v<float> * (METRE * falloff) * (METRE * falloff) /
               ((METRE * width) * (METRE * height));
  Rgb const color = Converter::toRgb(colour);
  EmissionData emission;
  emission.color = Rgb(color.r * radiance, color.g * radiance, color.b * radiance);
  emission.twoSided = oneSided == 0;
  NativeMtlData native;
  // The surface takes the plain colour; the radiance scales the emission alone.
  native.diffuse = color;
  native.emission = emission;
  return RawMaterialData::createMaterial<NativeMtlHandle>(native);
}

}
