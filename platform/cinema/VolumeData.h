#pragma once

#include <atomic>
#include <memory>

#include "cinema/RayTypes.h"
#include "cinema/String.h"

struct SceneShare;

// region inclusive, y downwards
struct RayParameters {
  Int32 width, height, top, left, bottom, right;
};

// ONE table per process
struct VolumeDataFunctions {
  std::atomic<Int32 (*)(VolumeData const*)> objectCount;
  std::atomic<RayObject* (*)(VolumeData const*, Int32 index)> object;           // null outside the range
  std::atomic<Int32 (*)(VolumeData const*, RayObject const*)> objectNumber;     // -1 = unknown
  std::atomic<RayObject* (*)(VolumeData const*, RayHitID const&)> objectOfHit;  // null = no hit
};
VolumeDataFunctions& GetVolumeDataFunctions();

struct RenderStatus {
  String text;
  Float bar;
  Bool spin, hostRenderSkipped;
  Float progress;
};

// What one thread knows while it shades, and its way to the scene. Plug-ins make their own with Alloc and InitFrom.
// Const calls are for any number of threads at once, status calls too; the rest serves one thread at a time.
class VolumeData {
 public:
  static VolumeData* Alloc();               // usable without a render: no objects, no lights, 0 x 0 image
  static void Free(VolumeData*& vd);        // also after the render is gone
  Bool InitFrom(VolumeData const* source);  // same scene, document and time; own state and marks cleared

  // marks for plug-ins
  Int32 customId;
  void* customData;  // 1035404 + build data, 1037260 + context record

  // state filled before a shader, light or material is asked, read by them
  Vector ambient, colour, transparency, reflection, alpha;
  Vector position, bumpNormal, baseNormal, normal, displacementNormal, uvw;
  Vector samplePosition[3], sampleNormal[3];
  Int32 rayDepth, rayBits;                     // RayBits
  Ray *ray, *reflectionRay, *transparencyRay;  // point to the caller's records
  Vector delta;
  Float distance, cosine;
  Vector position2, next;
  Int32 word1, word2;
  Vector dpdu, dpdv;  // texture derivatives
  RayObject* hitObject;
  RayHitID hit;
  TexData* texData;
  Float time, pixelX, pixelY, sampleScale, channelScale;
  void SetScreenPosition(Float x, Float y);  // writes pixelX, pixelY

  // objects: all four go through the function table; vd may be null
  static Int32 GetObjectCount(VolumeData const* vd);
  static RayObject* GetObject(VolumeData const* vd, Int32 index);
  static Int32 GetObjectNumber(VolumeData const* vd, RayObject const* object);
  static RayObject* GetObjectOfHit(VolumeData const* vd, RayHitID const& hit);

  // the rest of the scene
  Int32 GetSkyCount() const;
  RayObject* GetSky(Int32 index) const;
  RayObject* GetSpecialObject(Int32 kind) const;  // 4 foreground, 5 background; null = none
  Int32 GetLightCount() const;
  RayLight* GetLight(Int32 index) const;
  static TexData* GetTexData(RayObject const* object, Int32 index);                       // null outside the range
  void GetPhongNormals(RayObject const* object, Int32 polygon, Vector normals[4]) const;  // world space
  void GetUvws(RayObject const* object, Int32 set, Int32 polygon, Vector uvws[4]) const;  // zero when missing
  // null: the last scene built, else false
  static Bool GetSceneBounds(VolumeData const* vd, Vector& low, Vector& high);

  // mapping and light
  Bool ProjectPoint(TexData const* tex, RayHitID const& hit, Vector const& position, Vector const& normal,
                    Vector& uvw) const;
  Bool GetDerivatives(TexData const* tex, Vector const& position, Vector const& normal, Vector const& baseNormal,
                      RayHitID const& hit, Bool forceUvw, Vector& dpdu, Vector& dpdv, Bool useTangents,
                      PolygonCorners const* polygon = nullptr) const;
  Bool IlluminateSurfacePoint(RayLight const* light, Vector& colour, Vector& direction, Vector const& position,
                              Vector const& bumpNormal, Vector const& shadingNormal, Vector const& plainNormal,
                              Vector const& rayDirection, Int32 shadows /* 0 = not calculated */, RayHitID const& hit,
                              Int32 rayBits, Bool cosineCutOff, Vector* extraShadow);
  Bool IlluminateAnyPoint(RayLight const* light, Vector& colour, Vector& direction, Vector const& position,
                          Int32 rayBits);
  Bool ShadeMaterial(BaseMaterial const* material, Vector& colour, Vector& transparency);  // default look: grey, opaque

  // the render
  Int32 GetThreadCount() const;
  RayParameters const& GetRayParameters() const;
  void SetupCamera(BaseObject* camera, BaseContainer const& settings, Int32 mode);  // null camera detaches
  void StatusSetBar(Float progress);                                                // 0..1
  void StatusSetText(String const& text);
  void StatusSetSpin(Bool on);
  void SkipHostRender();
  void ReportProgress(Float fraction);  // scene export: 0.25, 0.5, 0.75
  // out of memory: the video-post thread breaks, no file is written, RenderDocument returns this
  void EndHostRender(Int32 result);
  RenderStatus GetStatus() const;         // read back; one status for all volume data of a render
  Matrix const& GetCameraMatrix() const;  // of the camera that the picture is taken with; the unit matrix without one

 private:
  friend class RayScene;
  friend struct HostVolumeFunctions;
  std::shared_ptr<SceneShare> mShare;  // null: belongs to no render
  Matrix mCamera;
};
