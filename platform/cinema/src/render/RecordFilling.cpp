/*
 * Fills the records from which rays are traced: place and bounds, geometry, normals, compositing
 * switches and textures. A record holds bare pointers while RecordData holds the arrays behind
 * them, so the data must live as long as the record and any record that borrows from it.
 * SetTransformation comes before FillPolygons, which brings points and normals to world space with
 * it. FillTextures comes after FillPolygons, as it measures UVWs and selections by the polygon
 * count, and takes the owner and matrix that FindDress found.
 */
#include "cinema/src/render/RecordFilling.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseSelect.h"
#include "cinema/Console.h"
#include "cinema/NodeTypes.h"
#include "cinema/Problems.h"
#include "cinema/src/render/RayWalk.h"
#include "cinema/src/render/SceneColour.h"

namespace {
constexpr Int32 SphericalProjection = 0, FrontalProjection = 4, UvwProjection = 6, VolumeProjection = 10;
constexpr Int32 WantsVolumeProjection = 0x20000000;  // render information of a material

// Normals are mapped by the cofactors of the matrix, so they stay perpendicular under any scale.
struct NormalMap {
  // Scaling x by 2 gives the factors 1, 2, 2: the normal (1, 1, 0) turns towards (1, 2, 0), still
  // perpendicular to the stretched edge (2, -1, 0). Nothing is divided by the determinant, so a
  // flattened matrix needs no inverse.
  explicit NormalMap(Matrix const& m)
      : x(Cross(m.yAxis, m.zAxis)), y(Cross(m.zAxis, m.xAxis)), z(Cross(m.xAxis, m.yAxis)) {}
  Vector operator()(Vector const& n) const { return (x * n.x + y * n.y + z * n.z).GetNormalized(); }
  Vector x, y, z;
};

// Three 16 bit numbers with 32000 for 1, so 0.5 is kept as 16000. The clamp catches rounding just
// above 1.
void StoreNormal(Int16* target, Vector const& normal) {
  for (Float component : {normal.x, normal.y, normal.z}) {
    *target++ = Int16(std::clamp(component * 32000, -32000.0, 32000.0));
  }
}

// Corners must not lead readers outside the points.
Bool HasValidCorners(RayObject const& record) {
  UInt32 highest = 0;
  for (Int32 p = 0; p < record.polygonCount; p++) {
    PolygonCorners const& corners = record.polygons[p];
    // Compared without sign, so a negative corner turns into a huge number and fails the same
    // test.
    highest = std::max({highest, UInt32(corners.a), UInt32(corners.b), UInt32(corners.c), UInt32(corners.d)});
  }
  return highest < UInt32(record.pointCount);
}

// The angle up to which shading is smooth; 0 = everywhere.
Float PhongAngle(BaseTag const* phong, Float unlimited) {
  BaseContainer data = phong->GetData();
  // A limit of 0 is raised to 0.001, because 0 itself is the sign for smooth everywhere.
  return data.GetBool(1001) ? std::max(0.001, data.GetFloat(1002)) : unlimited;
}

void FillNormals(RayObject& record, RecordData& data, PolygonObject const& object) {
  BaseTag const* phong = object.GetTag(NodeType::PhongTag);
  auto const* own = static_cast<NormalTag const*>(object.GetTag(NodeType::NormalTag));
  const NormalMap toWorld(record.transformation);
  const Int64 polygons = record.polygonCount;

  // Normals of the object's own tag go before computed ones, provided that the tag has an entry
  // for each polygon.
  if (own && own->GetDataAddressR() && own->GetDataCount() >= polygons) {
    // Without a limit this takes pi and not 0: 0 stands for one normal per point, and these are
    // stored per corner.
    if (phong) record.phongAngle = PhongAngle(phong, std::numbers::pi_v<Float32>);
    // Four corners with three numbers each.
    data.normals = MakeHostArray<Int16>(polygons * 12);
    CornerVectors const* corners = own->GetDataAddressR();
    for (Int64 p = 0; data.normals && p < polygons; p++) {
      Int16* target = &data.normals[p * 12];
      for (Vector const& normal : {corners[p].a, corners[p].b, corners[p].c, corners[p].d}) {
        StoreNormal(target, toWorld(normal));
        target += 3;
      }
    }
  } else if (phong) {
    using Normal = maxon::Vec3<Float32>;
    HostArray<Normal> const smooth(object.CreatePhongNormals());
    record.phongAngle = PhongAngle(phong, 0);
    // Smooth everywhere needs one normal per point: a cube takes 8 * 3 = 24 numbers instead of 6 *
    // 12 = 72. Corners at the same point then write to the same place, and the last one stays.
    const Bool perPoint = record.phongAngle == 0;
    if (smooth) data.normals = MakeHostArray<Int16>(perPoint ? record.pointCount * Int64(3) : polygons * 12);
    for (Int64 p = 0; data.normals && p < polygons; p++) {
      PolygonCorners const& corners = record.polygons[p];
      const Int32 points[] = {corners.a, corners.b, corners.c, corners.d};
      for (Int64 k = 0; k < 4; k++) {
        const Vector normal = toWorld(Vector(smooth[p * 4 + k]));
        StoreNormal(&data.normals[perPoint ? points[k] * Int64(3) : p * 12 + k * 3], normal);
      }
    }
  }
  record.normals = data.normals.get();
  // Without an array there is nothing to smooth with, so a phong tag alone does not set this.
  record.phong = phong && record.normals;
}

void FillEdgeFlags(RayObject& record, RecordData& data, PolygonObject const& object) {
  // One byte per polygon: the lower four bits for hidden edges, the upper four for phong breaks.
  data.edgeFlags = MakeHostArray<UChar>(record.polygonCount);
  record.edgeFlags = data.edgeFlags.get();
  if (!data.edgeFlags) return;
  // Multiplied in 64 bits, as four edges per polygon can exceed what an Int32 holds.
  const Int32 edges = std::min(Int64(record.polygonCount) * 4, Int64(std::numeric_limits<Int32>::max()));
  for (auto const& [selection, shift] : {std::pair(object.GetEdgeH(), 0), std::pair(object.GetPhongBreak(), 4)}) {
    Int32 first = 0, last = 0;
    for (Int32 range = 0; selection->GetRange(range, edges, &first, &last); range++) {
      // Edge 9 is edge 1 of polygon 2: bit 1 when hidden, bit 5 when it breaks the shading. The
      // bits are added, so the array must start out as zeros.
      for (Int32 edge = first; edge <= last; edge++) data.edgeFlags[edge / 4] |= UChar(1 << (edge % 4 + shift));
    }
  }
}

// The slot of a UVW tag in the record's list, numbered from 1.
Int32 AddUvws(std::vector<UVWTag const*>& tags, UVWTag const* tag) {
  // Texture tags are handled in their order on the object, so a UVW tag that is already listed can
  // only be the last one. Two texture tags before the same UVW tag share its slot.
  if (tags.empty() || tags.back() != tag) tags.push_back(tag);
  return Int32(tags.size());
}

UVWTag const* NextUvwTag(BaseTag const* tag) {
  while (tag && tag->GetType() != NodeType::UvwTag) tag = tag->GetNext();
  return static_cast<UVWTag const*>(tag);
}

void StoreUvws(RayObject& record, RecordData& data, std::vector<UVWTag const*> const& tags) {
  // One more than there are tags, since slot 0 stays empty. A tag that is passed over leaves its
  // slot null, which ProjectUvw answers with false.
  data.uvws = MakeHostArray<CornerVectors const*>(Int64(tags.size()) + 1);
  if (!data.uvws) return;
  for (std::size_t i = 0; i < tags.size(); i++) {
    // A tag with fewer entries than polygons would be read beyond its end.
    if (!tags[i] || tags[i]->GetDataCount() < record.polygonCount) continue;
    // The share is kept beside the bare address that the record reads from.
    data.uvwData.push_back(tags[i]->ShareData());
    data.uvws[i + 1] = tags[i]->GetDataAddressR();
  }
  record.uvws = data.uvws.get();
  record.uvwCount = Int32(tags.size()) + 1;
}

HostArray<UInt32> SelectionBits(BaseObject const& object, String const& name, Int32 polygons) {
  for (BaseTag const* tag = object.GetFirstTag(); tag; tag = tag->GetNext()) {
    // The first selection tag with the name counts. If there is none the answer is null, which
    // differs from an empty selection: that one gives an array without any bit set.
    if (tag->GetType() != NodeType::SelectionTag || !(tag->GetName() == name)) continue;
    HostArray<UInt32> bits = MakeHostArray<UInt32>(polygons / 32 + 1);
    BaseSelect const* selection = static_cast<SelectionTag const*>(tag)->GetBaseSelect();
    Int32 first = 0, last = 0;
    for (Int32 range = 0; bits && selection && selection->GetRange(range, polygons, &first, &last); range++) {
      // Polygon 37 is bit 5 of word 1.
      for (Int32 p = first; p <= last; p++) bits[p / 32] |= 1u << (p % 32);
    }
    return bits;
  }
  return nullptr;
}

void StoreRestrictions(RayObject& record, RecordData& data, BaseObject const& object,
                       std::vector<String> const& names) {
  if (names.empty()) return;
  data.restrictions = MakeHostArray<UInt32 const*>(Int64(names.size()) + 1);
  if (!data.restrictions) return;
  for (std::size_t i = 0; i < names.size(); i++) {
    // A missing selection is stored as null, too, so the numbers that FillTextures gave out keep
    // pointing to their own names.
    data.restrictionBits.push_back(SelectionBits(object, names[i], record.polygonCount));
    data.restrictions[i + 1] = data.restrictionBits.back().get();
  }
  record.restrictions = data.restrictions.get();
  record.restrictionCount = Int32(names.size()) + 1;
}
}

Vector GetDisplayColour(BaseObject const* object, BaseDocument* document) {
  ObjectColorProperties own;
  object->GetColorProperties(&own);
  // What a generator makes has its colour.
  for (BaseObject const* maker = object->GetCacheParent(); maker && own.mode == 0; maker = maker->GetCacheParent()) {
    object = maker;
    object->GetColorProperties(&own);
  }
  // By now object may be the generator that settled the mode, so the layer asked is that one's.
  // Mode 3 without a layer falls back to the colour in the properties.
  LayerData const* layer = own.mode == 3 ? object->GetLayerData(document, false) : nullptr;
  if (layer) return ToSceneColour(document, layer->colour);
  const Vector grey(0.35, 0.38, 0.41);
  return ToSceneColour(document, own.mode == 0 ? document->GetDataInstance()->GetVector(2112, grey) : own.colour);
}

// An instance hands down its own tag, or one above it, to what it shows; what stands above the original comes last.
static BaseTag* FindCompositing(BaseObject const* object, InstanceStep const* step) {
  // Climbs from one object to another, including the last, and takes the first tag it meets. Null
  // as the last means up to the top of the document.
  auto const find = [](BaseObject const* from, BaseObject const* last) {
    BaseTag* tag = nullptr;
    for (BaseObject const* above = from; above && !tag; above = above == last ? nullptr : GetAbove(above)) {
      tag = above->GetTag(NodeType::CompositingTag);
    }
    return tag;
  };
  BaseTag* tag = nullptr;
  // From the innermost instance outwards: first inside the linked object, then on from the
  // instance object that shows it.
  for (InstanceStep const* inner = step; inner && !tag; inner = inner->outer) {
    tag = find(object, inner->linked);
    object = inner->instance;
  }
  // The rest of the way, from the outermost instance object, or from the object itself when no
  // instance shows it.
  if (!tag) tag = find(object, nullptr);
  for (InstanceStep const* inner = step; inner && !tag; inner = inner->outer) {
    tag = find(GetAbove(inner->linked), nullptr);
  }
  return tag;
}

Dress FindDress(BaseObject* object, InstanceStep const* step, Matrix& ownerMatrix) {
  Dress dress;
  dress.compositing = FindCompositing(object, step);

  // Where something stands in the world; inside an instance its matrix is that of the original and
  // has to be carried over to the element.
  auto const place = [](BaseObject const* at, InstanceStep const* inside) {
    return inside ? inside->toWorld * at->GetMg() : at->GetMg();
  };
  // Stays the answer when no texture tag is found on the whole way up.
  ownerMatrix = place(object, step);
  InstanceStep const* crossed = nullptr;
  for (BaseObject* owner = object; owner;) {
    for (BaseTag* tag = owner->GetFirstTag(); tag; tag = tag->GetNext()) {
      if (tag->GetType() == NodeType::TextureTag) dress.textures.push_back(static_cast<TextureTag*>(tag));
    }
    // The nearest object with texture tags provides them all; those further up add nothing.
    if (!dress.textures.empty()) {
      dress.owner = owner;
      // Tags on the instance object itself follow the element, so each copy of a multi instance
      // carries its texture along.
      ownerMatrix = crossed && crossed->instance == owner ? crossed->element : place(owner, step);
      return dress;
    }
    // At the linked object the climb leaves the original's surroundings and goes on at the
    // instance object, one step further out.
    if (step && owner == step->linked) {
      crossed = step;
      owner = crossed->instance;
      step = crossed->outer;
    } else {
      owner = GetAbove(owner);
    }
  }
  return dress;
}

// The inverse and the axis are derived from the matrix, so it is to be changed through here.
void SetTransformation(RayObject& record, Matrix const& matrix) {
  record.transformation = matrix;
  record.inverse = ~matrix;
  record.secondAxis = matrix.yAxis.GetNormalized();
}

void SetBounds(RayObject& record, Matrix const& matrix, Vector const& centre, Vector const& radius) {
  auto const spread = [&](Float x, Float y, Float z) {
    return std::abs(x) * radius.x + std::abs(y) * radius.y + std::abs(z) * radius.z;
  };
  record.boundsCenter = matrix * centre;
  // The box around the turned box, from the absolute parts of the axes: a radius of (1, 1, 1)
  // turned by 45 degrees round z becomes (1.414, 1.414, 1).
  record.boundsRadius = {spread(matrix.xAxis.x, matrix.yAxis.x, matrix.zAxis.x),
                         spread(matrix.xAxis.y, matrix.yAxis.y, matrix.zAxis.y),
                         spread(matrix.xAxis.z, matrix.yAxis.z, matrix.zAxis.z)};
}

void FillCompositing(RayObject& record, BaseTag const* tag, BaseDocument const* document) {
  // Without a tag the container is empty, and the defaults in the lines below decide.
  const BaseContainer data = tag ? tag->GetData() : BaseContainer();
  record.switch1000 = data.GetBool(1000, true);
  record.switch1001 = data.GetBool(1001, true);
  record.switch1002 = data.GetBool(1002, true);
  record.switch1004 = data.GetBool(1004);
  record.switch1126 = data.GetBool(1126, true);
  record.switch1017 = data.GetBool(1017, true);
  record.switch1143 = data.GetBool(1143);
  record.switch1145 = data.GetBool(1145);
  if (record.switch1143) record.colour = ToSceneColour(document, data.GetVector(1144));

  // The rays that see the object.
  constexpr std::pair<Int32, Int32> Rays[] = {{1127, 1}, {1129, 2}, {1128, 4}, {1142, 16}};
  record.rayVisibility = 0;
  for (auto const& [id, bit] : Rays) {
    // 1003 stands above the four others: off, it leaves 0 whatever they say; with everything on,
    // the sum is 1 + 2 + 4 + 16 = 23.
    if (data.GetBool(1003, true) && data.GetBool(id, true)) record.rayVisibility |= bit;
  }

  constexpr std::pair<Int32, Int32> Buffers[12] = {{1010, 1110}, {1011, 1111}, {1012, 1112}, {1013, 1113},
                                                   {1014, 1114}, {1015, 1115}, {1136, 1120}, {1137, 1121},
                                                   {1138, 1122}, {1139, 1123}, {1140, 1124}, {1141, 1125}};
  for (Int32 i = 0; i < 12; i++) {
    // The first number of a pair is the switch, the second holds the value, cut to 16 bits;
    // switched off, the entry is 0.
    record.bufferIds[i] = data.GetBool(Buffers[i].first) ? UInt16(data.GetInt32(Buffers[i].second)) : 0;
  }
}

void FillTextures(RayObject& record, RecordData& data, BaseObject& object, Dress const& dress,
                  Matrix const& ownerMatrix, RayObject const* source) {
  // Says whose tags were used. The comparison near the end relies on it.
  record.textureLink = dress.owner ? dress.owner : &object;
  // Slot 1 belongs to the object's first UVW tag, the one used when a texture tag has none behind
  // it.
  std::vector<UVWTag const*> uvws = {NextUvwTag(object.GetFirstTag())};
  std::vector<String> selections;
  Bool usesUvws = uvws.front() != nullptr;

  const Int32 count = Int32(dress.textures.size());
  for (Int32 i = 0; i < count; i++) {
    TextureTag* tag = dress.textures[i];
    // Of three tags the last goes to slot 0 and the first to slot 2. The record must already have
    // a slot for each tag.
    TexData& slot = *record.textures[count - 1 - i];  // the last tag lies on top
    BaseContainer const& settings = *tag->GetDataInstance();
    slot.tag = tag;
    slot.material = tag->GetMaterial();

    slot.projection = UChar(settings.GetInt32(1004));
    // The order of these cases matters: a material that wants volume coordinates gets them
    // whatever the tag says and on whatever object.
    if (slot.material && (slot.material->GetRenderInfo() & WantsVolumeProjection)) {
      slot.projection = VolumeProjection;
    } else if (object.GetType() == NodeType::Background &&
               (slot.projection == SphericalProjection || slot.projection == UvwProjection)) {
      slot.projection = FrontalProjection;  // new tags, too: a background lies flat behind the scene
    } else if (slot.projection == UvwProjection && object.GetType() == Osphere) {
      slot.projection = SphericalProjection;
    } else if (slot.projection == UvwProjection) {
      usesUvws = true;
      slot.uvwChannel = 1;
      // A UVW tag behind the texture tag goes before the first one, but just on the object itself:
      // tags taken over from above have other neighbours.
      UVWTag const* behind = dress.owner == &object ? NextUvwTag(tag) : nullptr;
      if (behind) slot.uvwChannel = AddUvws(uvws, behind);
    }

    const String selection = settings.GetString(1006);
    if (!selection.IsEmpty()) {
      auto const known = std::find(selections.begin(), selections.end(), selection);
      // Counted from 1, and equal names share a number: A, B, A become 1, 2, 1. It is worked out
      // before the insertion, which may invalidate the iterator.
      slot.restriction = Int32(known - selections.begin()) + 1;
      if (known == selections.end()) selections.push_back(selection);
    }

    slot.side = UChar(settings.GetInt32(1005));
    slot.flag1009 = settings.GetBool(1009);
    slot.flag1200 = settings.GetBool(1200);
    slot.flags = UChar(settings.GetBool(1007) | settings.GetBool(1008) << 1);
    slot.ox = settings.GetFloat(1000), slot.oy = settings.GetFloat(1001);
    // Lengths that were never set count as 1, a single tile over the whole projection.
    slot.lenx = settings.GetFloat(1002, 1), slot.leny = settings.GetFloat(1003, 1);
    slot.repeatU = settings.GetFloat(1201), slot.repeatV = settings.GetFloat(1202);

    slot.matrix = ownerMatrix * tag->GetMl();
    if (object.GetType() == Osky || object.GetType() == NodeType::Background) {  // asked for directions only
      // Place and scale are dropped, the axes keep their directions alone.
      slot.matrix = {
          {}, slot.matrix.xAxis.GetNormalized(), slot.matrix.yAxis.GetNormalized(), slot.matrix.zAxis.GetNormalized()};
    }
    // Has to follow the change above, or points would be taken into the texture's space by a
    // matrix that no longer holds.
    slot.inverse = ~slot.matrix;
    slot.Init();
  }

  // The same owner means the same tags and so the same slot numbers, and the arrays of the source
  // record can be borrowed. With another owner the numbers may differ, and the record gets arrays
  // of its own.
  if (source && source->textureLink == record.textureLink) {
    record.uvws = source->uvws, record.uvwCount = source->uvwCount;
    record.restrictions = source->restrictions, record.restrictionCount = source->restrictionCount;
    return;
  }
  // The UVW list is left out when the object has no UVW tag in front and no texture asks for UVWs.
  if (usesUvws) StoreUvws(record, data, uvws);
  StoreRestrictions(record, data, object, selections);
}

void FillPolygons(RayObject& record, RecordData& data, PolygonObject const& object) {
  // Held because the polygons, and in world space the points, are read straight from the object's
  // arrays.
  data.geometry = object.ShareData();
  record.polygons = object.GetPolygons();
  record.polygonCount = object.GetPolygonCount();

  // Points go to world space; those that are there already are used where they lie.
  Vector const* source = object.GetPoints();
  const Int32 count = object.GetPointCount();
  const Bool isWorld = record.transformation == Matrix();
  if (!isWorld) data.points = MakeHostArray<Vector>(count);
  record.points = isWorld ? source : data.points.get();
  // If the copy cannot be allocated the count is 0, and the object is left out below instead of
  // being read through null.
  record.pointCount = record.points ? count : 0;

  constexpr Float Far = std::numeric_limits<Float>::max();
  // Starts inside out, so the first point sets both ends.
  Vector low(Far, Far, Far), high(-Far, -Far, -Far);
  for (Int32 i = 0; i < record.pointCount; i++) {
    Vector const& p = source[i];
    // Measured before the matrix is applied: the box stays in the object's own space, and
    // SetBounds brings it into the world.
    low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
    high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    if (!isWorld) data.points[i] = record.transformation * p;
  }
  if (record.pointCount == 0 || !HasValidCorners(record)) {
    if (count > 0) GePrintWarning("The object " + object.GetLabel() + " is damaged and is left out of the picture");
    // Without polygons the bad corners are not followed, and ProjectUvw refuses hits on them.
    record.polygonCount = 0;
    return;
  }
  data.boxCentre = (low + high) * 0.5;
  data.boxRadius = (high - low) * 0.5;
  SetBounds(record, record.transformation, data.boxCentre, data.boxRadius);
  // Normals are written at the places that the corners name, so this has to wait until the corners
  // are checked.
  FillNormals(record, data, object);
  FillEdgeFlags(record, data, object);
}
