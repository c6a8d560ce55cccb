#include "cinema/src/gui/desk/Rescue.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <set>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/Files.h"
#include "cinema/Host.h"
#include "cinema/HostDialogs.h"
#include "cinema/Memory.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/FreeName.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/desk/RescueNote.h"
#include "cinema/src/render/PictureNodes.h"

namespace fs = std::filesystem;

namespace {

// Writes a document in the form of its own file, as far as that can hold it.
Bool WriteCopy(BaseDocument& document, Filename const& copy) {
  Filename const name = document.GetDocumentName();
  Bool const isText = !name.IsSet() || name.GetSuffix() == "json";
  return (isText && SaveDocument(&document, copy, 0, DocumentFormat::Json)) ||
         SaveDocument(&document, copy, 0, DocumentFormat::Binary);
}

// An open document that is not saved, and its copy.
struct Kept {
  BaseLink document;
  RescueNote::Document entry;
  UInt32 edits = 0;  // that the copy has
  Int64 due = 0;     // when the next may be made
  BaseDocument* Find() const { return static_cast<BaseDocument*>(document.ForceGetLink()); }
  Bool IsSafe() const { return !Find() || !Find()->IsChanged(); }  // saved or closed by the user
};

// Writes a clone of a document while the user goes on editing, and before it the note that tells of the copy.
class Writer final : public C4DThread {
 public:
  explicit Writer(RescueNote& note) : mNote(note) {}
  ~Writer() override { End(true); }
  void Begin(BaseDocument& clone, Filename const& copy) {
    mClone = &clone;
    mCopy = copy;
    mIsWritten = false;
    if (!Start()) BaseList2D::Free(mClone);
  }
  Bool IsWritten() const { return mIsWritten; }  // once it has ended

 private:
  void Main() override {
    mIsWritten = mNote.Write() && WriteCopy(*mClone, mCopy);
    BaseList2D::Free(mClone);
  }
  char const* GetThreadName() override { return "Copies of documents"; }

  RescueNote& mNote;
  BaseDocument* mClone = nullptr;
  Filename mCopy;
  Bool mIsWritten = false;
};

class Copies {
 public:
  Bool KeepOne(Int32 interval);
  Bool SaveAll();
  void ForgetAll();
  void ShowLeft();

 private:
  Kept& Find(BaseDocument&);
  void EndWriting();
  void Tell(Bool isSafe);
  void RemoveSafe();
  void ForgetSafe();
  Bool Place(Kept&, BaseDocument&);
  Bool Save(BaseDocument&);  // false: the next start knows nothing of it
  void Save(BaseList2D& picture);
  void FillNote();
  Bool Open(RescueNote::Document const&);

  std::vector<Kept> mKept;
  RescueNote mNote;  // the writer's while that works
  Writer mWriter{mNote};
  BaseLink mWritten;  // whose clone it has
  UInt32 mWrittenEdits = 0;
  Bool mIsSafe = true;  // as the user was told
};

Kept& Copies::Find(BaseDocument& document) {
  auto const known = std::ranges::find(mKept, &document, &Kept::Find);
  if (known != mKept.end()) return *known;
  mKept.emplace_back().document.SetLink(&document);
  return mKept.back();
}

void Copies::FillNote() {
  mNote.documents.clear();
  for (Kept const& kept : mKept)
    if (kept.entry.copy.IsSet()) mNote.documents.push_back(kept.entry);
}

// Their copies go at once: the next start must not offer what is older than the document's own file.
void Copies::RemoveSafe() {
  for (Kept& kept : mKept)
    if (kept.IsSafe() && kept.entry.copy.IsSet() && !kept.document.SameTarget(mWritten))
      RemoveFile(std::exchange(kept.entry.copy, {}));
}

void Copies::ForgetSafe() {
  RemoveSafe();
  if (std::erase_if(mKept, [](Kept const& kept) { return kept.IsSafe(); }) == 0) return;
  FillNote();
  mNote.Write();
}

// Nobody wants to hear of it every time.
void Copies::Tell(Bool isSafe) {
  if (std::exchange(mIsSafe, isSafe) && !isSafe)
    GePrint("Changed documents cannot be copied to " + RescueNote::GetFolder().GetString() +
            ". A sudden end would cost what is not saved.");
}

void Copies::EndWriting() {
  mWriter.End(true);
  auto* const document = static_cast<BaseDocument*>(std::exchange(mWritten, {}).ForceGetLink());
  if (!document) return;
  if (mWriter.IsWritten()) Find(*document).edits = mWrittenEdits;
  Tell(mWriter.IsWritten());
}

// Finds a place for the document's copy. False: there is none among the backups.
Bool Copies::Place(Kept& kept, BaseDocument& document) {
  Filename const name = document.GetDocumentName();
  kept.entry.folder = document.GetDocumentPath();
  kept.entry.name = name;
  kept.entry.stamp = SourceOf(document).stamp;
  if (!kept.entry.copy.IsSet() && GeFCreateDirRec(RescueNote::GetFolder()))
    kept.entry.copy = RescueNote::Reserve(RescueNote::GetFolder() + (name.IsSet() ? name : Filename("untitled.json")));
  FillNote();
  return kept.entry.copy.IsSet();
}

Bool Copies::KeepOne(Int32 interval) {
  constexpr Int64 Bearable = 50, MostIntervals = 10;  // ms that the user waits for it
  RemoveSafe();
  if (mWriter.IsRunning()) return true;
  Int64 const now = GetHostClock();
  EndWriting();
  ForgetSafe();
  if (IsMouseHeld()) return false;
  for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext()) {
    if (!document->IsChanged() || document->IsInEdit()) continue;
    Kept& kept = Find(*document);
    if (kept.edits == document->GetEdits() || now < kept.due) continue;
    kept.due = now + interval;
    MemoryWatch const memory;
    auto* clone =
        Place(kept, *document) ? static_cast<BaseDocument*>(document->GetClone(COPYFLAGS::Document)) : nullptr;
    if (!clone || memory.HasFailed()) {
      BaseList2D::Free(clone);
      Tell(false);
      continue;
    }
    SourceOf(*clone).ids = SourceOf(*document).ids;
    kept.due = now + interval * std::clamp<Int64>((GetHostClock() - now) / Bearable, 1, MostIntervals);
    mWritten.SetLink(document);
    mWrittenEdits = document->GetEdits();
    mWriter.Begin(*clone, kept.entry.copy);
    return true;
  }
  return false;
}

void Copies::ForgetAll() {
  EndWriting();
  for (Kept const& kept : std::exchange(mKept, {}))
    if (kept.entry.copy.IsSet()) RemoveFile(kept.entry.copy);
  FillNote();
  mNote.Write();
}

// --- an end that was announced ---

// Where there is no other room. Nobody else can read it there.
Filename PlaceAmongTemporary(Filename const& name) {
  std::error_code error;
  std::string folder = fs::temp_directory_path(error) / "unsaved-XXXXXX";
  return ::mkdtemp(folder.data()) ? Filename(folder.c_str()) + name : Filename();
}

void TellPlace(Filename const& name, Filename const& copy) {
  std::fprintf(stderr, "What was not saved of %s is in %s\n", name.GetString().ToUtf8().c_str(),
               copy.GetString().ToUtf8().c_str());
}

// Where there is no room among the backups: beside the document itself, else among the temporary files.
Bool Copies::Save(BaseDocument& document) {
  Kept& kept = Find(document);
  if (Place(kept, document) && mNote.Write() && WriteCopy(document, kept.entry.copy)) return true;
  Filename const folder = document.GetDocumentPath(),
                 name = folder.IsSet() ? document.GetDocumentName() : Filename("untitled.json");
  Filename copy = GetFreeName(folder + name);
  if (!folder.IsSet() || !WriteCopy(document, copy)) {
    copy = PlaceAmongTemporary(name);
    if (!WriteCopy(document, copy)) return false;
  }
  TellPlace(name, copy);
  Filename const former = std::exchange(kept.entry.copy, copy);
  FillNote();
  if (!mNote.Write()) return false;
  RemoveFile(former);
  return true;
}

// One to look at, and one with all of its light and render passes.
void Copies::Save(BaseList2D& picture) {
  constexpr Int32 Png = 9001, OpenExr = 1106;
  BaseBitmap const* const bitmap = GetPicture(&picture);
  if (!bitmap || !HasPicture(*bitmap)) return;
  Filename name(picture.GetName().IsEmpty() ? String("picture") : picture.GetName());
  for (auto const& [format, suffix, flags] :
       {std::tuple(Png, "png", SAVEBIT(0)), std::tuple(OpenExr, "exr", SAVEBIT::MultiLayer | SAVEBIT::Alpha)}) {
    name.SetSuffix(suffix);
    Filename copy = GetFreeName(RescueNote::GetFolder() + name);
    if (bitmap->Save(copy, format, nullptr, flags) != 1) {
      copy = PlaceAmongTemporary(name);
      if (!copy.IsSet() || bitmap->Save(copy, format, nullptr, flags) != 1) continue;
      TellPlace(name, copy);
    }
    mNote.pictures.push_back(copy);
    mNote.Write();  // there may be no time for more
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

Bool Copies::SaveAll() {
  constexpr Int32 ToPictureViewer = 3;
  EndWriting();
  ForgetSafe();
  Bool isOffered = true;
  for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext())
    if (document->IsChanged()) isOffered &= Save(*document);

  BaseList2D* rendered = nullptr;
  if (CheckIsRunning(ToPictureViewer)) {
    EndRender();
    if (std::vector<BaseList2D*> const all = ListPictures(); !all.empty()) rendered = all.back();
  }
  auto const hold = HoldPictures();
  std::vector<BaseList2D*> pictures = ListUnsavedPictures();
  Bool const isMissing = rendered && std::ranges::find(pictures, rendered) == pictures.end();
  if (isMissing && !static_cast<PictureNode*>(rendered)->isSaved) pictures.push_back(rendered);
  for (BaseList2D* const picture : pictures) Save(*picture);
  return isOffered && !mNote.IsEmpty();
}

// --- the next start ---

// As if it had never been closed: changed, under its own name and beside its textures.
Bool Copies::Open(RescueNote::Document const& left) {
  BaseDocument* former = GetActiveDocument();
  String reason;
  BaseDocument* const document = LoadDocument(left.copy, SCENEFILTER(0), nullptr, &reason);
  if (!document) {
    GeOutString(left.copy.GetString() + " cannot be opened: " + reason, 48);
    return false;
  }
  document->SetDocumentPath(left.folder);
  document->SetDocumentName(left.name);
  document->SetChanged();
  SourceOf(*document).stamp = left.stamp;
  InsertDocument(document);
  SetActiveDocument(document);
  Kept& kept = Find(*document);
  kept.entry = left;
  kept.edits = document->GetEdits();
  if (former && !former->IsChanged() && !former->GetDocumentName().IsSet()) KillDocument(former);  // that of the start
  EventAdd();
  return true;
}

void Copies::ShowLeft() {
  // What is empty, gone or known already: the former desk ended in the midst of its work.
  std::vector<std::unique_ptr<RescueNote>> const notes = RescueNote::TakeLeft();
  std::set<std::string> copies;
  String names;
  auto const hasContent = [&](Filename const& copy) {
    std::string const file = copy.GetString().ToUtf8();
    std::error_code error;
    if (fs::file_size(file, error) == 0) fs::remove(file, error);
    return fs::exists(file, error) && copies.insert(file).second;
  };
  auto const show = [&](Filename const& copy) {
    names += "\n" + (copy.GetDirectory() == RescueNote::GetFolder() ? copy.GetFileString() : copy.GetString());
  };
  Bool hasDocuments = false;
  for (auto const& note : notes) {
    std::erase_if(note->documents, [&](RescueNote::Document const& left) { return !hasContent(left.copy); });
    std::erase_if(note->pictures, [&](Filename const& picture) { return !hasContent(picture); });
    for (RescueNote::Document const& left : note->documents) show(left.copy);
    hasDocuments |= !note->documents.empty();
  }
  for (auto const& note : notes)
    for (Filename const& picture : note->pictures) show(picture);

  String const open = "Open Documents", leave = "Leave Them There";
  String answer = leave;
  if (!names.IsEmpty())
    answer = AskWhich("Cinema 4D was ended before everything was saved. Copies lie in\n" +
                          RescueNote::GetFolder().GetString() + ":\n" + names,
                      hasDocuments ? std::vector{open, leave} : std::vector{leave});
  if (answer.IsEmpty()) return;  // asks again with the next start

  // The copies stay until the user has saved the documents. Those that do not open are offered again.
  for (auto const& note : notes) {
    if (answer == open)
      std::erase_if(note->documents, [&](RescueNote::Document const& left) { return Open(left); });
    else
      note->documents.clear();
    note->pictures.clear();
  }
  EndWriting();
  FillNote();
  if (mNote.Write())
    for (auto const& note : notes) note->Write();
}

std::unique_ptr<Copies> gCopies;
Copies& GetCopies() {
  if (!gCopies) gCopies = std::make_unique<Copies>();
  return *gCopies;
}

}  // namespace

Bool Rescue::KeepCopies(Int32 intervalMs) { return GetCopies().KeepOne(intervalMs); }
Bool Rescue::SaveAll() { return GetCopies().SaveAll(); }
void Rescue::ShowSaved() { GetCopies().ShowLeft(); }
void Rescue::ForgetAll() { GetCopies().ForgetAll(); }
void Rescue::End() { gCopies.reset(); }
