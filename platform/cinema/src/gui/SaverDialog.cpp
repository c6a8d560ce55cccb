/*
 * Shows the description of a settings node in a modal dialog, with OK and Cancel below it.
 * AskSaverSettings opens it and passes on its result, but answers true at once if there is no
 * interface or the type of the node is unknown or has an empty description.
 */
#include "cinema/src/gui/SaverDialog.h"

#include "cinema/GeDialog.h"
#include "cinema/HostGuis.h"
#include "cinema/NodeRegistry.h"
#include "cinema/src/HostState.h"

namespace {

class SaverDialog : public GeModalDialog {
 public:
  explicit SaverDialog(BaseList2D& settings) : mSettings(settings) {}

 private:
  enum Gadgets : Int32 { Ok = 1, Cancel = 2, Both = 3, Settings = 1000 };

  Bool CreateLayout() override {
    constexpr Int32 Width = 420, Height = 380;
    SetTitle(mSettings.GetTypeName());
    BaseContainer head;
    head.SetBool(FourCC("titl"), false);
    auto* const gui =
        static_cast<DescriptionCustomGui*>(AddGui(Settings, GuiId::Description, {}, Fill, Width, Height, head));
    if (!gui) return false;
    gui->SetObject(&mSettings);
    // Both is Ok and Cancel added up, 1 + 2, and asks for the two buttons.
    return AddOkCancel(Both);
  }
  Bool Command(Int32 id, BaseContainer const&) override {
    // What is passed to Close becomes the answer of Open: true for OK alone.
    if (id == Ok || id == Cancel) Close(id == Ok);
    return true;
  }

  static constexpr Int32 Fill = 63;
  BaseList2D& mSettings;
};

}

Bool AskSaverSettings(BaseList2D& settings) {
  NodeTypeInfo const* const type = FindNodeType(settings.GetType());
  if (!HasInterface() || !type || type->description.IsEmpty()) return true;
  return SaverDialog(settings).Open();
}
