// Bends a surface by a texture of normals.
#include "cinema/BaseDocument.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/NormalMap.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/shaders/NormalParameters.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/ShaderMaps.h"
#include "tintora/NormalMap.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using namespace NormalParameter;

namespace {

// Images of normals are numbers, no colours for the eye. With `isUserEdit` it belongs to the undo step of that edit.
void readLinear(BaseList2D* texture, bool isUserEdit = false) {
  constexpr Int32 HOST_LINEAR = 1;
  if (!texture) return;
  // The host's bitmap shader and our own hold this setting under different ids and with their own
  // values; shaders of other kinds are left alone.
  bool const isOwn = texture->GetType() == ShaderType::Bitmap;
  if (!isOwn && texture->GetType() != NodeType::BitmapShader) return;
  Int32 const id = isOwn ? BitmapParameter::Gamma : HostBitmapParameter::Profile;
  Int32 const linear = isOwn ? Int32(BitmapParameter::Linear) : HOST_LINEAR;
  BaseContainer& c = *texture->GetDataInstance();
  // Already linear: no change, and no empty undo entry.
  if (c.GetInt32(id) == linear) return;
  // The state is recorded before the change. A texture that is in no document yet gets no undo.
  if (BaseDocument* const document = isUserEdit ? texture->GetDocument() : nullptr)
    document->AddUndo(UNDOTYPE::CHANGE_SMALL, texture);
  c.SetInt32(id, linear);
}

// One shader with three ways to the core: a map that can use host shaders for rendering, a plain
// core map for previews, and one for export. The texture is switched to linear where it comes in:
// when the parameter is set, on the channel message and on import. importShader is the way back
// from the core's map.
class NormalShader final : public NubrixShaderPlugin<NormalShader, ShaderType::Normal> {
 public:
  static constexpr Default DEFAULTS[] = {{Bump.value, 1.0}};

  static Bool registerPlugin() { return registerShader("xnormalshader", 0); }
  int defaultSubshaderId() const override { return Texture; }
  bool looksAtSurface() const override { return true; }

  Bool SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    bool const isUserEdit = Int32(flags) & Int32(DESCFLAGS_SET::UserInteraction);
    // Handled from the new value, before the base stores it. Calls without the interaction flag
    // change the texture with no undo entry.
    if (id[0].id == Texture) readLinear(value.GetLink(node->GetDocument()), isUserEdit);
    return NubrixShaderPlugin::SetDParameter(node, id, value, flags);
  }
  Bool Message(GeListNode* node, Int32 type, void* data) override {
    Bool const result = NubrixShaderPlugin::Message(node, type, data);
    if (type == NodeMessage::InitialChannel)
      readLinear(static_cast<BaseShader*>(node)->GetDataInstance()->GetLink(Texture, node->GetDocument()), true);
    return result;
  }
  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    if (id == FlipBlue) return c.GetInt32(Space) != 0;
    return BaseNubrixShader::isEnabled(id, c);
  }

  // Scenes that leave the host, and previews, have the core's map.
  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    // This test has to come first, as the next one looks into the pool and makeRenderedMap needs
    // it as well.
    if (!inputs.request.pool) return makePreviewMap(inputs);
    if (inputs.request.pool->getFlags().has(MaterialPool::Flag::ExportShaders)) return makeExportedMap(inputs);
    return makeRenderedMap(inputs);
  }
  static BaseShader* importShader(EntityHolder<Kestal::NormalMap> const&, BaseDocument*, ImportSettings const&);

 private:
  static EntityHolder<IMap> makeRenderedMap(Inputs&);
  static EntityHolder<IMap> makePreviewMap(Inputs&);
  EntityHolder<IMap> makeExportedMap(Inputs&) const;
};

EntityHolder<IMap> NormalShader::makeRenderedMap(Inputs& inputs) {
  BaseContainer const& c = inputs.parameters;
  NormalMap::NormalMapData data;
  data.space = c.GetInt32(Space);
  data.swap = c.GetBool(SwapRedGreen);
  // Takes texels from 0..1 to -1..1, as scale times value plus offset: 0.75 becomes 0.5, or -0.5
  // when flipped (1 - 2 * 0.75).
  auto const decode = [&](int channel, bool isFlipped) {
    data.offset[channel] = isFlipped ? 1 : -1;
    data.scale[channel] = isFlipped ? -2 : 2;
  };
  decode(0, c.GetBool(FlipRed));
  decode(1, c.GetBool(FlipGreen));
  if (data.space != NormalMap::NormalMapData::Tangent) decode(2, c.GetBool(FlipBlue));  // else taken as it is
  data.normals = ColorOrMap::Evaluator(inputs.getTexture(Texture, ShaderFlag::InitializeShader));
  data.bump = ColorOrMap::Evaluator(inputs.getTexture(Bump.texture, ShaderFlag::InitializeShader));
  data.bumpMultiplier = float(c.GetFloat(Bump.value, 1));
  return makeEntity<NormalMap>(*inputs.request.pool, data);
}

EntityHolder<IMap> NormalShader::makePreviewMap(Inputs& inputs) {
  BaseContainer const& c = inputs.parameters;
  auto const map = makeEntity<Kestal::NormalMap>();
  // Set only when there is a map: the default of a fresh core map is how importShader tells that
  // there is no texture.
  if (ColorOrMap const texture = inputs.getTexture(Texture); texture.map) map->data.normalMap = texture;
  map->data.flipR = bool(c.GetBool(FlipRed));
  map->data.flipG = bool(c.GetBool(FlipGreen));
  map->data.swapRg = bool(c.GetBool(SwapRedGreen));
  return map;
}

EntityHolder<IMap> NormalShader::makeExportedMap(Inputs& inputs) const {
  BaseContainer const& c = inputs.parameters;
  auto const map = makeEntity<Kestal::NormalMap>();
  // Other spaces give a warning and keep the default normals; the bump and the flips below are
  // still exported.
  if (c.GetInt32(Space) != NormalMap::NormalMapData::Tangent)
    reportWarning(describeShader(*static_cast<BaseShader*>(GetNode())) +
                  " is left flat: only normals in tangent space can be exported");
  else if (ColorOrMap const texture = inputs.getTexture(Texture, ShaderFlag::InitializeShader); texture.map)
    map->data.normalMap = texture;
  // Tells that the flips are already meant as the host means them; importShader then reads them
  // back without turning green or red.
  map->data.asInHost = true;
  map->data.swapRg = bool(c.GetBool(SwapRedGreen));
  map->data.flipR = bool(c.GetBool(FlipRed));
  map->data.flipG = bool(c.GetBool(FlipGreen));
  map->data.additionalBumpMap = inputs.getTexture(Bump.texture, ShaderFlag::InitializeShader);
  map->data.additionalBumpMultiplier = float(c.GetFloat(Bump.value, 1));
  return map;
}

BaseShader* NormalShader::importShader(EntityHolder<Kestal::NormalMap> const& map, BaseDocument* document,
                                       ImportSettings const& settings) {
  BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
  if (!shader) return nullptr;
  Kestal::NormalMap::NormalMapData const& data = map->data;
  // A fresh map shows what the core holds when no normals are set; if the normals equal that,
  // nothing is imported.
  ColorOrMap const normals = data.normalMap.get(), flat = makeEntity<Kestal::NormalMap>()->data.normalMap.get();
  BaseShader* const texture = normals == flat ? nullptr : MaterialImporter::importMap(normals, document, settings);
  if (texture) {
    linkShader(*shader, Texture, texture);
    // The images may lie deeper than the top shader, so the linear setting is tried on each one
    // visited. There is no undo, as this is an import and not a user's edit.
    for (Detail::C4DNodeIterator<BaseShader> each(texture, 1); each; ++each) readLinear(*each);
  }

  // The core's own V runs the other way, so what ends there is flipped once more: green, or red after the exchange.
  BaseContainer& c = *shader->GetDataInstance();
  bool const isSwapped = data.swapRg.get(), isTurned = !data.asInHost.get();
  c.SetBool(SwapRedGreen, isSwapped);
  // Unequal means that exactly one flip is left, as two cancel out. For a map in the core's own
  // sense without flips, green is flipped, or red instead after the exchange; if flipG was already
  // set and nothing is exchanged, green ends up unflipped.
  c.SetBool(FlipRed, data.flipR.get() != (isTurned && isSwapped));
  c.SetBool(FlipGreen, data.flipG.get() != (isTurned && !isSwapped));

  BumpData bump;
  bump.enabled = true;
  bump.map = data.additionalBumpMap.get();
  // The shader has a single strength, so both factors go into it: 0.5 and 2 give 1.
  bump.intensity = data.additionalBumpMultiplier.get() * data.finalMultiplier.get();
  importBumpSlot(*shader, document, settings, bump, 0, Bump.texture, Bump.value);
  return shader;
}

}

template<> void registerNode<ShaderType::Normal>() { getPluginRegister().registerNubrixPlugin<NormalShader>(); }

}
