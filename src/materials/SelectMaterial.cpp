// Keeps several materials in one place and shows one of them.
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/RadioButtonController.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 Rows = 23020, Table = 23030, Selected = 23040;
constexpr DescGeneratedIdGroup COLUMNS[] = {
    {23100, 10, 100, DataType::Switch, "NUBRIX_SELECT_MTL_COLUMN_SELECTED_", "Selected "},
    {23101, 10, 100, DataType::Link, "NUBRIX_SELECT_MTL_COLUMN_MATERIAL_", "Material "}};
// Names for the entries of COLUMNS by position; if the columns change places, these indices must
// follow.
constexpr DescGeneratedIdGroup const &Switch = COLUMNS[0], &Material = COLUMNS[1];

// The choice is one number in Selected, which mSwitches presents as a column of switches with one
// of them on. Rendering, displacement and preview all ask getSelectedId for the link that belongs
// to it and pass on what that material gives.
class SelectMaterial final : public NubrixMaterialPlugin<SelectMaterial, MaterialType::Select> {
 public:
  // Starts with two rows, the first of them selected.
  static constexpr Default DEFAULTS[] = {{Rows, 2}, {Selected, 0}};

  static Bool registerPlugin() { return registerMaterial("mnubrixselectmaterial", 0, 0x11); }

  // The order matters: the base class loads the description, the table adds its rows to it, and
  // only then is the selection limited. If loading fails, nothing is added.
  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!BaseNubrixMaterial::GetDDescription(node, description, flags)) return false;
    mTable.handleGetDDescription(node, description, flags);
    mSwitches.limitSelection(node, *description);
    return true;
  }
  // The switches come first, so the base class already gets the value and flags as they leave
  // them. Setting works in the same order.
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    mSwitches.handleGetDParameter(node, id, value, flags);
    return BaseNubrixMaterial::GetDParameter(node, id, value, flags);
  }
  Bool SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    mSwitches.handleSetDParameter(node, id, value, flags);
    return BaseNubrixMaterial::SetDParameter(node, id, value, flags);
  }

  void getSubmaterials(SubmaterialList& list, bool selectedOnly) const override {
    if (selectedOnly) return list.addLink(getMaterial(), getSelectedId());
    // Goes through all rows the table can have, not just the number in Rows, so links in rows that
    // are not shown are listed as well.
    for (int row = 0; row < Material.count; ++row) list.addLink(getMaterial(), Material.getId(row));
  }

  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    RawMaterialData result;
    BaseMaterial* const selected = getSelected(*material, pool->getDocument());
    // With nothing linked in the chosen row the result stays empty, without data or submaterials.
    if (!selected) return result;
    result.submaterials.push_back(selected);
    pool->getOrCreateMaterialSlot(selected, thread);
    // Visibility is that of the chosen material, asked for once the pool has a slot for it. This
    // material adds no data of its own.
    result.visibility = pool->getMaterialVisibility(selected);
    return result;
  }
  DisplacementMaterialData buildDisplacement(BaseMaterial* material, MaterialPool* pool,
                                             BaseThread* thread) const override {
    return getSubmaterialDisplacement(getSelected(*material, pool->getDocument()), *pool, thread);
  }

  int bakeGlPreview(BaseMaterial& material, BaseDocument* document, ChannelBaker& baker, double weight) const override {
    return addMaterialToBaker(document, baker, getSelected(material, document), weight);
  }

 private:
  // From the selected index to the row's link: index 0 gives the link in the first row.
  Int32 getSelectedId() const { return Material.getId(mSwitches.getCurrentIndex(GetNode())); }
  // The index comes from the plugin's own node and the links from the material passed in, so
  // callers must pass the material that this plugin belongs to.
  BaseMaterial* getSelected(BaseMaterial& material, BaseDocument* document) const {
    return getSubmaterial(*getParameters(&material), getSelectedId(), document);
  }

  RadioButtonController const mSwitches{Selected, Rows, Switch, true};
  // The table is laid out for as many rows as the Material column has ids, and Rows is the
  // parameter that goes with it.
  DynamicTableController const mTable{
      COLUMNS, {.fixed = Material.count}, {.parameter = Rows}, Table, NodeSystemDisplayMode::All};
};

}

template<> void registerNode<MaterialType::Select>() { getPluginRegister().registerNubrixPlugin<SelectMaterial>(); }

}
