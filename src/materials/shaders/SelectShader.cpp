// Keeps several textures in one place and shows one of them.
#include "materials/utils/RadioButtonController.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/ConstantColorMap.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 Rows = 24020, Table = 24030, Selected = 24040;
// Both groups have the same step and start one apart, at 24100 and 24101. The switch and the
// texture of a row are therefore neighbours, and the ids of the two columns never meet. A further
// column needs a start of its own and the same step.
constexpr DescGeneratedIdGroup COLUMNS[] = {
    {24100, 10, 100, DataType::Switch, "NUBRIX_SELECT_SHADER_LAYER_SELECTED_", "Selected "},
    {24101, 10, 100, DataType::Link, "NUBRIX_SELECT_SHADER_LAYER_TEXTURE_", "Texture "}};
// References into the table, so that the controllers and the id lookup below cannot disagree with
// the columns shown.
constexpr DescGeneratedIdGroup const &Switch = COLUMNS[0], &Texture = COLUMNS[1];

class SelectShader final : public NubrixShaderPlugin<SelectShader, ShaderType::Select> {
 public:
  static constexpr Default DEFAULTS[] = {{Rows, 2}, {Selected, 0}};

  static Bool registerPlugin() { return registerShader("xnubrixselectshader", 0); }
  int defaultSubshaderId() const override {
    // The default texture follows the chosen row, and makeMap relies on that to find the one to
    // show. A negative index means that no row is chosen, and -1 is passed on as the id.
    int const row = mSwitches.getCurrentIndex(GetNode());
    return row < 0 ? -1 : Texture.getId(row);
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!NubrixShaderPlugin::GetDDescription(node, description, flags)) return false;
    // The table goes first, because the selection is limited on the description as the table
    // leaves it.
    mTable.handleGetDDescription(node, description, flags);
    mSwitches.limitSelection(node, *description);
    return true;
  }
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    mSwitches.handleGetDParameter(node, id, value, flags);
    return NubrixShaderPlugin::GetDParameter(node, id, value, flags);
  }
  Bool SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    mSwitches.handleSetDParameter(node, id, value, flags);
    return NubrixShaderPlugin::SetDParameter(node, id, value, flags);
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    ColorOrMap const texture = inputs.getTexture(defaultSubshaderId());
    // The caller gets a map in either case: an unlinked texture becomes a constant one.
    return texture.map ? texture.map : makeEntity<ConstantColorMap>();  // black
  }

 private:
  RadioButtonController const mSwitches{Selected, Rows, Switch, true};
  DynamicTableController const mTable{
      COLUMNS, {.fixed = Texture.count}, {.parameter = Rows}, Table, NodeSystemDisplayMode::All};
};

}

template<> void registerNode<ShaderType::Select>() { getPluginRegister().registerNubrixPlugin<SelectShader>(); }

}
