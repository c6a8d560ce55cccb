#pragma once

#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "dataobjects/IMaterialHandle.h"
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
// sample. Not built yet, so no document has one: only the two questions of renders are answered.
class VolumeGridObject : public NubrixNodePlugin<VolumeGridObject, ObjectData, ObjectType::VolumeGrid> {
 public:
  using GridRole = OpenVdbGridSet::GridRole;

  // For renders, on the thread that prepares their materials
  static bool isVolumeGrid(BaseObject const*) { return false; }  // also for the cube that stands for one
  static EntityHolder<IMaterialHandle> createMaterial(MaterialPool&, BaseDocument*, BaseThread*, BaseObject*) {
    return {};
  }
  EntityHolder<VolumeGridMediumParams> getMediumParams(MaterialPool&, BaseDocument*, BaseThread*);
  EntityHolder<VolumeGridMediumParams> getMediumParamsForPreview(BaseDocument*);  // without textures

  static Bool registerPlugin();
  VolumeGridObject();
  ~VolumeGridObject() override;
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Write(GeListNode*, HyperFile*) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  void GetDimension(BaseObject*, Vector* centre, Vector* radius) override;
  Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

 private:
  struct FloatToColorMapping {
    Curve curve;
    ColorGradient gradient;
    float scale = 1;
  };
  struct PointCloudData {
    static PointCloudData generate(VolumePointCloudKey const&);
    Stack<Pos> positions;
    Stack<float> colors;  // three per point
  };
  // What the viewport shows of one frame.
  struct FrameCache {
    void invalidate() { isInvalid = true; }
    void reset();
    void invalidatePointCloud();
    bool isInvalid = true;
    SampleInterpolationWithPaths interpolation;
    BoundingBox<Pos> box;
    ::String information;
    SharedFuture<PointCloudData> shownCloud, pendingCloud;
    bool needsNextCloud = false;  // when the pending one has come
  };
  // Grids are chosen as soon as their names are known. Kept choices hold until a set was read from a file.
  enum class GridSelection : int { ChooseAfresh = 0, KeepWhatIsThere = 1, Current = 2 };

  // Files (VolumeGridFiles.cpp)
  void reloadFromDisk(Optional<FileSequenceStorage> const&, bool keepsChoices);
  void forceReloadData();
  void openFileDialogAndLoadFiles();
  Io::Path getDocumentPath() const;
  bool hasAnimation() const { return mSequence.getFiles().getSequence().size() > 1; }
  int getAnimationMode() const;
  SampleInterpolation getSampleInterpolation(BaseDocument*) const;
  SampleInterpolationWithPaths getSampleInterpolationWithPaths(BaseDocument*) const;

  // Settings (VolumeGridObject.cpp)
  OpenVdbGridSet const& getLoadedGridsAndUpdate(bool wait);
  int getCurrentGridIndex(GridRole);
  void setCurrentGridByIndex(GridRole, int index);
  VolumeGridMediumParams::SelectedGrid getCurrentGrid(GridRole);
  float getAutoScale(GridRole);  // makes the largest value 1
  void updateUiWithAvailableGrids(Description&);
  void updateGradientsUi(Description&);
  static void setItemsInDropdownList(ArrayView<String const>, Int32 id, Description&);
  bool previewModeIsPointCloud() const;

  // The medium (VolumeGridMedium.cpp)
  FloatToColorMapping getFloatToColorMapping(GridRole) const;

  // The viewport (VolumeGridPreview.cpp)
  void updateCache(BaseDocument*);
  void generatePointCloud(EntityHolder<VolumeGridMediumParams> const&);
  void setBBoxSize(BoundingBox<Pos> const&);
  void toggleWireDisplayMode(bool isOn);

  static AutoPtr<WeakFutureCache<VolumePointCloudKey, PointCloudData>> mPointCloudLoader;

  LoadedSequence mSequence;
  GridSelection mGridSelection = GridSelection::Current;
  FrameCache mFrameCache;
  NodePtr<PolygonObject> mCube;  // all that renders see
  NodePtr<BaseTag> mDisplayTag;
};

}
