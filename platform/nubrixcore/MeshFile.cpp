/*
 * Stores an animated mesh in one file and reads its snapshots back one by one. Writing packs a
 * snapshot at a time, appends the lists that changed, notes their places in a Contents, and ends
 * with the table and a second writing of the head, which now points to it. Reading starts at the
 * head, takes in the whole table and tests it against the file's size; after that MeshFile seeks
 * straight to the lists of a wanted snapshot. All readers use one stream with one position, so
 * seeking and reading happen together under the lock.
 */
#include "nubrixcore/MeshFile.h"

#include <cmath>
#include <cstring>
#include <filesystem>

#include "foundation/StringUtils.h"
#include "kestal/FileUtils.h"
#include "kestal/Locks.h"
#include "nubrixcore/src/scene/PackedMesh.h"

// A file: mark and place of the table of contents; the snapshots' lists, as they lie in memory (little-endian); the
// table. A list that equals the one before it is not written again, so a mesh that only moves stores its triangles
// once.
namespace Kestal::Nubrix::Io {

namespace {

// Written twice: first with place 0 to keep 16 bytes free, then with the true place. A file whose
// writing broke off in between still says 0 and is refused as incomplete. The last two bytes of
// the mark are zero and are compared too.
struct Head {
  char mark[8] = {'N', 'B', 'G', 'E', 'O', '1'};
  int64_t contentsPlace = 0;
};
// In bytes. It also keeps the table's length within an int, which readContents() needs for its
// buffer.
constexpr int64_t LARGEST_CONTENTS = 256 << 20;
// check() refuses clouds of more points, so a smaller number here shuts out files written with the
// larger one.
constexpr int CLOUD_SIZE = 10000;  // points that tell a mesh's shape; kept beside meshes of more triangles

// The place is in bytes from the start of the file, the count in items. Both go into the table as
// raw memory, so a change of this struct changes the format.
struct ListPlace {
  int64_t place = 0, count = 0;
};
struct SnapshotEntry {
  BoundingBox<Pos> box;
  int channelCount = 0;
  Stack<ListPlace> lists;  // in the order of PackedMesh::visitLists
  ListPlace cloud;
};
// Answers every question about the mesh that needs no snapshot. Without snapshots it stands for a
// file that cannot be used.
struct Contents {
  float scale = 1;
  int64_t timeStart = 0, timePerSnapshot = 0;
  String objectName, materialName;
  bool hasChangingTopology = false, hasBareTriangles = false;
  int materialCount = 0;
  Stack<SnapshotEntry> snapshots;
};

// Both directions of the table: `exchange` names the values once.
struct TableWriter {
  MemoryOutputStream& bytes;
  void plain(auto const& value) { bytes.write(&value, sizeof value); }
  // The length in bytes, not characters, then the text without an end mark: "Tür" takes 8 + 4
  // bytes.
  void text(String const& value) {
    std::string const utf8 = value.toUtf8();
    plain(int64_t(utf8.size()));
    bytes.write(utf8.data(), int64_t(utf8.size()));
  }
  void items(auto const& list, auto const& each) {
    plain(int64_t(list.size()));
    for (auto const& item : list) each(item);
  }
};
struct TableReader {
  uint8_t const* next;
  int64_t left;
  // Everything read from the table passes through here, so this one test keeps all reading inside
  // the buffer. Sizes come from the file and may be negative. Returns the place before the step.
  uint8_t const* take(int64_t size) {
    if (size < 0 || size > left) throw Exception("The table of contents is damaged");
    left -= size;
    return std::exchange(next, next + size);
  }
  void plain(auto& value) { std::memcpy(&value, take(sizeof value), sizeof value); }
  // Chosen over the template for flags: a byte other than 0 or 1 must not be copied into a bool,
  // so it is turned into one.
  void plain(bool& value) { value = *take(1) != 0; }
  void text(String& value) {
    int64_t size = 0;
    plain(size);
    value = String::fromUtf8({reinterpret_cast<char const*>(take(size)), size_t(size)});
  }
  void items(auto& list, auto const& each) {
    int64_t count = 0;
    plain(count);
    for (int64_t i = 0; i < count; ++i)
      each(list.emplace_back());  // every item takes bytes, so a false count ends soon
  }
};

// The order of these lines is the format of the table. Reader and writer both run through it, so a
// value added or moved here changes both alike, but files with the old order no longer fit. The
// writer passes constant contents, the reader fills empty ones.
void exchange(auto& table, auto& contents) {
  table.plain(contents.scale);
  table.plain(contents.timeStart);
  table.plain(contents.timePerSnapshot);
  table.text(contents.objectName);
  table.text(contents.materialName);
  table.plain(contents.hasChangingTopology);
  table.plain(contents.hasBareTriangles);
  table.plain(contents.materialCount);
  table.items(contents.snapshots, [&](auto& snapshot) {
    table.plain(snapshot.box);
    table.plain(snapshot.channelCount);
    table.items(snapshot.lists, [&](auto& list) { table.plain(list); });
    table.plain(snapshot.cloud);
  });
}

// PackedMesh has lists of two types; these overloads let read() fill either through the same call.
template<class T> T* getItems(ListPropertyValue<T>& list) { return list.getMutableItems(); }
template<class T> T* getItems(Stack<T>& list) { return list.data(); }

// ---- writing

class SnapshotWriter {
 public:
  SnapshotWriter(Path const& target, FileOutputStream& file, Contents& contents)
      : mTarget(target), mFile(file), mContents(contents) {}

  // So many come after it.
  void add(PackedMesh mesh, int rest) {
    // The entry joins the table only at the end: until then the table's last snapshot, mLast and
    // mLastLists all describe the snapshot before, which the comparisons rely on.
    SnapshotEntry entry;
    entry.channelCount = mesh.channels.size();
    for (CompressedPos const& vertex : mesh.vertices) entry.box.extend(vectorCast<Pos>(vertex));

    // Only lists that differ from those before are written
    Stack<ArrayView<uint8_t const>> lists;
    int64_t size = 0;
    PackedMesh::visitLists(mesh, [&](auto const& list) {
      ArrayView<uint8_t const> const bytes(reinterpret_cast<uint8_t const*>(list.begin()),
                                           size_t(list.size()) * sizeof(*list.begin()));
      // One view is added per visit, so the number of views so far is the index of this list.
      bool const isKnown = isAsBefore(lists.size(), bytes);
      // A known list takes over the place of its forerunner, which may have taken it over as well.
      // If a list was written at 16 for snapshot 0 and never changes, all later snapshots say 16.
      entry.lists.push_back(
          {isKnown ? mContents.snapshots.back().lists[lists.size()].place : NOWHERE, int64_t(list.size())});
      if (!isKnown) size += int64_t(bytes.size());
      lists.push_back(bytes);
    });
    // Asked before the first byte of this snapshot is written, with only the new lists counted.
    checkSpace(size, rest);
    for (int i = 0; i < lists.size(); ++i) {
      if (entry.lists[i].place != NOWHERE) continue;
      // An empty list gets a place too, though nothing is written there: a place left at NOWHERE
      // would fail check() on reading.
      entry.lists[i].place = mFile.tellp();
      if (!lists[i].empty()) mFile.write(lists[i].data(), int64_t(lists[i].size()));
    }
    // Smaller meshes keep count 0, and getPointCloud() then samples the mesh itself.
    if (mesh.triangles.size() > CLOUD_SIZE) entry.cloud = writeCloud(mesh);

    // 0xFFFF marks a triangle without material and must not count as an id. Ids 0 and 2 give a
    // count of 3, even if 1 is never used.
    for (int const id : mesh.materialIds) {
      if (id == 0xFFFF)
        mContents.hasBareTriangles = true;
      else
        mContents.materialCount = std::max(mContents.materialCount, id + 1);
    }
    // Stays true once two neighbouring snapshots differ. The first has nothing to be compared
    // with.
    if (!mContents.snapshots.empty()) mContents.hasChangingTopology |= !mesh.hasSameTopology(mLast);
    mContents.snapshots.push_back(std::move(entry));
    mLast = std::move(mesh);  // the views stay: lists keep their buffers
    // Until here the old views may point into a mesh that is gone, so nothing may read them
    // between these two assignments.
    mLastLists = std::move(lists);
  }

 private:
  static constexpr int64_t NOWHERE = -1;

  // For the first snapshot there is nothing before, so every list is new. When the number of
  // channels changes, an index may meet a different list; equal bytes still make its place right,
  // as the count is stored anew.
  bool isAsBefore(int index, ArrayView<uint8_t const> bytes) const {
    return index < mLastLists.size() && mLastLists[index].size() == bytes.size() &&
           std::equal(bytes.begin(), bytes.end(), mLastLists[index].begin());
  }

  // The first snapshot holds all that never changes, the second one tells what the others will take.
  void checkSpace(int64_t size, int rest) const {
    std::error_code error;
    std::filesystem::path const folder = mTarget.getParent().nativeStr().toUtf8();
    double const free = double(std::filesystem::space(folder.empty() ? "." : folder, error).available);
    // With 10 snapshots the second has 8 after it: if it adds 3 MB, 9 * 3 = 27 MB must be free.
    // Every other snapshot asks for its own size only.
    double const needed = double(size) * (mContents.snapshots.size() == 1 ? rest + 1.0 : 1.0);
    // If the system cannot tell the free space, writing goes on.
    if (error || needed <= free) return;
    auto const format = [](double bytes) { return toStr(int64_t(std::ceil(bytes / (1 << 20)))) + L" MB"; };
    throw Exception(L"There is not enough space on the disk. The mesh takes about " +
                    format(double(mFile.tellp()) + needed) + L", and " + format(free) + L" are free");
  }

  ListPlace writeCloud(PackedMesh const& mesh) {
    Stack<CompressedPos> const points = samplePoints(mesh, CLOUD_SIZE);
    ListPlace const place{mFile.tellp(), points.size()};
    mFile.write(points.data(), place.count * int64_t(sizeof(CompressedPos)));
    return place;
  }

  Path const& mTarget;
  FileOutputStream& mFile;
  Contents& mContents;
  PackedMesh mLast;
  Stack<ArrayView<uint8_t const>> mLastLists;
};

void writeMesh(Path const& target, FileOutputStream& file, IMesh const& source) {
  Contents contents;
  contents.scale = source.getScale();
  contents.timeStart = source.getAnimationTimeStart();
  contents.timePerSnapshot = source.getTimePerAnimationSnapshot();
  contents.objectName = source.getObjectName();
  contents.materialName = source.getMaterialName();
  Head head;
  // Holds the room at the start, so that the lists begin behind it.
  file.write(&head, sizeof head);

  int const count = source.getAnimationSnapshotCount();
  if (count < 1) throw Exception("There is no mesh to write");
  SnapshotWriter writer(target, file, contents);
  for (int i = 0; i < count; ++i) {
    Optional<PackedMesh> mesh = takeSnapshot(source, i);
    if (!mesh) throw Exception("The mesh could not be made");
    writer.add(std::move(*mesh), count - 1 - i);
  }

  // The table must come last, since the reader takes everything from this place to the end of the
  // file as the table.
  head.contentsPlace = file.tellp();
  MemoryOutputStream bytes;
  TableWriter table{bytes};
  exchange(table, std::as_const(contents));
  file.write(bytes.getData(), bytes.getWrittenLength());
  // The head gets its place only after all else is written, which makes it the sign of a complete
  // file.
  file.seekp(0);
  file.write(&head, sizeof head);
}

// ---- reading

// Whatever the table says must fit the file before memory is asked for.
void check(SnapshotEntry const& snapshot, int64_t fileSize) {
  // An empty mesh with the right number of channels serves as a pattern: visiting it yields the
  // order and the item sizes of the lists, without any data. The number of channels is limited
  // first, because it decides how much is allocated.
  PackedMesh mesh;
  if (snapshot.channelCount < 0 || snapshot.channelCount > snapshot.lists.size())
    throw Exception("The table of contents is damaged");
  mesh.channels.resize(snapshot.channelCount);
  int index = 0;
  int64_t left = fileSize;
  PackedMesh::visitLists(mesh, [&](auto const& list) {
    // A list that the table lacks gets place -1 and fails the test below.
    ListPlace const place = index < snapshot.lists.size() ? snapshot.lists[index] : ListPlace{-1, 0};
    int64_t const itemSize = sizeof(*list.begin());
    // The order matters: the place is known to lie in the file before it is subtracted, and the
    // division bounds the count before it is multiplied, so nothing overflows. The limit of a
    // third of the int range leaves room for three numbers per item.
    bool const fits = place.place >= 0 && place.place <= fileSize && place.count >= 0 &&
                      place.count <= std::numeric_limits<int>::max() / 3 &&
                      place.count <= (fileSize - place.place) / itemSize && place.count * itemSize <= left;
    if (!fits) throw Exception("The table of contents does not fit the file");
    left -= place.count * itemSize;  // lists of one snapshot lie beside each other
    ++index;
  });
  auto const [place, count] = snapshot.cloud;
  bool const hasCloud = place >= 0 && place <= fileSize && count >= 0 && count <= CLOUD_SIZE &&
                        count * int64_t(sizeof(CompressedPos)) <= fileSize - place;
  // Lists left over are as wrong as missing ones. An entry without a cloud passes with place 0 and
  // count 0.
  if (index != snapshot.lists.size() || !hasCloud) throw Exception("The table of contents is damaged");
}

Contents readContents(FileInputStream& file) {
  Head head;
  int64_t const size = file.getSize();
  bool const isMesh =
      file.read(&head, sizeof head) == sizeof head && !std::memcmp(head.mark, Head().mark, sizeof head.mark);
  if (!isMesh) throw Exception("This is not a mesh file");
  int64_t const length = head.contentsPlace > 0 ? size - head.contentsPlace : 0;
  if (head.contentsPlace < int64_t(sizeof head) || length <= 0 || length > LARGEST_CONTENTS)
    throw Exception("The file is incomplete");
  Array<uint8_t> bytes;
  bytes.resize(int(length), false);
  file.seekg(head.contentsPlace);
  if (file.read(bytes.data(), length) != length) throw Exception("The file is incomplete");

  Contents contents;
  TableReader table{bytes.data(), length};
  exchange(table, contents);
  if (contents.snapshots.empty()) throw Exception("The file holds no mesh");
  // 0xFFFF means no material, so the largest id is 0xFFFE and the largest count 0xFFFF.
  if (!std::isfinite(contents.scale) || contents.materialCount < 0 || contents.materialCount > 0xFFFF)
    throw Exception("The table of contents is damaged");
  for (SnapshotEntry const& snapshot : contents.snapshots) check(snapshot, size);
  return contents;
}

class MeshFile final : public IMeshFile, public IPackedSource {
 public:
  explicit MeshFile(Path const& path) : mPath(path) { open(); }

  int64_t getAnimationTimeStart() const override { return mContents.timeStart; }
  int64_t getTimePerAnimationSnapshot() const override { return mContents.timePerSnapshot; }
  int getAnimationSnapshotCount() const override { return mContents.snapshots.size(); }
  BoundingBox<Pos> getAnimationSnapshotBBox(int index) const override {
    return hasSnapshot(index) ? mContents.snapshots[index].box : BoundingBox<Pos>();
  }
  bool getPointCloud(int index, Stack<Pos>& target, float density) const override {
    if (!hasSnapshot(index)) return false;
    Stack<CompressedPos> points = readCloud(mContents.snapshots[index].cloud);
    // Reached when no cloud is stored and also when it could not be read.
    if (points.empty())
      if (Optional<PackedMesh> const mesh = readPacked(index)) points = samplePoints(*mesh, CLOUD_SIZE);
    // 10000 points at density 0.25 give 2500; a density above 1 gives no more than there are. The
    // points are added to what the target already holds.
    int const count = std::min(points.size(), int(std::ceil(float(points.size()) * density)));
    for (int i = 0; i < count; ++i) target.push_back(vectorCast<Pos>(points[i]));
    return count > 0;
  }
  String getObjectName() const override { return mContents.objectName; }
  String getMaterialName() const override { return mContents.materialName; }
  float getScale() const override { return mContents.scale; }
  bool hasChangingTopology() const override { return mContents.hasChangingTopology; }
  int getMaterialCount() const override { return mContents.materialCount; }
  bool hasBareTriangles() const override { return mContents.hasBareTriangles; }

  Path getPath() const override { return mPath; }
  bool isUsable() const override { return !mContents.snapshots.empty(); }
  String getErrorText() const override {
    std::lock_guard guard(mLock);
    return mErrorText;
  }

  bool getAnimationSnapshot(int index, IMeshSnapshot& target) const override {
    Optional<PackedMesh> const mesh = readPacked(index);
    if (mesh) mesh->unpack(target);
    return mesh.has_value();
  }

  Optional<PackedMesh> readPacked(int index) const override {
    if (!hasSnapshot(index)) return {};
    return attempt([&] {
      PackedMesh mesh = read(mContents.snapshots[index]);
      // Tested on every reading, as the table can vouch for the lists' sizes but not for the
      // indices in them.
      if (!mesh.hasValidIndices()) throw Exception("The mesh in the file is damaged");
      return Optional<PackedMesh>(std::move(mesh));
    });
  }

  bool write(IMesh const& source) override {
    bool const isWritten = attempt([&] {
      replaceFile(mPath, [&](FileOutputStream& file) { writeMesh(mPath, file, source); });
      return true;
    });
    // Only a successful writing replaces the table in memory; after a failure the former one
    // stays. The error text is cleared before open(), which may set a new one.
    if (isWritten) {
      mErrorText = {};
      open();
    }
    return isWritten && isUsable();
  }

 private:
  // As unsigned, -1 becomes 4294967295, so one comparison refuses negative indices too.
  bool hasSnapshot(int index) const { return unsigned(index) < unsigned(mContents.snapshots.size()); }

  // What goes wrong is kept as the error text, and the answer is empty. The work ends its own lock first.
  template<class Work> auto attempt(Work const& work) const -> decltype(work()) {
    auto fail = [&](char const* reason) {
      std::lock_guard guard(mLock);
      String const path = mPath.nativeStr(), text = String::fromUtf8(reason);
      // The path is put in front unless the reason already contains it.
      mErrorText = text.toUtf8().find(path.toUtf8()) == std::string::npos ? path + ": " + text : text;
    };
    try {
      return work();
    } catch (Exception const& error) { fail(error.what()); } catch (std::bad_alloc const&) {
      fail("There is not enough memory for this mesh");
    }
    // False, an empty Optional or an empty list, depending on what the work returns.
    return {};
  }

  void open() {
    // Emptied first, so a file that fails to open or to pass the checks leaves no snapshots and
    // isUsable() says false.
    mContents = {};
    mFile = makeAutoPtr<FileInputStream>();
    attempt([&] {
      mFile->open(mPath);
      mContents = readContents(*mFile);
      return true;
    });
  }

  PackedMesh read(SnapshotEntry const& snapshot) const {
    // Held over all lists, as another thread's seek between a seek and its read would bring wrong
    // data.
    std::lock_guard guard(mLock);
    PackedMesh mesh;
    mesh.channels.resize(snapshot.channelCount);
    int index = 0;
    PackedMesh::visitLists(mesh, [&](auto& list) {
      // The channels were made above, so the visit meets the lists in the order in which they were
      // written.
      auto const [place, count] = snapshot.lists[index++];
      if (count == 0) return;
      list.resize(int(count));
      int64_t const bytes = count * int64_t(sizeof(*list.begin()));
      mFile->seekg(place);
      if (mFile->read(getItems(list), bytes) != bytes) throw Exception("The file is incomplete");
    });
    return mesh;
  }

  Stack<CompressedPos> readCloud(ListPlace const& place) const {
    return attempt([&] {
      std::lock_guard guard(mLock);
      Stack<CompressedPos> points;
      points.resize(int(place.count));
      int64_t const bytes = place.count * int64_t(sizeof(CompressedPos));
      mFile->seekg(place.place);
      if (mFile->read(points.data(), bytes) != bytes) throw Exception("The file is incomplete");
      return points;
    });
  }

  Path const mPath;
  Contents mContents;
  mutable SimpleLock mLock;  // guards what follows
  AutoPtr<FileInputStream> mFile;
  mutable String mErrorText;
};

}

// A missing or damaged file still gives an object, which carries the error text.
AutoPtr<IMeshFile> IMeshFile::create(Path const& path, int) {
  try {
    return makeAutoPtr<MeshFile>(path);
  } catch (std::bad_alloc const&) { return nullptr; }
}

}
