#include "plugin/ShaderPlugin.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/Colour.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/VolumeData.h"
#include "conversion/Converter.h"
#include "gui/ExtendedDescription.h"
#include "materials/maps/SimpleMaps.h"
#include "nubrix/utils/VDPool.h"
#include "utils/ColorSpace.h"

using namespace Kestal::Nubrix;

Kestal::StaticStack<int, 32> BaseNubrixShader::registeredShaders;
Kestal::StaticStack<BaseNubrixShaderReplacement*, 32> BaseNubrixShaderReplacement::replacements;

namespace {

BaseShader* toShader(C4DAtom* atom) {
  return atom && atom->IsInstanceOf(NodeType::Shader) ? static_cast<BaseShader*>(atom) : nullptr;
}

float getMean(::Vector const& v) { return (float(v.x) + float(v.y) + float(v.z)) / 3; }
Kestal::Float4 toFloat4(::Vector const& v, float last) { return {float(v.x), float(v.y), float(v.z), last}; }

// texture x scale + offset, for a colour mixed with a texture by an amount
struct Mix {
  ::Vector scale{1, 1, 1}, offset;
};
Mix getMix(Int32 mode, double amount, ::Vector const& colour) {
  enum { Normal, Add, Subtract, Multiply, MultiplyPartly };
  ::Vector const uniform(amount, amount, amount);
  switch (mode) {
    case Normal:
      return {uniform, colour * (1 - amount)};
    case Add:
      return {uniform, colour};
    case Subtract:
      return {{1, 1, 1}, colour * -amount};
    case Multiply:
      return {colour * amount, {}};
    case MultiplyPartly:
      return {colour * amount, colour * (1 - amount)};
  }
  return {};
}

}

bool BaseNubrixShader::isNubrixShaderPluginId(int id) {
  return std::ranges::find(registeredShaders, id) != registeredShaders.end();
}
bool BaseNubrixShader::isNubrixShader(BaseShader* shader) {
  return shader && isNubrixShaderPluginId(shader->GetType());
}
bool BaseNubrixShader::isNubrixShader(C4DAtom* atom) { return isNubrixShader(toShader(atom)); }
BaseNubrixShader* BaseNubrixShader::nubrixShaderCast(BaseShader* shader) {
  return isNubrixShader(shader) ? shader->GetNodeData<BaseNubrixShader>() : nullptr;
}
BaseNubrixShader* BaseNubrixShader::nubrixShaderCast(C4DAtom* atom) { return nubrixShaderCast(toShader(atom)); }

BaseNubrixShaderReplacement* BaseNubrixShaderReplacement::findReplacement(BaseShader* shader,
                                                                          MapProperties properties) {
  auto const found = std::ranges::find_if(replacements, [&](auto* r) { return r->canReplace(shader, properties); });
  return found == replacements.end() ? nullptr : *found;
}

int BaseNubrixShader::defaultSubshaderId() const { return -1; }
Int32 BaseNubrixShader::GetRenderInfo(BaseShader*) { return 0; }

Bool BaseNubrixShader::Message(GeListNode* node, Int32 type, void* data) {
  if (type == NodeMessage::InitialChannel && defaultSubshaderId() > 0)
    HandleInitialChannel(node, defaultSubshaderId(), type, data);
  return ShaderData::Message(node, type, data);
}

Bool BaseNubrixShader::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!description->LoadDescription(node->GetType())) return false;
  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return ShaderData::GetDDescription(node, description, flags);
}

// --- Rendering

BaseNubrixShader::BuildShaderData* BaseNubrixShader::getInitData(InitRenderStruct const& init) {
  bool const isForCore = init.document && init.vd && init.vd->customId == CORE_BUILD_MARK;
  return isForCore ? static_cast<BuildShaderData*>(init.vd->customData) : nullptr;
}

Int32 BaseNubrixShader::InitRender(BaseShader* shader, InitRenderStruct const& init) {
  mExternalMap = {};
  if (BuildShaderData const* const data = getInitData(init)) {
    mEvaluator = Kestal::ColorOrMap::Evaluator(Kestal::ColorOrMap(buildMap(*data)));
    return InitRenderResult::Ok;
  }
  if (Int32 const result = initializeExternalRender(shader, init); result != InitRenderResult::Ok) return result;
  if (!mExternalMap) mExternalMap = Kestal::dynamicPointerCast<AbstractCinemaMap>(mEvaluator.map);
  return InitRenderResult::Ok;
}

Vector BaseNubrixShader::Output(BaseShader*, ChannelData* data) {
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
  for (BaseShader* const subshader : mSubshaders) subshader->FreeRender();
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
  mSubshaders.push_back(subshader);
  return subshader;
}

Kestal::EntityHolder<ExternalColorMixMap> BaseNubrixShader::initializeExternalMixBlock(BaseShader* shader,
                                                                                       InitRenderStruct const& init,
                                                                                       ColorMapIdSet const& ids) {
  BaseContainer const& container = *shader->GetDataInstance();
  Vector colour = container.GetVector(ids.colorId);
  if (ids.colorScaleId > 0) colour *= container.GetFloat(ids.colorScaleId, 1);
  if (hasDisplayColors(init)) colour = TransformColor(colour, SrgbToLinear);

  Mix mix;
  if (ids.mixModeId) mix = getMix(container.GetInt32(ids.mixModeId), container.GetFloat(ids.mixAmountId), colour);
  double const multiplier = ids.multiplierId ? container.GetFloat(ids.multiplierId) : 1;
  mix.scale *= multiplier;
  mix.offset = mix.offset * multiplier;
  BaseShader* const texture = initializeSubshader(shader, ids.shaderId, init);
  if (!texture) mix = {{1, 1, 1}, colour * multiplier};
  MixInfo const info{toFloat4(mix.offset, 0), toFloat4(mix.scale, 1), getMean(mix.offset), getMean(mix.scale)};
  return Kestal::makeEntity<ExternalColorMixMap>(texture, info);
}
