#pragma once

#include <atomic>

#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "exchange/ExchangeRegister.h"
#include "foundation/FutureCache.h"
#include "kestal/SampleInterpolation.h"
#include "nubrixcore/MeshFile.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "utils/ContainerWrapper.h"
#include "utils/DocumentUtils.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix {

// One moment of a mesh file, as the viewport's jobs are found by.
struct ProxyFrameKey {
  Io::Path path;
  SampleInterpolation interpolation;
  float scale = 1;
  bool operator==(ProxyFrameKey const&) const = default;
};

}

template<> struct std::hash<Kestal::Nubrix::ProxyFrameKey> {
  size_t operator()(Kestal::Nubrix::ProxyFrameKey const& key) const {
    return hash<Kestal::Io::Path>()(key.path) ^ hash<Kestal::SampleInterpolation>()(key.interpolation) * 31;
  }
};

namespace Kestal::Nubrix {

// Stands for the mesh in a file. The viewport shows a box, points or the mesh, which background jobs load and which
// proxies of one file share; renders read the file themselves. Host callbacks come on the main thread, but for the
// copies of documents that renders evaluate on threads of their own.
class ProxyObject : public NubrixNodePlugin<ProxyObject, ObjectData, ObjectType::Proxy> {
 public:
  static Bool registerPlugin();
  static void unregisterPlugin();
  Bool Init(GeListNode*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  void GetDimension(BaseObject*, ::Vector* centre, ::Vector* radius) override;
  Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

  // For renders, on any thread (ProxyObjectRender.cpp)
  // The count comes in as that of the object's textures and leaves as the largest material id.
  void parseObject(VideoPostStruct const&, IGeometryGroup&, int& materialId, BaseDocument*) const;
  // In the object's own space. False: there is no mesh now, and both stay.
  bool getTriangleData(BaseDocument*, ListPropertyValue<TriangleObject::Triangle>&,
                       ListPropertyValue<CompressedPos>&) const;

 private:
  // What jobs load. Proxies of one file share it, and it lives as long as one of them wants it.
  struct MeshFileData {
    bool meshFileIsOk() const { return file && file->isUsable(); }
    AutoPtr<Io::IMeshFile> file;
    std::atomic<bool> needsReload{false};
  };
  struct SynchronizedPolygonObject {
    NodePtr<PolygonObject> object;  // null: there is no mesh
    SimpleLock lock;                // while it is copied
  };
  using MeshFileFuture = SharedFuture<SharedPtr<MeshFileData>>;
  using MeshFuture = SharedFuture<SharedPtr<SynchronizedPolygonObject>>;

  // Which part of which file is shown.
  struct Sample {
    Io::IMeshFile const* getFile() const { return data && data->meshFileIsOk() ? data->file.get() : nullptr; }
    SharedPtr<MeshFileData> data;
    SampleInterpolation interpolation;
    float scale = 1;
    bool operator==(Sample const&) const = default;
  };
  // What the viewport has of it.
  struct CacheData {
    BoundingBox<Pos> box;
    SharedFuture<Stack<Pos>> pointCloud;
    MeshFuture sharedMesh, ownMeshCopy;
    NodePtr<PolygonObject> ownMesh;
  };

  // The node (ProxyObject.cpp)
  BaseObject* getObject() const { return static_cast<BaseObject*>(GetNode()); }
  bool isAnimated() const;
  int getMaterialSlotCount() const;
  static void setMaterial(UndoHandleRef, BaseObject&, int slot, BaseMaterial*);
  void pickSceneObject();
  static void exportSceneObject(int flags, PickSessionDataStruct const*);  // the user has picked it
  void takeExported(Matrix const& place, Filename const&);
  ::String getSummaryString(BaseDocument*) const;
  Io::Path findFreeName(Io::Path const& folder, String const& name) const;
  void duplicateToMesh(GeListNode*);
  void reload();
  static void reload(Io::Path const&);
  static Io::Path getProxyFilePath(BaseDocument*, Filename const&);

  // The viewport (ProxyObjectViewport.cpp)
  void updateCache(BaseObject&, bool isShown);  // else only its extent is of interest
  void reloadMeshFile(Io::Path const&);
  void loadShownData(BaseContainer const&);
  void show(BaseObject*);
  void setBBoxSize(BoundingBox<Pos> const&);
  void tryCopyPrivatePolygonObjectFromShared();
  static SampleInterpolation calculateSampleInterpolation(ConstContainerWrapper const&, Io::IMesh const&,
                                                          BaseDocument*);
  static float getScale(Io::IMesh const&, BaseDocument*);  // to units of the document
  static bool loadTimeStep(IMeshToIGeometryGroupLoader&, Io::IMesh const&, SampleInterpolation const&, float scale);
  static NodePtr<PolygonObject> loadPolygonObject(Io::IMesh const&, SampleInterpolation const&, float scale);
  static BoundingBox<Pos> loadBoundingBox(Io::IMesh const&, SampleInterpolation const&, float scale);
  static Stack<Pos> loadPointCloud(Io::IMesh const&, SampleInterpolation const&, float scale);

  // Renders (ProxyObjectRender.cpp)
  EntityHolder<IGeometryObject> loadGeometryFromMeshFile(Io::Path const&, BaseDocument*,
                                                         int* materialCount = nullptr) const;

  // Made with the registration, gone with the plug-in
  static AutoPtr<WeakFutureCache<Io::Path, SharedPtr<MeshFileData>>> mMeshFileLoader;
  static AutoPtr<WeakFutureCache<ProxyFrameKey, Stack<Pos>>> mPointCloudLoader;
  static AutoPtr<WeakFutureCache<ProxyFrameKey, SharedPtr<SynchronizedPolygonObject>>> mPolygonObjectLoader;

  MeshFileFuture mMeshFile;
  Io::Path mCurrentPath;              // empty when no file is chosen
  NodePtr<PolygonObject> mCacheRoot;  // all that renders see; what the viewport shows hangs below it and ends first
  NodePtr<BaseObject> mBox;
  NodePtr<BaseTag> mDisplayTag;
  Sample mSample;
  CacheData mCache;
};

// How the renderer reaches the proxies.
class NubrixProxyExchange final : public ExchangeInterface {
 public:
  int getInfo() const override { return SuppliesGeometry; }
  void parseObject(VideoPostStruct const&, BaseObject const*, int& materialCount, IGeometryGroup&) const override;
};

}
