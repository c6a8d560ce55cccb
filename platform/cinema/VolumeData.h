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
  std::atomic<Int32 (*)(const VolumeData*)> objectCount;
  std::atomic<RayObject* (*)(const VolumeData*, Int32 index)> object;           // null outside the range
  std::atomic<Int32 (*)(const VolumeData*, const RayObject*)> objectNumber;     // -1 = unknown
  std::atomic<RayObject* (*)(const VolumeData*, const RayHitID&)> objectOfHit;  // null = no hit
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
  Bool InitFrom(const VolumeData* source);  // same scene, document and time; own state and marks cleared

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
  static Int32 GetObjectCount(const VolumeData* vd);
  static RayObject* GetObject(const VolumeData* vd, Int32 index);
  static Int32 GetObjectNumber(const VolumeData* vd, const RayObject* object);
  static RayObject* GetObjectOfHit(const VolumeData* vd, const RayHitID& hit);

  // the rest of the scene
  Int32 GetSkyCount() const;
  RayObject* GetSky(Int32 index) const;
  RayObject* GetSpecialObject(Int32 kind) const;  // 4 foreground, 5 background; null = none
  Int32 GetLightCount() const;
  RayLight* GetLight(Int32 index) const;
  static TexData* GetTexData(const RayObject* object, Int32 index);                       // null outside the range
  void GetPhongNormals(const RayObject* object, Int32 polygon, Vector normals[4]) const;  // world space
  void GetUvws(const RayObject* object, Int32 set, Int32 polygon, Vector uvws[4]) const;  // zero when missing
  // null: the last scene built, else false
  static Bool GetSceneBounds(const VolumeData* vd, Vector& low, Vector& high);

  // mapping and light
  Bool ProjectPoint(const TexData* tex, const RayHitID& hit, const Vector& position, const Vector& normal,
                    Vector& uvw) const;
  Bool GetDerivatives(const TexData* tex, const Vector& position, const Vector& normal, const Vector& baseNormal,
                      const RayHitID& hit, Bool forceUvw, Vector& dpdu, Vector& dpdv, Bool useTangents,
                      const PolygonCorners* polygon = nullptr) const;
  Bool IlluminateSurfacePoint(const RayLight* light, Vector& colour, Vector& direction, const Vector& position,
                              const Vector& bumpNormal, const Vector& shadingNormal, const Vector& plainNormal,
                              const Vector& rayDirection, Int32 shadows /* 0 = not calculated */, const RayHitID& hit,
                              Int32 rayBits, Bool cosineCutOff, Vector* extraShadow);
  Bool IlluminateAnyPoint(const RayLight* light, Vector& colour, Vector& direction, const Vector& position,
                          Int32 rayBits);
  Bool ShadeMaterial(const BaseMaterial* material, Vector& colour, Vector& transparency);  // default look: grey, opaque

  // the render
  Int32 GetThreadCount() const;
  const RayParameters& GetRayParameters() const;
  void SetupCamera(BaseObject* camera, const BaseContainer& settings, Int32 mode);  // null camera detaches
  void StatusSetBar(Float progress);                                                // 0..1
  void StatusSetText(const String& text);
  void StatusSetSpin(Bool on);
  void SkipHostRender();
  void ReportProgress(Float fraction);  // scene export: 0.25, 0.5, 0.75
  // out of memory: the video-post thread breaks, no file is written, RenderDocument returns this
  void EndHostRender(Int32 result);
  RenderStatus GetStatus() const;         // read back; one status for all volume data of a render
  const Matrix& GetCameraMatrix() const;  // of the camera that the picture is taken with; the unit matrix without one

 private:
  friend class RayScene;
  friend struct HostVolumeFunctions;
  std::shared_ptr<SceneShare> mShare;  // null: belongs to no render
  Matrix mCamera;
};
