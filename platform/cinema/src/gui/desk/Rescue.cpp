#include "cinema/src/gui/desk/Rescue.h"

#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/Files.h"
#include "cinema/Host.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/Json.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/FreeName.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/render/PictureNodes.h"

namespace fs = std::filesystem;

namespace {

constexpr Int32 BinaryForm = 1001026, JsonForm = 1001027;
constexpr char NotePrefix[] = "unsaved-";  // of the notes' names, in the folder of the copies

Filename GetFolder() { return GeGetStartupWritePath() + "nubrix" + "backups"; }

// What one end leaves behind. It is written anew after every copy: there may be no time for more.
class Note {
 public:
  Note() : mFile(GetFreeName(GetFolder() + (NotePrefix + IntToString(Int32(getpid())) + ".json"))) {}

  void AddDocument(Filename const& copy, BaseDocument& document) {
    FileStamp const& stamp = SourceOf(document).stamp;
    JsonValue entry(JsonValue::Object), known(JsonValue::List);
    for (std::int64_t const part : {std::int64_t(stamp.node), stamp.seconds, stamp.nanoseconds})
      known.Append(JsonValue::FromInt(part));
    entry.Set("copy", JsonValue::FromText(copy.GetString()));
    entry.Set("folder", JsonValue::FromText(document.GetDocumentPath().GetString()));
    entry.Set("name", JsonValue::FromText(document.GetDocumentName().GetString()));
    entry.Set("stamp", std::move(known));
    mDocuments.Append(std::move(entry));
    Write();
  }
  void AddPicture(Filename const& copy) {
    mPictures.Append(JsonValue::FromText(copy.GetString()));
    Write();
  }

  Bool isEmpty = true;

 private:
  void Write() {
    isEmpty = false;
    JsonValue whole(JsonValue::Object);
    whole.Set("documents", mDocuments);
    whole.Set("pictures", mPictures);
    std::string const text = WriteJson(whole);
    WriteWholeFile(mFile, text.data(), Int64(text.size()));
  }
  Filename const mFile;
  JsonValue mDocuments{JsonValue::List}, mPictures{JsonValue::List};
};

// In its own form, as far as that can hold it.
void SaveCopy(BaseDocument& document, Note& note) {
  Filename name = document.GetDocumentName();
  if (!name.IsSet()) name = Filename("untitled.json");
  Bool const isJson = name.GetSuffix() == "json";
  Filename copy = GetFreeName(GetFolder() + name);
  Bool isSaved = SaveDocument(&document, copy, 0, isJson ? JsonForm : BinaryForm);
  if (!isSaved && isJson) {
    copy.SetSuffix("c4d");
    copy = GetFreeName(copy);
    isSaved = SaveDocument(&document, copy, 0, BinaryForm);
  }
  if (isSaved) note.AddDocument(copy, document);
}

// One to look at, and one with all of its light and passes.
void SaveCopy(BaseList2D& picture, Note& note) {
  constexpr Int32 Png = 9001, OpenExr = 1106;
  BaseBitmap const* const bitmap = GetPicture(&picture);
  if (!bitmap || !HasPicture(*bitmap)) return;
  Filename name(picture.GetName().IsEmpty() ? String("picture") : picture.GetName());
  for (auto const& [format, suffix, flags] :
       {std::tuple(Png, "png", SAVEBIT(0)), std::tuple(OpenExr, "exr", SAVEBIT::MultiLayer | SAVEBIT::Alpha)}) {
    name.SetSuffix(suffix);
    Filename const copy = GetFreeName(GetFolder() + name);
    if (bitmap->Save(copy, format, nullptr, flags) == 1) note.AddPicture(copy);
  }
}

// Its last pass comes into the picture when it ends. One that hangs has at least shown a picture.
void EndRender() {
  constexpr Int32 ToPictureViewer = 3, Patience = 20000;
  auto const isOver = [] { return !CheckIsRunning(ToPictureViewer); };
  StopExternalRenderer();
  if (!IsScreenLost()) {
    Host::Get()->PumpUntil(isOver, Patience);
    return;
  }
  // A turn of the main loop would touch the windows, which then end the process.
  constexpr Int32 Look = 10;
  for (Int32 waited = 0; waited < Patience && !isOver(); waited += Look) GeSleep(Look);
}

std::vector<Filename> FindNotes() {
  std::vector<Filename> notes;
  std::error_code error;
  for (fs::directory_iterator file(GetFolder().GetString().ToUtf8(), error), end; !error && file != end;
       file.increment(error))
    if (file->path().filename().string().starts_with(NotePrefix)) notes.emplace_back(file->path().c_str());
  return notes;
}

struct Left {
  Filename copy, folder, name;
  FileStamp stamp;
};

Left ReadEntry(JsonValue const& entry) {
  auto const text = [&](char const* key) {
    JsonValue const* const value = entry.Find(key);
    return value ? Filename(value->GetText()) : Filename();
  };
  Left left{text("copy"), text("folder"), text("name"), {}};
  if (JsonValue const* const stamp = entry.Find("stamp"); stamp && stamp->GetCount() == 3) {
    left.stamp.node = std::uint64_t(stamp->At(0).GetInt());
    left.stamp.seconds = stamp->At(1).GetInt();
    left.stamp.nanoseconds = stamp->At(2).GetInt();
  }
  return left;
}

// As if it had never been closed: changed, under its own name and beside its textures.
void Open(Left const& left) {
  BaseDocument* former = GetActiveDocument();
  String reason;
  BaseDocument* const document = LoadDocument(left.copy, SCENEFILTER(0), nullptr, &reason);
  if (!document) {
    GeOutString(left.copy.GetString() + " cannot be opened: " + reason, 48);
    return;
  }
  document->SetDocumentPath(left.folder);
  document->SetDocumentName(left.name);
  document->SetChanged();
  SourceOf(*document).stamp = left.stamp;
  InsertDocument(document);
  SetActiveDocument(document);
  if (former && !former->IsChanged() && !former->GetDocumentName().IsSet()) KillDocument(former);  // that of the start
  EventAdd();
}

}  // namespace

Bool Rescue::SaveAll() {
  constexpr Int32 ToPictureViewer = 3;
  GeFCreateDirRec(GetFolder());
  Note note;
  for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext())
    if (document->IsChanged()) SaveCopy(*document, note);

  BaseList2D* rendered = nullptr;
  if (CheckIsRunning(ToPictureViewer)) {
    EndRender();
    if (std::vector<BaseList2D*> const all = ListPictures(); !all.empty()) rendered = all.back();
  }
  auto const hold = HoldPictures();
  std::vector<BaseList2D*> pictures = ListUnsavedPictures();
  Bool const isMissing = rendered && std::ranges::find(pictures, rendered) == pictures.end();
  if (isMissing && !static_cast<PictureNode*>(rendered)->isSaved) pictures.push_back(rendered);
  for (BaseList2D* const picture : pictures) SaveCopy(*picture, note);
  return !note.isEmpty;
}

void Rescue::ShowSaved() {
  std::vector<Filename> const notes = FindNotes();
  std::vector<Left> documents;
  String names;
  for (Filename const& note : notes) {
    JsonValue whole;
    if (!ReadJson(note, whole)) continue;
    if (JsonValue const* const list = whole.Find("documents"))
      for (Int32 i = 0; i < list->GetCount(); ++i) documents.push_back(ReadEntry(list->At(i)));
    if (JsonValue const* const list = whole.Find("pictures"))
      for (Int32 i = 0; i < list->GetCount(); ++i) names += "\n" + Filename(list->At(i).GetText()).GetFileString();
  }
  for (Left const& left : documents) names = "\n" + left.copy.GetFileString() + names;
  if (names.IsEmpty()) return;

  String const text =
      "Cinema 4D was ended before everything was saved. Copies lie in\n" + GetFolder().GetString() + ":\n" + names;
  String const open = "Open Documents", leave = "Leave Them There";
  String const answer = AskWhich(text, documents.empty() ? std::vector{leave} : std::vector{open, leave});
  if (answer.IsEmpty()) return;  // asks again with the next start
  if (answer == open)
    for (Left const& left : documents) Open(left);
  for (Filename const& note : notes) RemoveFile(note);
}
