// Pop-up menus of the canvas, and what is made from menus.
#include <limits>
#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CommandData.h"
#include "cinema/MainLoop.h"
#include "cinema/Menus.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/MenuUtils.h"
#include "materials/nodesystem/ViewFraming.h"
#include "menu/CommandIds.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;
using Entity = ShaderSelectDialog::Entity;

namespace {

// Ids with a meaning for the host's pop-up menus: 0 with an empty string draws a line, and 1 in a
// submenu carries its title.
constexpr Int32 SEPARATOR = 0, TITLE = 1;

// The string CMD makes the host show the name and icon of the command with that id, so the ids
// must be those of registered commands.
void appendCommands(BaseContainer& menu, std::initializer_list<Int32> commands) {
  for (Int32 const id : commands) menu.Append(id, id == SEPARATOR ? ::String() : ::String("CMD"));
}

BaseContainer makeShaderMenu() {
  BaseContainer menu;
  buildShaderCreationMenu(menu, {ShaderType::Shared});  // sharing is the editor's work
  return menu;
}
BaseContainer makeMaterialMenu() {
  BaseContainer menu;
  buildMaterialCreationMenu(menu, true);
  return menu;
}
// The entries are copied by index, not by id, because separators share the id 0 and a lookup by id
// would find just one of them. The loop ends at the first index without data.
void appendSubmenu(BaseContainer& menu, Int32 id, char const* title, BaseContainer const& entries) {
  BaseContainer submenu;
  submenu.Append(TITLE, ::String(title));
  for (Int32 i = 0; entries.DataAt(i); ++i) submenu.Append(entries.IdAt(i), *entries.DataAt(i));
  menu.Append(id, submenu);
}

// The largest Int32 as a coordinate is the host's sign for the place of the mouse. The call
// returns when the menu has closed.
Int32 showMenu(GeDialog& dialog, BaseContainer const& menu) {
  constexpr Int32 AT_MOUSE = std::numeric_limits<Int32>::max();
  return ShowPopupMenu(&dialog, AT_MOUSE, AT_MOUSE, menu);
}

}

// --- What can be made

NodeSystemUiNode* NodeSystemUi::backgroundPopupMenu(UndoHandleRef undo) {
  constexpr Int32 SHADERS = 900000, MATERIALS = 900001;
  BaseContainer menu;
  appendCommands(menu, {EditorCommand::Choose, SEPARATOR});
  appendSubmenu(menu, SHADERS, "New shader", makeShaderMenu());
  appendSubmenu(menu, MATERIALS, "New material", makeMaterialMenu());
  appendCommands(menu, {SEPARATOR, EditorCommand::ArrangeAll, EditorCommand::ShowHidden});
  // ArrangeAll and ShowHidden make no node: they go to the dialog as commands and the result is
  // null. Whatever else was picked, Choose included, goes to processCreateMenuCommand.
  Int32 const chosen = showMenu(mDialog, menu);
  if (chosen != EditorCommand::ArrangeAll && chosen != EditorCommand::ShowHidden)
    return processCreateMenuCommand(chosen, undo, Flags(Entity::Shaders) | Entity::Materials, nullptr);
  mDialog.Command(chosen, BaseContainer(BFM_ACTION));
  return nullptr;
}

// Offers only what the port can take: shaders or materials, never both. A port that is no link, or
// links to something else, gets no menu and null.
NodeSystemUiNode* NodeSystemUi::backgroundPopupMenuForDraggedConnection(BaseList2D& target, PortInfo const& port,
                                                                        UndoHandleRef undo) {
  bool const takesShaders = port.dataType.subtype == NodeType::Shader;
  if (!port.isLink() || (!takesShaders && port.dataType.subtype != NodeType::Material)) return nullptr;
  BaseContainer menu;
  appendCommands(menu, {EditorCommand::Choose, SEPARATOR});
  BaseContainer const entries = takesShaders ? makeShaderMenu() : makeMaterialMenu();
  for (Int32 i = 0; entries.DataAt(i); ++i) menu.Append(entries.IdAt(i), *entries.DataAt(i));

  // The filter runs while a modal window is open, so it holds the target by link and not by
  // pointer. If the target is gone by then, the link gives null and no candidate fits.
  BaseLink link;
  link.SetLink(&target);
  auto const fits = [link, id = port.id, type = port.dataType](BaseList2D* candidate) {
    BaseList2D* const receiver = link.ForceGetLink();
    return candidate && receiver && nodesCanBeConnected(*candidate, *receiver, id, type);
  };
  return processCreateMenuCommand(showMenu(mDialog, menu), undo, takesShaders ? Entity::Shaders : Entity::Materials,
                                  fits);
}

// Turns a menu id into a selected node in one of three ways: the user picks something that exists,
// a shader is made directly, or a command of the host runs and its new material is looked up. The
// filter matters for Choose alone. Null means that no node came of it.
NodeSystemUiNode* NodeSystemUi::processCreateMenuCommand(Int32 id, UndoHandleRef undo, Flags<Entity> entities,
                                                         Function<bool(BaseList2D*)> const& filter) {
  BaseDocument* const document = mGraph.getView() ? mGraph.getView()->GetDocument() : nullptr;
  if (!document) return nullptr;
  StopAllThreads();
  NodeSystemUiNode* node = nullptr;
  if (id == EditorCommand::Choose) {
    // Null from the window leaves node empty, and the function ends below without touching the
    // selection.
    if (BaseList2D* const chosen = ShaderSelectDialog::executeModal(*document, entities, nullptr, filter))
      node = mGraph.getOrCreateNode(*chosen, undo);
  } else {
    switch (determineCommandHandling(id)) {
      case CommandHandling::MakeShader:
        node = mGraph.createShaderNode(id, undo);
        break;
      case CommandHandling::CallCommand: {
        // CallCommand does not hand back what it made, so the materials before and after are
        // compared. With A and B before and C, A, B after, C is the one not in the set and gets
        // the node. If several are new, the first in the document's order is taken; if none is,
        // node stays null.
        std::unordered_set<BaseMaterial*> former;
        for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) former.insert(each);
        if (undo) undo->reset();  // the command has a step of its own; with the material the node goes out of sight
        CallCommand(id);
        // No undo is passed here, nor to updateView below, as the handle may have been reset
        // before the command ran.
        for (BaseMaterial* each = document->GetFirstMaterial(); each && !node; each = each->GetNext())
          if (!former.contains(each)) node = mGraph.getOrCreateNode(*each, nullptr);
        break;
      }
      case CommandHandling::Nothing:
        break;
    }
  }
  if (!node) return nullptr;
  StopAllThreads();  // they went on while a window asked, and whoever wants the node edits what it stands for
  mGraph.select(&node->getNode(), SelectionMode::Replace);
  updateView(UpdateViewFlag::Redraw, nullptr);
  // A picked shader or material may have had its node already, perhaps far outside the view, so
  // the view goes there. With a connection being dragged to a target, the view stays put.
  bool const isForPort = mDragged && mDragged->connection.targetNode;  // the user looks at that
  if (id == EditorCommand::Choose && !isForPort)
    revealBox(*mGraph.getViewNode(), node->getOuterBoundingBox(), getSize());
  return node;
}

// --- Commands for nodes

void NodeSystemUi::nodePopupMenu(NodeSystemUiNode& node) {
  updateMenuState(&node);
  BaseContainer menu;
  appendCommands(menu, {EditorCommand::HidePreview, EditorCommand::FoldPorts, SEPARATOR, EditorCommand::ShowConnected});
  // This entry concerns a single port, so it appears only while the pointer lies on a connector.
  if (mPointer.isConnector()) appendCommands(menu, {EditorCommand::ShowAtPort});
  appendCommands(menu, {SEPARATOR, EditorCommand::Arrange, SEPARATOR, EditorCommand::Hide, EditorCommand::Delete});
  processNodeMenuCommand(showMenu(mDialog, menu));
}

// False means that no command ran for the id; then nothing is redrawn and the dialog hears
// nothing.
bool NodeSystemUi::processNodeMenuCommand(Int32 id) {
  if (!mCommands.run(id)) return false;
  Redraw();
  mDialog.selectedNodeChanged(MaterialNodeSystemDialog::SelectionChangeFlag::NotInHistory);
  return true;
}

}
