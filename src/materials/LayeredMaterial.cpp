// Lays materials over each other, each where and as much as its amount or mask says.
#include "cinema/NodeTypes.h"
#include "legacy/Legacy.h"
#include "materials/LayeredMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/ChannelReader.h"
#include "materials/utils/ChannelWriter.h"
#include "materials/utils/SubmaterialImport.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

using namespace LayeredMaterialParameter;

namespace {

constexpr DescGeneratedIdGroup COLUMNS[] = {Enabled, Material, Amount, MaskEnabled, Mask};

class LayeredMaterial final : public NubrixMaterialPlugin<LayeredMaterial, MaterialType::Layered> {
 public:
  static Bool registerPlugin() { return registerMaterial("mnubrixlayeredmaterial", 1, 0x11); }

  Bool Init(GeListNode* node) override {
    BaseContainer* const c = getParameters(node);
    if (!c) return false;
    // Only the first layer gets an amount here. The others stay at 0, so isVisible() leaves them
    // out until they get an amount or a mask.
    c->SetFloat(Amount.firstId, 0.5);
    // Both switches start on in all ten rows, so a link is enough to bring a mask into play.
    // hasMask() reads its switch with no fallback and counts a missing one as off.
    for (int layer = 0; layer < LAYERS; ++layer)
      for (auto const* const column : {&Enabled, &MaskEnabled}) c->SetBool(column->getId(layer), true);
    return BaseNubrixMaterial::Init(node);
  }
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    Bool const read = BaseNubrixMaterial::Read(node, file, level);
    // The base has to load the values first, as the conversion works on what was stored. Files
    // written at level 1 skip it.
    if (level <= 0 && getParameters(node)) Legacy::convertMaterialPreviewOverride(*static_cast<BaseMaterial*>(node));
    return read;
  }
  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!BaseNubrixMaterial::GetDDescription(node, description, flags)) return false;
    mTable.handleGetDDescription(node, description, flags);
    return true;
  }

  // A mask takes the place of the amount.
  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // findRow() gives a row only for ids in the Amount column, so other ids go straight to the
    // base. With a mask on and linked in row 3, the amount of row 3 is disabled, while that of row
    // 4 still depends on its own mask.
    Optional<int> const layer = Amount.findRow(id);
    return !(layer && hasMask(c, *layer, getMaterial()->GetDocument())) && BaseNubrixMaterial::isEnabled(id, c);
  }

  bool isLinkAllowed(int id, BaseList2D& candidate) const override {
    return Mask.findRow(id) ? candidate.IsInstanceOf(NodeType::Shader) : canBeSubmaterial(candidate);
  }
  void getSubmaterials(SubmaterialList& list, bool enabledOnly) const override {
    BaseContainer const* const c = getParameters(getMaterial());
    if (!c) return;
    list.addLink(getMaterial(), Base);
    // With enabledOnly, layers that are switched off are skipped, but one with amount 0 is still
    // listed, as the amount is not looked at here.
    for (int layer = 0; layer < LAYERS; ++layer)
      if (!enabledOnly || isLayerOn(*c, layer)) list.addLink(getMaterial(), Material.getId(layer));
  }

  // Stacks the visible layers on the base from row 0 up and pairs the core material of each with
  // its amount. Without a base the lowest visible layer serves both as base and as layer: with
  // rows 0 and 2 visible, submaterials holds row 0, row 0 and row 2, and layers holds rows 0 and
  // 2.
  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    BaseDocument* const document = pool->getDocument();
    ChannelReader const channels(*pool, c, thread);
    RawMaterialData result;
    LayeredMtlData data;
    auto const setBase = [&](BaseMaterial* base) {
      data.baseMaterial = pool->getOrCreateMaterial(base, thread, MaterialFlag::Default);
      result.submaterials.push_back(base);
      result.visibility = pool->getMaterialVisibility(base);
    };

    if (BaseMaterial* const base = getSubmaterial(c, Base, document)) setBase(base);
    Stack<LayeredMtlData::MtlEntry> layers;
    for (int layer = 0; layer < LAYERS; ++layer) {
      BaseMaterial* const upper =
          isVisible(c, layer, document) ? getSubmaterial(c, Material.getId(layer), document) : nullptr;
      if (!upper) continue;
      // Empty here means that no base was set, as layers are added only after this test. With the
      // next line moved up, the data would be left without a base.
      if (result.submaterials.empty()) setBase(upper);  // the lowest layer stands for it
      result.submaterials.push_back(upper);
      // Id 0 stands for no mask, here and in importMaterial().
      Int32 const mask = c.GetBool(MaskEnabled.getId(layer), true) ? Mask.getId(layer) : 0;
      layers.push_back({pool->getOrCreateMaterial(upper, thread, MaterialFlag::Default),
                        channels.readNumber({Amount.getId(layer), mask})});
    }
    if (layers.empty()) return result;  // a link to the base, if there is one
    data.layers.setItems(layers);
    result.data = std::move(data);
    return result;
  }

  // Moved by the lowest material alone.
  DisplacementMaterialData buildDisplacement(BaseMaterial* material, MaterialPool* pool,
                                             BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    BaseMaterial* lowest = getSubmaterial(c, Base, pool->getDocument());
    for (int layer = 0; layer < LAYERS && !lowest; ++layer)
      if (isLayerOn(c, layer)) lowest = getSubmaterial(c, Material.getId(layer), pool->getDocument());
    return getSubmaterialDisplacement(lowest, *pool, thread);
  }

  // Two materials, the lowest ones, tell them all apart well enough.
  int bakeGlPreview(BaseMaterial& material, BaseDocument* document, ChannelBaker& baker, double weight) const override {
    BaseContainer const& c = *getParameters(&material);
    Stack<BaseMaterial*> shown;
    if (BaseMaterial* const base = getSubmaterial(c, Base, document)) shown.push_back(base);
    for (int layer = 0; layer < LAYERS && shown.size() < 2; ++layer)
      if (BaseMaterial* const upper =
              isLayerOn(c, layer) ? getSubmaterial(c, Material.getId(layer), document) : nullptr)
        shown.push_back(upper);
    if (shown.empty()) return addMaterialToBaker(document, baker, nullptr, weight);
    // The weight is split evenly: 0.6 over two materials gives 0.3 each, and one alone keeps 0.6.
    // The first result other than 0 ends the baking and goes to the caller.
    for (BaseMaterial* const part : shown)
      if (int const result = addMaterialToBaker(document, baker, part, weight / shown.size())) return result;
    return ChannelBaker::Done;
  }

  static BaseMaterial* importMaterial(EntityHolder<LayeredMtlHandle> const& handle, BaseDocument* document,
                                      ImportSettings const& settings) {
    // The holder frees the material on an early return; Release() at the end hands it to the
    // caller.
    AutoAlloc<BaseMaterial> material(MaterialType::Layered);
    if (!material) return nullptr;
    BaseContainer& c = *material->GetDataInstance();
    ChannelWriter const channels(*material, document, settings);
    SubmaterialImport submaterials(*material, document, settings);

    submaterials.link(Base, handle->data.baseMaterial.get());
    int layer = 0;
    for (auto const& [upper, amount] : handle->data.layers.get()) {
      // Tested before a layer is linked, so the ids stay inside the table. Of 12 layers, rows 0 to
      // 9 are filled, and the log names 12 and 10.
      if (layer == LAYERS) {
        logInfo("An imported layered material has %d layers; the first %d were kept",
                int(handle->data.layers.get().size()), LAYERS);
        break;
      }
      submaterials.link(Material.getId(layer), upper);
      channels.writeNumber({Amount.getId(layer), amount.map ? Mask.getId(layer) : 0}, amount);
      // Replaces the switch that Init() turned on, so a layer without a map goes by its amount
      // alone.
      c.SetBool(MaskEnabled.getId(layer), bool(amount.map));
      ++layer;
    }
    return material.Release();
  }

 private:
  static bool isLayerOn(BaseContainer const& c, int layer) { return c.GetBool(Enabled.getId(layer), true); }
  // Needs both the switch and a link to a shader; a link to another kind of node comes back as
  // null and counts as no mask.
  static bool hasMask(BaseContainer const& c, int layer, BaseDocument* document) {
    return c.GetBool(MaskEnabled.getId(layer)) && c.GetLink(Mask.getId(layer), document, NodeType::Shader);
  }
  // A mask shows a layer whatever its amount says.
  static bool isVisible(BaseContainer const& c, int layer, BaseDocument* document) {
    return isLayerOn(c, layer) && (c.GetFloat(Amount.getId(layer)) > 0 || hasMask(c, layer, document));
  }

  DynamicTableController const mTable{
      COLUMNS, {.fixed = LAYERS}, {.fixed = LAYERS}, Table, NodeSystemDisplayMode::Used};
};

}

template<> void registerNode<MaterialType::Layered>() { getPluginRegister().registerNubrixPlugin<LayeredMaterial>(); }

}
