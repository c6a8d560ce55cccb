#pragma once

#include "cinema/VolumeData.h"
#include "nubrix/Forward.h"
#include "plugin/BasePlugin.h"

namespace Kestal::Nubrix {

// Makes the host's object queries answer from the per-frame store while the core renders. Process-wide; the replaced
// host functions stay replaced and pass on what is not the plug-in's.
class VolumeDataInterfaceHook : public CustomNubrixPlugin {
 public:
  using Registration = RenderFrameData**;  // slot of a store in the table; null: the table is full
  static bool registerPlugin();
  static void unregisterPlugin();
  static void initializeHook();
  static Registration registerFrameData(RenderFrameData*);
  static void unregisterFrameData(RenderFrameData*);
  static void insertUserData(ManualRayObject&, RenderFrameData*, int handle);
  struct UserData {
    int handle = -1;
    RenderFrameData* frameData = nullptr;
  };
  static UserData getRayObjectUserData(RayObject const&, VolumeData const*);
  // the host's own list, whatever the store would answer
  static int getHostObjectCount(VolumeData const*);
  static RayObject* getHostObject(VolumeData const*, int index);

 private:
  static Int32 customGetObjCount(VolumeData const*);
  static RayObject* customGetObj(VolumeData const*, Int32 index);
  static Int32 customObjToNum(VolumeData const*, RayObject const*);
  static RayObject* customIdToObj(VolumeData const*, RayHitID const&);
};

}
