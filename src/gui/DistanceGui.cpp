/*
 * Lets the user type a distance, pick it or choose how it is measured. An action comes through
 * Message to use, which changes the data and reports it with UpdateValues; data from outside
 * arrives in SetData, which fills the controls through refreshGuiValues. Picking takes a detour:
 * startPicking hands this object to a session, and a callback changes the data later. mIsPicking
 * tells whether a session is still awaited, and is cleared both by the callbacks and by
 * stopPicking.
 */
#include "gui/DistanceGui.h"

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/HostGuis.h"
#include "cinema/Icons.h"
#include "cinema/NodeTypes.h"
#include "utils/Hooks.h"

namespace {

using Mode = DistanceDataType::Mode;
using MinMaxMode = DistanceDataType::MinMaxMode;

enum Gadget : Int32 { All = 1000, Row = 1010, Distance, Pick, Modes, LinkRow = 1020, Target, UseBox };
constexpr Int32 FIRST_MODE = 900000;  // entries of the menu of modes

// Settings that a description may give.
namespace Setting {
constexpr Int32 FitHorizontally = FourCC("hfit"), NoObject = FourCC("noob"), NoBoundingBox = FourCC("nobb"),
                NoScene = FourCC("nosc"), Nearest = FourCC("bbmn"), Farthest = FourCC("bbmx");
}

MinMaxMode getMinMaxMode(BaseContainer const& settings) {
  // Both settings together count as neither: the centre is measured.
  bool const nearest = settings.GetBool(Setting::Nearest), farthest = settings.GetBool(Setting::Farthest);
  return nearest == farthest ? MinMaxMode::Center : nearest ? MinMaxMode::Min : MinMaxMode::Max;
}

BaseObject* asObject(BaseList2D* node) {
  return node && node->IsInstanceOf(NodeType::Object) ? static_cast<BaseObject*>(node) : nullptr;
}

// From the camera of the active view. The pick tells the point in the object's own space, which may be scaled.
Float measureDistance(PickedPointData const& picked) {
  // The caller must have made sure that an object was picked. The result is the straight line from
  // the camera to the point, not the depth along the view; without a view there is no camera, and
  // the distance that came with the pick is used.
  BaseDocument const* const document = picked.object->GetDocument();
  BaseDraw const* const view = document ? document->GetActiveView() : nullptr;
  if (!view) return picked.distance;
  BaseObject* const sceneCamera = view->GetSceneCamera(document);
  BaseObject const* const camera = sceneCamera ? sceneCamera : view->GetEditorCamera();
  return (picked.object->GetMg() * picked.position - camera->GetMg().offset).GetLength();
}

}

DistanceGui::DistanceGui(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin),
      fitHorizontally(settings.GetBool(Setting::FitHorizontally)),
      showBoundingBox(!settings.GetBool(Setting::NoBoundingBox)),
      allowObject(!settings.GetBool(Setting::NoObject)),
      allowScene(!settings.GetBool(Setting::NoScene)),
      minMaxMode(getMinMaxMode(settings)) {}

// The session holds a pointer to this object, so it must not outlive it.
DistanceGui::~DistanceGui() { stopPicking(); }

Bool DistanceGui::CreateLayout() {
  constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;
  constexpr Int32 MENU_WIDTH = 105;  // of the longest mode
  // With neither objects nor the scene allowed there is no mode to choose, and the menu is left
  // out.
  bool const hasModes = allowObject || allowScene;
  BeginGroup(All, fitHorizontally ? FILL : BFV_SCALEFIT, 1, allowObject ? 2 : 1);
  BeginGroup(Row, FILL, hasModes ? 3 : 2, 1);
  AddNumberField(Distance, BFH_SCALEFIT, 70);
  BaseContainer button;
  button.SetBool(FourCC("butt"), true);
  button.SetBool(FourCC("togg"), true);
  button.SetInt32(FourCC("size"), 20);
  AddGui(Pick, GuiId::BitmapButton, "Pick in the view", 0, 0, 0, button);
  if (hasModes) AddMenuButton(Modes, 0, MENU_WIDTH);
  EndGroup();
  if (allowObject) {
    BeginGroup(LinkRow, FILL, 1, showBoundingBox ? 2 : 1);
    AddGui(Target, GuiId::Link, {}, FILL, 0, 0, BaseContainer());
    if (showBoundingBox) AddSwitch(UseBox, FILL, "Use bounding box");
    EndGroup();
  }
  EndGroup();
  // Comes last because the controls that it fills must exist.
  refreshGuiValues(false);
  return true;
}

// With valuesOnly just the number is renewed, so a button pressed for a pick stays pressed while
// the camera moves. A full refresh releases it in showPickButton.
void DistanceGui::refreshGuiValues(bool valuesOnly) {
  constexpr Int32 MINIMISED = 1, MAXIMISED = 2;
  constexpr Int32 LENGTH = FourCC("fmet");
  bool isExpanded = false;
  if (!valuesOnly) {
    if ((data.mode == Mode::Object && !allowObject) || (data.mode == Mode::Scene && !allowScene))
      data.mode = Mode::Value;
    isExpanded = GetLayoutMode() == MAXIMISED;
    // The larger layout is there for the link row, which only Object needs.
    if (isExpanded && data.mode != Mode::Object) return SetLayoutMode(MINIMISED);  // comes back here
  }
  PutNumber(Distance, data.EvaluateActiveCameraDistance(nullptr, minMaxMode), 0, 1e18, 0.01, LENGTH);
  if (valuesOnly) return;

  // A measured distance cannot be edited, as the next refresh would replace what was typed.
  Enable(Distance, data.mode == Mode::Value);
  Hide(Pick, isExpanded);
  if (!isExpanded) showPickButton();
  if (allowObject || allowScene) showModes();
  if (!allowObject) return;
  Hide(LinkRow, !isExpanded);
  if (BaseCustomGui* const link = FindGui(Target, GuiId::Link)) link->SetValue(GeData(data.target));
  if (showBoundingBox) PutSwitch(UseBox, data.useBoundingBox);
}

// What is measured, or what the button waits for.
void DistanceGui::showPickButton() {
  constexpr Int32 PICK = 200000270, PICKING = 200000271, SCENE = 5105, CAMERA = 12100;
  auto* const button = static_cast<BitmapButtonGui*>(FindGui(Pick, GuiId::BitmapButton));
  if (!button) return;
  BaseObject* const object = data.mode == Mode::Object ? asObject(data.target.GetLink(GetActiveDocument())) : nullptr;
  Int32 const icon = data.mode == Mode::Scene ? SCENE : data.mode == Mode::CameraClipping ? CAMERA : PICK;
  NodeIcon ownIcon;
  if (object) object->GetIcon(&ownIcon);
  object ? button->SetImage(ownIcon) : button->SetImage(icon);
  // With a typed distance or an object a press starts a pick, which the second image shows. With
  // the scene or the camera a press only leads back to Value, so the image stays the same.
  button->SetImage(icon == PICK ? PICKING : icon, true);
  button->SetToggle(false);
}

void DistanceGui::showModes() {
  BaseContainer menu;
  auto const add = [&](Mode mode, char const* name) {
    // The number of an entry carries its mode: the scene has 900002, and use subtracts 900000 to
    // get 2 again.
    menu.SetString(FIRST_MODE + Int32(mode), String(name) + (mode == data.mode ? "&c&" : ""));
    if (mode == data.mode) PutText(Modes, name);
  };
  add(Mode::Value, "Value");
  if (allowObject) add(Mode::Object, "Target object");
  if (allowScene) {
    add(Mode::Scene, "Whole scene");
    add(Mode::CameraClipping, "Camera clipping");
  }
  SetButtonMenu(Modes, menu);
}

Bool DistanceGui::Message(BaseContainer const& message, BaseContainer& result) {
  if (message.GetId() == BFM_ACTION) use(message.GetInt32(BFM_ACTION_ID), message.GetData(BFM_ACTION_VALUE));
  return iCustomGui::Message(message, result);
}

void DistanceGui::use(Int32 gadget, GeData const& value) {
  switch (gadget) {
    case Distance:
      data.value = value.GetFloat();
      break;
    case Pick:
      // Releasing the button ends the pick. Starting one returns without telling the panel, since
      // nothing has changed yet; the callback tells it later.
      if (!value.GetBool())
        stopPicking();
      else if (data.mode == Mode::Value || data.mode == Mode::Object)
        return startPicking();
      else
        data.mode = Mode::Value;
      break;
    case Modes: {
      Int32 const mode = value.GetInt32() - FIRST_MODE;
      // A number that belongs to no mode falls back to Value.
      data.mode = mode >= 0 && mode <= Int32(Mode::CameraClipping) ? Mode(mode) : Mode::Value;
      break;
    }
    case Target:
      data.target.SetLink(value.GetLink(GetActiveDocument()));
      break;
    case UseBox:
      data.useBoundingBox = value.GetBool();
      break;
    default:
      return;
  }
  UpdateValues();
}

void DistanceGui::startPicking() {
  // Set before the session starts, so that a callback finds it however soon it comes.
  mIsPicking = true;
  if (data.mode == Mode::Value)
    PickSessionDataHandler::StartPointPickSession(&pickPointSessionCallback, this);
  else
    PickSessionDataHandler::StartObjectPickSession(&pickSessionCallBack, this, false, GetActiveDocument());
}

void DistanceGui::stopPicking() {
  // The flag is cleared before the session is stopped, so that pickSessionCallBack, if called on
  // the way, takes the end for our own and leaves the data alone.
  if (std::exchange(mIsPicking, false)) PickSessionDataHandler::StopPickSession(nullptr);
}

void DistanceGui::pickPointSessionCallback(PickedPointData const& picked, void* user) {
  auto* const gui = static_cast<DistanceGui*>(user);
  if (!gui) return;
  gui->mIsPicking = false;
  // The mode may have changed since the pick began, so it is asked again: Value takes the measured
  // distance, the others take the object as target. A pick that hit nothing changes no data.
  if (picked.object && gui->data.mode == Mode::Value) gui->data.value = measureDistance(picked);
  if (picked.object && gui->data.mode != Mode::Value) gui->data.target.SetLink(picked.object);
  gui->UpdateValues();
}

void DistanceGui::pickSessionCallBack(int, PickSessionDataStruct const* session) {
  auto* const gui = session ? static_cast<DistanceGui*>(session->userData) : nullptr;
  // Also when it was ended by the GUI's own hand, which does what is left to do.
  if (!gui || !std::exchange(gui->mIsPicking, false)) return;
  // A session can end with nothing picked, or with something that is no object. The data then
  // stays as it is, but the panel is still told.
  auto* const first = session->picked ? static_cast<BaseList2D*>(session->picked->At(0)) : nullptr;
  if (BaseObject* const object = asObject(first)) {
    if (gui->data.mode == Mode::Value)
      gui->data.value = 0;
    else
      gui->data.target.SetLink(object);
  }
  gui->UpdateValues();
}

// Only reports the data; the controls are brought up to date in SetData.
void DistanceGui::UpdateValues() {
  BaseContainer changed(BFM_ACTION);
  changed.SetInt32(BFM_ACTION_ID, GetId());
  changed.SetData(BFM_ACTION_VALUE, GetData().value);
  TellParent(changed);
}

Bool DistanceGui::SetData(TriState<GeData> const& value) {
  // Data of another type is passed over, but the controls are filled anyway. The panel is not
  // told, since the change came from outside and reporting it could go round in circles.
  if (auto const* const given = static_cast<DistanceDataType*>(value.value.GetCustomData(DistanceDataType::ID)))
    given->CopyTo(data, nullptr);
  refreshGuiValues(false);
  return true;
}

TriState<GeData> DistanceGui::GetData() { return {GeData(DistanceDataType::ID, data)}; }

// The shown distance follows the camera while the user moves it.
Bool DistanceGui::CoreMessage(Int32 id, BaseContainer const& message) {
  constexpr Int32 EDITOR_MOVE = FourCC("edmv");
  if (id == EDITOR_MOVE) refreshGuiValues(true);
  return iCustomGui::CoreMessage(id, message);
}

void DistanceGui::LayoutModeChanged() {
  // This decides which rows are hidden, so it goes before the new layout.
  refreshGuiValues(false);
  Relayout(All);
}

CustomProperty const* DistanceGuiData::GetProperties() {
  // The constructor reads its settings by these codes. Those for the nearest and farthest point
  // are listed by DistanceDataTypeClass.
  static constexpr CustomProperty PROPERTIES[] = {{Setting::FitHorizontally, "HORIZONTAL_SCALE", 1},
                                                  {Setting::NoObject, "NO_OBJECT", 1},
                                                  {Setting::NoBoundingBox, "NO_BOUNDING_BOX", 1},
                                                  {Setting::NoScene, "NO_SCENE", 1},
                                                  {-1, nullptr, 0}};
  return PROPERTIES;
}

Int32 DistanceGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DistanceDataType::ID};
  // The caller keeps only the address, so the list must outlast the call.
  types = TYPES;
  return 1;
}
