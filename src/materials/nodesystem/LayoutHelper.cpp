/*
 * Arranges the nodes of an editor view in columns, from left to right by what feeds what, and
 * stacks connected groups below one another. The layout works on copies of the boxes, and the view
 * changes only when the result is stored. Its steps build on each other: the order by connections
 * drives the columns, the columns decide which neighbour to the right each node belongs to, and
 * these neighbours form the trees that get their rows one by one. Nodes that may not move are
 * fixed from the start, and what is connected with them is placed around them. The steps share the
 * visit marks, so a pass clears them before the next one starts.
 */
#include "materials/nodesystem/LayoutHelper.h"

#include <algorithm>
#include <deque>
#include <queue>

#include "materials/nodesystem/NodeSystemUiNode.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// One editor node in the layout. What it feeds stands to its right.
struct NodeInfo {
  // Nodes that may not move start as Fixed. The others get a column first and become Fixed with
  // their row, so all end in this state.
  enum State { Unplaced, HasColumn, Fixed };

  NodeSystemUiNode* node = nullptr;
  int place = 0;             // in the view
  Stack<NodeInfo*> inputs;   // by port
  Stack<NodeInfo*> outputs;  // each once
  int order = -1;            // after all that feed it
  Box box;                   // where it lies, then where it will
  State state = Unplaced;
  bool isMaterial = false, usesMaterials = false, isVisited = false;

  // For the vertical order
  NodeInfo* rightNeighbour = nullptr;  // the nearest one that it feeds: its parent in a tree
  NodeInfo* anchor = nullptr;          // moves with this fixed node, or with the root
  // What is added to the provisional y in the end. It is read through the anchor, so only anchors
  // need a value.
  float shift = 0;
  float start = 0;  // the lowest edge of all that was placed before it
  int sharedInputs = 0;
  Box inputBox;

  bool isTopMaterial() const { return isMaterial && !usesMaterials; }
  float getWidth() const { return box.max.x - box.min.x; }
  float getHeight() const { return box.max.y - box.min.y; }
  void moveToX(float x) {
    box.max.x += x - box.min.x;
    box.min.x = x;
  }
  void moveToY(float y) {
    box.max.y += y - box.min.y;
    box.min.y = y;
  }
};

class Layout {
 public:
  Layout(BaseList2D& view, ExcludedNodes const& moved, Flags<NodeSortingFlag> flags, Vector2 spacing)
      : mMoved(moved), mFlags(flags), mSpacing(spacing) {
    addNodes(view);
    connectNodes(view.GetDocument());
  }

  void arrange() {
    sortByConnections();
    placeHorizontally();
    findNeighbours();
    placeVertically();
  }
  void store(UndoHandleRef undo) const {
    // A fixed node returns to its place only up to rounding. Within this distance on both axes a
    // node counts as unmoved and gets neither an undo step nor a write.
    constexpr float SAME = 1e-4f;
    for (NodeInfo const& info : mNodes) {
      Vector2 const present = info.node->getOuterBoundingBox().min, planned = info.box.min;
      bool const isThere = std::abs(present.x - planned.x) <= SAME && std::abs(present.y - planned.y) <= SAME;
      if (isThere || !mMoved.accepts(&info.node->getNode())) continue;
      if (undo) undo->addUndo(UNDOTYPE::CHANGE_SMALL, &info.node->getNode());
      info.node->getData().SetFloat(EditorNode::X, planned.x);
      info.node->getData().SetFloat(EditorNode::Y, planned.y);
    }
  }

 private:
  // --- What there is

  void addNodes(BaseList2D& view) {
    Vector2 corner{Box::INFINITE, Box::INFINITE};
    for (BaseList2D* each = view.GetDown(); each; each = each->GetNext()) {
      NodeSystemUiNode* const node = NodeSystemUiNode::cast(each);
      bool const isMoved = mMoved.accepts(each);
      // With IgnoreOthers, nodes that may not move are left out altogether, so they hold nothing
      // in place and may be covered.
      if (!node || node->isBroken() || (!isMoved && mFlags.has(NodeSortingFlag::IgnoreOthers))) continue;
      NodeInfo& info = mNodes.emplace_back();
      info.node = node;
      info.place = int(mNodes.size());
      info.box = node->getOuterBoundingBox();
      BaseList2D const* const attached = node->getAttachedNode();
      info.isMaterial = attached && attached->IsInstanceOf(NodeType::Material);
      corner = {std::min(corner.x, info.box.min.x), std::min(corner.y, info.box.min.y)};
      if (!isMoved) fix(info);
    }
    // With nothing fixed, the layout keeps its upper left corner. For a corner at (100, 40) and a
    // spacing of 20 the box is the point (100, 20), and the first tree starts at 20 + 20 = 40.
    if (!mFixedCount) mBox = {corner - Vector2(0, mSpacing.y), corner - Vector2(0, mSpacing.y)};
  }

  void connectNodes(BaseDocument const* document) {
    std::unordered_map<BaseList2D const*, NodeInfo*> infos;
    for (NodeInfo& info : mNodes) infos[&info.node->getNode()] = &info;
    for (NodeInfo& info : mNodes) {
      bool isFedByMoved = false;
      for (PortInfo const& port : info.node->getAllInputPorts()) {
        auto const source = infos.find(port.connectedNode.GetLink(document));
        if (port.flags.has(PortFlag::Hidden) || source == infos.end()) continue;
        info.inputs.push_back(source->second);
        info.usesMaterials |= source->second->isMaterial;
        isFedByMoved |= source->second->state != NodeInfo::Fixed;
      }
      // Among fixed nodes there is nothing to arrange. The inputs go before the outputs are
      // entered below, so such nodes do not join into a tree.
      if (info.state == NodeInfo::Fixed && !isFedByMoved) info.inputs.clear();
      for (NodeInfo* const input : info.inputs)
        if (std::ranges::find(input->outputs, &info) == input->outputs.end()) input->outputs.push_back(&info);
    }
    // Has to wait until all ports are read, as only then it is known which materials use others.
    for (NodeInfo const& info : mNodes) noteColumn(info);
  }

  void noteColumn(NodeInfo const& info) {
    if (!info.isTopMaterial()) return;
    mMaterialXSum += info.box.min.x;
    ++mMaterialCount;
  }
  void fix(NodeInfo& info) {
    if (info.state == NodeInfo::Fixed) return;
    info.state = NodeInfo::Fixed;
    mBox.extend(info.box);
    ++mFixedCount;
  }
  void placeInColumn(NodeInfo& info, float x) {
    info.moveToX(x);
    if (info.state == NodeInfo::HasColumn) return;
    info.state = NodeInfo::HasColumn;
    mBox.min.x = std::min(mBox.min.x, info.box.min.x);
    mBox.max.x = std::max(mBox.max.x, info.box.max.x);
    noteColumn(info);
  }
  // True on the first visit only.
  bool visit(NodeInfo& info) { return !std::exchange(info.isVisited, true); }
  void forgetVisits() {
    for (NodeInfo& info : mNodes) info.isVisited = false;
  }

  // Inputs come before what they feed.
  void sortByConnections() {
    // A depth-first walk with its own stack. A node gets its number when its inputs are done: if A
    // feeds B and B feeds C, they get 0, 1 and 2. In a loop of connections the visit marks end the
    // walk, and one link then runs against the order.
    Stack<std::pair<NodeInfo*, int>> open;  // with the next input to look at
    for (NodeInfo& start : mNodes) {
      if (!visit(start)) continue;
      open.push_back({&start, 0});
      while (!open.empty()) {
        auto& [info, next] = open.back();
        if (next < info->inputs.size()) {
          // The index moves on before the push, which may move the elements that both references
          // point to.
          NodeInfo* const input = info->inputs[next++];
          if (visit(*input)) open.push_back({input, 0});
        } else {
          info->order = mOrder.size();
          mOrder.push_back(info);
          open.pop_back();
        }
      }
    }
    forgetVisits();
  }

  // --- Columns

  void placeHorizontally() {
    // Marks all fixed nodes as visited, so that no later step gives them another column, and
    // starts from their movable inputs.
    for (int i = mOrder.size(); i-- > 0;) {
      NodeInfo& info = *mOrder[i];
      if (info.state != NodeInfo::Fixed || !visit(info)) continue;
      mPlaced.push_back(&info);
      for (NodeInfo* const input : info.inputs)
        if (input->state != NodeInfo::Fixed && visit(*input)) mFeeding.push(input);
    }
    spread();
    if (mFlags.has(NodeSortingFlag::StartAtMaterials) && mMaterialCount) {
      // Top materials that the fixed nodes did not reach share one column, the average: 200 and
      // 400 give 300.
      float const column = mMaterialXSum / float(mMaterialCount);
      for (NodeInfo* const info : mOrder) {
        if (!info->isTopMaterial() || !visit(*info)) continue;
        placeInColumn(*info, column);
        mPlaced.push_back(info);
        visitInputs(*info);
      }
      spread();
    }
    float const left = mBox.min.x;
    // For whatever the waves did not reach. Inputs come first in this order, so their right edges
    // are known: with the left at 100, a width of 120 and a spacing of 30, a node goes to 100 and
    // the one it feeds to 250.
    for (NodeInfo* const info : mOrder) {
      if (!visit(*info)) continue;
      float x = left;
      for (NodeInfo const* const input : info->inputs) x = std::max(x, input->box.max.x + mSpacing.x);
      placeInColumn(*info, x);
    }
    forgetVisits();
  }

  void visitInputs(NodeInfo& info) {
    for (NodeInfo* const input : info.inputs)
      if (visit(*input)) mFeeding.push(input);
  }

  // From nodes that have a column to all that are connected with them.
  void spread() {
    // The two waves take turns until neither finds anything new. A node is marked when it enters a
    // queue, so it is found only once and the loop ends, even if connections form a circle.
    while (!mFeeding.empty() || !mPlaced.empty()) {
      // To the left: before everything that they feed
      while (!mFeeding.empty()) {
        // The last one in the order comes first. Apart from loops, a node is thus handled after
        // those of its outputs that wait here, and sees their final columns.
        NodeInfo& info = *mFeeding.top();
        mFeeding.pop();
        mPlaced.push_back(&info);
        for (NodeInfo const* const output : info.outputs) {
          if (output->state == NodeInfo::Unplaced) continue;
          float const x = output->box.min.x - info.getWidth() - mSpacing.x;
          // The leftmost demand wins. With outputs at 500 and 400, a width of 120 and a spacing of
          // 30 the demands are 350 and 250, and the node goes to 250.
          if (info.state != NodeInfo::HasColumn || x < info.box.min.x) placeInColumn(info, x);
        }
        visitInputs(info);
      }
      // To the right: behind everything that feeds them
      for (size_t count = mPlaced.size(); count > 0; --count) {
        NodeInfo const& info = *mPlaced.front();
        mPlaced.pop_front();
        for (NodeInfo* const output : info.outputs) {
          if (output->state != NodeInfo::Unplaced) continue;
          float const x = info.box.max.x + mSpacing.x;
          bool const isNew = visit(*output);
          if (isNew) mPlaced.push_back(output);
          if (isNew || x > output->box.min.x) output->moveToX(x);
        }
      }
      // Only the new ones are left in the queue. Their columns hold from here on, and their other
      // inputs go into the next wave to the left.
      for (NodeInfo* const info : mPlaced) {
        placeInColumn(*info, info->box.min.x);
        visitInputs(*info);
      }
    }
  }

  // --- Rows

  struct Edge {
    NodeInfo* info;
    bool isRight;
    long getColumn() const {  // places closer to each other than this are the same
      constexpr double STEPS = 1e4;
      // Rounding to whole steps keeps the comparison valid for sorting. With a tolerance, a could
      // equal b and b equal c while a and c differ.
      return std::lround((isRight ? info->box.max.x : info->box.min.x) * STEPS);
    }
    // The sorted edges are walked from the back, so the greater one gets its row first: the one
    // further right, then the one with more shared inputs, then a material.
    bool operator<(Edge const& other) const {
      NodeInfo const &a = *info, &b = *other.info;
      if (getColumn() != other.getColumn()) return getColumn() < other.getColumn();
      if (isRight != other.isRight) return other.isRight;
      if (a.sharedInputs != b.sharedInputs) return a.sharedInputs < b.sharedInputs;
      if (a.isMaterial != b.isMaterial) return b.isMaterial;
      int const names = a.node->getNode().GetName().Compare(b.node->getNode().GetName());
      return names ? names < 0 : a.place < b.place;
    }
  };

  void findNeighbours() {
    for (NodeInfo& info : mNodes) {
      for (NodeInfo* const output : info.outputs) {
        // Only a node that lies wholly to the right counts. Each node thus has one parent at most,
        // and the parents cannot form a circle.
        bool const isNearer = !info.rightNeighbour || output->box.min.x < info.rightNeighbour->box.min.x;
        if (output->box.min.x >= info.box.max.x && isNearer) info.rightNeighbour = output;
      }
      // An input that feeds three nodes adds 2, as this node is one of the three.
      for (NodeInfo const* const input : info.inputs) info.sharedInputs += input->outputs.size() - 1;
      if (mFlags.has(NodeSortingFlag::ByBothEdges)) mEdges.push_back({&info, false});
      mEdges.push_back({&info, true});
    }
    std::ranges::sort(mEdges, std::less<>());
  }

  // Trees from the right to the left, one below the other.
  void placeVertically() {
    for (int i = mEdges.size(); i-- > 0;)
      if (visit(*mEdges[i].info)) placeTree(*mEdges[i].info);
  }

  void placeTree(NodeInfo& root) {
    // Below all that is fixed or placed by now. Rows in the tree are provisional until its shifts
    // are known at the end.
    float const top = mBox.max.y + mSpacing.y;
    float highest = top, fixedShift = 0;
    int fixedCount = 0;
    mBottom = root.start = mBox.max.y;
    root.anchor = &root;
    Stack<NodeInfo*> tree{&root};
    Stack<std::pair<NodeInfo*, int>> open{{&root, 0}};
    while (!open.empty()) {
      NodeInfo& info = *open.back().first;
      if (NodeInfo* const input = findNextInput(info, open.back().second)) {
        // What feeds a fixed node follows that node, not the root.
        input->anchor = input->state == NodeInfo::Fixed ? input : info.anchor;
        input->start = mBottom;
        tree.push_back(input);
        open.push_back({input, 0});
        continue;
      }
      // A fixed node gets a computed row like the others. How far that is from its real place
      // becomes the shift for all that is anchored to it.
      float const former = info.box.min.y;
      info.moveToY(findRow(info, &info == &root));
      // A tall root can reach above its inputs. With the top at 100, an input from 100 to 140 and
      // a root of height 100, the root lands at 70; without fixed nodes the whole tree then moves
      // down by 30.
      highest = std::min(highest, info.box.min.y);
      if (info.state == NodeInfo::Fixed) {
        info.shift = former - info.box.min.y;
        fixedShift += info.shift;
        ++fixedCount;
      }
      if (&info != &root) mBottom = std::max(mBottom, info.box.max.y);
      open.pop_back();
      if (!open.empty()) open.back().first->inputBox.extend(info.box);
    }

    // What stays where it is takes its inputs along, and the rest as well as it can.
    if (root.state != NodeInfo::Fixed) root.shift = fixedCount ? fixedShift / float(fixedCount) : top - highest;
    for (NodeInfo* const info : tree) {
      info->moveToY(info->box.min.y + info->anchor->shift);
      // Extends the box as well, so that the next tree starts below this one.
      fix(*info);
    }
  }

  // The next one whose place depends on this node.
  NodeInfo* findNextInput(NodeInfo& info, int& next) {
    while (next < info.inputs.size()) {
      NodeInfo* const input = info.inputs[next++];
      // An input that feeds several nodes is placed with the nearest one only.
      if (input->rightNeighbour != &info) continue;
      if (visit(*input)) return input;
      // The same input on another port of this node: it has its row already.
      info.inputBox.extend(input->box);
    }
    return nullptr;
  }

  // Beside the middle of its inputs, or below the one before it.
  float findRow(NodeInfo const& info, bool isRoot) const {
    // Without inputs, a node goes below the inputs that its right neighbour has so far, or below
    // the last one placed if there are none.
    if (info.inputBox.isEmpty()) {
      NodeInfo const* const right = info.rightNeighbour;
      return (right && !right->inputBox.isEmpty() ? right->inputBox.max.y : mBottom) + mSpacing.y;
    }
    // For inputs from 100 to 300 and a height of 60 this gives 170, so the node reaches from 170
    // to 230 around the middle at 200.
    float const centred = (info.inputBox.min.y + info.inputBox.max.y - info.getHeight()) / 2;
    return isRoot ? centred : std::max(centred, info.start + mSpacing.y);  // a high one must not cover others
  }

  ExcludedNodes const& mMoved;
  Flags<NodeSortingFlag> const mFlags;
  Vector2 const mSpacing;
  // A deque, because pointers to its elements are kept and have to survive the growth at its end.
  std::deque<NodeInfo> mNodes;  // in the view's order
  Stack<NodeInfo*> mOrder;
  Box mBox;  // around all that has its place
  int mFixedCount = 0, mMaterialCount = 0;
  float mMaterialXSum = 0, mBottom = 0;

  struct ComesEarlier {
    bool operator()(NodeInfo const* a, NodeInfo const* b) const { return a->order < b->order; }
  };
  std::priority_queue<NodeInfo*, std::vector<NodeInfo*>, ComesEarlier> mFeeding;  // the last ones first
  std::deque<NodeInfo*> mPlaced;
  Stack<Edge> mEdges;
};

}

void LayoutHelper::sortNodes(BaseList2D& view, UndoHandleRef undo, ExcludedNodes const& moved,
                             Flags<NodeSortingFlag> flags, Vector2 spacing) {
  // Lives for this call only, as it refers to the caller's set of moved nodes. Without an undo
  // handle the new places are written but not recorded.
  Layout layout(view, moved, flags, spacing);
  layout.arrange();
  layout.store(undo);
}

}
