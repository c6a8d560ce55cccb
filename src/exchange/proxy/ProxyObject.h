#pragma once

#include <atomic>

#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "exchange/ExchangeRegister.h"
#include "foundation/FlatMap.h"
#include "foundation/FutureCache.h"
#include "foundation/Guarded.h"
#include "kestal/SampleInterpolation.h"
#include "nubrixcore/MeshFile.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "utils/ContainerWrapper.h"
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
  ~ProxyObject() override;
  Bool Init(GeListNode*) override;
  void Free(GeListNode*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  void GetDimension(BaseObject*, Vector* centre, Vector* radius) override;
  Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

  // For renders, on any thread (ProxyObjectRender.cpp)
  // The count comes in as that of the object's textures and leaves as the largest material id.
  void parseObject(VideoPostStruct const&, IGeometryGroup&, int& materialId, BaseDocument*) const;
  bool getTriangleData(GeListNode*, Array<Io::Triangle>&, Array<CompressedPos>&) const;  // false: both stay

 private:
  // What jobs load. Proxies of one file share it, and it lives as long as one of them wants it.
  struct MeshFileData {
    bool meshFileIsOk() const { return file && file->isUsable(); }
    AutoPtr<Io::IMeshFile> file;
    float scale = 1;  // to units of the document that asked first
    std::atomic<bool> needsReload{false};
  };
  struct SynchronizedPolygonObject {
    NodePtr<PolygonObject> object;
    SimpleLock lock;  // while it is copied
  };
  using MeshFileFuture = SharedFuture<SharedPtr<MeshFileData>>;
  using MeshFuture = SharedFuture<SharedPtr<SynchronizedPolygonObject>>;
  // Of one file, from its head: loading it takes no mesh.
  struct MaterialsInfo {
    bool hasBareTriangles = false;
    int channelCount = 0;  // the largest material id + 1
  };

  // What the viewport shows of one moment.
  struct CacheData {
    void reset();
    bool isDirty = true, hasValidInterpolation = false;
    SampleInterpolation interpolation;
    BoundingBox<Pos> box;
    SharedFuture<Stack<Pos>> pointCloud;
    MeshFuture sharedMesh;
    NodePtr<PolygonObject> ownMesh;
    SharedFuture<SharedPtr<SynchronizedPolygonObject>> ownMeshCopy;
  };

  // The node (ProxyObject.cpp)
  static void exportSceneObject(int flags, PickSessionDataStruct const*);  // the user has picked it
  String getSummaryString(BaseDocument*) const;
  void duplicateToMesh(GeListNode*);
  Io::Path getProxyFilePath(BaseDocument*, Filename const&) const;

  // The viewport (ProxyObjectViewport.cpp). A new sample raises the object's cache counter: interactive renders look at
  // counters only.
  void updateCache(BaseObject&);
  void reloadMeshFile(Io::Path const&, BaseDocument*);
  void reloadDirtyCacheData(BaseObject&, SampleInterpolation const&);
  static SampleInterpolation calculateSampleInterpolation(ConstContainerWrapper const&, Io::IMesh const&,
                                                          BaseDocument*);
  void setBBoxSize(BoundingBox<Pos> const&);
  void tryCopyPrivatePolygonObjectFromShared();
  static NodePtr<PolygonObject> loadPolygonObject(Io::IMeshFile const&, SampleInterpolation const&, float scale);
  BoundingBox<Pos> loadBoundingBox(Io::IMesh const&, SampleInterpolation const&, float scale) const;
  static Stack<Pos> loadPointCloud(Io::IMeshFile const&, SampleInterpolation const&, float scale);
  static Stack<Pos> loadPointCloudFromFile(Io::IMesh const&, SampleInterpolation const&, float scale);
  static Stack<Pos> samplePointCloudFromGeometry(PolygonObject&, int count);

  // Renders (ProxyObjectRender.cpp)
  bool loadGeometryFromMeshFile(Io::Path const&, IGeometryGroup&, BaseDocument*) const;
  bool loadMeshWithGeometryLoader(Io::Path const&, IMeshToIGeometryGroupLoader&, BaseDocument*) const;

  // Made with the registration, gone with the plug-in
  static AutoPtr<WeakFutureCache<Io::Path, SharedPtr<MeshFileData>>> mMeshFileLoader;
  static AutoPtr<WeakFutureCache<ProxyFrameKey, Stack<Pos>>> mPointCloudLoader;
  static AutoPtr<WeakFutureCache<ProxyFrameKey, SharedPtr<SynchronizedPolygonObject>>> mPolygonObjectLoader;
  static Guarded<FlatMap<Io::Path, MaterialsInfo>> mMaterialsInfoCache;

  CacheData mCache;
  MeshFileFuture mMeshFile;
  Io::Path mCurrentPath;              // empty when no file is chosen
  NodePtr<PolygonObject> mCacheRoot;  // all that renders see; what the viewport shows hangs below it
  NodePtr<BaseObject> mBox;
  NodePtr<BaseTag> mDisplayTag;
};

// How the renderer reaches the proxies.
class NubrixProxyExchange final : public ExchangeInterface {
 public:
  int getInfo() const override { return SuppliesGeometry; }
  void parseObject(VideoPostStruct const&, BaseObject const*, int& materialCount, IGeometryGroup&) const override;
};

}
