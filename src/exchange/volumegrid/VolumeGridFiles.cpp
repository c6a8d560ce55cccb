// Which files a volume shows, and which of them belong to a moment.
#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/HyperFile.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "kestal/FileDialogs.h"
#include "renderer/tr/AssetHelper.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

using namespace VolumeGridParameter;

// --- In documents

// Only the names: the document may learn its folder later.
Bool VolumeGridObject::Read(GeListNode* node, HyperFile* file, Int32 level) {
  // Must read in the order in which Write stores: first the base class's data, then the container.
  // If the container can't be read, the files stay as they were and the object is still accepted.
  if (!ObjectData::Read(node, file, level)) return false;
  BaseContainer files;
  if (file->ReadContainer(&files, true)) setFiles(FileSequenceStorage(files), GridSelection::KeepWhatIsThere);
  return true;
}

Bool VolumeGridObject::Write(GeListNode* node, HyperFile* file) {
  BaseContainer files;
  // Without files this still writes a container, with a count of 0, so that Read finds one in any
  // case.
  mSequence.getFiles().storeSequence(files);
  return ObjectData::Write(node, file) && file->WriteContainer(files);
}

Bool VolumeGridObject::CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS flags,
                              AliasTrans* trans) {
  if (!dest) return false;
  auto& copy = *static_cast<VolumeGridObject*>(dest);
  // Shares the file list and the job, so the copy need not read the disk again.
  copy.mSequence = mSequence;
  // The main thread may choose grids while a render copies the document: the copy's parameters can be older than what
  // is known here, so it looks for itself.
  copy.mGridSelection = mGridSelection == GridSelection::Current ? GridSelection::KeepWhatIsThere : mGridSelection;
  copy.mFrameCache = mFrameCache;
  // The copied frame is marked invalid and will be made anew. Its box already serves as the copy's
  // size until then.
  copy.mFrameCache.isInvalid = true;
  copy.setBBoxSize(mFrameCache.box);
  return ObjectData::CopyTo(dest, source, destNode, flags, trans);
}

// Returns false for messages that are not about assets, so the caller can go on with them. For the
// others the names are laid out in a container as in a document, because AssetHelper works on
// container ids, and ids tells it which of them hold file names.
bool VolumeGridObject::handleAssetMessage(GeListNode& node, Int32 type, void* data) {
  using namespace NodeMessage;
  if (type != CollectAssets && type != RenameAsset && type != ClearSuggestedFolders) return false;
  BaseContainer files;
  mSequence.getFiles().storeSequence(files);
  Stack<int> ids;
  for (int i = 0; i < mSequence.getFiles().getSequence().size(); ++i) ids.push_back(FileSequenceStorage::getFileId(i));
  AssetHelper(node).handleMessage(type, data, files, ids);
  // Only a real change goes through setFiles, which drops the job and marks the object as changed.
  if (FileSequenceStorage const changed(files); !(changed == mSequence.getFiles())) setFiles(changed, mGridSelection);
  return true;
}

// --- Choosing

Io::Path VolumeGridObject::getDocumentPath() const {
  Io::Path path;
  // Without an object or a document the path stays empty.
  BaseDocument* const document = getObject() ? getObject()->GetDocument() : nullptr;
  if (document) Converter::convertPath(AssetHelper::getSearchFolder(*document), path);
  return path;
}

// Changes of the files go through here, because everything derived from them has to go as well:
// the job, the cached frame and the point cloud. The selection says how the grids are to be chosen
// once the new ones are known.
void VolumeGridObject::setFiles(FileSequenceStorage const& files, GridSelection selection) {
  mSequence.setFiles(files);
  mGridSelection = selection;
  mFrameCache.isInvalid = true;
  mFrameCache.invalidatePointCloud();
  if (getObject()) getObject()->SetDirty(Dirty::Data);
}

// One file stands for all of its sequence. What lies in the document's folder can move with it.
void VolumeGridObject::openFileDialogAndLoadFiles() {
  constexpr char TITLE[] = "Select a single file to auto-load sequence OR manually select multiple files";
  Stack<Io::Path> const chosen =
      Wx::multiFilenameOpenDlg(getNubrixPlugin()->getMainWindow(false), TITLE, {{"OpenVdb file", {String("vdb")}}}, {});
  // The dialog was cancelled: nothing changes, and no undo step is made.
  if (chosen.empty()) return;
  FileSequence sequence(chosen);
  // The pattern takes the last number in the name as the frame: "smoke2_0010.vdb" gives 0010, not
  // 2. If no sequence is found, the chosen file remains alone. Several chosen files are taken as
  // they are.
  if (chosen.size() == 1)
    if (auto const found = FileSequence::fromPattern(chosen[0], RegExp("(-?\\d+)(?!.*\\d)"))) sequence = *found;

  Io::Path const folder = getDocumentPath().normalized();
  std::vector<FileSequence::Entry> entries(sequence.begin(), sequence.end());
  String start = folder.genericStr();
  // With the slash at the end, a folder "/scenes/a" does not claim files from "/scenes/ab".
  if (!StringView(start).endsWith(L"/")) start << L'/';
  for (FileSequence::Entry& entry : entries)
    if (folder.isAbsolute() && StringView(entry.path.normalized().genericStr()).startsWith(start))
      entry.path = entry.path.normalized().getRelativeTo(folder);

  UndoHandle undo(*getObject(), UndoHandle::Mode::OwnGroup);
  // The undo step must be recorded before setFiles changes the object.
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, getObject());
  // Asked before setFiles replaces the list, as afterwards it would no longer be known whether the
  // volume had files.
  bool const isNew = mSequence.getFiles().getSequence().empty();
  setFiles(FileSequenceStorage(FileSequence(ArrayView<FileSequence::Entry const>(entries))),
           isNew ? GridSelection::SuitNewVolume : GridSelection::ChooseAfresh);
  EventAdd();
}

// Clears what was kept from these files in three places: their read grids, the point clouds made
// from them, and the job with the list of grids. If one of them stayed, old contents could show up
// again under the same paths.
void VolumeGridObject::forceReloadData() {
  Io::Path const folder = getDocumentPath();
  Stack<Io::Path> paths;
  for (FileSequence::Entry const& entry : mSequence.getFiles().getSequence()) {
    paths.push_back(OpenVdbGridSet::resolveVdbPath(entry.path, folder));
    OpenVdbFile::invalidateCachedGrids(paths.back());
  }
  {
    // The map of point clouds is changed only under its lock.
    std::lock_guard writing(mPointCloudLoader->lock);
    std::erase_if(mPointCloudLoader->map, [&](auto const& entry) {
      SampleInterpolationWithPaths const& files = entry.first.interpolation;
      // A blended point cloud comes from two files, so it goes if either of them is reloaded.
      return std::ranges::any_of(paths, [&](Io::Path const& path) {
        return path == files.firstSamplePath.get() || path == files.secondSamplePath.get();
      });
    });
  }
  // The key stays the same, so without this the cache could hand back the old job at the next
  // load().
  mSequence.forget();
  setFiles(mSequence.getFiles(), GridSelection::KeepWhatIsThere);
  EventAdd();
}

// --- The moment

bool VolumeGridObject::plays() const { return hasAnimation() && getObject()->GetDataInstance()->GetBool(Animate); }

// Needs at least one file, as it reads the first and the last entry.
SampleInterpolation VolumeGridObject::getSample(float index) const {
  constexpr int LOOP = 2;
  FileSequence const& files = mSequence.getFiles().getSequence();
  int const mode = getObject()->GetDataInstance()->GetInt32(AnimationMode, LOOP);
  // The length is counted in frames, gaps included: files at 10, 12 and 15 give a count of 6. The
  // sample is calculated from 0 and then shifted by the first frame, here 10. A mode outside 0 to
  // 3 is treated as LOOP.
  int const first = files[0].frame, count = files[files.size() - 1].frame + 1 - first;
  return SampleInterpolation::calculate(index, count, mode >= 0 && mode <= 3 ? mode : LOOP).shifted(first);
}

float VolumeGridObject::getSampleIndex(BaseDocument& document) const {
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  // The speed is passed as its reciprocal, so a speed of 2 becomes 0.5.
  return SampleInterpolation::calculateSubSampleIndex(float(document.GetTime().GetFrame(document.GetFps())),
                                                      1 / float(parameters.GetFloat(AnimationSpeed)),
                                                      float(parameters.GetFloat(AnimationOffset)));
}

SampleInterpolation VolumeGridObject::getSampleInterpolation(BaseDocument* document) const {
  FileSequence const& files = mSequence.getFiles().getSequence();
  if (!document || !getObject()) return {};
  // Without playing, the first file's frame is shown at all times, or frame 0 if there are no
  // files.
  return plays() ? getSample(getSampleIndex(*document)) : SampleInterpolation(files.empty() ? 0 : files[0].frame);
}

SampleInterpolationWithPaths VolumeGridObject::getSampleInterpolationWithPaths(BaseDocument* document) const {
  FileSequence const& files = mSequence.getFiles().getSequence();
  SampleInterpolation const sample = getSampleInterpolation(document);
  SampleInterpolationWithPaths result;
  if (!sample.isValid() || files.empty()) return result;
  Io::Path const folder = getDocumentPath();
  auto const show = [&](auto& property, FileSequence::Entry const& entry) {
    property = OpenVdbGridSet::resolveVdbPath(entry.path, folder);
  };

  auto const find = [&](int frame) {
    // lowerBound may answer with a later file, so the frame is compared as well: a gap must count
    // as missing here.
    Optional<FileSequence::Entry> entry = files.lowerBound(frame);
    return entry && entry->frame == frame ? entry : Optional<FileSequence::Entry>();
  };
  // Without a second sample the first is looked up twice, so one test covers both cases.
  auto const first = find(sample.firstSample()), second = find(sample.secondSample().value_or(sample.firstSample()));
  if (first && second) {
    result.value = sample;
    show(result.firstSamplePath, *first);
    if (sample.isInterpolated()) show(result.secondSamplePath, *second);
    return result;
  }

  // A file is missing.
  if (!getObject()->GetDataInstance()->GetBool(UseNearestFile)) return result;
  float const wanted = sample.floatValue();
  FileSequence::Entry const* nearest = &files[0];
  // Because of the <=, the later of two equally near files wins: between 10 and 14, a wanted 12
  // gives 14.
  for (FileSequence::Entry const& entry : files)
    if (std::abs(float(entry.frame) - wanted) <= std::abs(float(nearest->frame) - wanted)) nearest = &entry;
  // The replacement is a single frame without blending, so the second path stays empty.
  result.value = SampleInterpolation(nearest->frame);
  show(result.firstSamplePath, *nearest);
  return result;
}

}
