#pragma once

#include "cinema/Vector.h"

// Plain records that describe a scene to renderers, which read, fill and overwrite them.

// all-zero memory is a valid ray; trivially copyable; size a multiple of 16
struct Ray {
  Vector origin, direction;
  Float refractionIndex = 0;  // directly behind the two vectors; 1.0 in a ready ray
  Vector transport;           // colour weight
  Vector sampleOrigin[3], sampleDirection[3];
};

// one 64-bit word; 0 = no hit
class RayHitID {
 public:
  // bits 0-30 object number + 1, 31 second half of a quadrangle, 32-63 polygon index (hair: strand index)
  UInt64 bits = 0;
  RayHitID() = default;
  RayHitID(Int32 objectNumber, Int32 polygon, Bool second);
  Int32 GetObjectNumber() const;  // -1 = none
  Int32 GetPolygon() const;
  Bool IsSecond() const;
};

// one per polygon, 64 bytes
struct PlaneRecord {
  Float normal1[3], normal2[3], scale1, scale2;
};

// host allocator; owned by its ray object's maker
struct RayInstance {
  Int32 source;                      // number of the source ray object
  Matrix relative, reverse, normal;  // instance * ~source; source * ~instance; axes only
  BaseObject* instanceObject;
  Matrix matrix;
  Int32 elementIndex;  // -1 = a single render instance
  Int32 hasColour;
  Vector colour;
};

struct RayObject {
  UChar type;  // 0 floor, 1 sky, 2 sphere, 3 polygon object (hair included)
  // one run of ten adjacent bytes, compared as one block:
  UChar phong, switch1000, switch1001, switch1002, switch1004, switch1126, switch1017, switch1143, rayVisibility,
      instanceMarker;
  Vector secondAxis;  // second axis of the transformation, normalised
  Vector boundsCenter, boundsRadius;
  Float visibility, phongAngle;  // visibility 1.0
  Vector const* points;
  Int32 pointCount;  // world space
  PolygonCorners const* polygons;
  Int32 polygonCount;
  Int32 textureCount;
  TexData** textures;  // slots made by AllocRayObject; last texture tag = slot 0
  CornerVectors const* const* uvws;
  Int32 uvwCount;  // [set][polygon]; entry 0 is null and counts
  UInt32 const* const* restrictions;
  Int32 restrictionCount;  // bit p of n/32 + 1 words; entry 0 is null and counts
  UChar const* edgeFlags;  // per polygon: bits 0-3 side hidden, 4-7 side breaks Phong; side s = corners s, s+1
  Int16 const* normals;    // components * 32000; may be null
  BaseObject* link;
  BaseObject* textureLink;  // host object; object whose texture tags apply
  Matrix transformation, inverse;
  Matrix auxMatrix;
  Float auxValue;
  UChar auxByte1, auxByte2;
  Float auxReal;         // identity, 0, 0, 2, 0.1
  UInt16 bufferIds[12];  // 0 = none
  Vector colour;
  Int32 auxInt;
  UChar switch1145;
  UChar hasInstanceColour;
  void* userPointer;
  Int64 userValue;        // free for plug-ins, zero when made
  PlaneRecord* planes;    // renderer-owned area; callers save, swap and restore the pointer
  RayInstance* instance;  // null = no instance

  // The host's own: its number in the host's list, valid while `self` is the record's address. A copy of a host record
  // is therefore a foreign one.
  RayObject const* self;
  Int32 number;
};
RayObject* AllocRayObject(Int32 textureSlots);  // zeroed, slots filled with fresh TexData
void FreeRayObject(RayObject*& object);         // frees record and slots, not the arrays nor the instance record

// fixed: all names but colour
struct RayShadow {
  Float density;
  Vector colour;
  Int32 mapsizex, mapsizey;
  Float sampleradius, parallelwidth;
};
struct RayLight {
  BaseObject* link;
  Matrix transformation, inverse;
  Int32 type;        // 0 omni, 1 spot, 3 distant, 4 parallel, 8 area
  Int32 shadowType;  // 0 none, 1 soft, 2 hard, 3 area
  Bool noDiffuse, noSpecular;
  Vector colour;  // colour times brightness, linear
  Float angle;    // angular size
  RayShadow shadow;

  // The host's own, for illumination: half angles of a spot, nominal distance (0 = no falloff), area lights only
  // forward.
  Float innerAngle, outerAngle, nominalDistance;
  Bool oneSided;
};
RayLight* AllocRayLight(BaseDocument* document, BaseObject* object);  // null when the object is no light (5102)
void FreeRayLight(RayLight*& light);

struct TexData {
  Matrix matrix, inverse;
  UChar flags;                                 // bit 1 tile (tag 1007), bit 2 tag 1008
  UChar flag1009, projection, side;            // side: 0 both, 1 front, 2 back
  Int32 restriction;                           // 1-based slot of the object's restriction list, 0 none
  Float ox, oy, lenx, leny, repeatU, repeatV;  // both repeats below 0.0001 = unbounded
  BaseMaterial* material;
  Int32 uvwChannel;  // 1-based slot of the object's UVW list; 0 counts as 1
  void* pointer;
  UChar flag1200;
  BaseTag* tag;
  static TexData* Alloc();  // identity matrices, lengths 1, the rest 0
  static void Free(TexData*& data);
  void Init();  // derives private values; keeps every member above

  // The host's own: the camera that projects the texture; kind 0 none, 1 perspective, 2 parallel.
  Int32 cameraKind;
  Matrix worldToCamera;
  Float cameraScaleX, cameraScaleY, cameraShiftX, cameraShiftY;
};
