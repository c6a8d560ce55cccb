/*
 * Lets the user choose which kinds of foreign or older scene content to convert, shows how much of
 * it the active document has, and starts the conversion. The boxes are the only record of the
 * choice: both the counting and the conversion read them anew. `updateStats` runs at the start and
 * after each click on a box, and sets the counts, the state of the button, the note and the total
 * for the progress bar. During the conversion `progressHook` moves the bar.
 */
#include "dialogs/ConverterDialog.h"

#include "cinema/BaseDocument.h"
#include "conversion/scene/SceneConverter.h"
#include "utils/Logger.h"

namespace {

enum Gadget : Int32 {
  Counts = 1000,
  MaterialsLabel,
  MaterialCount,
  ObjectsLabel,
  ObjectCount,
  BarFrame = 1007,
  Bar,
  Convert,
  Cancel,
  Buttons,
  NoteFrame,
  Note,
  Kinds,
  ConvertObjects,
  ConvertMaterials,
  ConvertLegacyMaterials
};

using Types = Kestal::Flags<SceneConverter::ConversionType>;

Types getChosenTypes(GeDialog const& dialog) {
  using enum SceneConverter::ConversionType;
  constexpr struct {
    Int32 box;
    SceneConverter::ConversionType type;
  } ROWS[] = {{ConvertObjects, Objects}, {ConvertMaterials, Materials}, {ConvertLegacyMaterials, LegacyMaterials}};
  Types types;
  for (auto const& row : ROWS) {
    Bool isOn = false;
    // A box that can't be read counts as off. With no box ticked the result is the empty set.
    if (dialog.ReadSwitch(row.box, isOn) && isOn) types = types | row.type;
  }
  return types;
}

}

Bool ConverterDialog::CreateLayout() {
  SetTitle("Scene converter");
  BeginGroup(Counts, BFH_SCALEFIT, 2, 2, {}, 0, 300);
  AddLabel(MaterialsLabel, BFH_LEFT, "Number of materials to convert:");
  // A placeholder until `updateStats` fills in the number.
  AddLabel(MaterialCount, BFH_SCALEFIT, "0");
  AddLabel(ObjectsLabel, BFH_LEFT, "Number of objects to convert:");
  AddLabel(ObjectCount, BFH_SCALEFIT, "0");
  EndGroup();
  AddLineH();
  BeginGroup(Kinds, BFH_SCALEFIT, 1, 3);
  AddSwitch(ConvertObjects, BFH_LEFT, "Convert 3rd-party objects");
  AddSwitch(ConvertMaterials, BFH_LEFT, "Convert 3rd-party materials");
  AddSwitch(ConvertLegacyMaterials, BFH_LEFT, "Convert Nubrix Legacy materials");
  EndGroup();
  BeginGroup(BarFrame, BFH_SCALEFIT, 1, 1);
  SetPadding(0, 8, 0, 4);
  AddGui(Bar, GuiId::ProgressBar, {}, BFH_SCALEFIT, 0, 12, {});
  EndGroup();
  BeginGroup(NoteFrame, BFH_SCALEFIT, 1, 1);
  AddParagraph(Note, BFH_SCALEFIT,
               "Note: You are converting Tarv materials/objects, please adjust lighting in the scene after "
               "conversion.");
  EndGroup();
  BeginGroup(Buttons, BFH_RIGHT | AlignBottom, 2, 1);
  AddPushButton(Cancel, BFH_RIGHT, "Cancel");
  AddPushButton(Convert, BFH_RIGHT, "Convert");
  return EndGroup();
}

Bool ConverterDialog::InitValues() {
  // The boxes have to be set before the counting, which reads them back through `getChosenTypes`.
  for (Int32 const box : {ConvertObjects, ConvertMaterials, ConvertLegacyMaterials}) PutSwitch(box, true);
  updateStats();
  return true;
}

void ConverterDialog::updateStats() {
  BaseDocument* const document = GetActiveDocument();
  // Without a document all counts are zero, which also disables the button and hides the note.
  SceneConverter::Stats const stats =
      document ? SceneConverter::calculateStats(*document, getChosenTypes(*this)) : SceneConverter::Stats{};
  auto const materials = stats.tarvMaterials + stats.hostMaterials + stats.legacyMaterials;
  auto const objects = stats.tarvObjects + stats.hostObjects;
  PutText(MaterialCount, IntToString(materials));
  PutText(ObjectCount, IntToString(objects));
  Enable(Convert, materials + objects > 0);
  // Legacy materials count for the label and the button, but not for the bar. If the scene has
  // nothing else, the total is 0 and the bar doesn't move.
  mProgressTotal = stats.tarvMaterials + stats.tarvObjects + stats.hostMaterials + stats.hostObjects;
  Hide(Note, stats.tarvMaterials + stats.tarvObjects == 0);
}

Bool ConverterDialog::Command(Int32 id, BaseContainer const&) {
  if (id == ConvertObjects || id == ConvertMaterials || id == ConvertLegacyMaterials) {
    updateStats();
    return true;
  }
  // Not only Cancel: whatever is neither a box nor the Convert button closes the dialog with
  // false.
  if (id != Convert) {
    Close(false);
    return false;
  }
  // The hook counts upwards from here, so a second run must not start from the former count.
  mProgressCount = 0;
  if (BaseDocument* const document = GetActiveDocument())
    SceneConverter::convertScene(
        *document, getChosenTypes(*this), [this] { progressHook(); }, true);
  else
    Kestal::Nubrix::Logger(Kestal::Nubrix::Logger::Kind::Error) << "No active document";
  return Close();
}

void ConverterDialog::progressHook() {
  // Keeps the fraction below from dividing by zero.
  if (mProgressTotal == 0) return;
  constexpr Int32 PROGRESS = FourCC("stat"), IS_ON = 1, FRACTION = 3;
  BaseContainer message(PROGRESS);
  message.SetBool(IS_ON, true);
  // Each call counts as one finished item, and the count is raised before dividing: with a total
  // of 4 the first call shows 0.25 and the fourth shows 1.
  message.SetFloat(FRACTION, Float(++mProgressCount) / Float(mProgressTotal));
  TellGadget(Bar, message);
}
