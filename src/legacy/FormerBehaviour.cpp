// Where the renderer behaves otherwise than it did, old documents keep the behaviour that they were made with.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/VideoPostData.h"
#include "legacy/FormerSettings.h"
#include "legacy/Legacy.h"
#include "lights/NubrixLight.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/SkinMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "tags/CameraParameters.h"
#include "utils/InstanceWrapper.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix::Legacy {

namespace {

using namespace RenderParameters;
using Questions = Stack<BackwardCompatibilityDialog::QuestionInfo>;
using Objects = Detail::C4DNodeIterator<BaseObject>;

// Titles of questions in the plug-in's strings; the next string is the question.
constexpr Int32 AutoBumpQuestion = 1570, MediaQuestion = 1572, LightColourQuestion = 1574, DisplacementQuestion = 1576;

// Writes the value into every render setting of the document, not just the active one. In each,
// only the first renderer post is changed, and settings that use another renderer are passed over.
void updateAllRenderSettings(BaseDocument& document, Int32 id, Int32 value) {
  for (Detail::C4DNodeIterator<RenderData> settings(document.GetFirstRenderData()); settings; ++settings) {
    BaseVideoPost* post = (*settings)->GetFirstVideoPost();
    while (post && post->GetType() != VideoPostType::Renderer) post = post->GetNext();
    if (post) post->GetDataInstance()->SetInt32(id, value);
  }
}

// Asks whether a value is stored at all, not which one: 0 and 1 both count as decided. As a step
// writes to all render settings at once, the next setting of the same document finds itself
// decided and does not ask again.
bool isDecided(BaseVideoPost& renderer, Int32 id) {
  return renderer.GetDataInstance()->GetType(id) == DataType::Integer;
}

// All settings keep the former behaviour, until the user decides otherwise.
void keepFormer(BaseDocument& document, Int32 id, Int32 titleId, Questions& questions) {
  // The former behaviour is in force from here on, even if the question is never shown.
  updateAllRenderSettings(document, id, 1);
  // The answer runs later and holds the document by reference, so the document must outlive the
  // list of questions.
  questions.push_back({titleId, titleId + 1, [&document, id] { updateAllRenderSettings(document, id, 0); }});
}

// Camera tags have their own switches now.
void convertCameraOverrides(BaseDocument& document, BaseVideoPost& renderer, Questions&) {
  namespace Tag = CameraTagParameter;
  using namespace FormerSettings;
  // One old switch can feed several new ones: the post-process switch goes to four overrides of
  // the tag, the other two to one each.
  constexpr struct {
    Int32 switchId, tagId;
  } SWITCHES[] = {
      {CamerasPostProcess, Tag::OverrideToneMapping},
      {CamerasPostProcess, Tag::OverrideExposure},
      {CamerasPostProcess, Tag::OverrideVignette},
      {CamerasPostProcess, Tag::OverrideBloomGlare},
      {CamerasExpose, Tag::ExposureOn},
      {CamerasFocus, Tag::DofOn},
  };
  // The tags belong to the document and not to a render setting, so only the active setting may
  // write them. Otherwise the setting converted last would decide for all cameras.
  RenderData* const active = document.GetActiveRenderData();
  BaseVideoPost* post = active ? active->GetFirstVideoPost() : nullptr;
  while (post && post != &renderer) post = post->GetNext();
  // A renderer outside the active setting leaves the tags alone and keeps its old switches.
  if (!post) return;

  BaseContainer& c = *renderer.GetDataInstance();
  for (Objects object(document.GetFirstObject()); object; ++object)
    for (BaseTag* tag = (*object)->GetFirstTag(); tag; tag = tag->GetNext())
      if (tag->GetType() == TagType::Camera)
        for (auto const& [switchId, tagId] : SWITCHES) tag->SetParameter(tagId, GeData(c.GetBool(switchId)));
  // The old switches go only after the last tag is done, since each tag reads them; removed
  // earlier, they would read as false.
  for (auto const& [switchId, tagId] : SWITCHES) c.Remove(switchId);
}

// Displacement was coarser: what it left out is bump now.
void convertDisplacementToAutobump(BaseDocument& document, BaseVideoPost& renderer, Questions& questions) {
  // Used either at once or as the answer to the question. It holds the renderer by reference,
  // which must still exist by then.
  auto const useBump = [&renderer] {
    constexpr double COARSER = 1.5;
    BaseContainer& c = *renderer.GetDataInstance();
    // Both sizes grow by half, so an edge length of 4 pixels becomes 6; bump then takes over the
    // detail that this loses.
    for (Int32 const id : {DisplacementPixels, DisplacementWorldSize}) c.SetFloat(id, c.GetFloat(id) * COARSER);
    c.SetBool(AutoBump, true);
    EventAdd();
  };
  BaseMaterial* material = document.GetFirstMaterial();
  // Stops at the first general material with displacement on, as one is enough to make the
  // question worthwhile.
  while (material && !(material->GetType() == MaterialType::General &&
                       material->GetDataInstance()->GetBool(GeneralMaterial::DisplacementOn)))
    material = material->GetNext();
  // Without such a material the coarser setting changes nothing that the search looks for, so the
  // new way is taken without asking.
  if (!material) return useBump();
  // Until the user agrees, bump stays off and the sizes stay as they are.
  renderer.GetDataInstance()->SetBool(AutoBump, false);
  questions.push_back({AutoBumpQuestion, AutoBumpQuestion + 1, useBump});
}

void convertLegacyMediumResolving(BaseDocument& document, BaseVideoPost& renderer, Questions& questions) {
  // Unlike the steps for lights and stacked displacement, this one does not search the scene, so
  // an undecided document always gets the question.
  if (!isDecided(renderer, LegacyMedia)) keepFormer(document, LegacyMedia, MediaQuestion, questions);
}

// --- lights took the display colour of what shows them ---

::Vector getDisplayColor(BaseObject& object) {
  ObjectColorProperties display;
  object.GetColorProperties(&display);
  return display.colour;
}

bool isDifferent(::Vector const& a, ::Vector const& b) {
  // Compared with the squared distance, so colours may lie about 0.003 apart. A difference of
  // 0.003 in one channel gives 0.000009 and counts as equal, 0.004 gives 0.000016 and counts as
  // different.
  constexpr double LEAST = 1e-5;
  ::Vector const d = a - b;
  return d.x * d.x + d.y * d.y + d.z * d.z > LEAST;
}

// Whether a light looks otherwise in a copy than by itself.
bool hasRecoloredLight(BaseDocument& document) {
  // Lights and instances are gathered first and compared afterwards, because an instance can come
  // before or after the light that it shows. Several instances may show the same object, hence the
  // multimap.
  Stack<BaseObject*> lights;
  std::unordered_multimap<BaseObject*, ::Vector> instances;  // colours, by what is shown
  for (Objects object(document.GetFirstObject()); object; ++object) {
    BaseContainer const& c = *(*object)->GetDataInstance();
    // Only instances whose mode is off are gathered; the others do not count as a recoloured copy.
    if ((*object)->GetType() == Oinstance && !c.GetBool(InstanceParameter::Mode)) {
      if (BaseObject* const shown = c.GetObjectLink(InstanceParameter::LinkedObject, &document))
        instances.insert({shown, getDisplayColor(**object)});
    } else if ((*object)->GetType() == ObjectType::Light && (*object)->GetNodeData<NubrixLight>()->v3LegacyCheck()) {
      lights.push_back(*object);
    }
  }

  for (BaseObject* const light : lights) {
    ::Vector const color = getDisplayColor(*light);
    // Climbs from the light through all its parents, since a copy of a group also shows the lights
    // inside it.
    for (BaseObject* shown = light; shown; shown = shown->GetUp()) {
      // Below a cloner the light's colour is compared with white, below an array with the array's
      // own display colour, and for instances with the colour of each one.
      bool const isCloned = shown->GetType() == NodeType::Cloner && isDifferent(color, {1, 1, 1});
      bool const isInArray = shown->GetType() == Oarray && isDifferent(color, getDisplayColor(*shown));
      auto const [first, last] = instances.equal_range(shown);
      if (isCloned || isInArray ||
          std::any_of(first, last, [&](auto const& instance) { return isDifferent(color, instance.second); }))
        return true;
    }
  }
  return false;
}

void convertLegacyLightInstancesColorResolution(BaseDocument& document, BaseVideoPost& renderer, Questions& questions) {
  // A stored value, be it from the user or from this step on another render setting, must not be
  // overwritten.
  if (isDecided(renderer, LightsInDisplayColour)) return;
  // A scene that would look the same either way gets the new behaviour without a question. The 0
  // is still written, as it marks the setting as decided.
  if (hasRecoloredLight(document))
    keepFormer(document, LightsInDisplayColour, LightColourQuestion, questions);
  else
    updateAllRenderSettings(document, LightsInDisplayColour, 0);
}

// --- of several displacements on an object only one counted ---

bool isDisplaced(BaseMaterial& material) {
  // The host's standard material keeps displacement as a channel state, while the two materials of
  // the plug-in have it as a switch in their container.
  constexpr Int32 DISPLACEMENT = 11;  // channel of the host's material
  BaseContainer const& c = *material.GetDataInstance();
  switch (material.GetType()) {
    case MaterialType::General:
      return c.GetBool(GeneralMaterial::DisplacementOn);
    case MaterialType::Skin:
      return c.GetBool(SkinMaterialParameter::DisplacementOn);
    case NodeType::StandardMaterial:
      return material.GetChannelState(DISPLACEMENT);
    default:
      return false;
  }
}

// The first material of an object may be displaced, but none above it.
bool hasStackedDisplacement(BaseDocument& document) {
  for (Objects object(document.GetFirstObject()); object; ++object) {
    bool isFirst = true;
    for (BaseTag* tag = (*object)->GetFirstTag(); tag; tag = tag->GetNext()) {
      // The order of the two tests matters: other kinds of tags must not use up isFirst. With the
      // tags texture A, phong, texture B, only A is skipped as the first, and B is tested.
      if (tag->GetType() != NodeType::TextureTag || std::exchange(isFirst, false)) continue;
      // A texture tag may have no material, and then it does not count as displaced, though it can
      // still be the first.
      BaseMaterial* const material = static_cast<TextureTag*>(tag)->GetMaterial();
      if (material && isDisplaced(*material)) return true;
    }
  }
  return false;
}

void convertLegacyDisplacementStacking(BaseDocument& document, BaseVideoPost& renderer, Questions& questions) {
  // Follows the same pattern as the step for light colours: leave a decided setting, ask only if
  // the scene is affected, else store 0.
  if (isDecided(renderer, GroupDisplacementMode)) return;
  if (hasStackedDisplacement(document))
    keepFormer(document, GroupDisplacementMode, DisplacementQuestion, questions);
  else
    updateAllRenderSettings(document, GroupDisplacementMode, 0);
}

// Glare as cameras have it needs the advanced one.
void switchGlareOfCameras(BaseDocument& document, BaseVideoPost& renderer, Questions&) {
  BaseContainer& c = *renderer.GetDataInstance();
  // The loop ends as soon as the advanced glare is on, so nothing is searched if it was on from
  // the start.
  for (Objects object(document.GetFirstObject()); object && !c.GetBool(AdvancedGlare); ++object) {
    BaseTag* const tag = (*object)->GetType() == Ocamera ? (*object)->GetTag(TagType::Camera) : nullptr;
    // Both are needed: the camera must override the glare, and its glare must itself be on.
    if (tag && tag->GetDataInstance()->GetBool(CameraTagParameter::OverrideBloomGlare) &&
        tag->GetDataInstance()->GetBool(CameraTagParameter::BloomGlare))
      c.SetBool(AdvancedGlare, true);
  }
}

// What changed after a level, in the order of time: settings of that level and older ones take the step.
constexpr struct {
  // The last level that still needs the step. Settings of level 10 skip the first two steps and
  // take the four from 10 on. The order also counts within one run: the first step sets the glare
  // override on camera tags, which the last one looks at.
  int level;
  void (*apply)(BaseDocument&, BaseVideoPost&, Questions&);
} STEPS[] = {
    {3, convertCameraOverrides},
    {9, convertDisplacementToAutobump},
    {10, convertLegacyMediumResolving},
    {11, convertLegacyLightInstancesColorResolution},
    {12, convertLegacyDisplacementStacking},
    {16, switchGlareOfCameras},
};

}

// Changes the document right away and returns only what is left for the user to decide, so a
// caller may drop the questions and keep the former look.
Questions keepFormerBehaviour(BaseDocument& document, BaseVideoPost& renderer, int level) {
  Questions questions;
  for (auto const& step : STEPS)
    if (level <= step.level) step.apply(document, renderer, questions);
  return questions;
}

// The conversion runs in any case and only the dialog depends on the conditions. It needs the main
// thread and a plug-in that may show windows; without it, the former behaviour set by the steps
// remains. The dialog is modal, so the document and renderer that the answers refer to are still
// those of this call.
void convertRenderVPDelayed(BaseDocument& document, BaseVideoPost& renderer, int level, bool askUser) {
  Questions const questions = keepFormerBehaviour(document, renderer, level);
  if (!questions.empty() && askUser && GeIsMainThread() && getNubrixPlugin()->isUiAllowed())
    BackwardCompatibilityDialog::executeModal(questions);
}

}
