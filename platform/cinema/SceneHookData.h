/*
 * Defines the callbacks through which a scene hook takes part in evaluation, input and drawing of
 * a document. InitSceneHook and FreeSceneHook enclose an evaluation, and InitDisplayControl and
 * FreeDisplayControl form a second such pair around display work. A plug-in derives from the class
 * and overrides just what it needs.
 */
#pragma once

#include "cinema/Execution.h"
#include "cinema/NodeData.h"

class SceneHookData : public NodeData {
 public:
  virtual Bool InitSceneHook(BaseList2D* hook, BaseDocument*, BaseThread*);  // before each evaluation
  virtual void FreeSceneHook(BaseList2D* hook, BaseDocument*);               // after it
  virtual EXECUTIONRESULT Execute(BaseList2D* hook, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS);
  virtual Bool AddToExecution(BaseList2D* hook, PriorityList*);
  // true = consumed
  virtual Bool MouseInput(BaseList2D* hook, BaseDocument*, BaseDraw*, HostWindow*, BaseContainer const& message);
  virtual Bool KeyboardInput(BaseList2D* hook, BaseDocument*, BaseDraw*, HostWindow*, BaseContainer const& message);
  virtual Bool GetCursorInfo(BaseList2D* hook, BaseDocument*, BaseDraw*, Float x, Float y, BaseContainer& result);
  virtual Bool Draw(BaseList2D* hook, BaseDocument*, BaseDraw*, BaseDrawHelp*, BaseThread*, Int32 pass);
  virtual Bool DisplayControl(BaseList2D* hook, BaseDocument*, BaseObject*, BaseDraw*);
  virtual Bool InitDisplayControl(BaseList2D* hook, BaseDocument*, BaseDraw*);
  // Gets no hook or document, unlike InitDisplayControl, so whatever was set up there must be
  // reachable from this object.
  virtual void FreeDisplayControl();
};
