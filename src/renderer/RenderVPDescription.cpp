// Which render settings show, what their menus offer, and which can be edited.
#include "cinema/BaseDraw.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "cinema/PanelKeys.h"
#include "foundation/ExtendedEnum.h"
#include "gui/ExtendedDescription.h"
#include "gui/GlobalPreferences.h"
#include "gui/LinkedFieldGui.h"
#include "kestal/Curve.h"
#include "kestal/Environment.h"
#include "nubrixcore/Types.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "tags/CameraParameters.h"
#include "utils/Converter.h"
#include "utils/PanelEntries.h"

using Kestal::Nubrix::PanelEntries;
using namespace Kestal::Nubrix::RenderParameters;

namespace {

// Values of the menus that others depend on.
constexpr int AUTOMATIC_SOLVER = 2, FULL_PRESET = 2;
// These numbers are what the node's container stores, so changing one would change the meaning of
// saved settings. The same holds for the three enums below.
enum GiMethod { PathTracing = 1, UhdCache = 4, FourKCache = 5, ByPreset = 42 };
enum ApertureShape { Circular = 0, Polygonal = 1, FromImage = 2 };
enum MaskKind { OnlyListed = 1, AllButListed = 2, ObjectBuffer = 4 };
enum DenoiseKind { Denoise = 1, DenoiseWithRadius = 2, GatherData = 4, FastPreview = 5 };

// The solver whose options are shown: one of the two caches, or none.
int getCacheSolver(BaseContainer const& c) {
  // A cache chosen as PrimaryGi wins outright, and SecondaryGi is then not asked. PathTracing (1)
  // with SecondaryGi 5 gives 5. ByPreset reads PresetSecondaryGi, but only with the full preset:
  // with GiPreset 1 the result is 0, whatever PresetSecondaryGi holds.
  if (c.GetInt32(Solver, AUTOMATIC_SOLVER) != AUTOMATIC_SOLVER) return 0;
  int const primary = c.GetInt32(PrimaryGi, ByPreset);
  int method = primary;
  if (primary == ByPreset)
    method = c.GetInt32(GiPreset, FULL_PRESET) == FULL_PRESET ? c.GetInt32(PresetSecondaryGi, PathTracing) : 0;
  else if (primary != UhdCache && primary != FourKCache)
    method = c.GetInt32(SecondaryGi, PathTracing);
  // PathTracing has no group to show, so it ends as 0 like every method that is not a cache.
  return method == UhdCache || method == FourKCache ? method : 0;
}

// The solver's group takes the place of its parent: one title for both.
void showCacheGroup(PanelEntries const& entries, int solver) {
  // Each group is shown or hidden explicitly, whether or not the parent turns out to exist.
  entries.hide(UhdCacheGroup, solver != UhdCache);
  entries.hide(FourKCacheGroup, solver != FourKCache);
  BaseContainer* const parent = entries.get(CacheGroup);
  BaseContainer* const shown = solver ? entries.get(solver == UhdCache ? UhdCacheGroup : FourKCacheGroup) : nullptr;
  // Joining titles takes both entries. With one missing, the parent would stand there without any
  // options under it, so it goes as well.
  if (!shown || !parent) {
    entries.hide(CacheGroup);
    return;
  }
  // Long and short names are joined alike. The group's own name is emptied last, because the
  // parent's new title is built from it.
  for (int key : {DescKey::Name, DescKey::ShortName}) {
    parent->SetString(key, parent->GetString(key) + " " + shown->GetString(key));
    shown->SetString(key, "");
  }
}

void adaptToSettings(PanelEntries const& entries, BaseContainer const& c, BaseDocument* document) {
  using Kestal::Nubrix::GlobalPreferences;
  constexpr int HIDDEN_OPTIONS = 1006;
  showCacheGroup(entries, getCacheSolver(c));
  entries.hide(DevelopmentGroup, !GlobalPreferences::getValue(HIDDEN_OPTIONS).GetBool());
  entries.hide(CausticsHint, !c.GetBool(Caustics));
  // Goes with onParameterSet, which lifts a stored count of 1 to 2 when AdvancedGlare is switched
  // off.
  if (!c.GetBool(AdvancedGlare)) entries.set(StreakCount, DescKey::Minimum, 2);
  // Only ever reveals the button; elsewhere the description's own state stands.
  if (Kestal::isDevelopmentEnviro()) entries.hide(ListRayObjects, false);

  int const aperture = c.GetInt32(Aperture, Circular);
  // A circle needs neither image nor blades, a polygon shows the two blade entries, and an image
  // shows only ApertureImage.
  entries.hide(ApertureImage, aperture == Circular || aperture == Polygonal);
  entries.hide(Blades, aperture == Circular || aperture == FromImage);
  entries.hide(BladeRotation, aperture == Circular || aperture == FromImage);

  // Curves are drawn as they act.
  constexpr int CURVES[][2] = {{Curve0, CurveInterpolation0},
                               {Curve1, CurveInterpolation1},
                               {Curve2, CurveInterpolation2},
                               {Curve3, CurveInterpolation3}};
  for (auto const& [curve, run] : CURVES) {
    using Run = Kestal::Curve::Interpolation;
    // A curve without a stored interpolation is taken as linear.
    auto const chosen = Run(c.GetInt32(run, int(Run::Linear)));
    // Smooth is drawn as cubic and linear as linear; every other kind falls to Bezier, including
    // kinds added later.
    auto const drawn = chosen == Run::Smooth   ? CustomSplineKnotInterpolation::Cubic
                       : chosen == Run::Linear ? CustomSplineKnotInterpolation::Linear
                                               : CustomSplineKnotInterpolation::Bezier;
    entries.set(curve, PanelKey::CurveRun, Int32(drawn));
  }

  int const mask = c.GetInt32(MaskType);
  // Both list kinds use the same entries, whether the list names what is masked or what is left
  // out. Any kind other than these and ObjectBuffer hides all three entries.
  bool const masksByList = mask == OnlyListed || mask == AllButListed;
  entries.hide(MaskId, mask != ObjectBuffer);
  entries.hide(MaskList, !masksByList);
  entries.hide(MaskChildren, !masksByList);

  constexpr int ENVIRONMENT_MAPPINGS[][2] = {{EnvironmentMapping, EnvironmentMaterial},
                                             {CameraMapping, CameraMaterial},
                                             {ReflectionMapping, ReflectionMaterial},
                                             {RefractionMapping, RefractionMaterial}};
  // A mapping has nothing to act on without its material, so its group appears only once the link
  // resolves to one in this document.
  for (auto const& [group, material] : ENVIRONMENT_MAPPINGS)
    entries.hide(group, !c.GetLink(material, document, NodeType::Material));

  entries.followSwitches(c);
  // Comes after followSwitches, so this hiding is the last word on the entry.
  entries.hide(AdaptiveGroups);
}

}

Bool RenderVP::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  using namespace Kestal::Nubrix;
  if (!node || !description || !description->LoadDescription(node->GetType())) return false;
  // The general bounds are set before adaptToSettings narrows the one for StreakCount; in the
  // other order the narrower minimum could be overwritten.
  RenderSettingSynchronizer::setupDescriptionBounds(*description);
  PanelEntries const entries(*description);
  // Menus and linked fields below are set up even when the node has no data to adapt to.
  if (BaseContainer const* c = static_cast<BaseList2D*>(node)->GetDataInstance())
    adaptToSettings(entries, *c, node->GetDocument());
  entries.setChoices<LightSolverType>(LightSolver);
  entries.setChoices<LightSamplingMode>(LightSampling);
  entries.setChoices<EnviroLightType>(EnvironmentSampling);
  entries.setChoices<MapDebugVisualizationMode>(ShownComponent);
  // Hands over findOverridingNode as a callback, to be asked for a field with the container that
  // describes it.
  LinkedFieldGui::initializeLinkedFields(static_cast<BaseList2D*>(node), *description, &findOverridingNode);
  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return VideoPostData::GetDDescription(node, description, flags);
}

// Null means that the render setting itself counts. Otherwise the result is the node whose value
// is used in its place: the camera tag if there is one, or the camera.
BaseList2D* RenderVP::findOverridingNode(ContainerWrapper field) {
  using namespace Kestal::Nubrix;
  constexpr int SETTINGS_NODE = 1;
  // The field's container links to the settings node, and through it leads to the document and its
  // active view. Any missing step on the way ends in null.
  BaseList2D const* const settings = field->GetLink(SETTINGS_NODE, nullptr);
  BaseDocument* const document = settings ? settings->GetDocument() : nullptr;
  BaseDraw const* const view = document ? document->GetActiveView() : nullptr;
  BaseObject* const camera = view ? view->GetSceneCamera(document) : nullptr;
  // The editor camera overrides nothing, so without a scene camera the settings apply.
  if (!camera || camera == view->GetEditorCamera()) return nullptr;

  int const id = field->GetId();
  BaseTag* const tag = camera->GetTag(TagType::Camera);
  // Without a tag, only the three values that the camera object itself holds can replace a
  // setting.
  if (!tag) return id == SensorWidth || id == FocusDistance || id == WhiteBalance ? camera : nullptr;
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties()) {
    if (info.settingsId != id) continue;
    GeData value;
    DescID const parameter(info.tagId);
    // The tag counts only if it has the parameter, can deliver it and has it enabled. A value
    // greyed out in the tag leaves the render setting in force.
    bool const overrides = info.tagId >= 0 && tag->GetParameter(parameter, value) &&
                           tag->GetEnabling(parameter, value, DESCFLAGS_ENABLE(0), nullptr);
    // The first property with this id decides, also when the answer is null; the FocusDistance
    // rule below is then not reached.
    return overrides ? tag : nullptr;
  }
  return id == FocusDistance ? tag : nullptr;  // which shows the camera's own
}

bool RenderVP::isEnabled(Int32 id, BaseContainer const& c) const {
  // A missing Solver entry counts as automatic, the value that Init also gives a new node.
  bool const automatic = c.GetInt32(Solver, AUTOMATIC_SOLVER) == AUTOMATIC_SOLVER;
  // Already includes the automatic mode, so the preset cases below need not ask for it again.
  bool const byPreset = automatic && c.GetInt32(PrimaryGi, ByPreset) == ByPreset;
  auto isOneOf = [](int value, std::initializer_list<int> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
  };
  switch (id) {
    case FilterWidth: {
      constexpr int NO_FILTER = 0, FIXED_WIDTH = 7;
      // Filters 0 and 7 lock the width; any other filter takes it from this field.
      return !isOneOf(c.GetInt32(PixelFilter), {NO_FILTER, FIXED_WIDTH});
    }
    case PrimaryGi:
    case GiSamples:
    case MaxSampleIntensity:
    case LightSolver:
    case LightSampling:
      return automatic;
    case SecondaryGi:
      // PrimaryGi has no fallback here, so a missing entry gives 0 and stays locked, while
      // byPreset takes the same entry as ByPreset. The two cases are thus never editable together.
      return automatic && c.GetInt32(PrimaryGi) == PathTracing;
    case GiPreset:
      return byPreset;
    case PresetSecondaryGi:
      // One step deeper than GiPreset: this needs the full preset too, just as getCacheSolver does
      // before it reads the value.
      return byPreset && c.GetInt32(GiPreset, FULL_PRESET) == FULL_PRESET;
    case DisplacementPixels:
      // The fallbacks differ so that without stored entries exactly one of the two sizes is
      // editable, the one measured on screen.
      return c.GetBool(DisplacementByScreenSize, true);
    case DisplacementWorldSize:
      return c.GetBool(DisplacementInWorldSize);
    case OverrideDisplacement:
    case OverrideLights:
    case OverrideGlass:
    case OverrideForeign:
      return c.GetBool(OverrideOn);
    case DenoiseAmount:
    case RemoveFireflies:
      // Lists the active modes one by one, so 0 or an unknown mode locks both fields.
      return isOneOf(c.GetInt32(DenoiseMode), {Denoise, DenoiseWithRadius, GatherData, FastPreview});
    case DenoiseRadius:
      return c.GetInt32(DenoiseMode) == DenoiseWithRadius;
    case MotionSegments:
    case FrameOffset:
    case GeometrySegments:
      // Either kind of blur is enough, since the fields serve both.
      return c.GetBool(CameraBlur) || c.GetBool(ObjectBlur);
    case CausticsInReflections:
    case EnvironmentCaustics:
    case CausticElements:
      return c.GetBool(Caustics);
    case Exposure:
      return !c.GetBool(PhotographicExposure);
    case BloomSize:
      // Reversed on purpose of use: BloomSize belongs to the simple glare and is locked once
      // AdvancedGlare is on.
      return !c.GetBool(AdvancedGlare);
    case TeamRenderInterval:
    case TeamRenderPacketSize: {
      constexpr int AUTOMATIC = 1, ARBITRATED_AUTOMATIC = 3;
      // Modes 1 and 3 lock both fields, as does a missing entry, which counts as 1. A new node
      // starts with 1 and so shows its interval of 5 and packet size of 64 locked.
      return !isOneOf(c.GetInt32(TeamRenderMode, AUTOMATIC), {AUTOMATIC, ARBITRATED_AUTOMATIC});
    }
    // A setting without a rule here is always editable, so a new dependent setting needs a case of
    // its own.
    default:
      return true;
  }
}
