#pragma once

#include "cinema/BaseSelect.h"
#include "cinema/BaseTag.h"
#include "cinema/PolygonObject.h"
#include "cinema/VolumeData.h"
#include "foundation/AutoPtr.h"
#include "foundation/FlatMap.h"
#include "foundation/SharedPtr.h"
#include "kestal/Geometry.h"
#include "nubrix/C4DNodeUuid.h"
#include "nubrix/Forward.h"
#include "utils/ContainerWrapper.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

struct InstanceChain;

// Buffers of a polygon ray object that the plug-in built; host memory.
class RayObjectGeometry : public Noncopyable {
 public:
  ~RayObjectGeometry();
  // The target's host ray object carries its transformation already; the lists come from filling the texture data.
  static void parsePolygonObject(ManualRayObject& target, PolygonObject&, Stack<UVWTag*> const&,
                                 Stack<SelectionTag*> const&);
  // After the target has moved. Its instances keep what they have, with their way to the former place.
  static void moveWithObject(ManualRayObject& target, PolygonObject const&);
  Vector const& getBoxRadius() const { return mBoxRadius; }  // in the object's own space, like the next
  Vector const& getBoxCentre() const { return mBoxCentre; }

 private:
  bool parsePoints(RayObject&, PolygonObject const&);
  void parsePlanes(RayObject&);
  void parseNormals(RayObject&, PolygonObject const&);
  void parseEdgeFlags(RayObject&, PolygonObject const&);
  void parseRestrictions(RayObject&, Stack<SelectionTag*> const&);
  void parseUvws(RayObject&, Stack<UVWTag*> const&);

  Vector* mPoints = nullptr;  // world space
  UChar* mEdgeFlags = nullptr;
  Int16* mNormals = nullptr;
  CornerVectors const** mUvws = nullptr;  // the array is owned, the tags' data are not
  UInt32** mRestrictions = nullptr;       // entry 0 never holds an array
  int mRestrictionCount = 0;
  PlaneRecord* mPlanes = nullptr;
  Vector mBoxRadius, mBoxCentre;
  SharedPtr<RayObjectGeometry> mOrigin;  // of a moved one: owns what does not depend on the place
};

// Store and handle of a stored ray object, handed to the volume-data hook.
struct PrivateRayObjectUserData {
  int handle = -1;
  RenderFrameData* frameData = nullptr;
};

// A host ray object: borrowed from the host's render, or built and owned for objects that the host did not list.
class ManualRayObject : public Noncopyable {
 public:
  ManualRayObject() = default;
  explicit ManualRayObject(RayObject const* borrowed, SiblingPositions* = nullptr);
  ManualRayObject(VolumeData&, BaseDocument*, BaseObject*, BaseMaterial* fallbackMaterial);
  ManualRayObject(ManualRayObject&&) noexcept;
  ManualRayObject& operator=(ManualRayObject&&) noexcept;
  ~ManualRayObject() { freeData(); }
  static ManualRayObject createInstanced(VolumeData&, BaseDocument*, ManualRayObject const& source, int sourceHandle,
                                         C4DInstanceData const&, Matrix const& textureMatrix, InstanceChain const&,
                                         BaseObject* tagObject, BaseMaterial*, Hash seed);
  void freeData();
  // Points, planes and normals of parsed geometry stay where they were until `moveGeometry`: in a large mesh that takes
  // longer than all else, and only the host reads them.
  void setTransformation(VolumeData const&, Matrix const&);
  void moveGeometry();
  bool operator==(ManualRayObject const&) const;  // change detection
  void setUserData(PrivateRayObjectUserData const&);
  void setCustomData(AutoPtr<Polymorphic> data) { mCustomData = std::move(data); }
  Polymorphic* getCustomData() const { return mCustomData.get(); }

  Matrix44 const& getCameraMappingMatrix(TexData const*) const;  // identity when none is stored
  void addCameraMappingMatrix(TexData*);
  void fillTexData(BaseObject*, Stack<TextureTag*>&, Stack<UVWTag*>&, Stack<SelectionTag*>&, VolumeData&,
                   BaseMaterial* fallback, Matrix const&);

  RayObject* getRayObject() const { return mRayObject; }
  explicit operator bool() const { return mRayObject; }
  bool isOwned() const { return mOwned; }
  C4DNodeUuid const& getUuid() const { return mUuid; }
  // The host names only the innermost instance, and none for the first one of an original that it does not show.
  void setRenderInstance(InstanceChain const&);
  // By which lists know it: the outermost instance that shows it, in a generator that one.
  BaseObject* getTopObject() const;
  BaseTag* getCompositingTag() const;  // of the renderer or the host; null: none
  Hash getHash() const { return mHash; }
  void setHash(Hash hash) { mHash = hash; }
  SharedPtr<RayObjectGeometry> const& getGeometry() const { return mGeometry; }
  IInstance* getInstance() const { return mInstance; }
  IGeometryGroup* getGeometryGroup() const { return mGroup; }
  void setInstance(IInstance* instance, IGeometryGroup* group) const { mInstance = instance, mGroup = group; }

  static bool isRepresentable(BaseObject*);
  static BaseObject* getLinkedObject(BaseObject*, BaseDocument*);
  static PlaneRecord*& getVfeld(RayObject& object) { return object.planes; }
  static PlaneRecord* getVfeld(RayObject const& object) { return object.planes; }

 private:
  friend class RayObjectGeometry;
  void placeBounds(Matrix const&);
  void parseKind(BaseObject&, Stack<UVWTag*> const&, Stack<SelectionTag*> const&);

  RayObject* mRayObject = nullptr;
  SharedPtr<RayObjectGeometry> mGeometry;  // shared with the instances
  bool mOwned = false;
  C4DNodeUuid mUuid;
  BaseObject* mRenderInstance = nullptr;  // the outermost
  BaseTag* mInstanceTag = nullptr;        // the compositing tag that counts there
  mutable IInstance* mInstance = nullptr;
  mutable IGeometryGroup* mGroup = nullptr;
  Hash mHash = HashBuilder().value;  // this value: none assigned yet
  FlatMap<TexData const*, Matrix44> mCameraMappings;
  AutoPtr<Polymorphic> mCustomData;
};

void initTexDataTransformation(BaseObject*, Matrix const&, TextureTag*, TexData&);

// Texture data for a host shader or material that lies on no ray object: on a temporary sky, or copied from an object.
class VirtualTexData : public Noncopyable {
 public:
  struct IdSet {
    int projection = 0, offsetU = 0, offsetV = 0, lengthU = 0, lengthV = 0;
  };
  VirtualTexData() = default;
  VirtualTexData(VolumeData&, BaseDocument*, TextureTag*, bool placeOnTagObject);
  VirtualTexData(VolumeData&, BaseDocument*, BaseMaterial*);
  VirtualTexData(VolumeData&, BaseDocument*, BaseMaterial*, ConstContainerWrapper, IdSet const&, BaseObject* placeOn);
  VirtualTexData(VolumeData&, BaseDocument*, BaseShader*& shader);
  VirtualTexData(VolumeData&, RayObject const&, int index);
  VirtualTexData(VirtualTexData&&) noexcept;
  VirtualTexData& operator=(VirtualTexData&&) noexcept;  // keeps this one's directional flag
  ~VirtualTexData() { freeData(); }
  void freeData();
  TexData* getTexData() const { return mTexData; }
  ManualRayObject const& getRayObject() const { return mRayObject; }
  bool isDirectional() const { return mDirectional; }  // mapped by the ray's direction

 private:
  void wrapSky(VolumeData&, BaseDocument*, BaseObject* sky);  // takes over the sky

  TexData* mTexData = nullptr;
  ManualRayObject mRayObject;
  bool mDirectional = false;
};

void setMatrixAndColorToSky(BaseObject& sky, BaseDocument*, BaseObject* object);

}
