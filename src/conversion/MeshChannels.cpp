/*
 * Reads points, edge flags, normals, UVWs and texture tags of a host mesh and writes the geometry
 * as rows of a snapshot. Normals and UVWs both run through forEachCorner, so a corner has the same
 * number in each channel, and countCorners gives the rows they fill. The converters gather their
 * sources when constructed and copy later, from the row that the caller names. MaterialIdConverter
 * lists the texture tags of a mesh, and TextureTagRemapping turns them into ids; one instance of
 * it has to serve all meshes and moments that share ids.
 */
#include "conversion/MeshChannels.h"

#include "cinema/Animation.h"
#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "utils/Converter.h"
#include "utils/NodeUtils.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

// A triangle is stored as a quadrangle whose last corner is repeated.
int getCornerCount(PolygonCorners const& polygon) { return polygon.c == polygon.d ? 3 : 4; }

// Three corners for every triangle, four for two.
int countCorners(PolygonObject& object, int triangleCount) {
  if (triangleCount < 0) triangleCount = PolygonConverter::GetTriangleCount(object);
  // A triangle adds 2 + 1 and a quadrangle 2 + 2, so one of each gives 2 * 2 + 3 = 7.
  return 2 * object.GetPolygonCount() + triangleCount;
}

// Calls `visit(polygon, corner of the polygon, number of the corner)`.
void forEachCorner(PolygonObject const& object, auto const& visit) {
  PolygonCorners const* const polygons = object.GetPolygons();
  // Runs on across polygons without gaps: after a triangle with 0 to 2, a quadrangle gets 3 to 6.
  int number = 0;
  for (int polygon = 0; polygon < object.GetPolygonCount(); ++polygon)
    for (int corner = 0; corner < getCornerCount(polygons[polygon]); ++corner) visit(polygon, corner, number++);
}

// Relies on a, b, c and d lying one after another in memory.
Vector const& getCorner(CornerVectors const& vectors, int corner) { return (&vectors.a)[corner]; }
CompressedPos toFloats(Vector const& v) { return {float(v.x), float(v.y), float(v.z)}; }

// For normals: the transposed inverse, turned round by a mirroring.
AffineTm makeNormalMatrix(AffineTm const& transform) {
  auto const& m = transform.m;
  AffineTm result;
  for (int r = 0; r < 3; ++r)
    for (int c = 0; c < 3; ++c) {
      // Going round cyclically gives each cofactor its sign without a separate factor.
      int const r1 = (r + 1) % 3, r2 = (r + 2) % 3, c1 = (c + 1) % 3, c2 = (c + 2) % 3;
      result.m[r][c] = m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    }
  float const determinant = m[0][0] * result.m[0][0] + m[0][1] * result.m[0][1] + m[0][2] * result.m[0][2];
  // The absolute value is what turns normals round: mirroring x has determinant -1 and gives the
  // diagonal 1, -1, -1, the opposite of the plain transposed inverse. A determinant of zero must
  // not be divided by.
  float const factor = determinant == 0 ? -1 : 1 / std::abs(determinant);
  for (auto& row : result.m)
    for (int c = 0; c < 3; ++c) row[c] *= factor;
  return result;
}

}

// ---- points and polygons

PolygonConverter::PolygonConverter(PolygonObject& object, int triangles, bool readsEdges, bool readsPhongBreaks)
    : polygonCount(object.GetPolygonCount()),
      triangleCount(triangles < 0 ? GetTriangleCount(object) : triangles),
      pointCount(object.GetPointCount()),
      polygons(object.GetPolygons()),
      points(object.GetPoints()) {
  // One byte holds both kinds, hidden edges in bits 0 to 3 and phong breaks in bits 4 to 7.
  if (readsEdges || readsPhongBreaks) flags.resize(size_t(polygonCount));
  auto mark = [this](BaseSelect const* edges, Flag flag) {
    Int32 first = 0, last = 0;
    // Ranges include their last edge, and edges are numbered 4 * polygon + side. Edge 10 is side 2
    // of polygon 2, so it sets 1 << 2 = 4 when hidden and 16 << 2 = 64 as a break.
    for (int range = 0; edges && edges->GetRange(range, 4 * polygonCount, &first, &last); ++range)
      for (int edge = first; edge <= last; ++edge) flags[size_t(edge / 4)] |= uint8_t(flag << edge % 4);
  };
  if (readsEdges) mark(object.GetEdgeH(), HiddenEdge);
  if (readsPhongBreaks) mark(object.GetPhongBreak(), PhongBreak);
}

int PolygonConverter::GetTriangleCount(PolygonObject& object) {
  PolygonCorners const* const polygons = object.GetPolygons();
  int count = 0;
  for (int i = 0; i < object.GetPolygonCount(); ++i) count += getCornerCount(polygons[i]) - 2;
  return count;
}

void PolygonConverter::CopyVerticesTo(Io::MeshVariable<CompressedPos> const& rows, int firstRow,
                                      Matrix const& transform) const {
  for (int i = 0; i < pointCount; ++i) rows[firstRow + i] = toFloats(transform * points[i]);
}

// ---- normals

NormalConverter::NormalConverter(PolygonObject& object, int triangleCount)
    : cornerCount(countCorners(object, triangleCount)), mObject(&object) {
  // A tag with fewer entries than polygons is passed over, because getNormal indexes it without a
  // check.
  if (auto const* tag = static_cast<NormalTag const*>(object.GetTag(NodeType::NormalTag)))
    if (tag->GetDataCount() >= object.GetPolygonCount()) mTagNormals = tag->GetDataAddressR();
  if (mTagNormals) {
    source = Source::NormalTag;
  } else if (maxon::Vec3<Float32>* const normals = object.CreatePhongNormals()) {
    source = Source::Phong;
    // The host allocated the array, so HostFree has to release it; copies of the converter share
    // it.
    mPhongNormals.reset(normals, HostFree);
  }
}

Dir NormalConverter::getNormal(int polygon, int corner) const {
  if (mTagNormals) return vectorCast<Dir>(toFloats(getCorner(mTagNormals[polygon], corner)));
  if (mPhongNormals) {
    // Triangles keep a fourth slot too, so corner 1 of polygon 3 is at 13.
    auto const& normal = mPhongNormals[4 * polygon + corner];
    return {normal.x, normal.y, normal.z};
  }
  // The diagonals give the mean plane of a bent quadrangle, as renders see it.
  auto const [a, b, c, d] = mObject->GetPolygons()[polygon];
  ::Vector const* const points = mObject->GetPoints();
  ::Vector const face = c == d ? Cross(points[b] - points[a], points[c] - points[a])
                               : Cross(points[c] - points[a], points[d] - points[b]);
  return vectorCast<Dir>(face.GetNormalized());
}

void NormalConverter::CopyTo(Io::MeshVariable<CompressedPos> const& rows, int firstRow,
                             AffineTm const& transform) const {
  AffineTm const matrix = makeNormalMatrix(transform);
  forEachCorner(*mObject, [&](int polygon, int corner, int number) {
    Dir normal = matrix.transformDir(getNormalized(getNormal(polygon, corner)));
    // Scaling changes the length of a normal. Face normals are brought back to one, the others
    // keep the transformed length.
    if (source == Source::Faces) normal = getNormalized(normal);
    rows[firstRow + number] = vectorCast<CompressedPos>(normal);
  });
}

// ---- UVWs

UVWConverter::UVWConverter(PolygonObject& object, int triangleCount, int maxChannels)
    : cornerCount(countCorners(object, triangleCount)), mObject(&object) {
  while (availableChannels != maxChannels && object.GetTag(NodeType::UvwTag, availableChannels)) ++availableChannels;
  // A negative maximum never equals the count, so the loop above stops at the first missing tag.
  // With a maximum of 3 and one tag, one channel is available and three are counted, of which
  // CopyTo fills two with a zero row.
  channelCount = std::max({availableChannels, maxChannels, 1});
}

void UVWConverter::EnsureNumOfChannels(int count) { channelCount = std::max(channelCount, count); }

void UVWConverter::CopyTo(int channel, Io::MeshVariable<CompressedPos> const& rows, int firstRow) const {
  if (channel >= availableChannels) {
    rows[firstRow] = {};
    return;
  }
  auto const* const tag = static_cast<UVWTag const*>(mObject->GetTag(NodeType::UvwTag, channel));
  int const count = tag ? tag->GetDataCount() : 0;
  forEachCorner(*mObject, [&](int polygon, int corner, int number) {
    // Polygons past the end of the tag's data get zeros, so later corners keep their row.
    bool const isThere = polygon < count;
    rows[firstRow + number] = isThere ? toFloats(getCorner(tag->GetDataAddressR()[polygon], corner)) : CompressedPos();
  });
}

// ---- materials

MaterialIdConverter::MaterialIdConverter(PolygonObject& object, InstancePath shownBy) {
  for (BaseObject* node = &object; node && entries.empty();) {
    for (Detail::C4DNodeIterator<BaseTag> tag(node->GetFirstTag()); tag; ++tag) {
      if (!(*tag)->IsInstanceOf(NodeType::TextureTag)) continue;
      auto* const texture = static_cast<TextureTag*>(*tag);
      BaseContainer const* const parameters = texture->GetDataInstance();
      // The selection is looked up on the mesh itself, even if the tag sits on an object further
      // up.
      entries.push_back(
          {texture->GetMaterial(), texture,
           PolygonSelection(&object, parameters ? parameters->GetString(TextureParameter::Restriction) : ::String())});
    }
    // The innermost instance is last in the path, so steps are used up from the back. The path is
    // a copy, and the caller's stays whole.
    if (!shownBy.empty() && node == shownBy.back().shown) {
      node = shownBy.back().instance;
      shownBy.pop_back();
      continue;
    }
    BaseObject* const parent = node->GetUp();
    // The topmost object of a cache has no parent; the search goes on at the object that generated
    // it.
    node = parent ? parent : node->GetCacheParent();
  }
}

int MaterialIdConverter::getMaterialIdForProxy(int polygon) const {
  // Searching backwards lets later tags cover earlier ones. The result indexes entries and is not
  // an id of TextureTagRemapping.
  int index = int(entries.size()) - 1;
  while (index >= 0 && !entries[size_t(index)].selection.isIndexSelected(polygon)) --index;
  return index;
}

TextureTagRemapping::MaterialTagInfo::MaterialTagInfo(TextureTag& tag) : matrix(Converter::toAffineTm(tag.GetMl())) {
  BaseContainer const* const parameters = tag.GetDataInstance();
  if (!parameters) return;
  projection = parameters->GetInt32(TextureParameter::Projection);
  offsetU = float(parameters->GetFloat(TextureParameter::OffsetU));
  offsetV = float(parameters->GetFloat(TextureParameter::OffsetV));
  lengthU = float(parameters->GetFloat(TextureParameter::LengthU));
  lengthV = float(parameters->GetFloat(TextureParameter::LengthV));
  tile = parameters->GetBool(TextureParameter::Flag1);
}

bool TextureTagRemapping::MaterialTagInfo::operator==(MaterialTagInfo const& other) const {
  // Nearness does not carry over: 0 matches 8e-7 and that matches 1.6e-6, but 0 does not match
  // 1.6e-6. Such values cannot be a sorted key, so findId searches them one by one.
  auto areNear = [](float a, float b) { return std::abs(a - b) <= 1e-6f; };
  return projection == other.projection && tile == other.tile && areNear(offsetU, other.offsetU) &&
         areNear(offsetV, other.offsetV) && areNear(lengthU, other.lengthU) && areNear(lengthV, other.lengthV) &&
         std::equal(matrix.m[0], matrix.m[0] + 12, other.matrix.m[0], areNear);
}

void TextureTagRemapping::startNextMoment() {
  // Merging moves only keys that are not there yet, so a tag keeps its first id; the clear drops
  // the rest.
  mFormer.merge(mPresent);
  mPresent.clear();
  mWithoutMaterialCount = 0;
}

int16_t TextureTagRemapping::findId(MaterialIdConverter::Entry const& entry) {
  // Nothing tells those without a material apart but their order
  if (!entry.material) {
    // The count restarts at each moment, so the second such entry gets the same id every time, and
    // a new one is made only when the list runs out.
    if (mWithoutMaterialCount == mWithoutMaterial.size()) mWithoutMaterial.push_back(mNextId++);
    return mWithoutMaterial[mWithoutMaterialCount++];
  }

  std::pair const key(entry.tag, entry.material);
  if (auto const former = mFormer.find(key); former != mFormer.end()) return former->second;
  if (mIsAnimated && !GetAnimation(*entry.tag).empty()) {
    // The same tag on another object finds this entry again, and the next id is used up only if
    // the key was new. The id stays out of mKnown, so no tag that looks the same can take it.
    auto const [own, isNew] = mPresent.try_emplace(key, mNextId);
    mNextId += isNew;
    return own->second;
  }

  MaterialTagInfo const info(*entry.tag);
  auto const [first, last] = mKnown.equal_range(entry.material);
  auto const known = std::find_if(first, last, [&](auto const& each) { return each.second.first == info; });
  int16_t const id = known != last ? known->second.second : mNextId++;
  if (known == last) mKnown.emplace(entry.material, std::pair(info, id));

  // What generators make is made anew at another moment
  BaseObject const* const owner = entry.tag->GetObject();
  // Tags of generated objects are not remembered by address; at the next moment they can still
  // find their id through mKnown if their settings match.
  if (owner && !owner->GetCacheParent()) mPresent.insert_or_assign(key, id);
  return id;
}

Array<int16_t> TextureTagRemapping::remapObject(MaterialIdConverter const& object) {
  // Entry i gets ids[i], so a result of getMaterialIdForProxy can index this array unless it is
  // -1.
  Array<int16_t> ids;
  ids.resize(int(object.entries.size()));
  std::transform(object.entries.begin(), object.entries.end(), ids.begin(),
                 [this](MaterialIdConverter::Entry const& entry) { return findId(entry); });
  return ids;
}

}
