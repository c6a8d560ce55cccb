/*
 * Keeps the light mix of a rendered picture and the light-select passes of the document in step,
 * in both directions. initialize() and attach() remember in mRendered which passes the picture has
 * and how much of the mix its lights already contained; followDocument() brings later edits of the
 * document to the settings, and saveToMultipass() takes edits of the settings to the document.
 * Lists of values have one entry per pass, in the order of the picture, and a last one for the
 * rest, which is kept at the scene hook. bake() moves the mix of one pass into the lights
 * themselves. Since picture and document may then differ in what is baked, values that cross
 * between them are corrected by Baked::since().
 */
#include "renderer/utils/LightMixProperties.h"

#include <algorithm>
#include <unordered_set>

#include "app/Plugin.h"
#include "cinema/Animation.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderDocument.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "lights/LightChecks.h"
#include "nubrixcore/SettingIds.h"
#include "nubrixui/PictureLook.h"
#include "renderer/Multipass.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/C4DSky.h"
#include "renderer/utils/LightMixBaker.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using Multipass::NubrixMultipassHook;
namespace Parameter = Multipass::LightSelectParameter;

namespace {

struct MixSetting {
  int coreId;
  Int32 parameter;
};
// These three settings are saved and compared entry by entry. Edits of other settings are ignored
// by save() and findEditedGroups().
constexpr MixSetting SETTINGS[] = {{Setting::LightMixOn, Parameter::On},
                                   {Setting::LightMixIntensity, Parameter::Intensity},
                                   {Setting::LightMixColor, Parameter::Color}};

// Render passes that are off have no part in the mix.
Stack<BaseList2D*> findRenderedPasses(BaseDocument const& document) {
  // The order found here becomes the order of the entries in all lists of the mix.
  Stack<BaseList2D*> found;
  Multipass::PassInterfaceIterator pass(NubrixMultipassHook::getActiveMultipassHead(document));
  while (auto const* passInterface = pass.nextInterface())
    if (passInterface->getType() == Multipass::RenderPassType::LightSelect) found.push_back(pass.getNode());
  return found;
}

// Those that have these names, in their order; an empty one for each that is missing.
Stack<GeMarker> findPasses(BaseDocument const& document, Stack<String> const& names) {
  Stack<BaseList2D*> rest = findRenderedPasses(document);
  Stack<GeMarker> found;
  for (String const& name : names) {
    found.push_back(GeMarker());
    for (int i = 0; i < rest.size(); ++i) {
      if (Converter::convertString(rest[i]->GetName()) != name) continue;
      found.back() = rest[i]->GetMarker();
      // A pass that has been matched is taken out, so equal names find different passes: of two
      // called "Key", the first name gets the first and the second name the second.
      rest.erase(i);
      break;
    }
  }
  return found;
}

void warnOfBlackPasses(Stack<BaseList2D*> const& passes) {
  constexpr int MOST = 64;  // of the core
  String names;
  // The first 64 have the indices 0 to 63. With 66 passes, those at 64 and 65 are named.
  for (int i = MOST; i < passes.size(); ++i)
    names = (names.empty() ? String() : names + ", ") + Converter::convertString(passes[i]->GetName());
  if (!names.empty()) reportWarning("Only 64 light-select passes are rendered. These stay black: " + names);
}

// Brings the values of all three settings into one type that can be compared and stored, so that
// callers need not know which setting it is.
Stack<GeData> toHostValues(Property const& values) {
  Stack<GeData> converted;  // the lists of other types are empty
  for (bool const on : values.toBoolArray()) converted.push_back(GeData(Int32(on)));
  for (float const intensity : values.toFloatArray()) converted.push_back(GeData(Float(intensity)));
  for (Rgb const& color : values.toRgbArray()) converted.push_back(GeData(Vector(color.r, color.g, color.b)));
  return converted;
}

// Leaves alone what is the same, so that a render alone changes no document.
void store(BaseList2D& node, Int32 parameter, GeData const& value, UndoHandle& undo) {
  BaseContainer& c = *node.GetDataInstance();
  bool const isIntensity = parameter == Parameter::Intensity || parameter == Parameter::BakedIntensity;
  // A parameter that was never set counts as its neutral value: on, 1 or white. Storing intensity
  // 1 in a fresh pass therefore leaves no undo step and no dirty flag.
  GeData const neutral = parameter == Parameter::On ? GeData(1) : isIntensity ? GeData(1.0) : GeData(Vector(1, 1, 1));
  if ((c.GetType(parameter) == DataType::None ? neutral : c.GetData(parameter)) == value) return;
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &node);
  c.SetData(parameter, value);
  node.SetDirty(Dirty::Data);
}

// Unlike findRenderedPasses() this also gives passes that are switched off. They have to be found
// to keep their values in step after a render. The result is empty if the list does not answer.
Stack<BaseList2D*> getAllPasses(BaseList2D& list) {
  Stack<BaseList2D*> passes;
  RetrievePrivateData answer;
  if (!list.Message(NodeMessage::PrivateData, &answer) || !answer.data) return passes;
  GeListNode* const first = static_cast<GeListHead*>(answer.data)->GetFirst();
  for (Detail::C4DNodeIterator<GeListNode> node(first); node; ++node) passes.push_back(static_cast<BaseList2D*>(*node));
  return passes;
}

// From 2 to 6 the factor is 3. From 0 no factor leads anywhere, so it is 1, which also avoids the
// division by zero.
double getFactor(double former, double now) { return former == 0 ? 1 : now / former; }  // nothing lights darkness

// Null when the session has no document or its document cannot be found any more, so callers have
// to check.
BaseDocument* findUserDocument() {
  Optional<GeMarker> const marker = getNubrixPlugin()->globalSession->getDocumentMarker();
  return marker ? Converter::findDocumentByMarker(*marker) : nullptr;
}

// Taken before and after an operation, two of these sets show which materials it has added.
std::unordered_set<BaseMaterial*> getMaterials(BaseDocument const& document) {
  std::unordered_set<BaseMaterial*> materials;
  for (BaseMaterial* material = document.GetFirstMaterial(); material; material = material->GetNext())
    materials.insert(material);
  return materials;
}

// What the instance gives to what it shows: its place over time, and its tags where the original has none of the kind.
void handDown(BaseObject& instance, BaseObject& copy) {
  constexpr Int32 POSITION = 903, SCALE = 905;
  auto const isPlace = [](AnimationCurve const& curve) {
    return curve.id[0].id >= POSITION && curve.id[0].id <= SCALE;
  };
  std::vector<AnimationCurve> curves = GetAnimation(copy);
  // The copy's own curves from POSITION to SCALE make way for those of the instance. Its other
  // animation stays.
  std::erase_if(curves, isPlace);
  std::ranges::copy_if(GetAnimation(instance), std::back_inserter(curves), isPlace);
  SetAnimation(copy, std::move(curves));

  // The clones are collected first and inserted afterwards. If they went in at once, the first of
  // two texture tags would make the copy have that kind, and the second would be left out.
  Stack<BaseTag*> added;
  for (BaseTag* tag = instance.GetFirstTag(); tag; tag = tag->GetNext())
    if (!copy.GetTag(tag->GetType()))
      if (auto* const own = static_cast<BaseTag*>(tag->GetClone(COPYFLAGS::None))) added.push_back(own);
  BaseTag* former = nullptr;
  for (BaseTag* tag : added) {
    copy.InsertTag(tag, former);
    former = tag;
  }
}

// An instance shares its lights with others, so copies of them take its place, also in the lists of the passes. Empty:
// it shows none.
Stack<BaseObject*> replaceWithCopies(BaseDocument& document, BaseObject& instance, UndoHandle& undo) {
  // This comes before any change, so an instance without light stays in the scene untouched.
  if (!isLightNode(&instance, {}, Flags(LightCheckFlags::ResolveInstances) | LightCheckFlags::IgnoreVisibility))
    return {};
  // Has to be taken before the replacement, or the new materials could not be told from the old
  // ones for the undo steps.
  std::unordered_set<BaseMaterial*> const former = getMaterials(document);
  auto* const copy = static_cast<BaseObject*>(replaceInstancesWithCopies(&instance, &document).copy);
  if (!copy) return {};
  handDown(instance, *copy);
  Stack<BaseObject*> copies;
  constexpr int BELOW = 1;
  // The copies are collected before the children of the instance move below the copy. Those
  // children are not what the instance shows, so they must not be baked.
  for (Detail::C4DNodeIterator<BaseObject> copied(copy, BELOW); copied; ++copied) copies.push_back(*copied);
  undo.addUndo(UNDOTYPE::NEWOBJ, copy);
  for (BaseMaterial* material : getMaterials(document))  // it has materials of its own
    if (!former.contains(material)) undo.addUndo(UNDOTYPE::NEWOBJ, material);
  // Passes that are off are changed too, as they would otherwise lose the light when the instance
  // is deleted.
  for (BaseList2D* pass : getAllPasses(*document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID))) {
    BaseContainer& c = *pass->GetDataInstance();
    auto const* const sources =
        static_cast<InExcludeData const*>(c.FindCustomData(Parameter::Sources, InExcludeData::ID));
    Int32 const index = sources ? sources->IndexOf(&instance, &document) : -1;
    if (index < 0) continue;
    undo.addUndo(UNDOTYPE::CHANGE_SMALL, pass);
    // The list in the container is read-only, so a changed duplicate replaces it.
    InExcludeData changed = *sources;
    changed.RemoveAt(index);
    changed.InsertObject(copy, 0);
    c.SetData(Parameter::Sources, GeData(InExcludeData::ID, changed));
  }
  // The first child is taken until there is none left, and each goes behind the last child of the
  // copy. So they keep their order.
  while (BaseObject* const child = instance.GetDown()) {
    undo.addUndo(UNDOTYPE::HIERARCHY_PSR, child);
    child->Remove();
    document.InsertObject(child, copy, copy->GetLastChild());
  }
  // The deletion has to be recorded while the instance is still in the document. After the call
  // the caller's reference to it is dead.
  undo.addUndo(UNDOTYPE::DELETEOBJ, &instance);
  instance.Remove();
  BaseObject* removed = &instance;
  BaseObject::Free(removed);
  return copies;
}

// All that gives the light of an object that a pass names, also below generators.
void findLit(BaseDocument& document, BaseObject& object, UndoHandle& undo, Stack<BaseObject*>& lit) {
  if (object.IsInstanceOf(Oinstance)) {
    for (BaseObject* copy : replaceWithCopies(document, object, undo)) lit.push_back(copy);
    return;
  }
  // The object itself is listed without a check for light; the baker finds out whether it has any.
  lit.push_back(&object);
  BaseObject* next = nullptr;
  for (BaseObject* child = object.GetDown(); child; child = next) {
    // Read ahead, because the call below may replace the child with a copy and free it.
    next = child->GetNext();
    // A child without this bit is left out together with all that is below it.
    if (child->HasBits(NodeBit::Control)) findLit(document, *child, undo, lit);
  }
}

}

// A pass that has never been baked has no such parameters and reads as intensity 1 and white,
// which changes nothing as a factor.
LightMixProperties::Baked::Baked(BaseList2D& pass)
    : intensity(pass.GetDataInstance()->GetFloat(Parameter::BakedIntensity, 1)),
      color(pass.GetDataInstance()->GetVector(Parameter::BakedColor, Vector(1, 1, 1))) {}

// Gives the factor that leads from the former state to this one, each colour component on its own.
// With 2 baked before and 6 now, the intensity is 3.
LightMixProperties::Baked LightMixProperties::Baked::since(Baked const& former) const {
  Baked change;
  change.intensity = getFactor(former.intensity, intensity);
  change.color = {getFactor(former.color.x, color.x), getFactor(former.color.y, color.y),
                  getFactor(former.color.z, color.z)};
  return change;
}

// Converts the mix of the document to what the picture needs. If the picture was rendered with
// nothing baked and an intensity of 2 has been baked since, the pass has intensity 1 and baked 2.
// The picture's lights still lack that 2, so the group shows 1 * 2 / 1 = 2 and the picture looks
// the same.
LightMixProperties::Group::Group(BaseList2D& node, Baked const& inPicture) {
  BaseContainer const& c = *node.GetDataInstance();
  Baked const missing = Baked(node).since(inPicture);
  Vector const mixed = c.GetVector(Parameter::Color, Vector(1, 1, 1));
  isOn = c.GetBool(Parameter::On, true);
  intensity = float(c.GetFloat(Parameter::Intensity, 1) * missing.intensity);
  color = {float(mixed.x * missing.color.x), float(mixed.y * missing.color.y), float(mixed.z * missing.color.z)};
}

void LightMixProperties::initialize(BaseDocument& document, SynchronizedSettings& settings) {
  Stack<BaseList2D*> nodes = findRenderedPasses(document);
  warnOfBlackPasses(nodes);
  Rendered rendered;
  for (BaseList2D* node : nodes) {
    rendered.passes.push_back(node->GetMarker());
    rendered.baked.push_back(Baked(*node));
  }
  // The scene hook joins only after the passes have been noted. So rendered.read gets one entry
  // more than rendered.passes, with the rest at the end.
  if (BaseList2D* const list = document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID)) nodes.push_back(list);
  // Picture and document have the same baked state at this moment, so the values are taken over as
  // they are.
  for (BaseList2D* node : nodes) rendered.read.push_back(Group(*node, Baked(*node)));
  mHasNewLights = false;
  show(rendered.read, settings);
  keepBaked(rendered, settings);
  // With an empty list, followDocument() takes its next reading as the starting point and does not
  // show it.
  if (IsTakeRenderRunning()) rendered.read.clear();
  // Replaces what was kept for an earlier picture, now that the settings are filled.
  mRendered.access()->emplace(std::move(rendered));
}

void LightMixProperties::show(Stack<Group> const& groups, SynchronizedSettings& settings) {
  Stack<bool> on;
  Stack<float> intensities;
  Stack<Rgb> colors;
  for (Group const& group : groups) {
    on.push_back(group.isOn);
    intensities.push_back(group.intensity);
    colors.push_back(group.color);
  }
  SynchronizedSettings::Reading const reading;
  // Holds until the end of the function, so the three lists are set as one batch.
  SynchronizedSettings::Batch const batch(settings);
  settings.set(Setting::LightMixOn, on);
  settings.set(Setting::LightMixIntensity, intensities);
  settings.set(Setting::LightMixColor, colors);
}

// From now on followDocument() and bake() return false and saveToMultipass() saves nothing, until
// initialize() or attach() is called again.
void LightMixProperties::finalize() { mRendered.access()->reset(); }

// True only if the settings really have changed, so not on the first reading, nor for edits that
// make no difference to the picture.
bool LightMixProperties::followDocument(BaseDocument const& document, SynchronizedSettings& settings) {
  auto const held = mRendered.access();
  if (!held->has_value()) return false;
  Rendered& rendered = **held;
  // The flag is cleared as it is read, so new lights are noted once. It has to happen before the
  // reading below, which compares the document with the baked state of the picture.
  if (mHasNewLights.exchange(false)) {
    noteBaked(document, rendered);
    keepBaked(rendered, settings);
  }
  Stack<Group> const now = read(document, rendered);
  bool const isFirst = rendered.read.empty();
  // The list is empty if the document has no scene hook for passes.
  if (now.empty() || now == rendered.read) return false;
  rendered.read = now;
  if (isFirst) return false;

  uint32_t const changes = settings.getChangeCount();
  show(now, settings);
  return settings.getChangeCount() != changes;
}

// Render passes that are gone keep what the picture has.
Stack<LightMixProperties::Group> LightMixProperties::read(BaseDocument const& document, Rendered const& rendered) {
  BaseList2D* const list = document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID);
  if (!list) return {};
  // Starts from the last reading, so entries of deleted passes stay as they were. If there was
  // none, they begin with the values of the rest.
  Stack<Group> now = rendered.read;
  Group const rest(*list, Baked(*list));
  while (now.size() <= rendered.passes.size()) now.push_back(rest);
  // The rest is read anew each time. It cannot be baked, so it needs no correction.
  now[rendered.passes.size()] = rest;
  for (BaseList2D* pass : getAllPasses(*list))
    for (int i = 0; i < rendered.passes.size(); ++i)
      if (rendered.passes[i] == pass->GetMarker()) now[i] = Group(*pass, rendered.baked[i]);
  return now;
}

// Takes the baked state of the document as that of the picture. Passes that are not found keep
// what was known of them, or get the neutral state.
void LightMixProperties::noteBaked(BaseDocument const& document, Rendered& rendered) {
  while (rendered.baked.size() < rendered.passes.size()) rendered.baked.push_back(Baked());
  BaseList2D* const list = document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID);
  for (BaseList2D* pass : list ? getAllPasses(*list) : Stack<BaseList2D*>())
    for (int i = 0; i < rendered.passes.size(); ++i)
      if (rendered.passes[i] == pass->GetMarker()) rendered.baked[i] = Baked(*pass);
}

// Puts the baked state among the settings, where findRendered() reads it back for a picture that
// is looked at later.
void LightMixProperties::keepBaked(Rendered const& rendered, SynchronizedSettings& settings) {
  Stack<float> intensities;
  Stack<Rgb> colors;
  for (Baked const& baked : rendered.baked) {
    intensities.push_back(float(baked.intensity));
    colors.push_back(Converter::toRgb(baked.color));
  }
  SynchronizedSettings::Reading const reading;
  SynchronizedSettings::Batch const batch(settings);
  settings.set(Setting::BakedIntensity, intensities);
  settings.set(Setting::BakedColor, colors);
}

LightMixProperties::Rendered LightMixProperties::findRendered(BaseDocument const& document, PictureLook const& look) {
  Rendered rendered;
  // The picture knows its passes by name only. A name without a pass keeps its entry with an empty
  // marker, so the indices still fit the other lists.
  rendered.passes = findPasses(document, look.lights);
  noteBaked(document, rendered);
  Property const storedIntensities = look.find(Setting::BakedIntensity), storedColors = look.find(Setting::BakedColor);
  auto const intensities = storedIntensities.toFloatArray();
  auto const colors = storedColors.toRgbArray();
  // Where the picture has no stored value, that of the document remains.
  for (int i = 0; i < std::min({rendered.baked.size(), int(intensities.size()), int(colors.size())}); ++i) {
    // The document knows it more exactly.
    Baked& baked = rendered.baked[i];
    // The picture stores floats. If the document's value is the same as a float, the more exact
    // double stays, which spares small deviations in later factors. If not, the picture counts, as
    // the document has been baked since.
    if (float(baked.intensity) != intensities[i]) baked.intensity = intensities[i];
    if (!(Converter::toRgb(baked.color) == colors[i])) baked.color = {colors[i].r, colors[i].g, colors[i].b};
  }
  return rendered;
}

void LightMixProperties::attach(BaseDocument const& document, PictureLook const& look) {
  Rendered rendered = findRendered(document, look);
  // Filled at once, so that followDocument() only reacts to what is edited from now on.
  rendered.read = read(document, rendered);
  mRendered.access()->emplace(std::move(rendered));
}

bool LightMixProperties::isAsInDocument(BaseDocument const& document, ISettings const& settings) const {
  auto const held = mRendered.access();
  // Without a picture there is nothing to compare, and the result is true.
  Stack<Group> const groups = held->has_value() ? read(document, **held) : Stack<Group>();
  Property const on = settings.get(Setting::LightMixOn), intensities = settings.get(Setting::LightMixIntensity),
                 colors = settings.get(Setting::LightMixColor);
  for (int i = 0; i < groups.size(); ++i) {
    // A setting with fewer entries than there are groups has no say about the others, so these
    // count as the same.
    bool const isSame =
        (i >= int(on.toBoolArray().size()) || on.toBoolArray()[i] == groups[i].isOn) &&
        (i >= int(intensities.toFloatArray().size()) || intensities.toFloatArray()[i] == groups[i].intensity) &&
        (i >= int(colors.toRgbArray().size()) || colors.toRgbArray()[i] == groups[i].color);
    if (!isSame) return false;
  }
  return true;
}

Stack<String> LightMixProperties::give(BaseDocument& document, PictureLook const& look, UndoHandle& undo) {
  auto const [passes, baked, read] = findRendered(document, look);
  // The edit has no former value, so save() writes all entries and not just changed ones. It skips
  // a setting whose number of entries does not fit.
  for (MixSetting const& setting : SETTINGS)
    save(document, passes, baked, {setting.coreId, {}, look.find(setting.coreId)}, undo);
  Stack<String> missing;
  for (int i = 0; i < passes.size(); ++i)
    if (passes[i] == GeMarker()) missing.push_back(look.lights[i]);
  return missing;
}

Stack<int> LightMixProperties::findEditedGroups(SynchronizedSettings::Edit const& edit) {
  Stack<int> groups;
  if (std::ranges::none_of(SETTINGS, [&](MixSetting const& s) { return s.coreId == edit.id; })) return groups;
  Stack<GeData> const values = toHostValues(edit.value), former = toHostValues(edit.former);
  // From (1, 1, 1) to (1, 2, 1) only group 1 is edited. Entries that did not exist before count as
  // edited, and the last index stands for the rest.
  for (int i = 0; i < values.size(); ++i)
    if (i >= former.size() || !(former[i] == values[i])) groups.push_back(i);
  return groups;
}

void LightMixProperties::saveToMultipass(Stack<SynchronizedSettings::Edit> const& edits, UndoHandle& undo) {
  auto const held = mRendered.access();
  // Without a picture or its document the edits are dropped.
  BaseDocument* const document = held->has_value() ? findUserDocument() : nullptr;
  for (SynchronizedSettings::Edit const& edit : edits)
    if (document) save(*document, (*held)->passes, (*held)->baked, edit, undo);
}

void LightMixProperties::save(BaseDocument& document, Stack<GeMarker> const& passes, Stack<Baked> const& baked,
                              SynchronizedSettings::Edit const& edit, UndoHandle& undo) {
  auto const* const setting =
      std::find_if(std::begin(SETTINGS), std::end(SETTINGS), [&](MixSetting const& s) { return s.coreId == edit.id; });
  if (setting == std::end(SETTINGS)) return;
  BaseList2D* const list = document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID);
  // Another number of values belongs to another render.
  Stack<GeData> const entries = toHostValues(edit.value), former = toHostValues(edit.former);
  // The one more is the rest.
  if (!list || entries.size() != passes.size() + 1) return;
  // The values of the others may have been edited in the document since the render began.
  auto const saveEntry = [&](BaseList2D& node, int i) {
    // Entries that the edit has not touched are skipped, so it does not overwrite them with older
    // values. This needs former values of the same number; without them all are written.
    if (former.size() == entries.size() && former[i] == entries[i]) return;
    // The opposite of the correction in Group. If the picture has 1 baked and the pass 2 by now,
    // an intensity of 6 in the picture is stored as 6 * 1 / 2 = 3, and Group turns it back into 3
    // * 2 = 6. The rest has no baked state and stays as it is.
    Baked const toDocument = i < baked.size() ? baked[i].since(Baked(node)) : Baked();
    GeData value = entries[i];
    if (setting->parameter == Parameter::Intensity) value = GeData(value.GetFloat() * toDocument.intensity);
    if (setting->parameter == Parameter::Color) value = GeData(value.GetVector() * toDocument.color);
    store(node, setting->parameter, value, undo);
  };
  saveEntry(*list, passes.size());

  // The user may have moved render passes since, switched them off or deleted them.
  for (BaseList2D* pass : getAllPasses(*list))
    for (int i = 0; i < passes.size(); ++i)
      if (passes[i] == pass->GetMarker()) saveEntry(*pass, i);
}

// Moves the mix of one pass from its parameters into its lights. False if there is no picture or
// document, if the pass is the rest, or if nothing in it gives light.
bool LightMixProperties::bake(RenderSession& session, RenderElementParams::LightSelect const& lights, Rgb const& color,
                              float intensity) {
  Optional<Rendered> picture;
  {
    auto const held = mRendered.access();
    // A copy, so that the shared state is not held while the scene is changed.
    picture = *held;
  }
  BaseDocument* const document = picture ? findUserDocument() : nullptr;
  BaseList2D* const list = document ? document->FindSceneHook(NubrixMultipassHook::PLUGIN_ID) : nullptr;
  if (!list || lights.includeRest.get()) return false;

  // The lights may have a part of it since the picture was rendered.
  Optional<int> const place = findPass(session, *picture, lights);
  // Stays null if the pass was deleted or cannot be matched. The lights are then baked with the
  // given values, and there is no pass to record it in.
  BaseList2D* pass = nullptr;
  for (BaseList2D* const each : getAllPasses(*list))
    if (place && each->GetMarker() == picture->passes[*place]) pass = each;
  // The values given belong to the picture, but the lights may have more by now. With 1 baked in
  // the picture and 2 in the pass, an intensity of 6 leaves only 6 * 1 / 2 = 3 to bake.
  Baked const former = pass ? Baked(*pass) : Baked(),
              toDocument = pass ? picture->baked[*place].since(former) : Baked();
  double const newIntensity = intensity * toDocument.intensity;
  Vector const newColor = Vector(color.r, color.g, color.b) * toDocument.color;

  // What the core knows by nodes of the rendered document; all skies behind its environment go by an empty handle.
  Stack<void const*> rendered;
  for (OpaqueHandle const& node : lights.includedNodes.get()) rendered.push_back(node.pointer);
  for (OpaqueHandle const& sky : lights.includedEnvironments.get()) {
    if (sky.pointer) rendered.push_back(sky.pointer);
    for (BaseObject const* source : session.sky.getSources())
      if (!sky.pointer) rendered.push_back(source);
  }
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  Stack<BaseObject*> lit;
  for (void const* node : rendered) {
    // The handles point to nodes of the rendered scene, while the changes belong in the user's
    // document. Nodes without a counterpart there are skipped.
    BaseObject* const object = session.findOriginalObject(*document, static_cast<BaseObject const*>(node));
    // May replace instances, so the list has the copies in their place. Objects that come in twice
    // are sorted out by the baker.
    if (object) findLit(*document, *object, undo, lit);
  }
  LightMixBaker baker(*document, {float(newColor.x), float(newColor.y), float(newColor.z)}, float(newIntensity), &undo);
  if (!baker.bake(lit)) return false;

  // The lights have it now: in the next render the mix has nothing to add.
  if (pass) {
    store(*pass, Parameter::Intensity, GeData(1.0), undo);
    store(*pass, Parameter::Color, GeData(Vector(1, 1, 1)), undo);
    // The record grows by what has just been baked: 2 before and 3 now make 6. With intensity 1
    // and a picture that has 1 baked, Group still shows 6, so the picture on screen does not jump.
    store(*pass, Parameter::BakedIntensity, GeData(former.intensity * newIntensity), undo);
    store(*pass, Parameter::BakedColor, GeData(former.color * newColor), undo);
  }
  EventAdd();
  return true;
}

// The core has the render passes in the same order.
Optional<int> LightMixProperties::findPass(RenderSession& session, Rendered const& rendered,
                                           RenderElementParams::LightSelect const& lights) {
  IFrameBuffer const& frame = session.core->getFrameBuffer();
  int place = 0;
  // The place counts light-select elements only: if the second and the fourth element are such,
  // these have the places 0 and 1. The limit keeps the result a valid index into rendered.passes.
  for (int i = 0; i < frame.getElementCount() && place < rendered.passes.size(); ++i) {
    RenderElementData const element = frame.getElement(i);
    if (!isLightSelect(element)) continue;
    RenderElementParams::LightSelect const shown = element.lightSelect.get();
    // A pass is recognized by the lights it includes. Of two with the same lights, the first is
    // found.
    if (std::ranges::equal(shown.includedNodes.get(), lights.includedNodes.get()) &&
        std::ranges::equal(shown.includedEnvironments.get(), lights.includedEnvironments.get()))
      return place;
    ++place;
  }
  return {};
}

}
