// Commands of the host's own menus: documents, undo, the clipboard, and what the main window has besides.
#include <algorithm>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BasePlugin.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/Files.h"
#include "cinema/HostDialogs.h"
#include "cinema/HyperFile.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/src/AssetNames.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/HostCommands.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Panel.h"
#include "cinema/src/gui/desk/Desk.h"

namespace {

// Implements the host's menu commands and lists them in one table, from which AddDeskCommands
// registers them. A command gets the document, which may be null, and returns whether it did
// something; a second function in the row tells whether it can be used. Saving runs through
// SaveFile, which guards against overwriting, AskAndSave, which asks for a name, and SaveAs, which
// writes and updates the document. Edits work on what GetSelected finds and, where they change
// nodes, wrap that in an undo step.
constexpr Int32 Document = 2, Load = 0, Save = 1;

// Always returns false, so that a command can report and fail in one statement.
Bool Refuse(String const& reason) {
  constexpr Int32 Warning = 48;
  GeOutString(reason, Warning);
  return false;
}

// State of the commands that need a document. Their functions use the pointer without a check.
Int32 WithDocument(BaseDocument* document) { return document ? CommandEnabled : 0; }

// --- documents ---

Bool OpenNew(BaseDocument*) {
  // The renderer is chosen before the document is inserted and becomes active.
  BaseDocument* const fresh = BaseDocument::Alloc();
  if (!fresh) return false;
  Desk::ChooseRenderer(*fresh);
  InsertDocument(fresh);
  SetActiveDocument(fresh);
  EventAdd();
  return true;
}

Bool OpenFile(BaseDocument* former) {
  Filename file;
  if (!file.FileSelect(Document, Load, "Open Document", "")) return false;
  String reason;
  // The old document is still untouched here, so a cancelled dialog or an unreadable file changes
  // nothing.
  BaseDocument* const opened = LoadDocument(file, SCENEFILTER(0), nullptr, &reason);
  if (!opened) return Refuse(file.GetString() + " cannot be opened: " + reason);
  InsertDocument(opened);
  SetActiveDocument(opened);
  // A new document that nobody has touched makes room.
  if (former && !former->IsChanged() && former->GetDocumentName().GetString().IsEmpty()) KillDocument(former);
  EventAdd();
  return true;
}

// Declared ahead because AskAndSave and SaveFile call each other.
Bool SaveFile(BaseDocument* document);

Filename GetFile(BaseDocument const& document) { return document.GetDocumentPath() + document.GetDocumentName(); }

Bool SaveAs(BaseDocument* document, Filename file) {
  Bool const isJson = file.GetSuffix() == "json";
  // Made for the target directory before the writing, and kept only once that has succeeded.
  AssetNames names(*document, file.GetDirectory());
  // On failure the method leaves before path, name, changed flag and stamp are set, so the
  // document still counts as it did before.
  if (!SaveDocument(document, file, 0, isJson ? DocumentFormat::Json : DocumentFormat::Binary))
    return Refuse(file.GetString() + " could not be written.");
  names.Keep();
  // Must be found out before the path and name are set, because GetFile reads them from the
  // document.
  Bool const isMoved = !(file == GetFile(*document));
  document->SetDocumentPath(file.GetDirectory());
  document->SetDocumentName(file.GetFile());
  document->ClearChanged();  // also under its new name
  // Taken after the writing, so that SaveFile recognises the file as our own next time.
  SourceOf(*document).stamp = FileStamp(file);
  isMoved ? EventAdd() : GeUpdateUI();  // an event would end the render in the view
  return true;
}

// Outside its texts a JSON document has a slash only where a comment begins.
Bool HasComments(Filename const& file) {
  // Walks the bytes and keeps track of whether it is inside a text: {"a": "x/y"} has no comment,
  // {"a": 1} // note has one. A file that cannot be read counts as having none.
  std::vector<UChar> bytes;
  if (file.GetSuffix() != "json" || !ReadWholeFile(file, bytes)) return false;
  if (bytes.empty() || bytes.front() == 'c') return false;  // the binary form, under this name
  Bool isText = false;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (!isText && bytes[i] == '/') return true;
    // The character after a backslash is skipped, or an escaped quote would seem to end the text.
    if (isText && bytes[i] == '\\')
      ++i;
    else if (bytes[i] == '"')
      isText = !isText;
  }
  return false;
}

// Under the suffix of a saver it is an export: the document keeps its name.
Bool AskAndSave(BaseDocument* document) {
  constexpr Int32 DialogsAllowed = 1;
  Filename file = GetFile(*document);
  if (!file.IsSet()) file = Filename("untitled.json");
  if (!file.FileSelect(Document, Save, "Save Document", "")) return false;
  // Choosing the document's own file again is a plain save and must pass the checks there. Without
  // a path SaveFile would only come back here, hence the first condition.
  if (document->GetDocumentPath().IsSet() && file == GetFile(*document)) return SaveFile(document);
  String const suffix = file.GetSuffix();
  if (suffix == "json" || suffix == "c4d") return SaveAs(document, file);
  Int32 const saver = FindSaverOf(file);
  // An export leaves path, name, changed flag and stamp alone, unlike SaveAs.
  if (FindPlugin(saver, PluginType::SceneSaver)) return SaveDocument(document, file, DialogsAllowed, saver);
  return Refuse("Documents cannot be saved as \"." + suffix + "\".");
}

// Not over what somebody else has saved there meanwhile, nor over comments, unless the user wants it.
Bool SaveFile(BaseDocument* document) {
  if (!document->GetDocumentPath().IsSet()) return AskAndSave(document);
  Filename const file = GetFile(*document);
  // A file that no longer exists has nothing to lose and is written without a question. Otherwise
  // any difference from the stamp of the last saving or loading counts as foreign.
  Bool const isForeign = FileExists(file) && !(FileStamp(file) == SourceOf(*document).stamp);
  // If both are true, the question is about the foreign file.
  if (isForeign || HasComments(file)) {
    String const go = isForeign ? "Replace" : "Save", elsewhere = "Save As…";
    // The first is what Return means: it must not cost somebody else's work.
    std::vector const answers = isForeign ? std::vector{elsewhere, go} : std::vector{go, elsewhere};
    String const answer =
        AskWhich(isForeign ? file.GetString() + " was changed by somebody else after it was opened here. Replace it?"
                           : "Saving removes the comments from " + file.GetString() + ".",
                 answers);
    if (answer == elsewhere) return AskAndSave(document);
    // Where nobody could be asked, comments are not worth the work.
    if (!(answer == go) && (isForeign || IsSomebodyThere())) return false;
  }
  return SaveAs(document, file);
}

Bool CloseFile(BaseDocument* document) {
  // Comes first, since it can refuse; after KillDocument the pointer must not be used.
  if (!Desk::MayClose(*document)) return false;
  KillDocument(document);
  // Closing the last document opens an empty one, so that there is an active document again.
  if (!GetActiveDocument()) OpenNew(nullptr);
  EventAdd();
  return true;
}

// --- edits ---

void CollectSelectedMaterials(BaseDocument const& document, AtomArray& selected) {
  // The active material counts even without the selection bit; one condition for both keeps it
  // from being added twice.
  for (BaseMaterial* each = document.GetFirstMaterial(); each; each = each->GetNext())
    if (each == document.GetActiveMaterial() || each->HasBits(NodeBit::Selected)) selected.Append(each);
}

// What the user selected last: objects, a tag or materials. Nothing while the render settings are chosen in the list.
AtomArray GetSelected(BaseDocument& document) {
  // Tags or materials are taken only if one is active; otherwise the objects are used. In object
  // mode the objects count only if the panel shows nothing or an object first, so other shown
  // nodes give an empty result.
  enum Mode { Objects = 1, Tags = 2, Materials = 3 };
  AtomArray selected;
  Int32 const mode = GetActiveManagerMode();
  AtomArray const shown = GetShownNodes();
  if (mode == Tags && document.GetActiveTag())
    selected.Append(document.GetActiveTag());
  else if (mode == Materials && document.GetActiveMaterial())
    CollectSelectedMaterials(document, selected);
  else if (mode != Objects || !shown.GetCount() || shown.At(0)->IsInstanceOf(NodeType::Object))
    document.GetActiveObjects(selected);
  return selected;
}

Bool Delete(BaseDocument* document) {
  AtomArray const selected = GetSelected(*document);
  // Links instead of pointers: if an object and its child are both selected, freeing the object
  // frees the child, and the child's link then gives null.
  std::vector<BaseLink> links(std::size_t(selected.GetCount()));
  for (Int32 i = 0; i < selected.GetCount(); ++i) links[std::size_t(i)].SetLink(selected.At(i));
  document->StartUndo();
  for (BaseLink const& link : links) {
    BaseList2D* node = link.ForceGetLink();  // one below another goes with it
    if (!node) continue;
    // The undo entry must be made while the node is still in its place, because that is what undo
    // restores.
    document->AddUndo(UNDOTYPE::DELETEOBJ, node);
    node->Remove();
    BaseList2D::Free(node);
  }
  document->EndUndo();
  EventAdd();
  return !links.empty();
}

// False for an empty selection, which also keeps Cut from going on to Delete.
Bool Copy(BaseDocument* document) {
  AtomArray const selected = GetSelected(*document);
  if (selected.GetCount()) CopyNodes(document, selected);
  return selected.GetCount() > 0;
}

Bool Cut(BaseDocument* document) { return Copy(document) && Delete(document); }

// Adds the object, its following siblings and everything below them, by recursion into the
// children.
void Select(BaseDocument& document, BaseObject* first) {
  constexpr Int32 Add = 1;
  for (BaseObject* object = first; object; object = object->GetNext()) {
    document.SetSelection(object, Add);
    Select(document, object->GetDown());
  }
}
Bool SelectAll(BaseDocument* document) {
  Select(*document, document->GetFirstObject());
  EventAdd();
  return true;
}

// On the parameter that the user looks at, else on what is selected, else on the renderer.
Bool ShowHelp(BaseDocument* document) {
  DescID parameter;
  // If there is no help on the parameter, the search goes on with the selection.
  if (BaseList2D* const node = Panel::FindAsked(parameter); node && RequestHelp(node, parameter)) return true;
  AtomArray const selected = GetSelected(*document);
  auto* node = selected.GetCount() ? static_cast<BaseList2D*>(selected.At(0)) : nullptr;
  // The first effect of the render settings stands in only when nothing is selected.
  if (RenderData* const settings = document->GetActiveRenderData(); !node && settings)
    node = settings->GetFirstVideoPost();
  return RequestHelp(node) || Refuse("There is no help on " + (node ? node->GetLabel() : String("this")) + ".");
}

// The selected material on all selected objects.
Bool AssignMaterial(BaseDocument* document) {
  AtomArray objects;
  document->GetActiveObjects(objects);
  document->StartUndo();
  for (Int32 i = 0; i < objects.GetCount(); ++i) {
    auto& object = *static_cast<BaseObject*>(objects.At(i));
    // The undo step gets the tag after it was put on the object; an object that received no tag
    // adds nothing.
    if (TextureTag* const tag = PutMaterial(object, document->GetActiveMaterial()))
      document->AddUndo(UNDOTYPE::NEWOBJ, tag);
  }
  document->EndUndo();
  EventAdd();
  return true;
}

// AssignMaterial passes the active material on unchecked, so it must exist, as must at least one
// selected object.
Int32 CanAssign(BaseDocument* document) {
  return document && document->GetActiveMaterial() && document->GetActiveObject() ? CommandEnabled : 0;
}

struct CommandRow {
  Int32 id;
  char const* name;
  // Gets the active document as the host passes it; must cope with null unless the state function
  // asks for a document.
  Bool (*run)(BaseDocument*);
  // CommandEnabled or 0; null in rows that have no condition.
  Int32 (*state)(BaseDocument*);
};
constexpr CommandRow Rows[] = {
    {HostCommand::NewDocument, "New", OpenNew, nullptr},
    {HostCommand::OpenDocument, "Open…", OpenFile, nullptr},
    {HostCommand::SaveDocument, "Save", SaveFile, WithDocument},
    {HostCommand::SaveDocumentAs, "Save As…", AskAndSave, WithDocument},
    {HostCommand::CloseDocument, "Close", CloseFile, WithDocument},
    {HostCommand::Quit, "Quit", [](BaseDocument*) { return Desk::Close(); },
     [](BaseDocument*) { return IsDesktopOpen() ? CommandEnabled : 0; }},
    {HostCommand::Undo, "Undo", [](BaseDocument* document) { return document->Undo(); }, WithDocument},
    {HostCommand::Redo, "Redo", [](BaseDocument* document) { return document->Redo(); }, WithDocument},
    {HostCommand::Cut, "Cut", Cut, WithDocument},
    {HostCommand::Copy, "Copy", Copy, WithDocument},
    {HostCommand::Paste, "Paste", PasteNodes, WithDocument},
    {HostCommand::Delete, "Delete", Delete, WithDocument},
    {HostCommand::SelectAll, "Select All Objects", SelectAll, WithDocument},
    {HostCommand::Help, "Help on Selection", ShowHelp, WithDocument},
    {HostCommand::AssignMaterial, "Assign to Selected Objects", AssignMaterial, CanAssign},
    {HostCommand::RenderSettings, "Render Settings…", [](BaseDocument*) { return Desk::ShowRenderSettings(); },
     WithDocument},
    {HostCommand::PictureViewer, "Picture Viewer…", [](BaseDocument*) { return Desk::ShowPictureViewer(); }, nullptr},
    {HostCommand::Console, "Console…", [](BaseDocument*) { return Desk::ShowConsole(); }, nullptr},
    {HostCommand::SavePicture, "Save Picture As…", [](BaseDocument*) { return Desk::SavePicture(); },
     [](BaseDocument*) { return Desk::GetShownPicture() ? CommandEnabled : 0; }},
    // Windows that have a selection of their own offer it, too.
    {HostCommand::FrameSelected, "Frame Selection", Desk::FrameSelected, WithDocument},
};

}  // namespace

void AddDeskCommands() {
  // A row without a state function hands over an empty one.
  for (CommandRow const& row : Rows)
    AddHostCommand(row.id, row.name, row.run, row.state ? std::function<Int32(BaseDocument*)>(row.state) : nullptr);
}
