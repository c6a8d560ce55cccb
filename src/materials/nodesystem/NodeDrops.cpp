/*
 * Handles what is dropped onto the node editor: shaders and materials, image files, colours, and
 * items of the host's browsers. isKnown sorts out the kinds, check chooses the cursor during the
 * drag, and take makes nodes and has the graph arrange them. The kind alone decides to which type
 * the untyped object is cast, so both functions need a kind that isKnown has accepted. The new
 * nodes become the selection.
 */
#include "materials/nodesystem/NodeDrops.h"

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/GuiTypes.h"
#include "plugin/HostVersion.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// Kinds of what is dragged
constexpr Int32 NODES = 201, FILE_NAME = 202, COLOR = 203, BROWSER_ITEMS = 1017705, ASSETS = 200001016;

bool isPossible(C4DAtom* node) {
  return node && (node->IsInstanceOf(NodeType::Shader) || node->IsInstanceOf(NodeType::Material));
}

Int32 checkAtomArrayDrag(AtomArray const& nodes) {
  int possible = 0, all = 0;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    possible += isPossible(nodes.At(i));
    // Null entries count on neither side. A shader, a null and an object give 1 of 2 and thus
    // SomeFit; a shader and a null give 1 of 1 and AllFit. An empty array is forbidden.
    all += nodes.At(i) != nullptr;
  }
  return !possible ? Cursor::Forbidden : possible == all ? Cursor::AllFit : Cursor::SomeFit;
}

}

// The content browser went when the asset browser came; one release has both.
bool NodeDrops::isKnown(Int32 kind) {
  constexpr int BOTH = 24;
  int const release = getHostVersion().getRelease();
  return kind == NODES || kind == FILE_NAME || kind == COLOR || (kind == BROWSER_ITEMS && release <= BOTH) ||
         (kind == ASSETS && release >= BOTH);
}

void NodeDrops::take(Int32 kind, void const* object) {
  // If nothing usable was dropped, the graph is left as it is.
  if (Nodes const dropped = makeNodes(kind, object); !dropped.empty()) mGraph.arrange(dropped, mUndo, true);
}

Int32 NodeDrops::check(Int32 kind, void const* object) {
  switch (kind) {
    case NODES:
      return checkAtomArrayDrag(*static_cast<AtomArray const*>(object));
    case BROWSER_ITEMS:
      return checkContent(*static_cast<SDKBrowserDragInfo const*>(object));
    case ASSETS:
      return checkAssets(*static_cast<maxon::DragAndDropDataAssetArray const*>(object));
    default:
      // A file name or a colour is accepted without a look at its content.
      return Cursor::DropAccepted;
  }
}

NodeDrops::Nodes NodeDrops::makeNodes(Int32 kind, void const* object) {
  switch (kind) {
    case NODES:
      return takeNodes(*static_cast<AtomArray const*>(object));
    case FILE_NAME:
      return takeTexture(*static_cast<Filename const*>(object));
    case COLOR:
      return takeColor(*static_cast<::Vector const*>(object));
    case BROWSER_ITEMS:
      return takeContent(*static_cast<SDKBrowserDragInfo const*>(object));
    // Only assets are left for this branch; an unknown kind would be cast to them as well.
    default:
      return takeAssets(*static_cast<maxon::DragAndDropDataAssetArray const*>(object));
  }
}

NodeDrops::Nodes NodeDrops::takeTexture(Filename const& file) {
  constexpr Int32 USE_FILE = 99990;  // in the host's menu of shaders
  NodeSystemUiNode* const node = mGraph.createShaderNode(USE_FILE, mUndo, &file);
  if (!node) return {};
  mGraph.select(&node->getNode(), NodeGraph::SelectionMode::Replace);
  return {node};
}

NodeDrops::Nodes NodeDrops::takeColor(::Vector const& color) {
  constexpr Int32 COLOR_OF_SHADER = 1000;
  NodeSystemUiNode* const node = mGraph.createShaderNode(NodeType::ColourShader, mUndo);
  if (!node) return {};
  // The colour belongs to the shader, not to its editor node, and can be set only once both exist.
  node->getAttachedNode()->SetParameter(DescID(COLOR_OF_SHADER), GeData(color));
  mGraph.select(&node->getNode(), NodeGraph::SelectionMode::Replace);
  return {node};
}

NodeDrops::Nodes NodeDrops::takeNodes(AtomArray const& nodes) {
  BaseDocument* const document = mGraph.getView()->GetDocument();
  Nodes dropped;
  for (Int32 i = 0; i < nodes.GetCount(); ++i) {
    if (!isPossible(nodes.At(i))) continue;
    auto* node = static_cast<BaseList2D*>(nodes.At(i));
    // A material without a document belongs to whoever started the drag, so a copy of it is
    // inserted here. A shader without one has no material to lead to and is dropped by the
    // comparison below.
    if (!node->GetDocument() && node->IsInstanceOf(NodeType::Material)) {
      auto* const copy = static_cast<BaseMaterial*>(node->GetClone(COPYFLAGS::None));
      if (!copy) continue;
      document->InsertMaterial(copy);
      ensureUniqueMaterialName(*copy, nullptr);
      // For a new object the step follows the insertion, unlike steps for changes, which come
      // before them.
      if (mUndo) mUndo->addUndo(UNDOTYPE::NEWOBJ, copy);
      node = copy;
    }
    // Nodes of another open document are skipped, because this view can show only what its own
    // document holds.
    if (node->GetDocument() != document) continue;
    NodeSystemUiNode* const shown = mGraph.getOrCreateNode(*node, mUndo);
    if (!shown) continue;
    mGraph.select(&shown->getNode(),
                  dropped.empty() ? NodeGraph::SelectionMode::Replace : NodeGraph::SelectionMode::Add);
    dropped.push_back(shown);
  }
  return dropped;
}

}
