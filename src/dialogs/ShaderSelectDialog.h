#pragma once

#include "cinema/BaseShader.h"
#include "cinema/GeDialog.h"
#include "foundation/Function.h"
#include "gui/ShaderSelectTree.h"

namespace Kestal::Nubrix {

// The window in which the user chooses a material or shader of the document.
class ShaderSelectDialog final : public GeDialog {
 public:
  enum class Entity : int { Shaders = 1, Materials = 2 };
  // Null: cancelled. `current` is chosen at first; what the filter refuses is grey. An empty one takes everything.
  static BaseList2D* executeModal(BaseDocument&, Flags<Entity>, BaseShader* current,
                                  Function<bool(BaseList2D*)> const& filter);

  // --- For the tree
  BaseList2D* getSelectedNode() const { return mSelected.ForceGetLink(); }
  bool isEntityAllowed(Entity entity) const { return mEntities.has(entity); }
  bool isNodeActive(BaseList2D&) const;  // it can be chosen
  bool selectNode(BaseList2D*);          // false: nothing is chosen now
  void confirmSelection();               // and closes
  void updatePreview(BaseList2D&);

  // --- Called by the host
  Bool CreateLayout() override;
  Bool Command(Int32 id, BaseContainer const&) override;

 private:
  ShaderSelectDialog(BaseDocument&, Flags<Entity>, BaseShader* current, Function<bool(BaseList2D*)> const& filter);
  void createShaderGuiGroup();

  BaseDocument& mDocument;
  Flags<Entity> mEntities;
  Function<bool(BaseList2D*)> mFilter;
  ShaderSelectTree mTree;
  BaseLink mSelected;
  bool mIsConfirmed = false;
};

}
