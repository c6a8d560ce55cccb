// The geometry that the host's own renderer would give a polygon object.
#include <algorithm>
#include <limits>
#include <numbers>

#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

// The normals of polygon i begin at i * 12, three numbers per corner: the third corner of polygon
// 2 begins at 2 * 12 + 2 * 3 = 30.
constexpr int CORNERS = 4, CORNER_COMPONENTS = 12;  // of one polygon

template<class T> T* allocateCleared(int64_t count) {
  return static_cast<T*>(HostAllocClear(count * int64_t(sizeof(T))));
}

// Normals go to world space and are stored as 16-bit numbers.
class NormalWriter {
 public:
  // These axes are cross products and not of unit length, so write() normalizes after the
  // transformation. With x stretched by 2, the normal (1, 1, 0) becomes (1, 2, 0), still
  // perpendicular to the edge (1, -1, 0), which became (2, -1, 0).
  explicit NormalWriter(Matrix const& matrix) : mAxes(getNormalMatrix(matrix)) {}
  void write(Int16* target, Vector const& normal) const {
    Vector const world = mAxes.TransformVector(normal).GetNormalized();
    // 32000 stands for 1, so -0.5 is stored as -16000. The clamp catches rounding errors just
    // beyond 1.
    for (double component : {world.x, world.y, world.z})
      *target++ = Int16(std::clamp(component * 32000, -32000.0, 32000.0));
  }

 private:
  Matrix mAxes;
};

// The reciprocal of the largest component: y wins over x, x over z.
double getPlaneScale(Vector const& normal) {
  // Sizes are compared without their sign, but the result keeps it: (3, -4, 0) gives 1 / -4 =
  // -0.25.
  double largest = normal.y;
  if (std::abs(normal.x) > std::abs(largest)) largest = normal.x;
  if (std::abs(normal.z) > std::abs(largest)) largest = normal.z;
  return 1 / largest;
}
// The scale comes from the normal before it is brought to unit length: (0, 8, 0) is stored as (0,
// 1, 0) with the scale 0.125.
void storePlane(double (&target)[3], double& scale, Vector const& normal) {
  Vector const unit = normal.GetNormalized();
  target[0] = unit.x, target[1] = unit.y, target[2] = unit.z;
  scale = getPlaneScale(normal);
}

// Up to this angle neighbouring polygons are shaded as one surface.
double getPhongAngle(BaseTag& phong, double unlimited) {
  constexpr int LIMIT_ANGLE = 1001, ANGLE = 1002;
  BaseContainer const& data = *phong.GetDataInstance();
  // The floor keeps a limit of 0 apart from the 0 that parseNormals passes for unlimited and then
  // takes as the sign for one normal per point.
  return data.GetBool(LIMIT_ANGLE) ? std::max(0.001, data.GetFloat(ANGLE)) : unlimited;
}

}

RayObjectGeometry::~RayObjectGeometry() {
  HostFree(mPoints);
  HostFree(mEdgeFlags);
  HostFree(mNormals);
  HostFree(mUvws);
  // Entry 0 is left null by parseRestrictions. The lists that mUvws names belong to the tags and
  // are not freed here.
  for (int i = 1; i < mRestrictionCount; ++i) HostFree(mRestrictions[i]);
  HostFree(mRestrictions);
  HostFree(mPlanes);
}

void RayObjectGeometry::parsePolygonObject(ManualRayObject& target, PolygonObject& object,
                                           Stack<UVWTag*> const& uvwTags, Stack<SelectionTag*> const& selectionTags) {
  target.mGeometry = makeSharedPtr<RayObjectGeometry>();
  RayObjectGeometry& geometry = *target.mGeometry;
  RayObject& rayObject = *target.mRayObject;
  rayObject.type = RayObjectType::Polygons;
  // The later steps read the counts, polygons and world points set here, so this comes first. The
  // transformation must already be in the ray object.
  if (!geometry.parsePoints(rayObject, object)) return;
  geometry.parsePlanes(rayObject);
  geometry.parseNormals(rayObject, object);
  geometry.parseEdgeFlags(rayObject, object);
  geometry.parseRestrictions(rayObject, selectionTags);
  geometry.parseUvws(rayObject, uvwTags);
}

// Renews what depends on the matrix: points, planes and normals. Edge flags, restrictions and UVWs
// of the ray object still point into the arrays of the geometry parsed first, which therefore has
// to stay alive.
void RayObjectGeometry::moveWithObject(ManualRayObject& target, PolygonObject const& object) {
  auto moved = makeSharedPtr<RayObjectGeometry>();
  RayObject& rayObject = *target.mRayObject;
  if (!moved->parsePoints(rayObject, object)) return;
  moved->parsePlanes(rayObject);
  moved->parseNormals(rayObject, object);
  // After two moves the newest geometry holds the first one and not the one between, so repeated
  // moves build no chain.
  moved->mOrigin = target.mGeometry->mOrigin ? target.mGeometry->mOrigin : target.mGeometry;
  target.mGeometry = moved;
}

// False when there is nothing that the other steps could read: no points, or polygons that name missing ones.
bool RayObjectGeometry::parsePoints(RayObject& rayObject, PolygonObject const& object) {
  constexpr double FAR = std::numeric_limits<double>::max();
  Matrix const& matrix = rayObject.transformation;
  int const count = object.GetPointCount();
  Vector const* points = object.GetPoints();
  mPoints = count > 0 ? static_cast<Vector*>(HostAlloc(int64_t(count) * int64_t(sizeof(Vector)))) : nullptr;
  if (!mPoints) return false;

  Vector low(FAR, FAR, FAR), high = -low;
  for (int i = 0; i < count; ++i) {
    Vector const& p = points[i];
    low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    mPoints[i] = matrix * p;
  }
  // The box is measured along the object's own axes and then moved, so the world box can be larger
  // than the points need. Corners (0, 0, 0) and (2, 4, 6) give (1, 2, 3) for both radius and
  // centre.
  mBoxRadius = (high - low) * 0.5;
  mBoxCentre = (low + high) * 0.5;
  rayObject.boundsCenter = matrix * mBoxCentre;
  rayObject.boundsRadius = getBoxRadiusInWorld(matrix, mBoxRadius);
  rayObject.points = mPoints;
  rayObject.pointCount = count;

  PolygonCorners const* polygons = object.GetPolygons();
  int const polygonCount = object.GetPolygonCount();
  // Unsigned, so that one comparison finds negative indices too: with 8 points, -1 becomes
  // 4294967295 and fails just as 8 does. Without polygons this stays 0 and passes.
  uint32_t highest = 0;
  for (int i = 0; i < polygonCount; ++i) {
    auto const& [a, b, c, d] = polygons[i];
    highest = std::max({highest, uint32_t(a), uint32_t(b), uint32_t(c), uint32_t(d)});
  }
  if (highest >= uint32_t(count)) return false;
  // Not copied: the ray object reads the host object's own array.
  rayObject.polygons = polygons;
  rayObject.polygonCount = polygonCount;
  return true;
}

void RayObjectGeometry::parsePlanes(RayObject& rayObject) {
  mPlanes = allocateCleared<PlaneRecord>(rayObject.polygonCount);
  rayObject.planes = mPlanes;
  if (!mPlanes) return;
  for (int i = 0; i < rayObject.polygonCount; ++i) {
    PolygonCorners const& corners = rayObject.polygons[i];
    Vector const &a = mPoints[corners.a], &c = mPoints[corners.c];
    storePlane(mPlanes[i].normal1, mPlanes[i].scale1, Cross(mPoints[corners.b] - a, c - a));
    // A quad is split into a b c and a c d, each with its own plane. A triangle repeats c as d,
    // and its second plane stays zero.
    if (corners.c != corners.d) storePlane(mPlanes[i].normal2, mPlanes[i].scale2, Cross(c - a, mPoints[corners.d] - a));
  }
}

// A normal tag with enough entries is preferred, then the normals the host computes for a phong
// tag. With neither, the object gets no normals.
void RayObjectGeometry::parseNormals(RayObject& rayObject, PolygonObject const& object) {
  BaseTag* phong = object.GetTag(NodeType::PhongTag);
  auto const* normalTag = static_cast<NormalTag const*>(object.GetTag(NodeType::NormalTag));
  NormalWriter const writer(rayObject.transformation);
  int64_t const polygonCount = rayObject.polygonCount;

  if (normalTag && normalTag->GetDataAddressR() && normalTag->GetDataCount() >= polygonCount) {
    // Unlimited is pi here and not 0, because these normals are stored per corner, while 0 goes
    // with one normal per point below.
    if (phong) rayObject.phongAngle = getPhongAngle(*phong, std::numbers::pi_v<float>);
    CornerVectors const* normals = normalTag->GetDataAddressR();
    mNormals = allocateCleared<Int16>(polygonCount * CORNER_COMPONENTS);
    for (int64_t i = 0; mNormals && i < polygonCount; ++i) {
      Int16* target = mNormals + i * CORNER_COMPONENTS;
      for (Vector const* normal : {&normals[i].a, &normals[i].b, &normals[i].c, &normals[i].d}) {
        writer.write(target, *normal);
        target += 3;
      }
    }
  } else if (phong) {
    rayObject.phongAngle = getPhongAngle(*phong, 0);
    // With a limit the corners that meet at a point may differ, so each polygon keeps its own
    // four. Corner 1 of polygon 2, naming point 7, is written at 3 * 7 = 21 per point, or at 3 *
    // (2 * 4 + 1) = 27 per corner.
    bool const isPerPoint = rayObject.phongAngle == 0;
    maxon::Vec3<Float32>* normals = object.CreatePhongNormals();
    if (normals)
      mNormals =
          allocateCleared<Int16>(isPerPoint ? int64_t(rayObject.pointCount) * 3 : polygonCount * CORNER_COMPONENTS);
    for (int64_t i = 0; mNormals && i < polygonCount; ++i) {
      PolygonCorners const& corners = rayObject.polygons[i];
      int64_t const points[CORNERS] = {corners.a, corners.b, corners.c, corners.d};
      // The fourth corner of a triangle is its third again.
      int const cornerCount = isPerPoint && corners.c == corners.d ? 3 : CORNERS;
      for (int k = 0; k < cornerCount; ++k)
        writer.write(mNormals + 3 * (isPerPoint ? points[k] : i * CORNERS + k), Vector(normals[i * CORNERS + k]));
    }
    HostFree(normals);
  }
  rayObject.normals = mNormals;
  rayObject.phong = phong && mNormals;
}

void RayObjectGeometry::parseEdgeFlags(RayObject& rayObject, PolygonObject const& object) {
  if (rayObject.polygonCount < 1) return;
  mEdgeFlags = allocateCleared<UChar>(rayObject.polygonCount);
  rayObject.edgeFlags = mEdgeFlags;
  if (!mEdgeFlags) return;
  // Edges are numbered polygon * 4 + side, and each polygon has one byte. Edge 10 is side 2 of
  // polygon 2: hidden sets 1 << 2 = 4, a phong break 1 << 6 = 64.
  constexpr int HIDDEN = 0, PHONG_BREAK = 4;  // first bit of each kind
  int const edgeCount = int(std::min(int64_t(rayObject.polygonCount) * 4, int64_t(std::numeric_limits<int>::max())));
  for (auto [selection, firstBit] : {std::pair(object.GetEdgeH(), HIDDEN), {object.GetPhongBreak(), PHONG_BREAK}}) {
    Int32 first = 0, last = 0;
    for (int segment = 0; selection && selection->GetRange(segment, edgeCount, &first, &last); ++segment)
      for (int64_t edge = first; edge <= last; ++edge) mEdgeFlags[edge / 4] |= UChar(1 << (firstBit + edge % 4));
  }
}

void RayObjectGeometry::parseRestrictions(RayObject& rayObject, Stack<SelectionTag*> const& selectionTags) {
  if (selectionTags.empty()) return;
  // Entry 0 stays null and tag k goes to k + 1. A missing tag leaves its entry null, so the
  // numbers of the others do not shift.
  mRestrictions = allocateCleared<UInt32*>(selectionTags.size() + 1);
  if (!mRestrictions) return;
  mRestrictionCount = selectionTags.size() + 1;
  for (int k = 0; k < selectionTags.size(); ++k) {
    BaseSelect const* selection = selectionTags[k] ? selectionTags[k]->GetBaseSelect() : nullptr;
    // One bit per polygon: polygon 70 is bit 6 of word 2. The added word takes the remainder, so
    // 33 polygons get two words.
    UInt32* bits = selection ? allocateCleared<UInt32>(rayObject.polygonCount / 32 + 1) : nullptr;
    mRestrictions[k + 1] = bits;
    Int32 first = 0, last = 0;
    for (int segment = 0; bits && selection->GetRange(segment, rayObject.polygonCount, &first, &last); ++segment)
      for (int polygon = first; polygon <= last; ++polygon) bits[polygon / 32] |= 1u << (polygon % 32);
  }
  rayObject.restrictions = mRestrictions;
  rayObject.restrictionCount = mRestrictionCount;
}

void RayObjectGeometry::parseUvws(RayObject& rayObject, Stack<UVWTag*> const& uvwTags) {
  if (uvwTags.empty()) return;
  // Numbered like the restrictions, with entry 0 null. The entries point at data inside the tags,
  // which have to outlive their use.
  mUvws = allocateCleared<CornerVectors const*>(uvwTags.size() + 1);
  if (!mUvws) return;
  // A tag with fewer entries than polygons would be read beyond its end.
  for (int k = 0; k < uvwTags.size(); ++k)
    if (uvwTags[k] && uvwTags[k]->GetDataCount() >= rayObject.polygonCount)
      mUvws[k + 1] = uvwTags[k]->GetDataAddressR();
  rayObject.uvws = mUvws;
  rayObject.uvwCount = uvwTags.size() + 1;
}

}
