#pragma once

#include "cinema/ObjectData.h"
#include "foundation/Optional.h"
#include "kestal/Color.h"
#include "kestal/Locks.h"
#include "kestal/NodeHandles.h"
#include "lights/LightObjectGeometry.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// The shape code: 0 rectangle, 1 disc, 10 sector, 20 sphere, 21 cube, 22 cylinder.
int lightType(ConstContainerWrapper const&);

// The renderer's light object: an emitter of one of six shapes. In the document it generates a host light, by which the
// host's render finds it.
class NubrixLight : public NubrixNodePlugin<NubrixLight, ObjectData, ObjectType::Light> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  void Free(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  Bool AddToExecution(BaseObject*, PriorityList*) override;
  EXECUTIONRESULT Execute(BaseObject*, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

  // In views: its outline, and handles at its measures.
  Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*) override;
  Int32 GetHandleCount(BaseObject*) override;
  void GetHandle(BaseObject*, Int32 id, HandleInfo&) override;
  void SetHandle(BaseObject*, Int32 id, ::Vector const& position, HandleInfo const&) override;

  static bool isDirectionalityEnabled(ConstContainerWrapper const&);
  Rgb getColor() const;  // linear
  Rgb getMultipliedColor() const;
  double getSurfaceArea() const;  // square metres
  void GetExcludedNodes(ExcludedNodes&, BaseContainer const* = nullptr) const;
  bool v3LegacyCheck();

  void fillGeometryGroup(IGeometryGroup&) const;
  IGeometryGroup* buildGeometryGroup(IScene&) const;  // null: no emitter
  AffineTm getTrianglesMl() const;
  bool hasUniformScaling() const;

 private:
  // As it can be built: a document may ask for any number of segments and any angle.
  struct Shape {
    int code, segments;
    float opening, radius, length, width, height, depth;
  };
  static Shape getShape(BaseContainer const&);
  void drawOutline(BaseDraw&, Shape const&);

  ::Vector resolveColorProperty();
  void resolveColorBackwardCompatibility();
  Filename makeIesPathRelative(Filename const&) const;
  ConstContainerWrapper getContainer() const;

  int mGuardBits = 0;
  uint64_t mOutlineKey = HashBuilder().value;
  SimpleLock mOutlineLock;  // guards the key and the outline
  LightObjectGeometry mOutline;
  Optional<::Vector> mPendingLegacyColor;
  Optional<int> mPendingFileLevel;
  SimpleLock mColorLock;  // guards the two pending values
  bool mIsLevel2 = false, mInForeignCache = false;
};

}
