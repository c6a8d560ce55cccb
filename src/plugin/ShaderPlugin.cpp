/*
 * Makes one map from a shader's parameters and serves it to two callers. When the core initialises
 * the shader, InitRender finds a BuildShaderData in the volume data, fills mEvaluator, and Output
 * evaluates that in the core's shading context. When the host does, the same makeMap runs on
 * inputs that initialise the linked shaders for sampling, and Output reads mExternalMap.
 * FreeRender drops both results and releases the linked shaders that were initialised on the way.
 */
#include "plugin/ShaderPlugin.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/Colour.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/VolumeData.h"
#include "gui/ExtendedDescription.h"
#include "materials/maps/C4DPreviewMap.h"
#include "materials/maps/SimpleMaps.h"
#include "nubrix/utils/VDPool.h"
#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

using namespace Kestal::Nubrix;

Kestal::StaticStack<int, 32> BaseNubrixShader::registeredShaders;
Kestal::StaticStack<BaseNubrixShaderReplacement*, 32> BaseNubrixShaderReplacement::replacements;

namespace {

BaseShader* toShader(C4DAtom* atom) {
  return atom && atom->IsInstanceOf(NodeType::Shader) ? static_cast<BaseShader*>(atom) : nullptr;
}

}

// Asks the material pool, for a render.
class BaseNubrixShader::CoreInputs final : public Inputs {
 public:
  CoreInputs(BaseContainer const& parameters, BuildShaderData const& request) : Inputs(parameters, request) {}
  // The flags given here replace those of the request, whereas getParts adds its own to them.
  Kestal::ColorOrMap getTexture(Int32 linkId, Kestal::Flags<ShaderFlag> flags) override {
    BaseList2D* const texture = parameters.GetLink(linkId, request.document, NodeType::Shader);
    if (!texture) return {};
    return Kestal::ColorOrMap(
        request.pool->getShader(static_cast<BaseShader*>(texture), request.thread, flags, request.properties));
  }
  C4DColorMixedMapSlot getParts(ColorMapIdSet const& ids, Kestal::Flags<ShaderFlag> more) override {
    return {*request.pool, parameters, ids, request.flags | more, request.thread, request.properties};
  }
};

// Lets the host sample the textures, for its previews.
class BaseNubrixShader::HostInputs final : public Inputs {
 public:
  HostInputs(BaseNubrixShader& plugin, BaseShader& shader, InitRenderStruct const& init)
      : Inputs(*shader.GetDataInstance(), {.document = init.document}), mPlugin(plugin), mShader(shader), mInit(init) {}

  Kestal::ColorOrMap getTexture(Int32 linkId, Kestal::Flags<ShaderFlag>) override {
    if (!parameters.GetLink(linkId, mInit.document, NodeType::Shader)) return {};
    BaseShader* const texture = mPlugin.initializeSubshader(&mShader, linkId, mInit);
    // An empty link has returned above and is no failure. Only a linked texture that cannot be
    // initialised counts, which initializeExternalRender asks about after the map is made.
    mHasFailed |= !texture;
    if (!texture) return {};
    return Kestal::ColorOrMap(Kestal::makeEntity<ExternalColorMixMap>(texture, MixInfo()));
  }
  C4DColorMixedMapSlot getParts(ColorMapIdSet const& ids, Kestal::Flags<ShaderFlag> more) override {
    // Colours are converted only when the render uses display colours and this input is not asked
    // for plain numbers.
    C4DColorMixedMapSlot slot(parameters, ids, !more.has(ShaderFlag::NoColorConversion) && hasDisplayColors(mInit));
    slot.mMap = getTexture(ids.shaderId, more).map;
    slot.switchSlotType(ids.slotType);
    return slot;
  }
  bool hasFailed() const { return mHasFailed; }

 private:
  BaseNubrixShader& mPlugin;
  BaseShader& mShader;
  InitRenderStruct const& mInit;
  bool mHasFailed = false;
};

bool BaseNubrixShader::isNubrixShaderPluginId(int id) {
  return std::ranges::find(registeredShaders, id) != registeredShaders.end();
}
bool BaseNubrixShader::isNubrixShader(BaseShader* shader) {
  return shader && isNubrixShaderPluginId(shader->GetType());
}
bool BaseNubrixShader::isNubrixShader(C4DAtom* atom) { return isNubrixShader(toShader(atom)); }
BaseNubrixShader* BaseNubrixShader::nubrixShaderCast(BaseShader* shader) {
  // The id has to be checked before the cast: GetNodeData does not tell foreign node data from
  // ours, and registerShader lists ids only for classes built on this base.
  return isNubrixShader(shader) ? shader->GetNodeData<BaseNubrixShader>() : nullptr;
}
BaseNubrixShader* BaseNubrixShader::nubrixShaderCast(C4DAtom* atom) { return nubrixShaderCast(toShader(atom)); }

BaseNubrixShaderReplacement* BaseNubrixShaderReplacement::findReplacement(BaseShader* shader,
                                                                          MapProperties properties) {
  // The first registered replacement that accepts the shader wins, so the order of registration
  // decides between two that both could.
  auto const found = std::ranges::find_if(replacements, [&](auto* r) { return r->canReplace(shader, properties); });
  return found == replacements.end() ? nullptr : *found;
}

int BaseNubrixShader::defaultSubshaderId() const { return -1; }
Int32 BaseNubrixShader::GetRenderInfo(BaseShader*) { return 0; }

Bool BaseNubrixShader::Message(GeListNode* node, Int32 type, void* data) {
  // The default of -1 skips this, so a shader without such a texture leaves the message to the
  // base class.
  if (type == NodeMessage::InitialChannel && defaultSubshaderId() > 0)
    HandleInitialChannel(node, defaultSubshaderId(), type, data);
  return ShaderData::Message(node, type, data);
}

Bool BaseNubrixShader::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!description->LoadDescription(node->GetType())) return false;
  handleExtendedDescription(description);
  // Tells the host that the description has been filled in; it is set only after LoadDescription
  // has succeeded.
  flags |= DESCFLAGS_DESC::Loaded;
  return ShaderData::GetDDescription(node, description, flags);
}

// --- Rendering

BaseNubrixShader::BuildShaderData* BaseNubrixShader::getInitData(InitRenderStruct const& init) {
  // customData is an untyped pointer, and the mark is what tells its type. It must be compared
  // before the cast, for other callers put other data there.
  bool const isForCore = init.document && init.vd && init.vd->customId == CORE_BUILD_MARK;
  return isForCore ? static_cast<BuildShaderData*>(init.vd->customData) : nullptr;
}

Kestal::EntityHolder<Kestal::IMap> BaseNubrixShader::buildMap(BuildShaderData const& request) {
  auto* const shader = static_cast<BaseShader*>(GetNode());
  if (!shader) return {};
  // A copy, because the caller's request is const and may serve other shaders too.
  BuildShaderData own = request;
  if (takesColors()) {
    // Replaces all flags of the request, so that its inputs are read as colours even where the map
    // itself is wanted for amounts.
    own.flags = ShaderFlag::InitializeShader;
    // Below a displacement there still is no geometry to look at.
    own.properties.bits &= MapProperties::Standard | MapProperties::Displacement;
  }
  // The inputs copy the request, so changes to it must be made before this line to have any
  // effect.
  CoreInputs inputs(*shader->GetDataInstance(), own);
  return makeMap(inputs);
}

Int32 BaseNubrixShader::initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) {
  HostInputs inputs(*this, *shader, init);
  auto const map = makeMap(inputs);
  // Asked before the test for a map: a texture that failed gives NotReady, even if makeMap
  // returned nothing because of it.
  if (inputs.hasFailed() && needsTexture()) return InitRenderResult::NotReady;
  if (!map) return InitRenderResult::NodeMissing;
  using Flag = C4DPreviewShadeContext::Flag;
  Kestal::Flags<Flag> flags;
  if (looksAtSurface()) flags = Kestal::Flags(Flag::IsolatedMap) | Flag::HostVolumeData;
  mExternalMap = Kestal::makeEntity<C4DPreviewMap>(map, flags);
  return InitRenderResult::Ok;
}

void BaseNubrixShader::prepareForCore(BuildShaderData const& request) {
  // Keeps a map that is already there. Whoever wants a new one must clear mEvaluator.map first, as
  // InitRender does.
  if (!mEvaluator.map) mEvaluator = Kestal::ColorOrMap::Evaluator(Kestal::ColorOrMap(buildMap(request)));
}

Int32 BaseNubrixShader::InitRender(BaseShader* shader, InitRenderStruct const& init) {
  mExternalMap = {};
  if (BuildShaderData const* const data = getInitData(init)) {
    mEvaluator.map = {};
    prepareForCore(*data);
    return InitRenderResult::Ok;
  }
  if (Int32 const result = initializeExternalRender(shader, init); result != InitRenderResult::Ok) return result;
  // An override of initializeExternalRender may fill just mEvaluator. Its map then serves the host
  // if it is of the kind that can be sampled; otherwise the pointer stays null and Output gives
  // black.
  if (!mExternalMap) mExternalMap = Kestal::dynamicPointerCast<AbstractCinemaMap>(mEvaluator.map);
  return InitRenderResult::Ok;
}

Vector BaseNubrixShader::Output(BaseShader*, ChannelData* data) {
  // The marker is compared before customData is cast. Without it, or without a shade context, the
  // host is asking and the external map answers.
  if (data->vd && data->vd->customId == VolumeDataContext::MARKER && data->vd->customData) {
    auto const& context = *static_cast<VolumeDataContext*>(data->vd->customData);
    if (context.shadeContext) {
      Kestal::RgbAlpha const color = mEvaluator.evalColor(*context.shadeContext, context.mapCache);
      return {color.r, color.g, color.b};
    }
  }
  return mExternalMap ? mExternalMap->evalOutput(*data) : Vector();
}

void BaseNubrixShader::FreeRender(BaseShader*) {
  for (Subshader const& subshader : mSubshaders)
    if (subshader.link.ForceGetLink() == subshader.shader) subshader.shader->FreeRender();
  mSubshaders = {};
  mEvaluator = Kestal::ColorOrMap::Evaluator(Kestal::ColorOrMap());
  mExternalMap = {};
}

BaseShader* BaseNubrixShader::initializeSubshader(BaseShader* shader, int id, InitRenderStruct const& init) {
  BaseContainer const* const container = shader ? shader->GetDataInstance() : nullptr;
  auto* const subshader =
      container ? static_cast<BaseShader*>(container->GetLink(id, init.document, NodeType::Shader)) : nullptr;
  if (!subshader) return nullptr;
  if (subshader->InitRender(init) != InitRenderResult::Ok) return nullptr;
  // Recorded only after InitRender succeeded, so that FreeRender releases just what was
  // initialised. A shader linked in two slots is initialised twice, gets two entries and is
  // released twice.
  mSubshaders.push_back({subshader, {}});
  mSubshaders.back().link.SetLink(subshader);
  return subshader;
}

Kestal::EntityHolder<ExternalColorMixMap> BaseNubrixShader::initializeExternalMixBlock(BaseShader* shader,
                                                                                       InitRenderStruct const& init,
                                                                                       ColorMapIdSet const& ids) {
  C4DColorMixedMapSlot const slot(*shader->GetDataInstance(), ids, hasDisplayColors(init));
  BaseShader* const texture = initializeSubshader(shader, ids.shaderId, init);
  auto [scale, offset] = slot.getArithmetic();
  if (!texture) {
    // Without a texture the mix becomes a constant: colour (0.5, 0.2, 0.2) with multiplier 2 gives
    // the offset (1, 0.4, 0.4).
    scale = {1, 1, 1};
    offset = slot.mColor * slot.mMultiplier;
  }
  // The fourth components, offset 0 and scale 1, leave alpha as it is.
  MixInfo const mix{
      {offset.r, offset.g, offset.b, 0}, {scale.r, scale.g, scale.b, 1}, offset.getMean(), scale.getMean()};
  return Kestal::makeEntity<ExternalColorMixMap>(texture, mix);
}
