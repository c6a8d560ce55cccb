/*
 * Declares the calls that a video post answers during a render: making buffers, running its steps
 * and exchanging data between machines; each is virtual, so a subclass overrides just those it
 * needs.
 */
#pragma once

#include "cinema/NodeData.h"

class VideoPostData : public NodeData {
 public:
  virtual void AllocateBuffers(BaseVideoPost*, Render*, BaseDocument*);
  virtual Int32 GetRenderInfo(BaseVideoPost*);
  virtual Int32 Execute(BaseVideoPost*, VideoPostStruct*);   // 0 ok, 1 failed, 6 break
  virtual Bool RenderEngineCheck(BaseVideoPost*, Int32 id);  // true
  // Hands back two things, the returned Bool and the number in result.
  virtual Bool NetFrameInit(BaseVideoPost*, BaseDocument*, RenderJob*, Int32 machineCount, NetRenderData*, BaseBitmap*,
                            BaseThread*, Int32& result);
  virtual void NetFrameFree(BaseVideoPost*);
  // several threads at once
  virtual Bool NetFrameMessage(BaseVideoPost*, C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out);
  virtual Bool NetCreateBuffer(BaseVideoPost*);
};
