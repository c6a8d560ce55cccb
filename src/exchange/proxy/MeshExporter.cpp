/*
 * Writes a document's meshes into snapshots, one for each moment of an animation or a single one
 * for a still. getAnimationSnapshot brings the document to the moment, collects the meshes, wraps
 * each in a Part with its converters, and has a SnapshotFiller lay them one behind the other in
 * common lists. An animation's snapshots have to be asked for in rising order from index 0, which
 * saves the document's time, as the walk only goes forward. That time returns after the last
 * snapshot, or in the destructor if the export ends early. The reference place and the names
 * already warned about last across snapshots.
 */
#include "exchange/proxy/MeshExporter.h"

#include <algorithm>
#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseTag.h"
#include "cinema/HostDialogs.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "conversion/MeshChannels.h"
#include "kestal/SystemMemory.h"
#include "plugin/PluginIds.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

constexpr int64_t MICROSECONDS = 1000000;
constexpr Int32 REDRAW_ONLY = 0x1102;  // views as they are: nothing is evaluated for them

int toInt(int64_t value) { return int(std::clamp<int64_t>(value, INT_MIN, INT_MAX)); }

// The mesh's coordinates that a texture takes, as renders choose them: those that stand behind its tag, else the first.
int findUvwChannel(PolygonObject const& mesh, TextureTag const* texture) {
  bool isBehind = false;
  int channel = 0;
  // With tags in the order coordinates, texture A, coordinates, texture B, A takes channel 1,
  // while B has none behind it and takes channel 0. A null texture also gives 0.
  for (BaseTag* tag = mesh.GetFirstTag(); tag; tag = tag->GetNext()) {
    isBehind |= tag == texture;
    if (tag->GetType() != NodeType::UvwTag) continue;
    if (isBehind) return channel;
    ++channel;
  }
  return 0;
}

// One mesh of the document on its way into a snapshot.
struct Part {
  Part(PlacedMesh const& placed, TextureTagRemapping& remapping, Matrix const& toReference)
      : polygons(*placed.mesh, -1, true, false),
        normals(*placed.mesh, polygons.triangleCount),
        uvws(*placed.mesh, polygons.triangleCount, -1),
        materials(*placed.mesh, placed.shownBy),
        materialIds(remapping.remapObject(materials)),
        transform(toReference * placed.place) {
    for (auto const& entry : materials.entries) uvwChannels.push_back(findUvwChannel(*placed.mesh, entry.tag));
  }

  // Flat triangles need none; the halves of a bent quadrangle share that of the whole.
  int getNormalCount() const {
    // More triangles than polygons means that some polygon was split: 10 polygons with 12
    // triangles have 2 quadrangles.
    bool const hasQuadrangles = polygons.triangleCount > polygons.polygonCount;
    return normals.source == NormalConverter::Source::Faces && !hasQuadrangles ? 0 : normals.cornerCount;
  }
  // A mesh without this channel takes up a single row, which all its corners share.
  int getUvwCount(int channel) const { return channel < uvws.availableChannels ? uvws.cornerCount : 1; }
  // A polygon without an entry in `materials` gets 0xFFFF.
  uint16_t getMaterialId(int polygon) const {
    int const id = materials.getMaterialIdForProxy(polygon);
    return id < 0 ? uint16_t(0xFFFF) : uint16_t(materialIds[id]);
  }
  int getUvwChannel(int polygon) const {
    int const id = materials.getMaterialIdForProxy(polygon);
    return id < 0 ? 0 : uvwChannels[size_t(id)];
  }

  // The order of these members matters, as they are initialised in it: normals and coordinates
  // need the triangle count of `polygons`, and the ids need `materials`.
  PolygonConverter polygons;
  NormalConverter normals;
  UVWConverter uvws;
  MaterialIdConverter materials;
  Array<int16_t> materialIds;  // per entry of `materials`, as the next
  std::vector<int> uvwChannels;
  Matrix transform;
};

// Lists of a snapshot that the meshes fill one after the other. Corners are numbered as the converters number them.
class SnapshotFiller {
 public:
  // The lists get their full size before anything is written, so the counts here must be the same
  // as those by which add moves on.
  SnapshotFiller(std::vector<Part>& parts, Io::IMeshSnapshot& snapshot) {
    int vertexCount = 0, normalCount = 0, triangleCount = 0, channelCount = 0;
    for (Part const& part : parts) {
      vertexCount += part.polygons.pointCount;
      normalCount += part.getNormalCount();
      triangleCount += part.polygons.triangleCount;
      channelCount = std::max(channelCount, part.uvws.channelCount);
    }
    mVertices = snapshot.specifyVertices(vertexCount);
    mNormals = snapshot.specifyNormals(normalCount);
    mTriangles = snapshot.specifyTriangles(triangleCount);
    for (int channel = 0; channel < channelCount; ++channel) {
      int count = 0;
      for (Part const& part : parts) count += part.getUvwCount(channel);
      mChannels.push_back({snapshot.specifyUvwCoords(channel, count), 0});
    }
    // add copies every channel from every part, so parts with fewer channels are first brought up
    // to the common number.
    for (Part& part : parts) part.uvws.EnsureNumOfChannels(channelCount);
  }

  void add(Part const& part) {
    part.polygons.CopyVerticesTo(mVertices, mVertexCount, part.transform);
    if (part.getNormalCount() > 0) part.normals.CopyTo(mNormals, mNormalCount, Converter::toAffineTm(part.transform));
    for (int i = 0; i < mChannels.size(); ++i) part.uvws.CopyTo(i, mChannels[i].rows, mChannels[i].count);
    // Comes after the coordinates are copied, because putFirst swaps rows that are already there.
    addTriangles(part);

    // Until here the counts are the part's offsets, so they move on last. After a mesh of 8
    // vertices, vertex 3 of the next one becomes 11.
    mVertexCount += part.polygons.pointCount;
    mNormalCount += part.getNormalCount();
    for (int i = 0; i < mChannels.size(); ++i) mChannels[i].count += part.getUvwCount(i);
  }

 private:
  struct Channel {
    Io::MeshVariable<CompressedPos> rows;
    int count;  // written ones
  };

  void addTriangles(Part const& part) {
    // Counts 4 corners for a quadrangle and 3 for a triangle: after a quadrangle with corners 0 to
    // 3, a triangle has 4 to 6.
    int firstCorner = 0;
    for (int polygon = 0; polygon < part.polygons.polygonCount; ++polygon) {
      auto const [a, b, c, d] = part.polygons.polygons[polygon];
      bool const isQuad = c != d;
      uint16_t const material = part.getMaterialId(polygon);
      uint8_t const flags = part.polygons.flags[size_t(polygon)];
      // Edges are passed by the corner they lie opposite to: for a, b, c first b-c, then c-a, then
      // a-b.
      auto isVisible = [flags](int edge) { return uint8_t(!(flags & PolygonConverter::HiddenEdge << edge)); };

      // The edge between both halves of a quadrangle is none of the polygon's.
      addTriangle(part, material, {a, b, c}, firstCorner, {0, 1, 2},
                  {isVisible(1), uint8_t(!isQuad && isVisible(2)), isVisible(0)});
      // The second half uses the quadrangle's corners 2, 3 and 0 again, so no rows are added for
      // it. Its middle edge is the diagonal, which stays hidden.
      if (isQuad) addTriangle(part, material, {c, d, a}, firstCorner, {2, 3, 0}, {isVisible(3), 0, isVisible(2)});
      putFirst(part.getUvwChannel(polygon), firstCorner, isQuad ? 4 : 3);
      firstCorner += isQuad ? 4 : 3;
    }
  }

  // All textures of a proxy take the first channel.
  void putFirst(int channel, int firstCorner, int count) {
    if (channel == 0) return;
    // Swapping keeps the former first coordinates in the other channel. If the part starts at row
    // 200 in the first channel and at 150 in the other, corners 8 to 11 swap rows 208 to 211 with
    // 158 to 161.
    Channel const &first = mChannels[0], &other = mChannels[channel];
    for (int i = firstCorner; i < firstCorner + count; ++i)
      std::swap(first.rows[first.count + i], other.rows[other.count + i]);
  }

  void addTriangle(Part const& part, uint16_t material, StaticArray<int, 3> const& points, int firstCorner,
                   StaticArray<int, 3> const& corners, StaticArray<uint8_t, 3> const& edges) {
    Io::Triangle& triangle = mTriangles[mTriangleCount++];
    triangle.materialId = material;
    for (int i = 0; i < 3; ++i) {
      triangle.vertex[i] = mVertexCount + points[i];
      // With 24 normals written before this part, the second half of a quadrangle whose first
      // corner is 8 refers to normals 34, 35 and 32.
      if (part.getNormalCount() > 0) triangle.normal[i] = mNormalCount + firstCorner + corners[i];
      triangle.edgeVisible[i] = edges[i];
    }
    for (int channel = 0; channel < mChannels.size(); ++channel) {
      int const first = mChannels[channel].count;
      bool const isThere = channel < part.uvws.availableChannels;
      // Without the channel, all three corners refer to the part's single row.
      StaticArray<int, 3> uvw{first, first, first};
      for (int i = 0; isThere && i < 3; ++i) uvw[i] += firstCorner + corners[i];
      triangle.uvw.push_back(uvw);
    }
  }

  Io::MeshVariable<CompressedPos> mVertices, mNormals;
  Io::MeshVariable<Io::Triangle> mTriangles;
  Stack<Channel> mChannels;
  int mVertexCount = 0, mNormalCount = 0, mTriangleCount = 0;  // written ones
};

}

MeshExporter::MeshExporter(BaseDocument& document, AtomArray const& objects, ExportSettings const& settings,
                           Optional<Matrix> const& reference)
    : mDocument(document), mSettings(settings), mReference(reference), mMaterialIds(isAnimated()) {
  AtomArray onlyObjects;
  objects.CopyFiltered(&onlyObjects, -1, NodeType::Object, true);
  mObjects.FromAtomArray(onlyObjects);
}

MeshExporter::~MeshExporter() { restoreTime(); }

// ---- times

int64_t MeshExporter::getAnimationTimeStart() const {
  // In microseconds: frame 10 at 25 frames per second gives 400000.
  return isAnimated() ? mSettings.fromFrame * MICROSECONDS / mDocument.GetFps() : 0;
}

int64_t MeshExporter::getTimePerAnimationSnapshot() const {
  // A step of 1 frame with divisor 2 at 25 frames per second gives 20000 microseconds.
  return int64_t(double(mSettings.frameStep * MICROSECONDS) / (double(mSettings.stepDivisor) * mDocument.GetFps()));
}

int MeshExporter::getAnimationSnapshotCount() const {
  if (!isAnimated()) return 1;
  int64_t const frames = int64_t(mSettings.toFrame) - mSettings.fromFrame;
  // Both ends count, and the division rounds down: frames 0 to 10 in steps of 3 give 4 snapshots,
  // at 0, 3, 6 and 9. With step 1 and divisor 2 there are 21.
  return toInt(frames * mSettings.stepDivisor / mSettings.frameStep + 1);
}

BaseTime MeshExporter::getSnapshotTime(int index) const {
  // Counts in parts of a frame: from frame 10 with step 1 and divisor 2, index 3 is 23 / 50 of a
  // second at 25 frames per second, which is frame 11.5.
  double const numerator = double(mSettings.fromFrame) * mSettings.stepDivisor + double(index) * mSettings.frameStep;
  double const denominator = double(mSettings.stepDivisor) * mDocument.GetFps();
  if (mSettings.timingCount <= 0) return BaseTime(numerator, denominator);
  // The host compares times by whole numbers: larger terms let it see a part of a step.
  double const fineness = mSettings.timingCount * mSettings.timingScale;
  // Both terms grow alike, so the fineness does not change the time. With 23 / 50, an offset of
  // 0.25 and a fineness of 4, it is 93 / 200.
  return BaseTime((numerator + mSettings.timingOffset) * fineness, denominator * fineness);
}

float MeshExporter::getScale() const { return float(1 / getDocumentToMmUnitScale(&mDocument)); }

// ---- the walk through the document's time

bool MeshExporter::evaluate(BaseTime const& time) const {
  // walkTo goes on from this time at the next snapshot, so it has to stay equal to the document's.
  mCurrentTime = time;
  mDocument.SetTime(time);
  if (mSettings.redrawViews) DrawViews(REDRAW_ONLY);
  return mDocument.ExecutePasses(nullptr, true, true, true, BUILDFLAGS::ExternalRenderer);
}

// Frame by frame: simulations count on it.
bool MeshExporter::walkTo(int index) const {
  BaseTime const target = getSnapshotTime(index), frame(1, mDocument.GetFps());
  if (index == 0) {
    mSavedTime = mDocument.GetTime();
    // Starts at the document's first used time if that is earlier than the target, so that
    // simulations have run by the first snapshot.
    if (!evaluate(std::min(mDocument.GetUsedMinTime(nullptr), target))) return false;
  }
  while (target > mCurrentTime) {
    // Whole frames, with the last step cut short at the target: from frame 0 to 2.5 it evaluates
    // 1, 2 and 2.5.
    BaseTime const next = mCurrentTime + frame;
    if (!evaluate(next < target ? next : target)) return false;
  }
  return true;
}

void MeshExporter::restoreTime() const {
  if (!mSavedTime) return;
  mDocument.SetTime(*mSavedTime);
  // Cleared so that the destructor does not restore a second time. Stills never set it.
  mSavedTime = {};
  mDocument.ExecutePasses(nullptr, true, true, true, BUILDFLAGS::InternalRenderer);
}

void MeshExporter::showProgress(int index) const {
  if (mSettings.progressRange <= 0 && mSettings.statusName.IsEmpty()) return;
  int const count = getAnimationSnapshotCount();
  ::String const place = " [" + IntToString(index) + "/" + IntToString(count) + "]";
  StatusSetText(mSettings.statusName + (isAnimated() ? place : "..."));
  // The bar takes percent: a range of 0.5 with offset 0.5 stands at 75 for index 5 of 10.
  StatusSetBar(Int32((index * mSettings.progressRange / count + mSettings.progressOffset) * 100));
}

// ---- the mesh

MeshCollector MeshExporter::collectMeshes() const {
  MeshCollector collector(mDocument, getFreeMemory() + getFreeSwap());
  // The picked objects are the first ones in the list, as the collector needs them. A link whose
  // object is not found is passed over.
  for (int i = 0; i < mObjects.GetCount(); ++i)
    if (auto* const object = static_cast<BaseObject*>(mObjects.At(i, &mDocument)))
      collector.add(*object, i < mSettings.pickedCount);
  return collector;
}

void MeshExporter::nameMissing(MeshCollector const& collector) const {
  for (BaseObject const* object : collector.missing) {
    String const name = Converter::convertString(object->GetLabel());
    // One warning for a name in the whole export, not one for each snapshot; objects of the same
    // name share it.
    if (mMissing.insert(name).second)
      reportWarning((object->GetType() == ObjectType::Proxy ? String("The proxy ") : String("The volume ")) + name +
                    " is not saved with the mesh.");
  }
}

// False means that the document could not be evaluated, that the meshes are too large, with the
// reason in mErrorText, or that no snapshot had a mesh, which mIsEmpty tells.
bool MeshExporter::getAnimationSnapshot(int index, Io::IMeshSnapshot& snapshot) const {
  // Bring the document to the moment
  showProgress(index);
  // A still leaves animation and expressions as they are and only has the caches built.
  bool const isThere =
      isAnimated() ? walkTo(index) : mDocument.ExecutePasses(nullptr, false, false, true, BUILDFLAGS::ExternalRenderer);
  if (!isThere) return false;

  // Find the meshes
  MeshCollector const collector = collectMeshes();
  nameMissing(collector);
  std::vector<PlacedMesh> const& meshes = collector.meshes;
  // Has to come before the parts are made: collecting stopped early, so the list is incomplete,
  // and converting it would take the memory.
  if (collector.isTooLarge()) {
    mErrorText = "It would take more memory than is free. Save fewer objects, or fewer instances of them.";
    return false;
  }
  bool const isLast = index + 1 == getAnimationSnapshotCount();
  mHasMesh |= !meshes.empty();
  // Only the last snapshot can tell, as objects may appear later in the animation. Earlier
  // snapshots without a mesh are written empty.
  mIsEmpty = isLast && !mHasMesh;
  if (mIsEmpty) return false;

  // Positions count from one place all the time: else the first mesh would stand still, and all others move
  if (!mReference && !meshes.empty()) {
    mReference = Matrix();
    // Only the offset is taken, so the axes stay those of the world. With the first mesh at x =
    // 50, one at 70 is written at 20; when the first has moved to 55, it is written at 5.
    mReference->offset = meshes[0].place.offset;
  }
  Matrix const toReference = mReference ? ~*mReference : Matrix();

  // Write them, beside each other
  mMaterialIds.startNextMoment();
  std::vector<Part> parts;
  // Room for all at once, so that the vector does not move parts with their converters as it
  // grows.
  parts.reserve(meshes.size());
  for (PlacedMesh const& mesh : meshes) parts.emplace_back(mesh, mMaterialIds, toReference);
  SnapshotFiller filler(parts, snapshot);
  for (Part const& part : parts) filler.add(part);

  // Evaluating the document at another time can replace the caches that the parts refer to, so
  // this waits until all is written.
  if (isLast) restoreTime();
  return true;
}

}
