#pragma once

#include <unordered_set>

#include "cinema/TreeView.h"

namespace Kestal::Nubrix {

// The materials of a document with their shaders below them. Root: the document; user data: the ShaderSelectDialog.
class ShaderSelectTree final : public TreeViewFunctions {
 public:
  static constexpr Int32 PreviewColumn = 1008, NameColumn = 1007;

  void openWholePath(BaseShader&);  // so that it can be seen
  // Of a material the host's, a shader's is made in `rendered`. Null: it has none yet.
  static BaseBitmap const* findPicture(BaseList2D&, BaseBitmap* rendered, int side);

  void* GetFirst(void* root, void* user) override;
  void* GetDown(void* root, void* user, void* item) override;
  void* GetNext(void* root, void* user, void* item) override;
  Int32 GetColumnWidth(void* root, void* user, void* item, Int32 column, GeUserArea* area) override;
  void GetColors(void* root, void* user, void* item, GeData* normal, GeData* selected) override;
  void DrawCell(void* root, void* user, void* item, TreeCell const& cell) override;
  Bool IsSelected(void* root, void* user, void* item) override;
  void Select(void* root, void* user, void* item, Int32 mode) override;
  Bool IsOpened(void* root, void* user, void* item) override;
  void Open(void* root, void* user, void* item, Bool on) override;
  ::String GetName(void* root, void* user, void* item) override;
  Int64 GetId(void* root, void* user, void* item) override;
  Int32 GetDragType(void* root, void* user, void* item) override;
  void CreateContextMenu(void* root, void* user, void* item, Int32 column, BaseContainer& menu) override;
  Bool InputEvent(void* root, void* user, GeUserArea* area, BaseContainer const& msg) override;
  Bool DoubleClick(void* root, void* user, void* item, Int32 column) override;

 private:
  std::unordered_set<BaseList2D const*> mOpened;
  bool mIsMouseUsed = false;  // not the keys
};

}
