/*
 * Declares what an object plug-in can override; what it leaves out falls back on a default. The
 * node comes in as an argument with each call.
 */
#pragma once

#include "cinema/Execution.h"
#include "cinema/GuiTypes.h"
#include "cinema/NodeData.h"
#include "cinema/Vector.h"

class ObjectData : public NodeData {
 public:
  // Either pointer may be null. The default takes both values from the cached bounds.
  virtual void GetDimension(BaseObject*, Vector* centre, Vector* radius);
  // pass 0 object, 2 handles; 0 error, 1 drawn, 2 skip
  virtual Int32 Draw(BaseObject*, Int32 pass, BaseDraw*, BaseDrawHelp*);
  virtual Int32 DrawShadow(BaseObject*, BaseDraw*, BaseDrawHelp*);
  virtual Int32 DetectHandle(BaseObject*, BaseDraw*, Int32 x, Int32 y, QUALIFIER);  // handle index or -1
  virtual Bool MoveHandle(BaseObject*, BaseObject* undoCopy, Vector const& mouse, Int32 hit, QUALIFIER, BaseDraw*);
  // Goes with Execute: the default adds no entry to the list.
  virtual Bool AddToExecution(BaseObject*, PriorityList*);
  virtual EXECUTIONRESULT Execute(BaseObject*, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS);
  virtual Bool GetModelingAxis(BaseObject*, Matrix&);
  virtual BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*);  // null = nothing; may return the present cache
  // edits the target's points in place
  virtual Bool ModifyObject(BaseObject* modifier, BaseObject* target, BaseDocument*, BaseThread*);
  virtual void CheckDirty(BaseObject*, BaseDocument*);
  virtual SplineObject* GetContour(BaseObject*, BaseDocument*);
  virtual void ModifyParticles(BaseObject*);
  // GetHandle and SetHandle work on one handle by id, so a class that returns more than zero here
  // overrides all three.
  virtual Int32 GetHandleCount(BaseObject*);
  virtual void GetHandle(BaseObject*, Int32 id, HandleInfo&);
  virtual void SetHandle(BaseObject*, Int32 id, Vector const& position, HandleInfo const&);
};
