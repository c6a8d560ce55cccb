#include "renderer/utils/LightMixProperties.h"

#include <algorithm>
#include <unordered_set>

#include "app/Plugin.h"
#include "cinema/CustomData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "nubrixcore/SettingIds.h"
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
constexpr MixSetting SETTINGS[] = {{Setting::LightMixOn, Parameter::On},
                                   {Setting::LightMixIntensity, Parameter::Intensity},
                                   {Setting::LightMixColor, Parameter::Color}};

// Passes that are off have no part in the mix.
Stack<BaseList2D*> findRenderedPasses(BaseDocument const& document) {
  Stack<BaseList2D*> found;
  Multipass::PassInterfaceIterator pass(NubrixMultipassHook::getActiveMultipassHead(document));
  while (auto const* passInterface = pass.nextInterface())
    if (passInterface->getType() == Multipass::RenderPassType::LightSelect) found.push_back(pass.getNode());
  return found;
}

void warnOfBlackPasses(Stack<BaseList2D*> const& passes) {
  constexpr int MOST = 64;  // of the core
  String names;
  for (int i = MOST; i < passes.size(); ++i)
    names = (names.empty() ? String() : names + ", ") + Converter::convertString(passes[i]->GetName());
  if (!names.empty()) reportWarning("Only 64 light-select passes are rendered. These stay black: " + names);
}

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
  GeData const neutral = parameter == Parameter::On          ? GeData(1)
                         : parameter == Parameter::Intensity ? GeData(1.0)
                                                             : GeData(Vector(1, 1, 1));
  if ((c.GetType(parameter) == DataType::None ? neutral : c.GetData(parameter)) == value) return;
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &node);
  c.SetData(parameter, value);
  node.SetDirty(Dirty::Data);
}

Stack<BaseList2D*> getAllPasses(BaseList2D& list) {
  Stack<BaseList2D*> passes;
  RetrievePrivateData answer;
  if (!list.Message(NodeMessage::PrivateData, &answer) || !answer.data) return passes;
  GeListNode* const first = static_cast<GeListHead*>(answer.data)->GetFirst();
  for (Detail::C4DNodeIterator<GeListNode> node(first); node; ++node) passes.push_back(static_cast<BaseList2D*>(*node));
  return passes;
}

bool isLightSelect(RenderElementData const& element) {
  auto const type = element.elementType.get();
  auto const* const named = type.getIf<RenderElementType>();
  auto const* const code = type.getIf<int>();
  return named ? *named == RenderElementType::LightSelect : code && *code == int(RenderElementType::LightSelect);
}

BaseDocument* findUserDocument() {
  Optional<GeMarker> const marker = getNubrixPlugin()->globalSession->getDocumentMarker();
  return marker ? Converter::findDocumentByMarker(*marker) : nullptr;
}

std::unordered_set<BaseMaterial*> getMaterials(BaseDocument const& document) {
  std::unordered_set<BaseMaterial*> materials;
  for (BaseMaterial* material = document.GetFirstMaterial(); material; material = material->GetNext())
    materials.insert(material);
  return materials;
}

// An instance shares its lights with others, so a copy of them takes its place, also in the lists of the passes.
bool bakeInstance(BaseDocument& document, BaseObject& instance, LightMixBaker& baker, UndoHandle& undo) {
  std::unordered_set<BaseMaterial*> const former = getMaterials(document);
  auto* const copy = static_cast<BaseObject*>(replaceInstancesWithCopies(&instance, &document).copy);
  if (!copy) return false;
  undo.addUndo(UNDOTYPE::NEWOBJ, copy);
  for (BaseMaterial* material : getMaterials(document))  // it has materials of its own
    if (!former.contains(material)) undo.addUndo(UNDOTYPE::NEWOBJ, material);
  bool const isBaked = baker.bake(*copy, true);
  for (BaseList2D* pass : getAllPasses(*document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID))) {
    BaseContainer& c = *pass->GetDataInstance();
    auto const* const sources =
        static_cast<InExcludeData const*>(c.FindCustomData(Parameter::Sources, InExcludeData::ID));
    Int32 const index = sources ? sources->IndexOf(&instance, &document) : -1;
    if (index < 0) continue;
    undo.addUndo(UNDOTYPE::CHANGE_SMALL, pass);
    InExcludeData changed = *sources;
    changed.RemoveAt(index);
    changed.InsertObject(copy, 0);
    c.SetData(Parameter::Sources, GeData(InExcludeData::ID, changed));
  }
  while (BaseObject* const child = instance.GetDown()) {
    undo.addUndo(UNDOTYPE::HIERARCHY_PSR, child);
    child->Remove();
    document.InsertObject(child, copy, copy->GetLastChild());
  }
  undo.addUndo(UNDOTYPE::DELETEOBJ, &instance);
  instance.Remove();
  BaseObject* removed = &instance;
  BaseObject::Free(removed);
  return isBaked;
}

}

void LightMixProperties::initialize(BaseDocument& document, SynchronizedSettings& settings) {
  Stack<BaseList2D*> nodes = findRenderedPasses(document);
  warnOfBlackPasses(nodes);
  Stack<GeMarker> passes;
  for (BaseList2D const* node : nodes) passes.push_back(node->GetMarker());
  mPasses.access()->emplace(std::move(passes));

  if (BaseList2D* const list = document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID)) nodes.push_back(list);
  Stack<bool> on;
  Stack<float> intensities;
  Stack<Rgb> colors;
  for (BaseList2D* node : nodes) {
    BaseContainer const& c = *node->GetDataInstance();
    Vector const color = c.GetVector(Parameter::Color, Vector(1, 1, 1));
    on.push_back(c.GetBool(Parameter::On, true));
    intensities.push_back(float(c.GetFloat(Parameter::Intensity, 1)));
    colors.push_back({float(color.x), float(color.y), float(color.z)});
  }
  SynchronizedSettings::Reading const reading;
  SynchronizedSettings::Batch const batch(settings);
  settings.set(Setting::LightMixOn, on);
  settings.set(Setting::LightMixIntensity, intensities);
  settings.set(Setting::LightMixColor, colors);
}

void LightMixProperties::finalize() { mPasses.access()->reset(); }

void LightMixProperties::saveToMultipass(Stack<SynchronizedSettings::Edit> const& edits, UndoHandle& undo) {
  for (SynchronizedSettings::Edit const& edit : edits) saveToMultipass(edit, undo);
}

void LightMixProperties::saveToMultipass(SynchronizedSettings::Edit const& edit, UndoHandle& undo) {
  auto const* const setting =
      std::find_if(std::begin(SETTINGS), std::end(SETTINGS), [&](MixSetting const& s) { return s.coreId == edit.id; });
  if (setting == std::end(SETTINGS)) return;
  auto const held = mPasses.access();
  Optional<Stack<GeMarker>> const& passes = *held;
  BaseDocument* const document = passes ? findUserDocument() : nullptr;
  BaseList2D* const list = document ? document->FindSceneHook(NubrixMultipassHook::PLUGIN_ID) : nullptr;
  // Another number of values belongs to another render.
  Stack<GeData> const entries = toHostValues(edit.value), former = toHostValues(edit.former);
  if (!list || entries.size() != passes->size() + 1) return;
  // The values of the others may have been edited in the document since the render began.
  auto const save = [&](BaseList2D& node, int i) {
    if (former.size() != entries.size() || !(former[i] == entries[i]))
      store(node, setting->parameter, entries[i], undo);
  };
  save(*list, passes->size());

  // The user may have moved passes since, switched them off or deleted them.
  for (BaseList2D* pass : getAllPasses(*list))
    for (int i = 0; i < passes->size(); ++i)
      if ((*passes)[i] == pass->GetMarker()) save(*pass, i);
}

bool LightMixProperties::bake(RenderSession& session, RenderElementParams::LightSelect const& lights, Rgb const& color,
                              float intensity) {
  BaseDocument* const document = mPasses.access()->has_value() ? findUserDocument() : nullptr;
  if (!document || lights.includeRest.get()) return false;

  // What the core knows by nodes of the rendered document; all skies behind its environment go by an empty handle.
  Stack<void const*> rendered;
  for (OpaqueHandle const& node : lights.includedNodes.get()) rendered.push_back(node.pointer);
  for (OpaqueHandle const& sky : lights.includedEnvironments.get()) {
    if (sky.pointer) rendered.push_back(sky.pointer);
    for (BaseObject const* source : session.sky.getSources())
      if (!sky.pointer) rendered.push_back(source);
  }
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  LightMixBaker baker(*document, color, intensity, &undo);
  bool isBaked = false;
  for (void const* node : rendered) {
    BaseObject* const object = session.findOriginalObject(*document, static_cast<BaseObject const*>(node));
    if (!object) continue;
    isBaked |= object->IsInstanceOf(Oinstance) ? bakeInstance(*document, *object, baker, undo) : baker.bake(*object);
  }
  if (!isBaked) return false;

  // The lights have it now: in the next render the mix has nothing to add.
  if (BaseList2D* const pass = findPass(*document, session, lights)) {
    store(*pass, Parameter::Intensity, GeData(1.0), undo);
    store(*pass, Parameter::Color, GeData(Vector(1, 1, 1)), undo);
  }
  EventAdd();
  return true;
}

// The pass that the render element shows: the core has them in the same order.
BaseList2D* LightMixProperties::findPass(BaseDocument& document, RenderSession& session,
                                         RenderElementParams::LightSelect const& lights) {
  IFrameBuffer const& frame = session.core->getFrameBuffer();
  int index = 0;
  for (int i = 0; i < frame.getElementCount(); ++i) {
    RenderElementData const element = frame.getElement(i);
    if (!isLightSelect(element)) continue;
    RenderElementParams::LightSelect const shown = element.lightSelect.get();
    if (std::ranges::equal(shown.includedNodes.get(), lights.includedNodes.get()) &&
        std::ranges::equal(shown.includedEnvironments.get(), lights.includedEnvironments.get()))
      break;
    ++index;
  }
  auto const passes = mPasses.access();
  BaseList2D* const list = document.FindSceneHook(NubrixMultipassHook::PLUGIN_ID);
  if (!list || index >= (*passes)->size()) return nullptr;
  for (BaseList2D* pass : getAllPasses(*list))
    if (pass->GetMarker() == (**passes)[index]) return pass;
  return nullptr;
}

}
