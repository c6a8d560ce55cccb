/*
 * Feeds a tree view with the materials of a document and the shaders below them, and passes what
 * the user picks to the dialog. The view walks the rows through GetFirst, GetDown and GetNext,
 * which read the document directly; the class itself stores just the opened nodes and whether the
 * last input came from the mouse. Each callback receives its row as item and the dialog as user.
 * The dialog decides what is active and what may be selected.
 */
#include "gui/ShaderSelectTree.h"

#include <memory>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"
#include "cinema/Icons.h"
#include "cinema/NodeTypes.h"
#include "dialogs/ShaderSelectDialog.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

namespace {

// The casts are unchecked: rows have to be nodes of the document, and the user data has to be the
// dialog.
BaseList2D& getNode(void* item) { return *static_cast<BaseList2D*>(item); }
ShaderSelectDialog& getDialog(void* user) { return *static_cast<ShaderSelectDialog*>(user); }

}

void ShaderSelectTree::openWholePath(BaseShader& shader) {
  // Climbs from the shader through its owners and stops below the document. The shader itself is
  // opened too.
  for (BaseList2D* node = &shader; node && !node->IsInstanceOf(NodeType::Document); node = getOwner(*node))
    mOpened.insert(node);
}

// --- Rows

void* ShaderSelectTree::GetFirst(void* root, void*) {
  return root ? static_cast<BaseDocument*>(root)->GetFirstMaterial() : nullptr;
}

void* ShaderSelectTree::GetDown(void*, void* user, void* item) {
  BaseList2D* owner = &getNode(item);
  // If the dialog does not allow shaders, a material has no rows below it.
  if (owner->IsInstanceOf(NodeType::Material))
    return getDialog(user).isEntityAllowed(ShaderSelectDialog::Entity::Shaders) ? owner->GetFirstShader() : nullptr;
  // An instance shows its texture as its own.
  if (SharedShader const* const shared = SharedShader::cast(owner)) owner = shared->getSubshader();
  // A shared shader without a texture has no rows below it.
  if (!owner) return nullptr;
  // Starts with the children if there are any; GetNext goes on to the shaders after the last
  // child.
  return owner->GetDown() ? owner->GetDown() : owner->GetFirstShader();
}

// Children come before the shaders of the list.
void* ShaderSelectTree::GetNext(void*, void*, void* item) {
  BaseList2D const& node = getNode(item);
  // For a node with the children A and B and the shaders S and T the rows are A, B, S, T. B has no
  // next, so its parent's first shader follows; T has neither a next nor a parent above it, which
  // ends the rows.
  if (node.GetNext()) return node.GetNext();
  return node.GetUp() ? static_cast<BaseList2D*>(node.GetUp())->GetFirstShader() : nullptr;
}

::String ShaderSelectTree::GetName(void*, void*, void* item) { return getTitle(getNode(item)); }
// The address tells rows apart even if their names are equal.
Int64 ShaderSelectTree::GetId(void*, void*, void* item) { return reinterpret_cast<Int64>(item); }
Bool ShaderSelectTree::IsOpened(void*, void*, void* item) { return mOpened.contains(&getNode(item)); }
void ShaderSelectTree::Open(void*, void*, void* item, Bool on) {
  // insert and erase return different types, and the casts to void let both stand in one
  // conditional expression.
  on ? void(mOpened.insert(&getNode(item))) : void(mOpened.erase(&getNode(item)));
}

// --- Looks

Int32 ShaderSelectTree::GetColumnWidth(void* root, void* user, void* item, Int32 column, GeUserArea* area) {
  // As wide as the text is high, which leaves room for a small square picture.
  return column == PreviewColumn ? area->FontHeight()
                                 : TreeViewFunctions::GetColumnWidth(root, user, item, column, area);
}

void ShaderSelectTree::GetColors(void*, void* user, void* item, GeData* normal, GeData* selected) {
  // Nodes that are active in the dialog keep the colours that the view passed in.
  if (getDialog(user).isNodeActive(getNode(item))) return;
  *normal = GeData(GuiColor::Disabled);
  *selected = GeData(GuiColor::SelectedDisabled);
}

BaseBitmap const* ShaderSelectTree::findPicture(BaseList2D& node, BaseBitmap* rendered, int side) {
  if (node.IsInstanceOf(NodeType::Material)) return static_cast<BaseMaterial&>(node).GetPreview(0);
  // Whatever is not a material is treated as a shader here. A bitmap that could not be allocated,
  // or a preview that was not rendered, gives null, and DrawCell then falls back to the icon.
  return rendered && renderShaderPreview(static_cast<BaseShader&>(node), *rendered, side, side) ? rendered : nullptr;
}

void ShaderSelectTree::DrawCell(void*, void*, void* item, TreeCell const& cell) {
  constexpr Int32 PLAIN = 0, WITH_ALPHA = 257;
  // The largest square that fits, centred vertically: a cell 20 wide and 30 high at y 100 gets a
  // side of 20 at y 105.
  Int32 const side = std::min(cell.w, cell.h), y = cell.y + (cell.h - side) / 2;
  // Lives until the end of this call, because the picture drawn below may be this very bitmap.
  std::unique_ptr<BaseBitmap> const rendered(BaseBitmap::Alloc());
  NodeIcon icon;
  // The whole picture is scaled into the square, while an icon is just a part of its bitmap and
  // needs its own offset and size.
  if (BaseBitmap const* const picture = findPicture(getNode(item), rendered.get(), side))
    cell.area->PutBitmap(picture, cell.x, y, side, side, 0, 0, picture->GetWidth(), picture->GetHeight(), PLAIN);
  else if (getNode(item).GetIcon(&icon); icon.bmp)
    cell.area->PutBitmap(icon.bmp, cell.x, y, side, side, icon.x, icon.y, icon.w, icon.h, WITH_ALPHA);
}

// --- Choosing

Bool ShaderSelectTree::IsSelected(void*, void* user, void* item) {
  return getDialog(user).getSelectedNode() == &getNode(item);
}

void ShaderSelectTree::Select(void* root, void* user, void* item, Int32 mode) {
  constexpr Int32 ADD = 1;
  ShaderSelectDialog& dialog = getDialog(user);
  // No row, or a mode beyond adding, clears the selection of the dialog.
  if (!item || mode > ADD) return void(dialog.selectNode(nullptr));
  // Comes before the selection is tried, so a node that cannot be chosen is previewed as well.
  dialog.updatePreview(getNode(item));
  // What cannot be chosen is on the way to something else.
  if (!dialog.selectNode(&getNode(item)) && mIsMouseUsed) Open(root, user, item, !IsOpened(root, user, item));
}

Bool ShaderSelectTree::DoubleClick(void*, void* user, void* item, Int32) {
  ShaderSelectDialog& dialog = getDialog(user);
  dialog.updatePreview(getNode(item));
  // Confirms only what the dialog accepts; a double click on another row just updates the preview.
  if (dialog.selectNode(&getNode(item))) dialog.confirmSelection();
  return true;
}

Int32 ShaderSelectTree::GetDragType(void*, void*, void*) { return -1; }
void ShaderSelectTree::CreateContextMenu(void*, void*, void*, Int32, BaseContainer&) {}

// Enter and Escape are the window's, as its buttons.
Bool ShaderSelectTree::InputEvent(void*, void*, GeUserArea*, BaseContainer const& msg) {
  constexpr Int32 RIGHT_BUTTON = 2;
  Int32 const channel = msg.GetInt32(FourCC("ipca"));
  // Remembered for Select, where a click on a row that cannot be chosen opens or closes it, but
  // moving onto it with the keys does not.
  mIsMouseUsed = msg.GetInt32(FourCC("ipdv")) == FourCC("mous");
  return mIsMouseUsed ? channel == RIGHT_BUTTON : channel == Key::Enter || channel == Key::Escape;
}

}
