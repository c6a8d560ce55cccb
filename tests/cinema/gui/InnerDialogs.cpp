/*
 * Tests dialogs whose contents come from elsewhere. In the first test Around asks for the
 * plug-in's control, the host makes it through NameGuiData, and what the user types goes from
 * NameGui::Command to Around::Command. The calls are noted in one shared string, whose order is
 * checked at the end. The second test opens a dialog that is described in a resource file.
 */
#include "cinema/CustomGui.h"
#include "cinema/GeResource.h"
#include "cinema/HostGuis.h"
#include "cinema/HostScript.h"
#include "cinema/Library.h"
#include "cinema/Registration.h"
#include "support/RunningHost.h"

namespace {

// Plugin serves as the id of the control, of its library and of the dialogs.
constexpr Int32 NonModal = 20, Plugin = 1000003, Place = 100, Field = 7;

// A parameter control as a plug-in brings it. It writes down in which order the host calls it.
struct NameGui : iCustomGui {
  using iCustomGui::iCustomGui;
  // Static, since it is still read when the control has been freed.
  static inline std::string calls;
  Bool CreateLayout() override {
    calls += "layout ";
    return AddTextField(Field, BFH_SCALEFIT);
  }
  Bool SetData(TriState<GeData> const& value) override {
    calls += "data ";
    return PutText(Field, value.value.GetString());
  }
  TriState<GeData> GetData() override {
    String text;
    ReadText(Field, text);
    return {text};
  }
  Bool InitValues() override {
    calls += "values ";
    return true;
  }
  Bool Command(Int32, BaseContainer const&) override {
    BaseContainer message(BFM_ACTION);
    // The parent knows the control as Place, not by the Field inside it, so the message carries
    // the control's own id.
    message.SetInt32(BFM_ACTION_ID, GetId());
    message.SetData(BFM_ACTION_VALUE, GetData().value);
    TellParent(message);
    return true;
  }
  void DestroyWindow() override { calls += "gone "; }
};
struct NameGuiData : CustomGuiData {
  Int32 GetId() override { return Plugin; }
  HostDialog* Alloc(BaseContainer const& settings) override {
    return (new NameGui(settings, GetPlugin()))->GetHostDialog();
  }
  void Free(HostDialog*, void* gui) override {
    NameGui::calls += "freed ";
    delete static_cast<iCustomGui*>(gui);
  }
};

struct Around : GeDialog {
  Bool CreateLayout() override {
    // Null if the control could not be made, and then the layout fails. The pointer must not be
    // used once the dialog is closed, as the control is freed then.
    gui = AddGui(Place, Plugin, "", BFH_SCALEFIT, 0, 0, {});
    return gui;
  }
  Bool Command(Int32 id, BaseContainer const& msg) override {
    if (id == Place) told = msg.GetString(BFM_ACTION_VALUE);
    return true;
  }
  BaseCustomGui* gui = nullptr;
  String told;
};

class InnerDialogs : public RunningHost {};

TEST_F(InnerDialogs, AreGuisOfPluginsFromAllocToFree) {
  // Static, because the installed address has to stay valid after the test.
  static BaseCustomGuiLib library;
  FillBaseCustomGui(library);
  ASSERT_TRUE(InstallLibrary(Plugin, &library, 1000, sizeof library));
  ASSERT_TRUE(RegisterCustomGuiPlugin("Name", 0, new NameGuiData));
  NameGui::calls.clear();
  Around dialog;
  ASSERT_TRUE(dialog.Open(NonModal, Plugin));
  host->Pump();
  dialog.gui->SetValue("first");
  DialogDriver user = HostScript::Get().Find(Plugin);
  EXPECT_EQ(user.Text(Field), "first");
  EXPECT_TRUE(user.Set(Field, "second"));
  EXPECT_EQ(dialog.told, "second");
  EXPECT_EQ(dialog.gui->GetValue().GetString(), "second");
  dialog.Close();
  host->Pump();
  // SetValue causes the one "data", while what the user types does not come back through SetData.
  EXPECT_EQ(NameGui::calls, "layout values data gone freed ");
}

TEST_F(InnerDialogs, ComeFromFiles) {
  struct FromFile : GeDialog {
    Bool CreateLayout() override { return AddResource(id, BFH_SCALEFIT | BFV_SCALEFIT); }
    Bool InitValues() override { return PutInteger(12, 3); }
    // Read when the layout is made, so the test can change it between two calls of Open.
    Int32 id = 4712;
  } dialog;
  EXPECT_FALSE(dialog.Open(NonModal, Plugin)) << "no file has it";
  dialog.id = 4711;
  ASSERT_TRUE(AddResourceFolder(FIXTURES "/res"));
  ASSERT_TRUE(dialog.Open(NonModal, Plugin));
  host->Pump();
  DialogDriver user = HostScript::Get().Find(Plugin);
  EXPECT_EQ(user.Title(), "From a file");
  EXPECT_EQ(user.Text(12), "Steep");
  EXPECT_TRUE(user.Picture(SOURCE_DIR "/build/windows/From a file.png"));
  EXPECT_TRUE(user.Press(1));
  EXPECT_FALSE(dialog.IsOpen());
}

}
