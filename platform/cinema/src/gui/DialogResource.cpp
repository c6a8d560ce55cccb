// Layouts that stand in files: res/dialogs/<id>.json.
#include "cinema/Console.h"
#include "cinema/src/JsonValues.h"
#include "cinema/src/Resources.h"
#include "cinema/src/gui/HostDialog.h"

namespace {

// One item of a file. The member that holds its id names the kind.
class ItemReader : JsonValueReader {
 public:
  ItemReader(GeDialog& dialog, String& error) : JsonValueReader(error), mDialog(dialog) {}

  // Stops at the first item that fails. What was added before it remains in the dialog.
  Bool ReadAll(JsonValue const& items) {
    for (Int32 i = 0; i < items.GetCount(); ++i)
      if (!Read(items.At(i))) return false;
    return true;
  }

 private:
  Bool Read(JsonValue const& item) {
    // Must come before the search below, because "group" is also in the table of gadget kinds and
    // would be taken for a plain gadget without items.
    if (item.Find("group")) return ReadGroup(item);
    if (JsonValue const* const buttons = item.Find("buttons")) return mDialog.AddOkCancel(Int32(buttons->GetInt()));

    Int32 kind = 0, id = 0;
    // The first member whose name is a kind wins, and its value is the id. For {"name": "Size",
    // "edit": 1001} the first turn finds no kind, the second gives a text field with id 1001.
    for (Int32 i = 0; i < item.GetCount() && !kind; ++i) {
      kind = FindGadgetKind(item.GetKey(i));
      id = Int32(item.At(i).GetInt());
    }
    // Names the control by number, which also reaches kinds that have no name in files. It
    // overrides what the loop found, and the id then stands in a member of its own.
    if (JsonValue const* const gui = item.Find("gui")) {
      kind = Int32(gui->GetInt());
      id = Number(item, "id");
    }
    if (!kind) return Fail(item, "No kind of gadget is named here.");

    BaseContainer settings;
    JsonValue const* const given = item.Find("settings");
    if (given && !ReadEntries(*given, settings)) return false;
    Int32 const width = Number(item, "width"), height = Number(item, "height");
    // Goes straight to the host dialog, since the kind is known only as a number. The gadget lands
    // in the innermost open group.
    Gadget* const gadget = HostDialog::Of(mDialog)->Add(kind, id, Number(item, "flags", BFH_LEFT), width, height,
                                                        Text(item, "name"), settings);
    if (!gadget) return Fail(item, "There is no gadget of kind " + IntToString(kind) + ".");
    JsonValue const* const choices = item.Find("choices");
    // Each choice is a pair of value and text, such as [2, "Large"].
    for (Int32 i = 0; choices && i < choices->GetCount(); ++i)
      gadget->AddOption(Int32(choices->At(i).At(0).GetInt()), choices->At(i).At(1).GetText());
    return true;
  }

  Bool ReadGroup(JsonValue const& item) {
    mDialog.BeginGroup(Number(item, "group"), Number(item, "flags", BFH_SCALEFIT), Number(item, "cols", 1),
                       Number(item, "rows"), Text(item, "title"), Number(item, "groupflags"));
    // Gap, padding and frame go to the innermost open group, so they must stand between BeginGroup
    // and EndGroup.
    if (JsonValue const* const gap = item.Find("space")) mDialog.SetGap(At(*gap, 0), At(*gap, 1));
    if (JsonValue const* const border = item.Find("border"))
      mDialog.SetPadding(At(*border, 0), At(*border, 1), At(*border, 2), At(*border, 3));
    if (Int32 const frame = Number(item, "frame")) mDialog.SetFrame(frame);
    JsonValue const* const items = item.Find("items");
    // Items may be groups again, which leads back here through ReadAll. A group without items is
    // closed at once.
    return (!items || ReadAll(*items)) && mDialog.EndGroup();
  }

  static Int32 At(JsonValue const& list, Int32 index) { return Int32(list.At(index).GetInt()); }
  static Int32 Number(JsonValue const& item, char const* member, Int32 preset = 0) {
    JsonValue const* const value = item.Find(member);
    return value ? Int32(value->GetInt()) : preset;
  }
  static String Text(JsonValue const& item, char const* member) {
    JsonValue const* const value = item.Find(member);
    return value ? value->GetText() : String();
  }
  GeDialog& mDialog;
};

}

Bool GeDialog::AddResource(Int32 resource, Int32 flags) {
  Filename const file = FindDialogFile(resource);
  JsonValue content;
  String error;
  Bool isSound = ReadJson(file, content, &error);
  if (isSound) {
    if (JsonValue const* const title = content.Find("title")) SetTitle(title->GetText());
    JsonValue const* const items = content.Find("items");
    // One column around the whole layout, so that the caller's flags place it as a unit in the
    // group that is open at the time.
    BeginGroup(0, flags, 1, 0);
    isSound = !items || ItemReader(*this, error).ReadAll(*items);
    if (isSound) EndGroup();
  }
  // A file that cannot be read and an item that fails both end here, with the file named in the
  // console.
  if (!isSound) GePrint("The dialog " + IntToString(resource) + " cannot be shown: " + file.GetString() + ", " + error);
  return isSound;
}
