#pragma once

#include <unordered_map>

#include "materials/nodesystem/NodeGraph.h"

namespace Kestal::Nubrix::NodeSystem {

// The commands of the node editor for selected nodes: they fold, hide, show, arrange and delete them. Main thread.
class NodeCommands {
 public:
  explicit NodeCommands(NodeGraph& graph) : mGraph(graph) {}
  // For the node that was clicked and the place in it, which may be one of its ports; null: none.
  void updateStates(NodeSystemUiNode*, NodePosition const& pointer);
  Int32 getState(Int32 id) const;  // as GetState of commands
  bool run(Int32 id);              // false: another command

 private:
  NodeGraph::Nodes getHiddenNodesAtPort(NodeSystemUiNode const&) const;
  void deleteAttachedNodes(NodeGraph::Nodes const&, UndoHandle&);

  NodeGraph& mGraph;
  NodePosition mPointer;
  std::unordered_map<Int32, Int32> mStates;  // by command
};

}
