/*
 * Carries the parameters of a sky between a node's container and the core's SkyMapData, with
 * colours linear on the core's side and as the node keeps them on the other. It also lends the sky
 * tag's description to other nodes and finds the sun of a sky. A sun found through getSunForNode()
 * is turned into a direction and a flux; if there is none, the copy that includeSunParams() stored
 * in the node takes its place. The flux depends on the turbidity and altitude in the SkyMapData,
 * so readSkyParams() has to fill these before fillSunParamsForNode() is called.
 */
#include "lights/NubrixSkyUi.h"

#include <atomic>

#include "cinema/BaseDocument.h"
#include "conversion/scene/Environment.h"
#include "lights/NubrixSun.h"
#include "lights/SkyParameters.h"
#include "lights/SunParameters.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace SkyParameter;

namespace {

using Model = SkyMap::Model;
constexpr double MILLIMETRES = 1000;  // in a metre, the unit of the atmosphere

// Whether a node keeps its colours as they are displayed. A node that is in no document yet will come into one that
// does.
bool keepsDisplayColors(BaseDocument* document, CinemaColorProfile profile) {
  InitRenderStruct const scene(document);
  switch (profile) {
    case CinemaColorProfile::Linear:
      return false;
    case CinemaColorProfile::AsStored:
      return !document || hasDisplayColors(scene);
    case CinemaColorProfile::Document:
      return !scene.linearWorkflow;
    case CinemaColorProfile::SRgb:
      return true;
  }
  return true;
}

}

// A node without a container yields default data with up and sun both pointing along +y. The sun
// is only preset here; fillSunParamsForNode() supplies the real one. The caller names the id of
// the multiplier because nodes keep it in different places.
SkyMap::SkyMapData NubrixSkyUi::readSkyParams(BaseList2D* node, Int32 multiplierId, CinemaColorProfile profile) {
  SkyMap::SkyMapData data;
  data.dirUp = data.sun.dirTo = Dir(0, 1, 0);
  ConstContainerWrapper const container = ContainerWrapper(node);
  if (!container) return data;
  BaseDocument* const document = node->GetDocument();
  bool const isDisplay = keepsDisplayColors(document, profile);
  auto const getReal = [&](Int32 id) { return float(container->GetFloat(id)); };
  auto const getColor = [&](Int32 id) {
    return Converter::toRgb(changeColorSpace(container->GetVector(id), isDisplay, false));
  };

  Int32 const model = container->GetInt32(SkyModel);
  // The stored number is checked before the cast, so one outside the known models becomes hosek
  // instead of an invalid enum value.
  data.mode = model >= int(Model::preetham) && model <= int(Model::prg) ? Model(model) : Model::hosek;
  data.multiplier = getReal(multiplierId);
  data.horizonBlur = getReal(HorizonBlur);
  data.skyAffectGround = container->GetBool(SkyLightsGround);
  data.groundColor = getColor(GroundColor);
  data.turbidity = getReal(Turbidity);
  data.razovovi.sunGlow = getReal(SunGlow);
  data.razovovi.sunSideGlow = getReal(SideGlow);
  data.razovovi.horizon = getColor(Horizon);
  data.razovovi.zenith = getColor(Zenith);
  data.prg.altitude = getReal(Altitude);
  data.prg.enableVolumeShader = container->GetBool(Atmosphere);
  // Turns document units into metres. If a document unit is 10 mm, the factor is 10 / 1000 = 0.01
  // and a stored scale of 200 is read as 2. writeSkyParams() applies the inverse.
  data.prg.volumeShaderScale = float(getDocumentToMmUnitScale(document) / MILLIMETRES) * getReal(AtmosphereScale);

  // The improved model stays only if its data is available. Otherwise just the mode changes, and
  // the other values stay as they were read.
  if (data.mode.get() != Model::prg || SkyMap::isPrgSkyAvailable()) return data;
  data.mode = Model::hosek;
  static std::atomic<bool> wasReported = false;
  // The exchange reads and sets the flag in one step, so among several threads reading skies at
  // once only one gives the warning.
  if (!wasReported.exchange(true))
    reportWarning(
        "\"Improved\" sky model was selected, however the required data is missing - re-running Nubrix installer "
        "should fix this issue. Switching to legacy \"Hosek & Wilkie\" model for now.");
  return data;
}

// The reverse of readSkyParams(). Colour space and unit are those of the document of the node
// written to, so values read from a node in one document arrive converted in another. The sun is
// not written, neither its link nor its direction.
void NubrixSkyUi::writeSkyParams(SkyMap::SkyMapData const& data, BaseList2D* node, CinemaColorProfile profile,
                                 Int32 multiplierId) {
  ContainerWrapper const container(node);
  if (!container) return;
  BaseDocument* const document = node->GetDocument();
  bool const isDisplay = keepsDisplayColors(document, profile);
  auto const setColor = [&](Int32 id, Rgb const& color) {
    container->SetVector(id, changeColorSpace(Converter::toVector(color), false, isDisplay));
  };

  container->SetInt32(SkyModel, int(data.mode.get()));
  container->SetFloat(multiplierId, data.multiplier.get());
  container->SetFloat(HorizonBlur, data.horizonBlur.get());
  container->SetBool(SkyLightsGround, data.skyAffectGround.get());
  setColor(GroundColor, data.groundColor.get());
  container->SetFloat(Turbidity, data.turbidity.get());
  container->SetFloat(SunGlow, data.razovovi.sunGlow.get());
  container->SetFloat(SideGlow, data.razovovi.sunSideGlow.get());
  setColor(Horizon, data.razovovi.horizon.get());
  setColor(Zenith, data.razovovi.zenith.get());
  container->SetFloat(Altitude, data.prg.altitude.get());
  bool const hasAtmosphere = data.prg.enableVolumeShader.get();
  container->SetBool(Atmosphere, hasAtmosphere);
  // Converts metres back to document units: 2 with a unit of 10 mm gives 1000 / 10 * 2 = 200. With
  // the atmosphere off the scale is set to 1, whatever the data holds.
  container->SetFloat(
      AtmosphereScale,
      hasAtmosphere ? MILLIMETRES / getDocumentToMmUnitScale(document) * data.prg.volumeShaderScale.get() : 1);
}

// --- Descriptions

bool NubrixSkyUi::fillSkyDescription(Description& description, Int32 creatorId, Int32 parentGroupId,
                                     bool skipMultiplier) {
  constexpr Int32 TAG_GROUP = 803;
  DescID parent({parentGroupId, DataType::Group, creatorId});
  description.CompleteId(parent);
  Description ofTag;
  // When the host asks for a single parameter, the request is passed on, so that the tag's
  // description need not be loaded in full.
  if (DescID const* const single = description.GetSingleId()) ofTag.SetSingleId(*single);
  if (!ofTag.LoadDescription(TagType::Sky)) return false;

  BaseContainer* entry = nullptr;
  DescID id, group;
  for (ofTag.BrowseInit(); ofTag.GetNext(&entry, id, group);) {
    // The rest belongs to every tag.
    if (id[0].creator != TagType::Sky || (skipMultiplier && id[0].id == Multiplier)) continue;
    // Only the creator is exchanged and the number stays. The values therefore lie under the same
    // ids in every node that borrows them, which is what lets readSkyParams() serve them all.
    auto const own = [&](IdLevel level) {
      level.creator = creatorId;
      return DescID(level);
    };
    // What lies directly in the tag's own main group moves to the caller's group. Other groups are
    // kept, under the new creator.
    description.AddParameter(own(id[0]), *entry, group[0].id == TAG_GROUP ? parent : own(group[0]));
  }
  return true;
}

void NubrixSkyUi::handleDescriptionVisibility(Description& description, ConstContainerWrapper const& container,
                                              Int32 nodeType) {
  constexpr double HIGHEST_IMPROVED_TURBIDITY = 5;
  // Without a container, -1 matches no model, so every row that depends on the model is hidden.
  Int32 const model = container ? container->GetInt32(SkyModel) : -1;
  bool const isPainted = model == int(Model::razovovi), isImproved = model == int(Model::prg),
             isSkyObject = nodeType == ObjectType::Sky;
  struct {
    Int32 id;
    bool isShown;
  } const rows[] = {{Zenith, isPainted},
                    {Horizon, isPainted},
                    {SunGlow, isPainted},
                    {SideGlow, isPainted},
                    {Turbidity, isImproved || model == int(Model::hosek)},
                    {Altitude, isImproved},
                    {SunLinkMode, isSkyObject},
                    {Atmosphere, isImproved && isSkyObject},
                    {AtmosphereScale, isImproved && isSkyObject}};
  PanelEntries const entries(description);
  for (auto const& [id, isShown] : rows) entries.show(id, isShown);
  // Only the improved model narrows the range of the turbidity; for the others the description's
  // own maximum stands.
  if (isImproved) entries.set(Turbidity, DescKey::Maximum, HIGHEST_IMPROVED_TURBIDITY);
}

// --- The sun of a sky

BaseObject* NubrixSkyUi::getSunForNode(BaseList2D* node, Optional<BaseObject*> const& fallback) {
  ConstContainerWrapper const container = ContainerWrapper(node);
  // A node outside a document has no sun here, not even the fallback.
  BaseDocument* const document = container ? node->GetDocument() : nullptr;
  if (!document) return nullptr;
  BaseObject* const linked = container->GetObjectLink(SunLink, document);
  if (linked && Conversion::Environment::isSun(*linked)) return linked;
  return fallback ? *fallback : Conversion::Environment::collectAllSuns(*document, nullptr);
}

// Presets a sun straight up with no flux, which is the result when neither a sun nor a stored copy
// is found.
void NubrixSkyUi::fillSunParamsForNode(BaseList2D* node, Optional<BaseObject*> const& fallback,
                                       SkyMap::SkyMapData& sky) {
  sky.sun.dirTo = Dir(0, 1, 0);
  sky.sun.totalFlux = Rgb();
  if (BaseObject* const object = getSunForNode(node, fallback)) {
    Sun sun;
    Conversion::Environment::sunData(*object, sun);
    NubrixSun::fillSunParamsForSky(sun, sky);
    return;
  }
  ConstContainerWrapper const container = ContainerWrapper(node);
  if (BaseContainer const* const included = container ? container->FindContainer(IncludedSun) : nullptr)
    NubrixSun::fillSunParamsForSky(included, node->GetDocument(), sky);
}

void NubrixSkyUi::includeSunParams(BaseList2D* node, double intensityScale, BaseObject* sun) {
  // What a sky needs of a sun, beside its intensity.
  namespace S = SunParameter;
  constexpr Int32 PARAMETERS[] = {S::Direction,      S::Realistic,         S::UseRgb,
                                  S::UseTemperature, S::Temperature,       S::Textured,
                                  S::Color,          S::OffersFormerColor, S::FormerColor};
  // A null sun becomes an empty Optional, so that the search goes on to the document's suns.
  // Passed on as a null fallback it would end the search. A sun linked in the node goes before the
  // one given.
  BaseObject* const object = getSunForNode(node, sun ? Optional<BaseObject*>(sun) : Optional<BaseObject*>());
  ContainerWrapper const container(node);
  // The given sun is used directly if the search finds none, as for a node that is in no document.
  ConstContainerWrapper const source = ContainerWrapper(object ? object : sun);
  if (!container || !source) return;
  BaseContainer included;
  // Parameters the sun does not hold are left out, so that whoever reads the copy applies its own
  // defaults, such as straight up for a missing direction.
  for (Int32 const id : PARAMETERS)
    if (source->GetType(id)) included.SetData(id, source->GetData(id));
  // A missing intensity counts as 1, so a scale of 0.05 then stores 0.05.
  included.SetFloat(S::Intensity, float(source->GetFloat(S::Intensity, 1) * intensityScale));
  container->SetContainer(IncludedSun, included);
}

}
