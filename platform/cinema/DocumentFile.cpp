/*
 * Reads documents from files or from text, and writes them in binary, as JSON or through a saver
 * plug-in. Loading and merging share ReadDocument: ReadFile picks the reader by the first bytes of
 * the content, and ReadWhole drops the result if memory ran short. The public functions then send
 * the events, so the readers themselves stay silent. Saving goes the other way: SaveDocument sends
 * its event first, and WriteDocument chooses the writer by the format. Reasons for a failure
 * travel back in a String that the public functions hand on or print.
 */
#include "cinema/DocumentFile.h"

#include <algorithm>
#include <cstring>

#include "cinema/BaseDocument.h"
#include "cinema/BasePlugin.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/HyperFile.h"
#include "cinema/Json.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/DocumentJson.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/DocumentStreams.h"
#include "cinema/src/gui/SaverDialog.h"

namespace {
// The size is tested first, so a file of fewer than four bytes is not read beyond its end. It
// counts as text, as does an empty one.
Bool IsBinary(std::vector<UChar> const& bytes) {
  constexpr UChar ident[] = {'c', 'n', 'b', 'd'};
  return bytes.size() >= sizeof ident && std::equal(std::begin(ident), std::end(ident), bytes.begin());
}

// The bytes are presented as a file in memory, so the same HyperFile code reads them as would read
// from disk. The message here covers a failed opening; ReadBinaryDocument reports what goes wrong
// later.
BaseDocument* ReadBinary(std::vector<UChar> const& bytes, Filename const& name, String& error) {
  Filename memory;
  memory.SetMemoryRead(bytes.data(), Int64(bytes.size()));
  AutoAlloc<HyperFile> file;
  if (file->Open(binaryDocumentIdent, memory, FILEOPEN::Read)) return ReadBinaryDocument(*file, name, error);
  error = "The document is damaged or incomplete.";
  return nullptr;
}

BaseDocument* ReadText(char const* text, Int64 size, Filename const& name, String& error) {
  JsonValue source;
  return ParseJson(text, size, source, &error) ? ReadJsonDocument(source, name, error) : nullptr;
}

// A document that memory ran out for is not taken: it may lack something, and is not damaged either.
template<class Read> BaseDocument* ReadWhole(Read const& read, String& error) {
  // Watches over the whole reading, so a shortage that the reader survived without an exception is
  // noticed too. The message then replaces whatever the reader had said.
  MemoryWatch memory;
  BaseDocument* document = nullptr;
  try {
    document = read();
  } catch (std::bad_alloc const&) {}
  if (!memory.HasFailed()) return document;
  BaseList2D::Free(document);
  error = "There is not enough memory for the document.";
  return nullptr;
}

BaseDocument* ReadFile(Filename const& name, SCENEFILTER filter, String& error) {
  // Taken before the bytes are read. If someone writes the file in between, the stamp belongs to
  // the older state and the change can still be noticed.
  FileStamp const stamp(name);
  std::vector<UChar> bytes;
  if (!ReadWholeFile(name, bytes)) {
    error = "The file \"" + name.GetString() + "\" cannot be read.";
    return nullptr;
  }
  BaseDocument* document =
      IsBinary(bytes) ? ReadBinary(bytes, name, error)
                      : ReadText(reinterpret_cast<char const*>(bytes.data()), Int64(bytes.size()), name, error);
  if (!document) return nullptr;
  // The file is read in full and the unwanted list emptied afterwards. Both tests ask for exactly
  // one kind, so 0 and Objects|Materials keep everything.
  if (filter == SCENEFILTER::Materials) document->GetList(NodeType::Object).FlushAll();
  if (filter == SCENEFILTER::Objects) document->GetList(NodeType::Material).FlushAll();
  // Comes after the lists were emptied, so that a partly loaded document also starts as unchanged.
  document->ClearChanged();
  SourceOf(*document).stamp = stamp;
  return document;
}

// Without the messages that follow.
BaseDocument* ReadDocument(Filename const& name, SCENEFILTER filter, String& error) {
  return ReadWhole([&] { return ReadFile(name, filter, error); }, error);
}

// Callers mask their filter with this, because ReadFile compares for equality:
// Objects|DialogsAllowed would match neither test, but masked it is Objects.
constexpr SCENEFILTER contentBits = SCENEFILTER::Objects | SCENEFILTER::Materials;

Bool WriteBinary(BaseDocument& document, Filename const& name) {
  MemoryWatch memory;
  AutoAlloc<HyperFile> file;
  Bool written = false;
  try {
    written = file->Open(binaryDocumentIdent, name, FILEOPEN::Write) && WriteBinaryDocument(document, *file);
  } catch (std::bad_alloc const&) {}
  // A writer that reported success may still have left something out for lack of memory, so the
  // watch has the last word. The file is then discarded instead of closed.
  if (written && !memory.HasFailed()) return file->Close();
  file->Discard();
  return false;
}

// Asks the plug-in for its settings node and saves through the SceneSaverData on it. False if the
// plug-in is unknown, gives no settings or has no saver.
Bool WriteThroughPlugin(BaseDocument& document, Filename const& name, Int32 flags, Int32 format) {
  constexpr Int32 dialogsAllowed = 1;
  BasePlugin* plugin = FindPlugin(format, PluginType::SceneSaver);
  RetrievePrivateData request;
  if (!plugin || !plugin->Message(NodeMessage::PrivateData, &request) || !request.data) return false;
  auto* settings = static_cast<BaseList2D*>(request.data);
  auto* saver = settings->GetNodeData<SceneSaverData>();
  SaverStart start{&document};
  // Sent before the dialog opens, so the settings know the document by the time the user sees
  // them.
  settings->Message(NodeMessage::SaverStarts, &start);
  SCENEFILTER filter = contentBits;
  if (flags & dialogsAllowed) {
    // Other threads cannot show a dialog and save with the settings as they stand. In the main
    // thread, refusing the dialog ends the saving.
    if (GeIsMainThread() && !AskSaverSettings(*settings)) return false;
    filter |= SCENEFILTER::DialogsAllowed | SCENEFILTER::ProgressAllowed;
  }
  return saver && saver->Save(settings, name, &document, filter) == FILEERROR::None;
}
}

BaseDocument* ParseDocument(char const* json, String* error) {
  String text;
  // Null text yields no document and leaves the message empty.
  auto const read = [&] { return json ? ReadText(json, Int64(std::strlen(json)), {}, text) : nullptr; };
  BaseDocument* document = ReadWhole(read, text);
  if (document) SendDocumentEventToAll(*document, DocumentEvent::Loaded);
  if (error) *error = text;
  return document;
}

BaseDocument* LoadDocument(Filename const& name, SCENEFILTER filter, BaseThread* thread, String* error) {
  String text;
  BaseDocument* document = ReadDocument(name, filter & contentBits, text);
  // The thread is asked once, after the reading; a break does not shorten the reading itself.
  if (document && thread && thread->TestBreak()) {
    text = "Loading was cancelled.";
    BaseList2D::Free(document);
  }
  if (document) SendDocumentEventToAll(*document, DocumentEvent::Loaded);
  if (error) *error = text;
  return document;
}

// What a scene hook keeps in lists joins what the same hook keeps there.
static void MoveHookLists(BaseDocument& from, BaseDocument& into) {
  constexpr Int32 most = 32;
  BranchEntry lists[most], goals[most];
  for (GeListNode* hook = from.GetList(NodeType::SceneHook).GetFirst(); hook; hook = hook->GetNext()) {
    BaseList2D* const goal = into.FindSceneHook(hook->GetType());
    // The lists are paired by their position, and the smaller number counts: with 3 lists here and
    // 2 there, the first 2 are joined. A hook that the goal does not have gives 0, and its lists
    // are freed with the source document.
    Int32 const count = goal ? std::min(hook->GetBranchInfo(lists, most, 0), goal->GetBranchInfo(goals, most, 0)) : 0;
    for (Int32 i = 0; i < count; ++i)
      while (GeListNode* const node = lists[i].head->GetFirst()) goals[i].head->InsertLast(node);
  }
}

// Moves the nodes themselves instead of copying them, then frees the emptied source. It records no
// undo step of its own. On failure the target is left untouched.
Bool MergeDocument(BaseDocument* into, Filename const& name, SCENEFILTER filter, String* error) {
  String text;
  BaseDocument* document = into ? ReadDocument(name, filter & contentBits, text) : nullptr;
  if (error) *error = text;
  if (!document) return false;
  // InsertLast takes the node out of its former list, which is what ends the inner loop.
  for (Int32 list : {NodeType::Layer, NodeType::Material, NodeType::Object, NodeType::RenderData})
    while (GeListNode* node = document->GetList(list).GetFirst()) into->GetList(list).InsertLast(node);
  MoveHookLists(*document, *into);
  BaseList2D::Free(document);
  into->SetChanged();
  SendDocumentEventToAll(*into, DocumentEvent::Merged);
  return true;
}

// False also when memory ran out: the file would lack something.
static Bool WriteDocument(BaseDocument& document, Filename const& name, Int32 flags, Int32 format, String& reason) try {
  if (format == DocumentFormat::Binary) return WriteBinary(document, name);
  if (format != DocumentFormat::Json) return WriteThroughPlugin(document, name, flags, format);
  MemoryWatch memory;
  std::string const text = WriteJson(WriteJsonDocument(document));
  // An empty text is the sign that writing failed. If memory was the cause, SaveDocument replaces
  // this reason.
  if (text.empty()) reason = ", since its nodes lie too deep inside each other for a text";
  // The tests stand before the writing, so an incomplete text never reaches the file.
  return !memory.HasFailed() && !text.empty() && WriteWholeFile(name, text.data(), Int64(text.size()));
} catch (std::bad_alloc const&) { return false; }

Bool SaveDocument(BaseDocument* document, Filename const& name, Int32 flags, Int32 format) {
  if (!document || !name.IsSet()) return false;
  // Before anything is written, so that what the receivers change still gets into the file.
  SendDocumentEvent(*document, DocumentEvent::BeforeSave);
  MemoryWatch memory;
  String reason;
  if (!WriteDocument(*document, name, flags, format, reason)) {
    if (memory.HasFailed()) reason = " for lack of memory";
    GePrint("The document could not be saved as \"" + name.GetString() + "\"" + reason +
            ". A former file of that name is unchanged.");
    return false;
  }
  // Saving under another name, as for a backup, leaves the document marked as changed. Under its
  // own name it counts as saved, and the stamp is renewed to match the file just written.
  if (name == document->GetDocumentPath() + document->GetDocumentName()) {
    document->ClearChanged();
    SourceOf(*document).stamp = FileStamp(name);
  }
  return true;
}
