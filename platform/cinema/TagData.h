/*
 * Base for tag plug-in data, adding two virtual hooks for execution to NodeData.
 */
#pragma once

#include "cinema/Execution.h"
#include "cinema/NodeData.h"

class TagData : public NodeData {
 public:
  virtual EXECUTIONRESULT Execute(BaseTag*, BaseDocument*, BaseObject*, BaseThread*, Int32 priority, EXECUTIONFLAGS);
  virtual Bool AddToExecution(BaseTag*, PriorityList*);
};
