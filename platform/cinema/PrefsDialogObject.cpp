/*
 * Registers pages of preferences, each as a node type with one node that is kept, and fills in
 * defaults for single values.
 */
#include "cinema/PrefsDialogObject.h"

#include "cinema/BaseList2D.h"
#include "cinema/Description.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/PrefsPage.h"

Bool PrefsDialogObject::InitValues(DescID const&, Description*) { return true; }
BaseList2D* PrefsDialogObject::GetMappedObject(Int32) { return nullptr; }

BaseList2D* PrefsDialogObject::Register(Int32 id, NodeAllocator alloc, String const& name, String const& description,
                                        Int32 parentPage, Int32 position) {
  if (!alloc || !PluginTable::IsFree(id, PluginType::PrefsPage)) return nullptr;
  if (!RegisterNodeType({.type = id,
                         .base = NodeType::ListNode,
                         .name = name,
                         .alloc = std::move(alloc),
                         .description = description}))
    return nullptr;

  // Its Init sets values that the plug-in reads while it starts, so the node is made now and kept.
  BaseList2D* const node = BaseList2D::Alloc(id);
  auto* const page = new PrefsPage{id, parentPage, position, node};
  // The node goes before its type, and the record last because both calls read it. The table gets
  // the same function for taking the page out later.
  auto const destroy = [page] {
    BaseList2D::Free(page->node);
    NodeCore::UnregisterNodeType(page->id);
    delete page;
  };
  if (!node) {
    destroy();
    return nullptr;
  }
  Bool const added =
      PluginTable::Add({.id = id, .type = PluginType::PrefsPage, .name = name, .structure = page, .destroy = destroy});
  return added ? node : nullptr;
}

// With a description, the preset becomes the default of that parameter and `values` is not
// touched. Without one, it is stored only where the container has no entry yet: a stored 5
// survives a preset of 3.
void PrefsDialogObject::InitPrefsValue(DescID const& id, GeData const& preset, Description* description,
                                       BaseContainer* values) {
  if (description) {
    DescID const* const single = description->GetSingleId();
    // A description that is being built for one parameter alone skips the others.
    if (single && !(*single == id)) return;
    if (BaseContainer* const entry = description->GetParameterI(id)) entry->SetData(DESC_DEFAULT, preset);
  } else if (values && values->GetType(id[0].id) == DataType::None) {
    values->SetData(id[0].id, preset);
  }
}
