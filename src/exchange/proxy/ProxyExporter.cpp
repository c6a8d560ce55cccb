/*
 * Writes host objects to mesh files and keeps the settings that steer this. When a save starts,
 * Message has prepare read the document's frame ranges and move the source object out of the
 * container into a link; the panel, the enabling rules and Save all go by these members. Save
 * collects the objects, turns the container into ExportSettings and passes both to an Export,
 * which writes one file, or one per object in a new folder. Each file gets a MeshExporter of its
 * own, which moves the document's time while it is read.
 */
#include "exchange/proxy/ProxyExporter.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "cinema/HostDialogs.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "exchange/proxy/MeshExporter.h"
#include "exchange/proxy/ProxyExporterParameters.h"
#include "foundation/UniqueNameGenerator.h"
#include "kestal/FileUtils.h"
#include "kestal/Str.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace ProxyExportParameter;

namespace {

// Values of the Animation setting. OwnRange is what followRange falls back to when the frames fit
// neither the document nor its preview range.
enum Range : Int32 { CurrentFrame = 0, OwnRange = 1, DocumentRange = 2, PreviewRange = 3 };

// Ends the search of makeNewFolder for a free name.
constexpr int MOST_FOLDERS = 999;
// Tells "nothing to write" from real failures: writeFilePerObject skips such an object, whereas
// any other error ends the export.
constexpr FILEERROR NO_MESH = FILEERROR::Invalid;

struct ArrayDeleter {
  // The array comes from AtomArray::Alloc and has to go back through Free, so a plain delete will
  // not do.
  void operator()(AtomArray* array) const { AtomArray::Free(array); }
};
using ObjectArray = std::unique_ptr<AtomArray, ArrayDeleter>;

// Not every disk tells "Cube" from "cube".
struct LessWithoutCase {
  using is_transparent = void;
  bool operator()(StringView a, StringView b) const { return Str::toLower(a) < Str::toLower(b); }
};

// For the current frame the defaults stay, and toFrame -1 below fromFrame 0 means the present
// moment to MeshExporter. That is why any other range must not end before it starts: 10 to 5
// becomes 10 to 10, a single snapshot that still counts as animated.
MeshExporter::ExportSettings readSettings(BaseContainer const& container) {
  MeshExporter::ExportSettings settings;
  if (container.GetInt32(Animation) == CurrentFrame) return settings;
  settings.fromFrame = container.GetInt32(FromFrame);
  settings.toFrame = std::max(settings.fromFrame, container.GetInt32(ToFrame));
  settings.frameStep = std::max(1, container.GetInt32(FrameStep));
  // Both terms are at least 1, so their quotient is never zero or undefined. Step 1 with divisor 4
  // puts a snapshot at every quarter of a frame.
  settings.stepDivisor = std::max(1, container.GetInt32(StepDivisor));
  settings.redrawViews = container.GetBool(RedrawViews);
  if (!container.GetBool(Timing)) return settings;
  // A timingCount of 0 stands for no offset, so with Timing switched on the count must not fall
  // below 1.
  settings.timingCount = std::clamp(container.GetInt32(TimingCount), 1, 64);
  settings.timingScale = container.GetFloat(TimingScale);
  settings.timingOffset = container.GetFloat(TimingOffset);
  return settings;
}

// One export, from the settings to the files.
class Export {
 public:
  Export(BaseDocument& document, MeshExporter::ExportSettings const& settings, bool showsProgress)
      : mDocument(document), mSettings(settings), mShowsProgress(showsProgress) {
    if (!mShowsProgress) return;
    StatusSetText("Initializing proxy export...");
    StatusSetSpin();
  }
  // Clears the status bar however the export ends, also when Save returns early.
  ~Export() {
    if (mShowsProgress) StatusClear();
  }

  // The whole status bar belongs to this one file. A missing mesh is reported here and not in
  // write, because for writeFilePerObject it is no error.
  FILEERROR writeOneFile(Io::Path const& path, AtomArray const& objects, int pickedCount,
                         Optional<Matrix> const& reference) {
    announce("Exporting objects", 0, 1);
    mSettings.pickedCount = pickedCount;
    FILEERROR const result = write(path, objects, reference);
    if (result == NO_MESH) reportNoMesh();
    return result;
  }

  // Groups and whatever else has no mesh get no file.
  FILEERROR writeFilePerObject(Io::Path const& path, AtomArray const& objects, int pickedCount) {
    // The name chosen by the user becomes the folder: with scene/tree.nbgeo the files go into
    // scene/tree, or scene/tree-1 if that is taken, and keep the extension.
    auto const [parent, stem, extension] = path.split(1);
    Optional<Io::Path> const folder = makeNewFolder(parent / Io::Path(stem));
    if (!folder) return FILEERROR::Open;

    BaseLinkArray links;  // expressions may delete objects while the time moves
    links.FromAtomArray(objects);
    // The comparison without case makes "Cube" and "cube" collide here, so the second one gets
    // another name instead of overwriting the first file.
    UniqueNameGenerator<false, LessWithoutCase> names(L"@#", 0);
    bool hasFile = false;
    for (int i = 0; i < links.GetCount(); ++i) {
      auto* const object = static_cast<BaseObject*>(links.At(i, &mDocument));
      // Gone since the links were made, by an expression that ran during an earlier file.
      if (!object) continue;
      ::String const name = object->GetName();
      announce(name.IsEmpty() ? "Exporting object" : "Exporting object " + name, i, links.GetCount());
      String const wanted = name.IsEmpty() ? String("object") : Converter::convertString(name);
      // The name is just looked up here and taken after the file is written, so an object without
      // a mesh does not use one up.
      String const unique = names.previewNextUnique(Str::escapeFilename(wanted));
      AtomArray one;
      one.Append(object);
      // The picked objects come first in the array, so the index tells whether this one was
      // picked. Each file holds one object, hence 1 or 0.
      mSettings.pickedCount = i < pickedCount ? 1 : 0;
      // The object's own matrix is the reference, so positions in the file count from the object
      // and not from the scene. It is read anew for each object, after the former MeshExporter has
      // given the document its time back.
      FILEERROR const result = write(*folder / Io::Path(unique + "." + extension), one, object->GetMg());
      if (result == NO_MESH) continue;
      // Files that were finished before the failure stay in the folder.
      if (result != FILEERROR::None) return result;
      names.insert(unique);
      hasFile = true;
    }
    if (hasFile) return FILEERROR::None;
    std::error_code error;
    // With an error code the call does not throw, and remove does not delete a folder that still
    // holds something.
    std::filesystem::remove(folder->nativeStr().toUtf8(), error);  // empty
    reportNoMesh();
    return NO_MESH;
  }

 private:
  // Without progress the status name and range stay empty in mSettings, so MeshExporter shows
  // nothing either.
  void announce(::String const& text, int index, int count) {
    if (!mShowsProgress) return;
    mSettings.statusName = text;
    // Each file gets an equal share of the bar: the third of four objects starts at 0.5 and covers
    // 0.25.
    mSettings.progressRange = 1.0 / count;
    mSettings.progressOffset = double(index) / count;
    StatusSetText(text + "...");
  }

  // A failed write is judged afterwards. If the source turned out empty, the caller decides what
  // that means; otherwise the error is reported here, with the exporter's reason if it knows one
  // and the file's own text if not.
  FILEERROR write(Io::Path const& path, AtomArray const& objects, Optional<Matrix> const& reference) {
    AutoPtr<Io::IMeshFile> const file = Io::IMeshFile::create(path, 1);
    if (!file) return FILEERROR::Open;
    MeshExporter const source(mDocument, objects, mSettings, reference);
    if (file->write(source)) return FILEERROR::None;
    if (source.isEmpty()) return NO_MESH;
    String const reason = source.getErrorText();
    reportError("The mesh could not be saved. " + (reason.empty() ? file->getErrorText() : reason));
    return FILEERROR::Memory;
  }
  static void reportNoMesh() { reportError("Nothing was saved: the objects have no mesh that renders show."); }

  // The wished one, or that with the first free number.
  static Optional<Io::Path> makeNewFolder(Io::Path const& wished) {
    // Tries "tree", then "tree-1" up to "tree-999". A plain file of that name blocks it just as a
    // folder does, since no folder can be made in its place.
    Io::Path folder = wished;
    for (int number = 1; Io::fileExists(folder) || Io::directoryExists(folder); ++number) {
      if (number > MOST_FOLDERS) {
        reportError("There are too many folders with the name " + wished.nativeStr());
        return {};
      }
      folder = Io::Path(wished.genericStr() + "-" + toStr(number));
    }
    if (Io::createDirs(folder)) return folder;
    reportError("The folder " + folder.nativeStr() + " could not be made");
    return {};
  }

  BaseDocument& mDocument;
  // A copy, because the status fields and pickedCount change from file to file.
  MeshExporter::ExportSettings mSettings;
  bool const mShowsProgress;
};

}

// ---- the settings node

Bool ProxyExporter::Init(GeListNode* node) {
  // These values stand in until prepare reads the real ones from a document.
  mDocMinFrame = 0, mDocMaxFrame = 90;
  mDefaultTimingCount = 3, mDefaultTimingScale = 50, mDefaultTimingOffset = 0;
  mHasActiveObjects = true;
  mSourceObject.SetLink(nullptr);
  if (BaseContainer* const container = static_cast<BaseList2D*>(node)->GetDataInstance()) {
    container->SetInt32(FilePerObject, 0);
    container->SetInt32(Animation, CurrentFrame);
    container->SetInt32(FrameStep, 1);
    container->SetInt32(StepDivisor, 1);
  }
  return SceneSaverData::Init(node);
}

// Two messages matter: the start of a save fills the settings from the document, and a changed
// parameter keeps range and frames in step. Both still reach the base class.
Bool ProxyExporter::Message(GeListNode* node, Int32 type, void* data) {
  BaseContainer* const container = node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
  if (container && data && type == NodeMessage::SaverStarts) {
    if (BaseDocument* const document = static_cast<SaverStart*>(data)->doc) prepare(*container, *document);
  } else if (container && data && type == NodeMessage::PostSet) {
    if (DescID const* const id = static_cast<DescriptionPostSet*>(data)->id) followRange(*container, (*id)[0].id);
  }
  return SceneSaverData::Message(node, type, data);
}

void ProxyExporter::prepare(BaseContainer& container, BaseDocument& document) {
  // Frames count from what the document has now
  auto getFrame = [&](BaseTime const& time) { return time.GetFrame(document.GetFps()); };
  // Has to come before followRange below, which takes its frames from these members.
  mDocMinFrame = getFrame(document.GetMinTime());
  mDocMaxFrame = getFrame(document.GetMaxTime());
  mLoopMinFrame = getFrame(document.GetLoopMinTime());
  mLoopMaxFrame = getFrame(document.GetLoopMaxTime());
  mDefaultTimingCount = 3, mDefaultTimingScale = 50, mDefaultTimingOffset = 0;
  // The document's full range is the starting point. It stays for OwnRange and CurrentFrame, while
  // followRange replaces it if PreviewRange is set.
  container.SetInt32(FromFrame, mDocMinFrame);
  container.SetInt32(ToFrame, mDocMaxFrame);
  followRange(container, Animation);  // the preview range of the last export is another one by now
  container.SetInt32(TimingCount, mDefaultTimingCount);
  container.SetFloat(TimingScale, mDefaultTimingScale);
  container.SetFloat(TimingOffset, mDefaultTimingOffset);

  // A proxy hands over its object for this export only
  mDocument.SetLink(&document);
  mSourceObject.SetLink(container.GetLink(SourceObject, &document, NodeType::Object));
  // Without this, the object would stay in the settings and a later save by the user would export
  // it again.
  container.Remove(SourceObject);
  AtomArray active;
  document.GetActiveObjectsFilter(false, -1, NodeType::Object, active);
  mHasActiveObjects = getSourceObject() || active.GetCount() > 0;
}

// Works both ways: a new range writes the frames, and new frames choose the range that fits them.
void ProxyExporter::followRange(BaseContainer& container, Int32 changedId) const {
  Int32 const range = container.GetInt32(Animation);
  if (changedId == Animation) {
    // CurrentFrame has no use for the frames, and OwnRange starts from those that are there.
    if (range != DocumentRange && range != PreviewRange) return;
    container.SetInt32(FromFrame, range == DocumentRange ? mDocMinFrame : mLoopMinFrame);
    container.SetInt32(ToFrame, range == DocumentRange ? mDocMaxFrame : mLoopMaxFrame);
  } else if ((changedId == FromFrame || changedId == ToFrame) && range != CurrentFrame) {
    Int32 const from = container.GetInt32(FromFrame), to = container.GetInt32(ToFrame);
    // With a document of 0 to 90 and a preview of 20 to 40, entering 20 and 40 selects
    // PreviewRange, and 20 and 50 selects OwnRange.
    bool const isDocument = from == mDocMinFrame && to == mDocMaxFrame;
    bool const isPreview = from == mLoopMinFrame && to == mLoopMaxFrame;
    // If document and preview have the same frames, both tests hold. The present choice then
    // stays, where the line below would turn PreviewRange into DocumentRange.
    if ((range == DocumentRange && isDocument) || (range == PreviewRange && isPreview)) return;
    container.SetInt32(Animation, isDocument ? DocumentRange : isPreview ? PreviewRange : OwnRange);
  }
}

Bool ProxyExporter::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!node || !description || !description->LoadDescription(node->GetType())) return false;
  PanelEntries const entries(*description);
  for (Int32 const id : {FromFrame, ToFrame}) {
    entries.set(id, DESC_DEFAULT, GeData(id == FromFrame ? mDocMinFrame : mDocMaxFrame));
    entries.set(id, DESC_MINSLIDER, GeData(mDocMinFrame));
    entries.set(id, DESC_MAXSLIDER, GeData(mDocMaxFrame));
  }
  entries.set(TimingCount, DESC_DEFAULT, GeData(mDefaultTimingCount));
  entries.set(TimingOffset, DESC_DEFAULT, GeData(mDefaultTimingOffset));
  entries.set(TimingScale, DESC_DEFAULT, GeData(mDefaultTimingScale));

  bool const hasSource = getSourceObject();
  // An object handed over by a proxy goes into one file whatever these two say, so a text takes
  // their place.
  for (Int32 const id : {FilePerObject, SelectedOnly}) entries.show(id, !hasSource);
  entries.show(SourceText, hasSource);
  flags |= DESCFLAGS_DESC::Loaded;
  return SceneSaverData::GetDDescription(node, description, flags);
}

// While fewer than two objects would be exported, the panel shows one file for all. The stored
// choice is left alone, which is why Save has to count the objects itself.
Bool ProxyExporter::GetDParameter(GeListNode* node, DescID const& id, GeData& data, DESCFLAGS_GET& flags) {
  if (id[0].id == FilePerObject && !GetDEnabling(node, id, data, DESCFLAGS_ENABLE(0), nullptr)) {
    data = GeData(Int32(0));
    flags |= DESCFLAGS_GET::Got;
  }
  return SceneSaverData::GetDParameter(node, id, data, flags);
}

bool ProxyExporter::isEnabled(Int32 id, BaseContainer const& container) const {
  bool const hasSource = getSourceObject();
  // Matters just for picked objects: when nothing is picked, getExportedObjects takes the children
  // anyway.
  if (id == WithChildren) return hasSource || (mHasActiveObjects && container.GetBool(SelectedOnly));
  if (id == SelectedOnly) return mHasActiveObjects && !hasSource;
  if (id == FilePerObject) {
    // Two objects are enough to answer the question, so a large scene need not be walked to its
    // end.
    ObjectArray const objects(getExportedObjects(GetNode(), 2));
    return objects && objects->GetCount() > 1;
  }
  // The ids are compared as a range, so their order in ProxyExporterParameters.h counts. Animation
  // lies just below FromFrame and stays enabled, since it is the switch for the others.
  if (id < FromFrame || id > LastAnimationEntry) return true;
  if (container.GetInt32(Animation) == CurrentFrame) return false;
  // Timing has the id before TimingCount, so it can be switched on while the entries behind it are
  // still disabled.
  return id < TimingCount || container.GetBool(Timing);
}

// ---- the export

BaseObject* ProxyExporter::getSourceObject() const {
  return static_cast<BaseObject*>(mSourceObject.GetLink(nullptr, NodeType::Object));
}

// Null means that the array could not be allocated; without a document or settings it is empty.
// The picked objects, or else those at the top level, go in first, and the walk below adds their
// descendants.
AtomArray* ProxyExporter::getExportedObjects(GeListNode* node, Optional<int> const& maxCount, int* pickedCount) const {
  AtomArray* const objects = AtomArray::Alloc();
  auto* document = static_cast<BaseDocument*>(mDocument.ForceGetLink());
  // Before the first save no document is linked yet, and the panel may ask already.
  if (!document) document = GetActiveDocument();
  BaseContainer const* const container = node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
  if (!objects || !document || !container) return objects;
  auto isEnough = [&] { return maxCount && objects->GetCount() >= *maxCount; };

  // What was chosen, or all that lies at the top
  BaseObject* const source = getSourceObject();
  bool const onlySelected = !source && mHasActiveObjects && container->GetBool(SelectedOnly);
  if (source) {
    objects->Append(source);
  } else if (onlySelected) {
    document->GetActiveObjectsFilter(false, -1, NodeType::Object, *objects);
  } else {
    for (BaseObject* object = document->GetFirstObject(); object && !isEnough(); object = object->GetNext())
      objects->Append(object);
  }

  int const picked = source || onlySelected ? objects->GetCount() : 0;
  if (pickedCount) *pickedCount = picked;

  // And what lies below it: the array grows while it is walked. Who picks a group means what it holds.
  bool const withChildren = picked == 0 || container->GetBool(WithChildren);
  // A picked object may lie below another picked one. It is in the array already and must not be
  // added again as a child.
  std::unordered_set<C4DAtom*> seen;
  for (int i = 0; i < objects->GetCount(); ++i) seen.insert(objects->At(i));
  // The limit is checked per parent, and all children of one are added together, so the array can
  // end up larger than maxCount.
  for (int i = 0; i < objects->GetCount() && !isEnough(); ++i) {
    auto* const object = static_cast<BaseObject*>(objects->At(i));
    // Skips the children of picked objects other than groups. What came out of a group has an
    // index from picked on and is walked in full: a picked group with a cube that has a child
    // gives all three, while the cube picked alone gives just itself.
    if (!withChildren && i < picked && object->GetType() != Onull) continue;
    for (BaseObject* child = object->GetDown(); child; child = child->GetNext())
      if (seen.insert(child).second) objects->Append(child);
  }
  return objects;
}

FILEERROR ProxyExporter::Save(BaseList2D* node, Filename const& name, BaseDocument* document, SCENEFILTER filter) {
  BaseContainer* const container = node ? node->GetDataInstance() : nullptr;
  if (!container || !document) return FILEERROR::Memory;
  // Whoever started the save reads this entry afterwards, so the file of an earlier export must
  // not remain.
  container->Remove(ResultFile);
  mDocument.SetLink(document);
  Export files(*document, readSettings(*container), (filter & SCENEFILTER::ProgressAllowed) != SCENEFILTER(0));
  // The exporter is about to move the document's time, so no other host thread may be working on
  // the scene.
  StopAllThreads();

  Io::Path path;
  Converter::convertPath(name, path);
  int pickedCount = 0;
  ObjectArray const objects(getExportedObjects(node, {}, &pickedCount));
  if (!objects) return FILEERROR::Memory;
  BaseObject* const source = getSourceObject();
  // The panel shows FilePerObject as off for fewer than two objects, but the container may still
  // hold 1. The count keeps both in agreement.
  bool const isOneFile = source || container->GetInt32(FilePerObject) == 0 || objects->GetCount() < 2;
  // With a source, positions count from its matrix. ProxyObject gives the same matrix to the
  // proxy, so the mesh appears where the source lies.
  FILEERROR const result = isOneFile
                               ? files.writeOneFile(path, *objects, pickedCount,
                                                    source ? Optional<Matrix>(source->GetMg()) : Optional<Matrix>())
                               : files.writeFilePerObject(path, *objects, pickedCount);
  if (result == FILEERROR::None) container->SetFilename(ResultFile, name);
  mSourceObject.SetLink(nullptr);
  return result;
}

}
