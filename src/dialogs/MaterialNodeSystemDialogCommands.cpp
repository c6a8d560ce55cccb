// Commands of the node editor's menus, for the view that is shown.
#include <algorithm>

#include "cinema/CommandData.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostDialogs.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "materials/nodesystem/LayoutHelper.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/ViewFraming.h"
#include "materials/shaders/SharedShader.h"
#include "menu/CommandIds.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/NodeBranches.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

// The handlers are asked in turn and the first that returns true ends the search. What none of
// them knows goes to the creation menus, and only for those is an undo group opened, so that the
// other commands leave no empty one behind.
Bool MaterialNodeSystemDialog::Command(Int32 id, BaseContainer const& message) {
  if (processGadget(id, message) || processEditCommand(id) || processViewCommand(id) ||
      mCanvas.processNodeMenuCommand(id))
    return true;
  constexpr auto ALL = Flags(ShaderSelectDialog::Entity::Shaders) | ShaderSelectDialog::Entity::Materials;
  UndoHandle undo(UndoHandle::Initialization::ActiveDocument, UndoHandle::Mode::OwnGroup);
  return mCanvas.processCreateMenuCommand(id, undo.getRef(), ALL, nullptr);
}

// The host's, when they are chosen or their keys pressed here.
bool MaterialNodeSystemDialog::processEditCommand(Int32 id) {
  // Null when no view is shown. FrameSelected then has nothing to frame, but still counts as
  // handled.
  NodeSystemUiNode* const view = mGraph.getViewNode();
  switch (id) {
    case HostCommand::Copy:
      mCanvas.copySelected();
      return true;
    case HostCommand::Paste:
      mCanvas.paste();
      return true;
    case HostCommand::FrameSelected:
      if (view)
        frameBox(*view, view->getInnerBoundingBox(NodeSystemUiNode::InnerBoundingBoxType::Selected), mCanvas.getSize());
      mCanvas.Redraw();
      return true;
  }
  return false;
}

// Returns false for ids outside the editor's range and for those in it without a case below, so
// that Command can offer them to the canvas's node menu. A handled command ends with the panel and
// the canvas brought up to date.
bool MaterialNodeSystemDialog::processViewCommand(Int32 id) {
  if (id < EditorCommand::First || id > EditorCommand::Last) return false;
  // This and NewView come before the test for a view because they work without one. The other
  // commands of the range do nothing then, yet count as handled.
  if (id == EditorCommand::SaveUnsharedCopy) return processSaveUnsharedDocumentClone(), true;
  if (id == EditorCommand::NewView) return createView(), true;
  NodeSystemUiNode* const view = mGraph.getViewNode();
  if (!view) return true;

  // Reaches the direct children of the view, passing over those that are no editor nodes. Paired
  // commands share one case: HidePreviews sets PreviewHidden to true on each node, ShowPreviews to
  // false.
  auto const setAll = [&](Int32 flag, bool value) {
    for (BaseList2D* each = view->getNode().GetDown(); each; each = each->GetNext())
      if (NodeSystemUiNode* const node = NodeSystemUiNode::cast(each)) node->setFlag(flag, value);
  };
  switch (id) {
    case EditorCommand::RenameView:
      renameView(view->getNode());
      break;
    case EditorCommand::RemoveView:
      removeView(view->getNode());
      break;
    case EditorCommand::ShowPreviews:
    case EditorCommand::HidePreviews:
      setAll(PreviewHidden, id == EditorCommand::HidePreviews);
      break;
    case EditorCommand::UnfoldAll:
    case EditorCommand::FoldAll:
      setAll(PortsFolded, id == EditorCommand::FoldAll);
      break;
    case EditorCommand::ShowHidden:
      setAll(IsHidden, false);
      break;
    case EditorCommand::FrameAll:
      frameBox(*view, view->getInnerBoundingBox(NodeSystemUiNode::InnerBoundingBoxType::All), mCanvas.getSize());
      break;
    case EditorCommand::ArrangeAll:
      arrangeAll(view->getNode());
      break;
    case EditorCommand::DeleteUnusedShaders:
      deleteUnusedShaders(view->getNode());
      break;
    case EditorCommand::DeleteUnusedMaterials:
      deleteUnusedMaterials(view->getNode());
      break;
    default:
      // Leaves before the updates below, since nothing has been changed here.
      return false;
  }
  // RemoveView may have freed the node behind view, so nothing from here on may use that pointer.
  // The flag keeps the history as it is, because these commands are not a new choice by the user.
  selectedNodeChanged(SelectionChangeFlag::NotInHistory);
  mCanvas.Redraw();
  return true;
}

// --- Views

void MaterialNodeSystemDialog::createView() {
  GeListHead* const views = MaterialNodesHook::getNodeSystemHead(GetActiveDocument());
  ::String name = "New view";
  // The name is asked for before anything is allocated, so a cancelled dialog leaves nothing to
  // undo or free.
  if (!views || !AskName(name)) return;
  BaseList2D* const view = BaseList2D::Alloc(HiddenType::EditorView);
  if (!view) return;
  view->GetDataInstance()->SetInt32(Kind, View);
  view->SetName(name);
  // The new view goes to the end of the list, and updateNodeMaster shows the first one that is
  // selected. If an earlier view kept its bit, that one would stay on screen.
  for (GeListNode* each = views->GetFirst(); each; each = each->GetNext()) each->ClearBits(NodeBit::Selected);
  view->SetBits(NodeBit::Selected);
  views->InsertLast(view);
  updateNodeMaster();
}

void MaterialNodeSystemDialog::renameView(BaseList2D& view) {
  ::String name = view.GetName();
  if (!AskName(name)) return;
  view.SetName(name);
  // The list still holds the old name; updateViewList notices the difference and fills it again.
  updateNodeMaster();
}

void MaterialNodeSystemDialog::removeView(BaseList2D& shown) {
  BaseList2D* view = &shown;
  if (!QuestionDialog("Are you sure you want to remove view " + view->GetName() + "?")) return;
  // Only after the answer, and before the view leaves the document: another thread could otherwise
  // still be reading what is freed.
  StopAllThreads();
  view->Remove();
  BaseList2D::Free(view);
  // Chooses again among the remaining views: one that is selected, else the first. If the last
  // view was removed, a new "Default" takes its place.
  updateNodeMaster();
  EventAdd();
}

// First what can be seen, without room for the others, then those around it: they lie well when they are shown again.
void MaterialNodeSystemDialog::arrangeAll(BaseList2D& view) {
  constexpr auto FLAGS = Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::ByBothEdges;
  // Both passes use this one handle, so a single undo takes back the whole arrangement.
  UndoHandle undo(view, UndoHandle::Mode::OwnGroup);
  ExcludedNodes hidden;
  for (BaseList2D* each = view.GetDown(); each; each = each->GetNext())
    if (NodeSystemUiNode const* const node = NodeSystemUiNode::cast(each); !node || !node->isShown())
      hidden.insert(OpaqueHandle(each));
  LayoutHelper::sortNodes(view, undo.getRef(), hidden, FLAGS | NodeSortingFlag::IgnoreOthers);
  if (hidden.nodes.empty()) return;
  // Turns the set's meaning round for the second pass: the nodes left out before are now the ones
  // to lay out. Of ten nodes with three hidden, the first call handles seven and the second those
  // three.
  hidden.inclusive = true;
  LayoutHelper::sortNodes(view, undo.getRef(), hidden, FLAGS);
}

// --- What nothing uses

// With their nodes: without those nobody would find the shaders again.
void MaterialNodeSystemDialog::deleteUnusedShaders(BaseList2D& view) {
  StopAllThreads();
  UndoHandle undo(view, UndoHandle::Mode::OwnGroup);
  // Walks the editor's nodes and frees the shaders attached to them, not the nodes, so
  // each->GetNext() stays valid throughout the loop.
  for (BaseList2D* each = view.GetDown(); each; each = each->GetNext()) {
    NodeSystemUiNode const* const node = NodeSystemUiNode::cast(each);
    BaseList2D* shader = node ? node->getAttachedNode() : nullptr;
    if (!shader || !NodeGraph::isOrphanedShader(*shader)) continue;
    // Must come before Remove, while the shader still has its place in the document for the undo
    // to restore.
    undo.addUndo(UNDOTYPE::DELETEOBJ, shader);
    shader->Remove();
    BaseList2D::Free(shader);
  }
  // Gets the same undo, so that what the canvas changes in answer to the deletions is undone
  // together with them.
  mCanvas.updateView({}, undo.getRef());
  EventAdd();
}

// Works by mark and sweep. The marks of the view's materials are cleared, a message lets the users
// in the document mark what they use, and what is still unmarked is deleted. If of A, B and C only
// B comes back marked, A and C go. Materials without a node in this view are never candidates.
void MaterialNodeSystemDialog::deleteUnusedMaterials(BaseList2D& view) {
  constexpr Int32 TO_ALL_USERS = 4;
  StopAllThreads();
  Stack<BaseList2D*> materials;
  for (BaseList2D* each = view.GetDown(); each; each = each->GetNext()) {
    NodeSystemUiNode const* const node = NodeSystemUiNode::cast(each);
    BaseList2D* const attached = node ? node->getAttachedNode() : nullptr;
    if (attached && attached->IsInstanceOf(NodeType::Material)) materials.push_back(attached);
  }
  // Must precede the message: a mark left from earlier would keep an unused material.
  for (BaseList2D* const material : materials) material->ClearBits(NodeBit::Marked);
  view.GetDocument()->SendMultiMessage(TO_ALL_USERS, NodeMessage::MarkMaterials);

  UndoHandle undo(view, UndoHandle::Mode::OwnGroup);
  for (BaseList2D* material : materials) {
    if (material->HasBits(NodeBit::Marked)) continue;
    undo.addUndo(UNDOTYPE::DELETEOBJ, material);
    material->Remove();
    BaseList2D::Free(material);
  }
  mCanvas.updateView({}, undo.getRef());
  EventAdd();
}

// --- Copies for other programs

static void findSharedShaders(BaseList2D const& owner, Stack<BaseLink>& found) {
  // Goes on below each member, also inside a share that was just found. Shares within shares are
  // thus listed too, the outer before the inner.
  forEachBranchNode(owner, [&](BaseList2D& member) {
    if (SharedShader::cast(&member)) found.emplace_back().SetLink(&member);
    findSharedShaders(member, found);
  });
}

// Wherever the document uses them. One share takes its instances with it, and some may lie in others.
static void unshareAll(BaseDocument const& document) {
  // Links instead of pointers, because an unshare can remove instances that are still to come in
  // this list.
  Stack<BaseLink> instances;
  findSharedShaders(document, instances);
  for (BaseLink const& instance : instances)
    if (SharedShader* const shared = SharedShader::cast(instance.ForceGetLink())) shared->unshare(nullptr);
}

void MaterialNodeSystemDialog::processSaveUnsharedDocumentClone() {
  constexpr Int32 QUESTION = 1035958, SAVE_FLAGS = 2;
  BaseDocument* const document = GetActiveDocument();
  if (!document || !QuestionDialog(QUESTION)) return;
  std::string name = document->GetDocumentName().GetString().ToUtf8();
  if (name.empty()) return reportWarning("The document has no place yet: save it first");
  size_t const dot = name.rfind('.');
  // Puts the ending before the last dot: "scene.json" becomes "scene_unshared.json". Without a dot
  // rfind gives the largest size_t, and min turns that into the end of the name, so "scene"
  // becomes "scene_unshared".
  name.insert(std::min(dot, name.size()), "_unshared");

  StopAllThreads();
  // The changes are made to this clone, so the open document keeps its shares. NodePtr owns the
  // clone and frees it on each way out, also when saving fails.
  NodePtr<BaseDocument> const copy(document->GetClone(COPYFLAGS::Document));
  if (!copy) return reportError("There is not enough memory for a copy of the document");
  unshareAll(*copy);
  Filename const file = document->GetDocumentPath() + Filename(name.c_str());
  if (!SaveDocument(copy.get(), file, SAVE_FLAGS,
                    file.GetSuffix() == "json" ? DocumentFormat::Json : DocumentFormat::Binary))
    reportError("The copy could not be saved: " + Converter::convertString(file.GetString()));
}

}
