/*
 * Shows a parameter as a number or colour field and asks a resolver function which node, if any,
 * overrides it. The description is prepared first: the resolver and its data are put into the
 * entry of each parameter that uses one of the two plug-ins here, and the field later reads them
 * from its settings. Values from the host and from the user both pass through SetData, and user
 * edits are then reported to the parent. The button's state follows the resolver's answer, which
 * is asked for again at initialisation, on a core message and before a click selects the node.
 */
#include "gui/LinkedFieldGui.h"

#include <utility>

#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/HostGuis.h"
#include "cinema/Icons.h"
#include "cinema/NodeTypes.h"
#include "gui/GlobalPreferences.h"

namespace {

enum Gadget : Int32 { FieldGroup = 998, All, Field, Override };
constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;

// Entries that the settings node adds to those of the parameter.
namespace Setting {
constexpr Int32 Kind = 1000, Resolver = 1001, ResolverData = 1002;
}
constexpr Int32 OWNER = 1;  // link in the resolver's data

// As the settings say, or the first of the parameter's own values that has a type.
Int32 determineType(BaseContainer const& settings) {
  // A kind of 0 counts as not given. Without a Kind entry, a Vector default makes the field a
  // Colour, while a type that is neither colour, vector nor real ends up as Integer.
  Int32 kind = settings.GetInt32(Setting::Kind);
  for (Int32 const key : {DESC_DEFAULT, DescKey::Minimum, DescKey::Maximum, DescKey::Step})
    if (kind == 0) kind = settings.GetType(key);
  if (kind == DataType::Vector) kind = DataType::Colour;
  return kind == DataType::Colour || kind == DataType::Real ? kind : DataType::Integer;
}

// The default is taken only when its type fits the kind, otherwise zero is. A Real field whose
// default is stored as Integer 5 thus starts at 0.0, and mValue starts with a type the field can
// show.
GeData getDefault(BaseContainer const& settings, Int32 kind) {
  GeData const& value = settings.GetData(DESC_DEFAULT);
  if (kind == DataType::Colour) return value.GetType() == DataType::Vector ? value : GeData(Vector());
  if (kind == DataType::Real) return value.GetType() == DataType::Real ? value : GeData(0.0);
  return value.GetType() == DataType::Integer ? value : GeData(0);
}

}

// --- description

void LinkedFieldGui::initializeLinkedFields(BaseList2D* node, Description& description, Resolver resolver) {
  auto const prepare = [&](BaseContainer* entry, IdLevel id) {
    Int32 const gui = entry ? entry->GetInt32(DescKey::Gui, -1) : -1;
    if (gui == LinkedFieldGuiData::PLUGIN_ID || gui == LinkedLayoutFieldGuiData::PLUGIN_ID)
      initializeUiContainer(entry, id, node, resolver);
  };
  // A description limited to one parameter is looked up directly, without browsing the rest.
  if (DescID const* const single = description.GetSingleId())
    return prepare(description.GetParameterI((*single)[0]), (*single)[0]);
  BaseContainer* entry = nullptr;
  DescID id, group;
  description.BrowseInit();
  while (description.GetNext(&entry, id, group)) prepare(entry, id[0]);
  description.BrowseEnd();
}

void LinkedFieldGui::initializeUiContainer(BaseContainer* entry, IdLevel id, BaseList2D* node, Resolver resolver) {
  if (!entry) return;
  // The parameter's id travels as the id of the container itself, which leaves the entries free
  // for the owner link.
  BaseContainer data(id.id);
  data.SetLink(OWNER, node);
  entry->SetContainer(Setting::ResolverData, data);
  // The function is stored as a plain pointer and cast back in updateUi, so both places must agree
  // on the Resolver signature.
  entry->SetPointer(Setting::Resolver, reinterpret_cast<void*>(resolver));
  // A kind that is already set wins over the data type of the parameter.
  if (entry->GetType(Setting::Kind) == DataType::None) entry->SetInt32(Setting::Kind, id.dataType);
}

// --- field

LinkedFieldGui::LinkedFieldGui(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin),
      mSettings(settings),
      mKind(determineType(settings)),
      mValue(getDefault(settings, mKind)) {
  // This goes into the copy after mKind has been determined, so the added step has no say in the
  // type.
  if (mSettings.GetType(DescKey::Step) == DataType::None) mSettings.SetFloat(DescKey::Step, 1);
}

Bool LinkedFieldGui::CreateLayout() {
  BeginGroup(All, BFH_SCALEFIT, 2, 1);
  SetGap(2, 1);
  // The field has a group of its own so that LayoutModeChanged can empty and rebuild it while the
  // button stays.
  BeginGroup(FieldGroup, FILL, 1, 1);
  createFieldLayout();
  EndGroup();
  Int32 const height = mSettings.GetInt32(FourCC("defh"), 10);
  Int32 const side = Kestal::Nubrix::GlobalPreferences::resolveUiHeightUnit(height);
  BaseContainer button;
  button.SetBool(FourCC("butt"), true);
  button.SetInt32(FourCC("size"), side);
  button.SetBool(FourCC("nbrd"), true);  // nothing to see while nothing overrides it
  button.SetString(FourCC("ttip"),
                   "This field is overridden by active camera/tag, click to select it in attribute manager.");
  AddGui(Override, GuiId::BitmapButton, {}, 0, GuiPixels(side), height, button);
  return EndGroup();
}

// Numbers have the field that the host gives any parameter, with its limits and its unit.
void LinkedFieldGui::createFieldLayout() {
  constexpr Int32 WIDTH = 70, COLOR_FLAGS = 9, MAXIMISED = 2;
  if (mKind != DataType::Colour)
    AddGui(Field, mKind == DataType::Real ? GuiId::Real : GuiId::Integer, {}, BFH_SCALEFIT, WIDTH, 0, mSettings);
  else if (GetLayoutMode() == MAXIMISED)
    AddColorPicker(Field, FILL, COLOR_FLAGS);
  else
    AddColorField(Field, FILL, WIDTH, 0, COLOR_FLAGS);
}

void LinkedFieldGui::LayoutModeChanged() {
  if (!ClearGroup(FieldGroup)) return;
  createFieldLayout();
  Relayout(FieldGroup);
  // The rebuilt field knows nothing of the earlier one, so the value is put in again from mValue.
  SetData({mValue, false});
}

Bool LinkedFieldGui::InitValues() {
  SetData({mValue, false});
  updateUi();
  return true;
}

Bool LinkedFieldGui::SetData(TriState<GeData> const& value) {
  mValue = value.value;
  if (mKind == DataType::Colour)
    PutColor(Field, mValue.GetVector());
  else if (BaseCustomGui* const field = FindGui(Field, mKind == DataType::Real ? GuiId::Real : GuiId::Integer))
    field->SetValue(mValue);
  return true;
}

// --- the node that overrides it

void LinkedFieldGui::updateUi() {
  auto const resolver = reinterpret_cast<Resolver>(mSettings.GetPointer(Setting::Resolver));
  BaseContainer* const data = mSettings.FindContainer(Setting::ResolverData);
  // With no resolver or no data the node is null, just as when nothing overrides the parameter,
  // and the button is disabled.
  BaseList2D* const node = resolver && data ? resolver(data) : nullptr;
  Enable(Override, node);
  BaseLink found;
  found.SetLink(node);
  // The new link is stored before the comparison, so mOverriding is current even on the early
  // return. The icon is fetched only when the target has changed.
  if (std::exchange(mOverriding, found).SameTarget(found)) return;
  auto* const button = static_cast<BitmapButtonGui*>(FindGui(Override, GuiId::BitmapButton));
  NodeIcon icon;
  if (node) node->GetIcon(&icon);
  if (button) node ? button->SetImage(icon) : button->SetImage(nullptr);
}

void LinkedFieldGui::selectOverridingNode() {
  // Asks again first, so that the click goes to the node that overrides now and not to the one
  // last remembered.
  updateUi();
  BaseList2D* const node = mOverriding.ForceGetLink();
  BaseDocument* const document = node ? node->GetDocument() : nullptr;
  // Selection belongs to a document, so a node outside of one is left alone.
  if (!document) return;

  constexpr Int32 OBJECTS = 1, TAGS = 2, MATERIALS = 3, ONLY_THIS = 0;
  switch (node->GetKind()) {
    case NodeType::Object:
      document->SetSelection(static_cast<BaseObject*>(node), ONLY_THIS);
      ActiveObjectManager_SetMode(OBJECTS, true);
      break;
    case NodeType::Tag:
      document->SetActiveTag(static_cast<BaseTag*>(node), ONLY_THIS);
      ActiveObjectManager_SetMode(TAGS, true);
      break;
    case NodeType::Material:
      document->SetActiveMaterial(static_cast<BaseMaterial*>(node), ONLY_THIS);
      ActiveObjectManager_SetMode(MATERIALS, true);
      break;
    default:
      return;
  }
  EventAdd();
}

// --- events

void LinkedFieldGui::use(GeData const& value) {
  Vector color;
  Float brightness = 1;
  // A colour edit may come without a Vector in the message. The colour is then read from the
  // gadget and its brightness multiplied in: (0.5, 0.2, 0) at brightness 2 becomes (1, 0.4, 0). If
  // that reading fails, mValue keeps its earlier colour.
  if (mKind != DataType::Colour || value.GetType() == DataType::Vector)
    SetData({value, false});
  else if (ReadColor(Field, color, brightness))
    SetData({color * brightness, false});
  BaseContainer used(BFM_ACTION);
  // The parent knows this gui by its own id, not by the inner Field gadget, so the action is sent
  // anew under that id with the value as stored.
  used.SetInt32(BFM_ACTION_ID, GetId());
  used.SetData(BFM_ACTION_VALUE, mValue);
  TellParent(used);
}

Bool LinkedFieldGui::Message(BaseContainer const& message, BaseContainer& result) {
  Int32 const gadget = message.GetId() == BFM_ACTION ? message.GetInt32(BFM_ACTION_ID) : 0;
  if (gadget == Override) selectOverridingNode();
  if (gadget == Field) use(message.GetData(BFM_ACTION_VALUE));
  return iCustomGui::Message(message, result);
}

// Another camera may be the active one, or its tag may have changed.
Bool LinkedFieldGui::CoreMessage(Int32 id, BaseContainer const& message) {
  if (id == FourCC("drcl")) updateUi();
  return iCustomGui::CoreMessage(id, message);
}

Int32 LinkedFieldGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::Integer, DataType::Real};
  types = TYPES;
  return Int32(std::size(TYPES));
}

// Colours are served here because this plug-in has the second layout, in which createFieldLayout
// puts a full picker in place of the compact field.
Int32 LinkedLayoutFieldGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::Colour};
  types = TYPES;
  return Int32(std::size(TYPES));
}
