/*
 * Embeds the host's parameter panel in an inner dialog and points it at the node that the held
 * link leads to in the active document. Layout creation, initialisation and a new value all end in
 * the same refresh, which does nothing until the panel exists, so a link that arrives early is
 * kept and shown later.
 */
#include "gui/LinkDescriptionGui.h"

#include "cinema/BaseDocument.h"
#include "cinema/HostGuis.h"
#include "utils/GroupWeights.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;
enum Gadget : Int32 { Place = 1000, Parameters };

}

// The host's panel keeps its open groups and its place in containers of this dialog.
class DescriptionSubDialog : public SubDialog {
 public:
  DescriptionCustomGui* description = nullptr;  // the host's

 private:
  Bool CreateLayout() override {
    BaseContainer settings;
    settings.SetBool(FourCC("titl"), true);
    settings.SetBool(FourCC("noun"), false);
    settings.SetBool(FourCC("onid"), false);
    settings.SetPointer(FourCC("stor"), &mOpenGroups);
    settings.SetPointer(FourCC("fsto"), &mScrollPlace);
    settings.SetBool(FourCC("fldg"), true);
    BeginGroup(Place, FILL, 1, 1);
    description = static_cast<DescriptionCustomGui*>(AddGui(Parameters, GuiId::Description, {}, FILL, 0, 0, settings));
    EndGroup();

    BaseContainer weights;
    GroupWeights::set(weights, GroupWeights::Rows, {0, 100});
    GroupWeightsLoad(Place, weights);
    return true;
  }
  // The panel is given the addresses of these two, so they have to live as long as it does; as
  // members they last as long as the dialog.
  BaseContainer mOpenGroups, mScrollPlace;
};

LinkDescriptionGui::LinkDescriptionGui(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin) {}
LinkDescriptionGui::~LinkDescriptionGui() = default;

Bool LinkDescriptionGui::CreateLayout() {
  constexpr Int32 HEIGHT = 813;
  mDialog = std::make_unique<DescriptionSubDialog>();
  AddInnerDialog(Place, FILL, 0, HEIGHT);
  PlaceInnerDialog(mDialog.get(), Place);
  showLinkedObject();
  return true;
}

Bool LinkDescriptionGui::InitValues() {
  showLinkedObject();
  return true;
}

// Without the dialog showLinkedObject returns early. mValue stays, so a later CreateLayout shows
// the same link again.
void LinkDescriptionGui::DestroyWindow() { mDialog = nullptr; }

Bool LinkDescriptionGui::SetData(TriState<GeData> const& value) {
  mValue = value;
  showLinkedObject();
  return true;
}

void LinkDescriptionGui::showLinkedObject() {
  if (!mDialog || !mDialog->description) return;
  BaseDocument const* const document = GetActiveDocument();
  // The link is resolved anew at each refresh, against the document active at that moment; without
  // one the panel is handed null.
  mDialog->description->SetObject(document ? mValue.value.GetLink(document) : nullptr);
}

Int32 LinkDescriptionGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::Link};
  types = TYPES;
  return Int32(std::size(TYPES));
}

}
