#pragma once

#include "cinema/ObjectData.h"
#include "cinema/SplineObject.h"
#include "dataobjects/Sun.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "tintora/SkyMap.h"
#include "utils/ContainerWrapper.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix {

// The renderer's sun object. Its direction, its two angles and its rotation say the same: whoever sets one of them gets
// the others. In the document it generates a host light, by which viewport and host render show it.
class NubrixSun : public NubrixNodePlugin<NubrixSun, ObjectData, ObjectType::Sun> {
 public:
  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  Bool AddToExecution(BaseObject*, PriorityList*) override;
  EXECUTIONRESULT Execute(BaseObject*, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

  // In views: the way to the sun, with a handle for each angle. They stand in the world, however the object is turned.
  Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*) override;
  Int32 GetHandleCount(BaseObject*) override;
  Int32 DetectHandle(BaseObject*, BaseDraw*, Int32 x, Int32 y, QUALIFIER) override;
  Bool MoveHandle(BaseObject*, BaseObject* undoCopy, ::Vector const& mouse, Int32 hit, QUALIFIER, BaseDraw*) override;

  // Azimuth 0 is +z and grows towards −x, elevation π/2 is straight up. The result points towards the sun.
  static ::Vector getDirection(double azimuth, double elevation);
  static ::Vector getSunColor(BaseObject*);  // for the viewport; linear, as bright as the sun

  // For the core. A sky needs a part of a sun, which may then be a stored copy of its parameters.
  static void fillSunParams(BaseObject& sun, Sun&);
  static void fillSunParamsForSky(Sun const&, SkyMap::SkyMapData&);
  static void fillSunParamsForSky(ConstContainerWrapper const&, BaseDocument*, SkyMap::SkyMapData&);

 private:
  NodePtr<SplineObject> mLogo;  // made when a view shows it
};

}
