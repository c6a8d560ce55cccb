/*
 * Answers what shading code asks about a scene, and passes the state of a render on. Scene data
 * comes through the shared SceneShare; a volume data without one answers with empty values such as
 * 0, null or the unit matrix. The object queries take a detour through one table of atomic
 * function pointers, which starts with the host's own functions, while skies, lights and special
 * objects are read directly. Status calls reach the render that the share points to and do nothing
 * without it. The bounds of the last scene are kept apart under a lock, for callers that have no
 * volume data.
 */
#include "cinema/VolumeData.h"

#include <new>
#include <optional>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/MaterialData.h"
#include "cinema/PolygonObject.h"
#include "cinema/ShaderSampling.h"
#include "cinema/src/render/SceneShare.h"

// The host's entries of the function table.
struct HostVolumeFunctions {
  // Null for no volume data, no share or no scene in the share, so callers need a single test. The
  // acquire load makes visible what a thread wrote before it published the pointer with a release
  // store.
  static RayScene const* SceneOf(VolumeData const* vd) {
    return vd && vd->mShare ? vd->mShare->scene.load(std::memory_order_acquire) : nullptr;
  }
  static Int32 CountObjects(VolumeData const* vd) {
    RayScene const* scene = SceneOf(vd);
    return scene ? Int32(scene->objects.size()) : 0;
  }
  static RayObject* FindObject(VolumeData const* vd, Int32 index) {
    RayScene const* scene = SceneOf(vd);
    return scene && index >= 0 && index < Int32(scene->objects.size()) ? scene->objects[index] : nullptr;
  }
  // A record counts as known only while its self points to itself; a plain copy still carries the
  // address of its source and gets -1. The record is read for this, so the pointer must be null or
  // point to a live one.
  static Int32 NumberOf(VolumeData const*, RayObject const* object) {
    return object && object->self == object ? object->number : -1;
  }
  // Needs no check of its own: a hit number outside the list fails the range test in FindObject
  // and gives null.
  static RayObject* FindHitObject(VolumeData const* vd, RayHitID const& hit) {
    return FindObject(vd, hit.GetObjectNumber());
  }
};

namespace {
std::mutex gLastBoundsLock;
std::optional<std::pair<Vector, Vector>> gLastBounds;

// The scale of the integers does not matter, as only the direction is kept: (0, 0, 200) and (0, 0,
// 32000) both give (0, 0, 1).
Vector NormalFrom(Int16 const* components) {
  return Vector(components[0], components[1], components[2]).GetNormalized();
}
}

void RememberSceneBounds(SceneShare const& share) {
  std::lock_guard lock(gLastBoundsLock);
  // Cleared first, so that a scene without extent also removes the bounds of the one before. Such
  // a scene is recognised by low.x being greater than high.x.
  gLastBounds.reset();
  if (share.low.x <= share.high.x) gLastBounds.emplace(share.low, share.high);
}

VolumeDataFunctions& GetVolumeDataFunctions() {
  // Made once, on the first call, even when several threads arrive together. The entries are
  // atomic because callers get a reference through which they can exchange them while others call.
  static VolumeDataFunctions table{HostVolumeFunctions::CountObjects, HostVolumeFunctions::FindObject,
                                   HostVolumeFunctions::NumberOf, HostVolumeFunctions::FindHitObject};
  return table;
}

// --- life ---

VolumeData* VolumeData::Alloc() { return new (std::nothrow) VolumeData(); }

// Takes the pointer by reference and clears it, so a second call with the same variable does
// nothing.
void VolumeData::Free(VolumeData*& vd) {
  delete vd;
  vd = nullptr;
}

Bool VolumeData::InitFrom(VolumeData const* source) {
  if (!source) return false;
  // The braces zero the plain members, marks and ray pointers included. Building a separate object
  // first lets source be this object itself: scene, camera and time survive, the rest is cleared.
  // Copying the shared pointer also keeps the share alive for as long as this volume data holds
  // it.
  VolumeData fresh{};
  fresh.mShare = source->mShare;
  fresh.mCamera = source->mCamera;
  fresh.time = source->time;
  *this = fresh;
  return true;
}

void VolumeData::SetScreenPosition(Float x, Float y) {
  pixelX = x;
  pixelY = y;
}

// --- objects ---

Int32 VolumeData::GetObjectCount(VolumeData const* vd) { return GetVolumeDataFunctions().objectCount.load()(vd); }
// The entry is loaded anew on each call, so an exchanged function takes effect with the next one.
RayObject* VolumeData::GetObject(VolumeData const* vd, Int32 index) {
  return GetVolumeDataFunctions().object.load()(vd, index);
}
Int32 VolumeData::GetObjectNumber(VolumeData const* vd, RayObject const* object) {
  return GetVolumeDataFunctions().objectNumber.load()(vd, object);
}
RayObject* VolumeData::GetObjectOfHit(VolumeData const* vd, RayHitID const& hit) {
  return GetVolumeDataFunctions().objectOfHit.load()(vd, hit);
}

// --- the rest of the scene ---

Int32 VolumeData::GetSkyCount() const {
  RayScene const* scene = HostVolumeFunctions::SceneOf(this);
  return scene ? Int32(scene->skies.size()) : 0;
}
RayObject* VolumeData::GetSky(Int32 index) const {
  return index >= 0 && index < GetSkyCount() ? HostVolumeFunctions::SceneOf(this)->skies[index] : nullptr;
}

RayObject* VolumeData::GetSpecialObject(Int32 kind) const {
  RayScene const* scene = HostVolumeFunctions::SceneOf(this);
  if (!scene) return nullptr;
  return kind == 4 ? scene->foreground : kind == 5 ? scene->background : nullptr;
}

Int32 VolumeData::GetLightCount() const {
  RayScene const* scene = HostVolumeFunctions::SceneOf(this);
  return scene ? Int32(scene->lights.size()) : 0;
}
RayLight* VolumeData::GetLight(Int32 index) const {
  return index >= 0 && index < GetLightCount() ? HostVolumeFunctions::SceneOf(this)->lights[index] : nullptr;
}

TexData* VolumeData::GetTexData(RayObject const* object, Int32 index) {
  return object && index >= 0 && index < object->textureCount ? object->textures[index] : nullptr;
}

void VolumeData::GetPhongNormals(RayObject const* object, Int32 polygon, Vector normals[4]) const {
  // Set before any return, so a bad object or polygon number leaves four zero vectors and not old
  // contents.
  std::fill_n(normals, 4, Vector());
  if (!object || !object->points || polygon < 0 || polygon >= object->polygonCount) return;
  PolygonCorners const& corners = object->polygons[polygon];
  const Int64 points[] = {corners.a, corners.b, corners.c, corners.d};

  if (object->phong && object->normals) {
    // With an angle of 0 the normals are stored one per point, else four per polygon. Corner 2 of
    // polygon 5 then starts at 3 * (5 * 4 + 2) = 66. The Int64 keeps the product from overflowing
    // in large meshes.
    const Bool perPoint = object->phongAngle == 0;
    for (Int64 k = 0; k < 4; k++) {
      normals[k] = NormalFrom(object->normals + 3 * (perPoint ? points[k] : polygon * Int64(4) + k));
    }
  } else {
    // The diagonals give the mean plane of a bent quadrangle, and the plane of a triangle.
    Vector const* p = object->points;
    // A triangle repeats its third corner as the fourth. For the square (0,0,0), (1,0,0), (1,1,0),
    // (0,1,0) the diagonals are (1,1,0) and (-1,1,0); their cross product (0,0,2) becomes (0,0,1).
    const Bool triangle = corners.c == corners.d;
    const Vector first = triangle ? p[corners.b] - p[corners.a] : p[corners.c] - p[corners.a];
    const Vector second = triangle ? p[corners.c] - p[corners.a] : p[corners.d] - p[corners.b];
    std::fill_n(normals, 4, Cross(first, second).GetNormalized());
  }

  // Instances share the arrays of their source.
  if (!object->instance) return;
  // Normalized again because the matrix may scale.
  for (Int32 k = 0; k < 4; k++) normals[k] = object->instance->normal.TransformVector(normals[k]).GetNormalized();
}

void VolumeData::GetUvws(RayObject const* object, Int32 set, Int32 polygon, Vector uvws[4]) const {
  std::fill_n(uvws, 4, Vector());
  if (!object || polygon < 0 || polygon >= object->polygonCount || set < 0 || set >= object->uvwCount) return;
  CornerVectors const* corners = object->uvws[set];
  // A set can be within the count and still have no coordinates; the result then stays zero.
  if (!corners) return;
  uvws[0] = corners[polygon].a, uvws[1] = corners[polygon].b;
  uvws[2] = corners[polygon].c, uvws[3] = corners[polygon].d;
}

Bool VolumeData::GetSceneBounds(VolumeData const* vd, Vector& low, Vector& high) {
  if (vd) {
    // A volume data without a scene gets false and does not fall back on the remembered bounds. On
    // false, low and high stay as the caller had them.
    if (!vd->mShare || vd->mShare->low.x > vd->mShare->high.x) return false;
    low = vd->mShare->low, high = vd->mShare->high;
    return true;
  }
  std::lock_guard lock(gLastBoundsLock);
  if (!gLastBounds) return false;
  std::tie(low, high) = *gLastBounds;
  return true;
}

Bool VolumeData::ShadeMaterial(BaseMaterial const* material, Vector& resultColour, Vector& resultTransparency) {
  // The material's methods write their results into these members, so the defaults must be there
  // first: what a method leaves alone stays grey and opaque. Earlier values of the three are lost.
  colour = Vector(0.8, 0.8, 0.8);
  transparency = Vector();
  alpha = Vector(1, 1, 1);
  auto* asked = const_cast<BaseMaterial*>(material);
  // A null material, or one whose data is not a MaterialData, keeps the defaults; only the null
  // one makes the function return false. The computed alpha is not among the results but stays in
  // the member.
  if (auto* data = asked ? dynamic_cast<MaterialData*>(asked->GetNodeData()) : nullptr) {
    data->CalcSurface(asked, this);
    data->CalcTransparency(asked, this);
    data->CalcAlpha(asked, this);
  }
  resultColour = colour;
  resultTransparency = transparency;
  return material != nullptr;
}

// --- the render ---

Int32 VolumeData::GetThreadCount() const { return mShare ? mShare->threadCount : InitRenderStruct::GetThreadCount(); }

RayParameters const& VolumeData::GetRayParameters() const {
  // Static, because a reference to it is returned and must outlive the call.
  static constexpr RayParameters NoImage{};
  return mShare ? mShare->parameters : NoImage;
}

void VolumeData::SetupCamera(BaseObject* camera, BaseContainer const&, Int32) {
  // The matrix is copied, so a camera that moves later has no effect until this is called again.
  mCamera = camera ? camera->GetMg() : Matrix();
}
Matrix const& VolumeData::GetCameraMatrix() const { return mCamera; }

void VolumeData::StatusSetBar(Float progress) {
  if (!mShare || !mShare->render) return;
  // The status is changed before it is reported. ReportProgress works alike but stores its value
  // in progress, so the two numbers do not overwrite each other in the status, though both go
  // through Report.
  mShare->render->Change([&](RenderStatus& status) { status.bar = progress; });
  mShare->render->Report(progress);
}

void VolumeData::StatusSetText(String const& text) {
  if (mShare && mShare->render) mShare->render->SetText(text);
}

void VolumeData::StatusSetSpin(Bool on) {
  if (mShare && mShare->render) mShare->render->Change([&](RenderStatus& status) { status.spin = on; });
}

void VolumeData::SkipHostRender() {
  if (mShare && mShare->render) mShare->render->Change([](RenderStatus& status) { status.hostRenderSkipped = true; });
}

void VolumeData::ReportProgress(Float fraction) {
  if (!mShare || !mShare->render) return;
  mShare->render->Change([&](RenderStatus& status) { status.progress = fraction; });
  mShare->render->Report(fraction);
}

void VolumeData::EndHostRender(Int32 result) {
  if (mShare && mShare->render) mShare->render->EndRender(result);
}

RenderStatus VolumeData::GetStatus() const { return mShare && mShare->render ? mShare->render->Get() : RenderStatus{}; }
