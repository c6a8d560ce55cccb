/*
 * Builds one dialog full of gadgets with known ids, texts and starting values, and writes down
 * what the user does with them. CreateLayout makes the gadgets, InitValues fills them, and Command
 * appends the id and new value to the list that tests read afterwards. The texts and values are
 * repeated in the expectations of Dialogs.cpp, so a change here needs one there.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "cinema/GeDialog.h"

// A dialog with a gadget of every kind, which remembers what it is told.
class AllGadgets : public GeDialog {
 public:
  enum Ids { Name = 100, Note, Mode, Side, Count, Detail, Angle, Shadows, Tint, Picker, Start, More, Progress, Info };

  std::vector<std::pair<Int32, GeData>> used;  // gadget and new value
  std::vector<Int32> messages;                 // all others
  // Returned by AskClose, where true refuses to close the dialog.
  Bool staysOpen = false;
  Int32 destroyed = 0;

  // Compares just the first half of the pairs, so two uses of a gadget with different values count
  // as 2.
  Int32 CountUses(Int32 id) const {
    return Int32(std::ranges::count(used, id, [](auto const& use) { return use.first; }));
  }

 protected:
  Bool CreateLayout() override {
    SetTitle("All gadgets");
    BeginMenuBar();
    BeginMenu("File");
    AddMenuText(1, "New");
    AddMenuLine();
    BeginMenu("Recent");
    AddMenuText(2, "Kitchen");
    EndMenu();
    EndMenu();
    BeginMenu("View");
    AddMenuText(3, "Frame all");
    EndMenu();
    EndMenuBar();

    BeginGroup(10, BFH_SCALEFIT | BFV_SCALEFIT, 2, 0, "Render");
    SetFrame(5);
    SetPadding(8, 8, 8, 8);
    AddLabel(0, BFH_RIGHT, "Name");
    AddTextField(Name, BFH_SCALEFIT);
    AddLabel(0, BFH_RIGHT, "Mode");
    AddChoice(Mode, BFH_LEFT);
    // The numbers 5 and 7 are the values of the options, not their places, so 6 is refused.
    AddOption(Mode, 5, "Quick");
    AddOption(Mode, 7, "Thorough and slow");
    AddLabel(0, BFH_RIGHT, "Side");
    AddRadioChoice(Side, BFH_LEFT, 2, 0);
    AddOption(Side, 0, "Left");
    AddOption(Side, 1, "Right");
    AddLabel(0, BFH_RIGHT, "Samples");
    AddNumberField(Count, BFH_LEFT);
    AddLabel(0, BFH_RIGHT, "Detail");
    AddSliderField(Detail, BFH_SCALEFIT);
    AddLabel(0, BFH_RIGHT, "Angle");
    AddNumberField(Angle, BFH_LEFT);
    AddLabel(0, BFH_RIGHT, "Tint");
    AddColorField(Tint, BFH_SCALEFIT);
    // Fills the left one of the two columns, so that the switch, which brings its own text, stands
    // below the fields.
    AddLabel(0, 0, "");
    AddSwitch(Shadows, BFH_LEFT, "Shadows");
    EndGroup();

    BeginGroup(11, BFH_SCALEFIT, 1, 0, "Colour");
    SetFrame(12);
    SetPadding(8, 8, 8, 8);
    AddColorPicker(Picker, BFH_SCALEFIT, 1);
    EndGroup();

    BeginGroup(12, BFH_SCALEFIT, 1, 0);
    SetPadding(8, 4, 8, 8);
    AddParagraph(Info, BFH_SCALEFIT,
                 "Bloom and glare are computed after the last pass, so the picture gets them at the end.");
    AddLineH();
    AddGui(Progress, GuiId::ProgressBar, "", BFH_SCALEFIT, 0, 12, {});
    BeginGroup(0, BFH_SCALEFIT, 2, 1);
    AddPushButton(Start, BFH_LEFT, "Start");
    AddMenuButton(More, BFH_LEFT);
    PutText(More, "More…");
    EndGroup();
    AddOkCancel(3);
    EndGroup();
    return true;
  }

  Bool InitValues() override {
    PutText(Name, "still life");
    PutInteger(Mode, 7);
    PutInteger(Side, 1);
    PutInteger(Count, 64, 1, 1024);
    PutNumber(Detail, 0.35, 0, 1, 0.01, FourCC("fpct"));
    // In radians: the value is 90 degrees, the upper limit a full turn and the step one degree.
    PutNumber(Angle, 1.5707963267948966, 0, 6.283185307179586, 0.017453292519943295, FourCC("fdgr"));
    PutColor(Tint, {0.9, 0.4, 0.1});
    PutColor(Picker, {0.2, 0.5, 0.8});
    PutSwitch(Shadows, true);
    BaseContainer half(FourCC("stat"));
    half.SetBool(1, true);
    half.SetFloat(3, 0.6);
    TellGadget(Progress, half);
    return true;
  }

  // Menu entries arrive here too, and a choice from a button's menu comes with the chosen entry's
  // id as its value.
  Bool Command(Int32 id, BaseContainer const& msg) override {
    used.emplace_back(id, msg.GetData(BFM_ACTION_VALUE));
    return false;
  }
  Bool AskClose() override { return staysOpen; }
  void DestroyWindow() override { ++destroyed; }
};
