#pragma once

#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "dataobjects/IMaterialHandle.h"
#include "exchange/ExchangeRegister.h"
#include "exchange/volumegrid/FileSequenceStorage.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix {

// What a cloud of preview points shows, as its job is found by.
struct VolumePointCloudKey {
  bool operator==(VolumePointCloudKey const&) const;  // the box follows from the rest
  uint64_t getHash() const;

  EntityHolder<VolumeGridMediumParams> medium;
  SampleInterpolationWithPaths interpolation;
  BoundingBox<Pos> box;
  float density = 0;
};

}

template<> struct std::hash<Kestal::Nubrix::VolumePointCloudKey> {
  size_t operator()(Kestal::Nubrix::VolumePointCloudKey const& key) const { return key.getHash(); }
};

namespace Kestal::Nubrix {

// Shows a sequence of volume files as smoke, fire or cloud. The viewport has its box and points, which background jobs
// sample. Host callbacks come on the main thread, but for the copies of documents that renders evaluate on threads of
// their own: those wait for the grids.
class VolumeGridObject : public NubrixNodePlugin<VolumeGridObject, ObjectData, ObjectType::VolumeGrid> {
 public:
  using GridRole = OpenVdbGridSet::GridRole;

  // For renders, on any number of threads at once: the object was evaluated before, and only reads
  static bool isVolumeGrid(BaseObject const*);  // also for the cube that stands for one
  static EntityHolder<IMaterialHandle> createMaterial(MaterialPool&, BaseDocument*, BaseThread*, BaseObject*);
  EntityHolder<VolumeGridMediumParams> getMediumParams(MaterialPool&, BaseDocument*, BaseThread*) const;
  EntityHolder<VolumeGridMediumParams> getMediumParamsForPreview(BaseDocument*) const;  // without textures

  void reportMissingFiles();  // when a render begins

  static Bool registerPlugin();
  static void unregisterPlugin();
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Write(GeListNode*, HyperFile*) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  void GetDimension(BaseObject*, ::Vector* centre, ::Vector* radius) override;
  Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

 private:
  using SelectedGrid = VolumeGridMediumParams::SelectedGrid;
  using DataMapping = VolumeGridMediumParams::DataMapping;

  struct PointCloudData {
    static PointCloudData generate(VolumePointCloudKey const&);
    Stack<Pos> positions;
    Stack<float> colors;  // three per point
  };
  // When it is open, in frames from the document's time. It stays closed for what is not blurred.
  struct Shutter {
    float start = 0, end = 0;
    bool isForInteractive = false;  // interactive renders look through it, too
    bool isOpen() const { return start < end; }
    bool operator==(Shutter const&) const = default;
  };
  // What the viewport shows of one frame.
  struct FrameCache {
    void invalidatePointCloud();
    bool isInvalid = true;
    SampleInterpolationWithPaths interpolation;
    Shutter shutter;
    BoundingBox<Pos> box;
    Stack<SharedPtr<OpenVdbFile const>> velocities;  // for renders alone
    ::String information;
    SharedFuture<PointCloudData> shownCloud, pendingCloud;
    bool needsNextCloud = false;  // when the pending one has come
  };
  // Grids are chosen as soon as their names are known. Kept choices hold until a set was read from a file.
  // The first files that a user gives a volume also decide whether it glows.
  enum class GridSelection : int { ChooseAfresh = 0, KeepWhatIsThere = 1, Current = 2, SuitNewVolume = 3 };

  BaseObject* getObject() const { return static_cast<BaseObject*>(GetNode()); }

  // Files (VolumeGridFiles.cpp)
  void setFiles(FileSequenceStorage const&, GridSelection);
  void forceReloadData();
  void openFileDialogAndLoadFiles();
  bool handleAssetMessage(GeListNode&, Int32 type, void* data);
  Io::Path getDocumentPath() const;
  bool hasAnimation() const { return mSequence.getFiles().getSequence().size() > 1; }
  bool plays() const;
  // Samples are counted from the sequence's first one, and may go on and on.
  float getSampleIndex(BaseDocument&) const;
  SampleInterpolation getSample(float index) const;
  SampleInterpolation getSampleInterpolation(BaseDocument*) const;
  SampleInterpolationWithPaths getSampleInterpolationWithPaths(BaseDocument*) const;

  // Settings (VolumeGridObject.cpp)
  std::vector<int> getFetchedFrames() const;  // by a client of a network render; else empty
  bool hasChosenGrids(OpenVdbGridSet const&) const;
  OpenVdbGridSet const* getLoadedGridsAndUpdate(bool wait);  // null: they are on their way
  void chooseGrids(OpenVdbGridSet const&);
  int getCurrentGridIndex(GridRole) const;
  void setCurrentGridByIndex(OpenVdbGridSet const&, GridRole, int index);
  SelectedGrid getCurrentGrid(GridRole) const;
  void fitScale(GridRole);
  void setScale(GridRole, float scale);
  float getAutoScale(GridRole, float largest) const;  // makes the largest value 1
  void updateUiWithAvailableGrids(Description&);
  void updateGradientsUi(Description&) const;
  bool previewModeIsPointCloud() const;

  // The medium (VolumeGridMedium.cpp)
  DataMapping getMapping(GridRole, bool hasDisplayColors) const;

  // The open shutter (VolumeGridMotion.cpp)
  struct PassingFile {
    float time = 0;  // as the shutter's
    FileSequence::Entry file;
  };
  Shutter getShutter(BaseDocument*) const;
  bool isHeld(BaseDocument&) const;  // before its first file or after the last one
  std::vector<PassingFile> findPassingFiles(BaseDocument*, Shutter const&) const;
  void addMotion(VolumeGridMediumParams&, BaseDocument*, Shutter const&) const;
  BoundingBox<Pos> getReach(BaseDocument*, OpenVdbGridSet const&, VolumeGridMediumParams const&, Shutter const&);

  // The viewport (VolumeGridPreview.cpp)
  void updateCache(BaseObject&, bool isShown);  // else only its extent is of interest
  void updatePointCloud(EntityHolder<VolumeGridMediumParams> const&);
  void generatePointCloud(EntityHolder<VolumeGridMediumParams> const&);
  void setBBoxSize(BoundingBox<Pos> const&);

  static AutoPtr<WeakFutureCache<VolumePointCloudKey, PointCloudData>> mPointCloudLoader;

  LoadedSequence mSequence;
  GridSelection mGridSelection = GridSelection::Current;
  FrameCache mFrameCache;
  SharedFuture<float> mScaleJobs[3];  // by role; nobody else wants them
  NodePtr<PolygonObject> mCube;       // all that renders see
  NodePtr<BaseTag> mDisplayTag;
};

// Renders take volumes as other objects; this only names those whose files are away.
class VolumeGridExchange final : public ExchangeInterface {
 public:
  int getInfo() const override { return 0; }
  void renderingStart(VideoPostStruct&) const override;
};

}
