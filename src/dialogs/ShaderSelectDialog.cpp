/*
 * Runs a modal window with a tree of materials and shaders beside a preview, and returns the node
 * that was confirmed. The tree gets this dialog as its user data and can call back to select,
 * confirm and preview. The selection is a link kept here, and the Ok button is enabled to match
 * it.
 */
#include "dialogs/ShaderSelectDialog.h"

#include <memory>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/Icons.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/ShaderTree.h"

namespace Kestal::Nubrix {

namespace {

// Ok and Cancel are 1 and 2, so they serve both as gadget ids and as bits: AddOkCancel gets 3 for
// the two.
enum Gadget : Int32 { Ok = 1, Cancel, Columns = 1000, Rows, TreeView, Preview, PreviewPanel, NamePanel, Name };
constexpr Int32 FILL = BFH_SCALEFIT | BFV_SCALEFIT;
constexpr int PREVIEW_SIDE = 256;

}

BaseList2D* ShaderSelectDialog::executeModal(BaseDocument& document, Flags<Entity> entities, BaseShader* current,
                                             Function<bool(BaseList2D*)> const& filter) {
  constexpr Int32 MODAL_RESIZABLE = 11, NO_PLUGIN = 0, CENTRED = -2;
  ShaderSelectDialog dialog(document, entities, current, filter);
  dialog.Open(MODAL_RESIZABLE, NO_PLUGIN, CENTRED, CENTRED, 800, 600);
  // The selection outlives a cancelled window, so the flag decides whether it counts.
  return dialog.mIsConfirmed ? dialog.getSelectedNode() : nullptr;
}

ShaderSelectDialog::ShaderSelectDialog(BaseDocument& document, Flags<Entity> entities, BaseShader* current,
                                       Function<bool(BaseList2D*)> const& filter)
    : mDocument(document), mEntities(entities), mFilter(filter) {
  // A node of another document, or one that the filter refuses, is ignored. The window is not open
  // yet, which is why CreateLayout sets the state of Ok again.
  if (current && current->GetDocument() == &document && selectNode(current)) mTree.openWholePath(*current);
}

bool ShaderSelectDialog::isNodeActive(BaseList2D& node) const {
  bool const isAllowed = (node.IsInstanceOf(NodeType::Shader) && isEntityAllowed(Entity::Shaders)) ||
                         (node.IsInstanceOf(NodeType::Material) && isEntityAllowed(Entity::Materials));
  // The kind is checked first, so the filter sees only nodes of an allowed kind.
  return isAllowed && (!mFilter || mFilter(&node));
}

bool ShaderSelectDialog::selectNode(BaseList2D* node) {
  bool const isPossible = node && isNodeActive(*node);
  // A refused node also clears the earlier choice, so Ok cannot confirm something the user has
  // moved away from.
  mSelected.SetLink(isPossible ? node : nullptr);
  Enable(Ok, isPossible);
  return isPossible;
}

void ShaderSelectDialog::confirmSelection() {
  mIsConfirmed = true;
  Close();
}

// --- The window

Bool ShaderSelectDialog::CreateLayout() {
  bool const onlyShaders = !isEntityAllowed(Entity::Materials), onlyMaterials = !isEntityAllowed(Entity::Shaders);
  // The two are equal when both kinds are allowed or neither is; both cases get the general title.
  SetTitle(onlyShaders == onlyMaterials ? "Select material or shader"
           : onlyShaders                ? "Select shader"
                                        : "Select material");
  BeginGroup(Rows, FILL, 1, 3);
  BeginGroup(Columns, FILL, 3, 1);
  BaseContainer settings, columns;
  for (Int32 const key : {FourCC("tvab"), FourCC("tver"), FourCC("tvck"), FourCC("tvnm")}) settings.SetBool(key, true);
  auto* const tree =
      static_cast<TreeViewGui*>(AddGui(TreeView, GuiId::TreeView, {}, FILL, GuiPixels(285), GuiPixels(200), settings));
  // Without the tree there is nothing to choose from, so the layout fails as a whole.
  if (!tree) return false;
  columns.SetInt32(ShaderSelectTree::PreviewColumn, FourCC("user"));
  columns.SetInt32(ShaderSelectTree::NameColumn, FourCC("tree"));
  tree->SetColumns(columns);
  tree->Show(&mDocument, &mTree, this);
  AddLineV();
  createShaderGuiGroup();
  EndGroup();
  AddLineH();
  AddOkCancel(Ok | Cancel);
  EndGroup();

  BaseList2D* const selected = getSelectedNode();
  Enable(Ok, selected);
  // A node given at the start gets its preview here, because its gadgets did not exist in the
  // constructor.
  if (selected) updatePreview(*selected);
  return true;
}

void ShaderSelectDialog::createShaderGuiGroup() {
  BeginGroup(PreviewPanel, BFV_TOP, 1, 2);
  BeginGroup(NamePanel, BFH_SCALEFIT, 1, 1);
  SetPadding(5, 10, 5, 0);
  AddLabel(Name, BFH_SCALEFIT, {});
  EndGroup();
  BaseContainer settings;
  settings.SetInt32(FourCC("size"), PREVIEW_SIDE);
  AddGui(Preview, GuiId::BitmapButton, {}, 0, 0, 0, settings);
  EndGroup();
}

void ShaderSelectDialog::updatePreview(BaseList2D& node) {
  auto* const shown = static_cast<BitmapButtonGui*>(FindGui(Preview, GuiId::BitmapButton));
  if (!shown) return;
  // Handed to findPicture to draw into. It lives until the end of the method, as the picture found
  // may be this very bitmap.
  std::unique_ptr<BaseBitmap> const rendered(BaseBitmap::Alloc());
  NodeIcon icon;
  node.GetIcon(&icon);
  BaseBitmap const* const picture = ShaderSelectTree::findPicture(node, rendered.get(), PREVIEW_SIDE);
  // A node without a picture shows its icon instead.
  picture ? shown->SetImage(picture) : shown->SetImage(icon);
  PutText(Name, getTitle(node));
}

Bool ShaderSelectDialog::Command(Int32 id, BaseContainer const&) {
  // With nothing chosen, Ok only moves the focus to the tree and the window stays open.
  if (id == Ok)
    getSelectedNode() ? confirmSelection() : void(Focus(TreeView));
  else if (id == Cancel)
    Close();
  return id == Ok || id == Cancel;
}

}
