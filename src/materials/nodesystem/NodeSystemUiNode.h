#pragma once

#include "cinema/NodeTypes.h"
#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "kestal/NodeHandles.h"
#include "materials/nodesystem/NodeGeometry.h"
#include "materials/nodesystem/PortInfo.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {
class C4DCanvas;
}

namespace Kestal::Nubrix::NodeSystem {

// Parameters of the editor's nodes and views, as documents hold them. Lengths are units.
namespace EditorNode {
constexpr Int32 X = 1000, Y = 1001, Width = 1002, Height = 1003;  // asked for, the last two tell the true size
constexpr Int32 PortsFolded = 1004, PreviewHidden = 1005, IsHidden = 1006;
constexpr Int32 Kind = 2000, Attached = 2001, Inputs = 2002, Outputs = 2003, SharedId = 2004;
constexpr Int32 Zoom = 3000, PanX = 3001, PanY = 3002;  // of views: the unit at the upper left
enum KindValue : Int32 { OfMaterialOrShader, View };
}

enum class NodePart { Nothing, Head, Preview, Body, Input, Output, Label };
// What lies at a place: of inputs and labels the row, of outputs their index; else -1.
struct NodePosition {
  NodePart part = NodePart::Nothing;
  int index = -1;
  bool isConnector() const { return (part == NodePart::Input || part == NodePart::Output) && index >= 0; }
  bool operator==(NodePosition const&) const = default;
};

struct OutputPortInfo {
  PortDataType dataType;
};
struct ConnectionHit {
  ConnectionInfo connection;
  float parameter;  // 0 at its source, 1 at its target
  float distance;   // in pixels
};

// A node of the editor, its model and no part of the window, whatever the name says: the view of one material or
// shader, whose parameters are its inputs. It lies below a view in the document's list (MaterialNodesHook), where a
// view is a node of the same type. What it shows is read from the material or shader; its own are place, folding and
// hiding. Main thread.
//
// A node whose material or shader is gone is neither drawn nor hit: undo may bring that back.
class NodeSystemUiNode final : public NubrixNodePlugin<NodeSystemUiNode, NodeData, HiddenType::EditorView> {
 public:
  static Bool registerPlugin() { return NubrixNodePlugin::registerPlugin(); }
  static void unregisterPlugin();
  static NodeSystemUiNode* cast(GeListNode const*);  // null: something else

  BaseList2D& getNode() const { return *static_cast<BaseList2D*>(GetNode()); }  // has name, selection and neighbours
  BaseContainer& getData() const { return *getNode().GetDataInstance(); }
  bool isSelected() const { return getNode().HasBits(NodeBit::Selected); }
  bool isFlagSet(Int32 flag) const { return getData().GetBool(flag); }  // PortsFolded, PreviewHidden, IsHidden
  void setFlag(Int32 flag, bool);                                       // ports keep their place when a preview goes
  bool isShown() const;                                                 // neither hidden nor broken

  // --- NodeSystemUiNode.cpp: what it stands for
  void attachNode(BaseList2D*);  // a material or shader; of a shared one the copy that stands for all
  BaseList2D* getAttachedNode() const;
  // For a node that stands for another copy of a shared texture than the one that stands for all, as when a document
  // was loaded: the same shader in that copy. Null: it is no such node.
  BaseList2D* findShownCopy() const;
  bool isBroken() const;
  // Follows the material or shader. What its ports link to and no node shows is added to `missing`. True: it changed.
  bool update(NodesByAttached const&, Stack<BaseList2D*>* missing);
  bool unbreakPorts(NodesByAttached const&);  // once the missing nodes are there; false: some still are not
  // A copy of it with a copy of the material or shader, without connections into it, in a view of any document. Null:
  // out of memory.
  NodeSystemUiNode* duplicate(BaseList2D& view, UndoHandleRef);

  // --- Ports
  Stack<PortInfo> const& getAllInputPorts() const { return mInputs; }
  Stack<OutputPortInfo> const& getOutputPorts() const { return mOutputs; }
  int getShownPortCount() const { return mShownInputs.size(); }
  PortInfo const* getInputPortByIndex(int row) const;  // of those shown; null: there is none
  PortInfo const* getInputPortById(Int32 id) const;
  bool flipPortFoldStatus(int row);  // false: no group
  enum class ConnectedNodesFlag : int { Upstream = 1, Downstream = 2 };
  Stack<NodeSystemUiNode*> getConnectedNodes(Flags<ConnectedNodesFlag>) const;  // each once, hidden ones too

  // --- NodeSystemUiNodeGeometry.cpp: where it lies
  enum class TranslationFlag : int { Preview = 1, Duplicate = 2, Reset = 4 };
  // Moves it. Preview: it only looks moved, until a call without the flag; Duplicate: the copy will lie there, the
  // node stays; Reset: forgets the preview first.
  void translate(Vector2 delta, Flags<TranslationFlag>);
  bool isDuplicatePreview() const { return mIsDuplicatePreview; }
  Box getOuterBoundingBox() const;
  enum class InnerBoundingBoxType { All, Selected };
  Box getInnerBoundingBox(InnerBoundingBoxType) const;  // of a view: around the nodes that are shown
  ViewPlacement getViewPlacement() const;               // of a view: in the canvas that shows it
  NodePosition classifyPosition(Vector2 units) const;
  Vector2 getInputPosition(int row, ViewPlacement const&) const;  // where connections end; -1: at the title
  Vector2 getOutputPosition(int row, ViewPlacement const&) const;
  // Those that end in this node and begin in an accepted one, as they are drawn. duplicatesOnly: between the copies
  // that the user is dragging.
  using ConnectionVisitor = Function<void(Vector2 from, Vector2 to, int row, PortInfo const&)>;
  void processConnections(ViewPlacement const&, ExcludedNodes const& sources, ConnectionVisitor const&,
                          bool duplicatesOnly = false) const;
  Optional<ConnectionHit> classifyConnectionPosition(Vector2 pixel, ViewPlacement const&,
                                                     ExcludedNodes const& sources) const;
  struct Tangents {
    Vector2 atSource, atTarget;  // the inner control points of the curve
  };
  static Tangents resolveConnectionTangents(Vector2 from, Vector2 to, float scale);

  // --- NodeSystemUiNodeDrawing.cpp
  enum class DrawResult : int { Drawn = 1, PreviewOutdated = 2, DuplicatePreview = 4 };
  enum class ConnectionStatus { Usual, OfSelection, Highlighted, Dragged, Refused, OfDuplicate };
  enum class HighlightedHandling { Draw, Skip };
  Flags<DrawResult> draw(C4DCanvas&, ViewPlacement const&);
  Flags<DrawResult> drawDuplicated(C4DCanvas&, ViewPlacement const&);  // where the copy will lie
  void drawConnections(C4DCanvas&, ViewPlacement const&, ExcludedNodes const& sources, ConnectionStatus,
                       ConnectionInfo const* highlighted, HighlightedHandling) const;
  // What there is no room for, or why a port takes no connection. Empty: it can all be seen.
  ::String getTip(NodePosition const&, float scale) const;
  static void drawConnection(C4DCanvas&, Vector2 from, Vector2 to, float scale, ConnectionStatus);

  // --- Called by the host
  Bool Init(GeListNode*) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;

 private:
  void updateName(BaseList2D const& attached);
  void reloadPorts(INodePortsHandler&);
  bool updateLinks(INodePortsHandler&, NodesByAttached const&, Stack<BaseList2D*>* missing);
  void storePorts();
  void updateActivePorts();
  void updateOutputPorts();
  Vector2 getPlace(bool isMoved) const;                                             // with the preview of a move
  Vector2 getConnectorPosition(int row, ViewPlacement const&, bool isMoved) const;  // of an input
  Optional<int> findVisibleRow(PortInfo const&) const;
  float getHeadHeight() const;
  void drawBody(C4DCanvas&, Vector2 topLeft, Vector2 bottomRight, float scale) const;
  bool drawPreview(C4DCanvas&, Vector2 topLeft, float scale) const;
  void drawPorts(C4DCanvas&, Vector2 topLeft, float right, float scale) const;

  Stack<PortInfo> mInputs;
  Stack<OutputPortInfo> mOutputs;
  Stack<int> mShownInputs;  // indices
  // As of the last update
  Int32 mKind = EditorNode::OfMaterialOrShader;
  BaseList2D* mAttached = nullptr;  // only compared
  UInt32 mAttachedDirty = 0, mDataDirty = 0;
  bool mIsUpdated = false;

  Vector2 mTranslation;  // not yet stored
  bool mIsDuplicatePreview = false;
};

// Opens groups of ports while a connection is dragged over them, and folds them again behind it.
class GroupPortAutoOpener {
 public:
  bool open(NodeSystemUiNode*, int row);  // true: opened the group in this row. Null, -1: folds all

 private:
  struct OpenGroup {
    int row;
    bool wasFolded;
  };
  EditorNodeLink mNode;
  Stack<OpenGroup> mOpen;
};

}
