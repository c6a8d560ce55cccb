// One colour on the front of a surface and another one on its back.
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/replacements/ShaderReplacements.h"
#include "materials/shaders/ShaderExport.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// Holds an evaluator for either side and picks one at each hit, so only the visible side is
// evaluated. Alpha is always 1, whatever the chosen side returns.
class FrontBackMap final : public EntityClass<FrontBackMap, AbstractCinemaMap> {
 public:
  FrontBackMap() = default;
  FrontBackMap(ColorOrMap const& front, ColorOrMap const& back) : mFront(front), mBack(back) {}

  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    return {getSide(context).evalColor(context, cache).getRgb(), 1};
  }
  // Asks the side for its own grey value instead of averaging its colour.
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache* cache) const override {
    return {getSide(context).evalMono(context, cache).value, 1};
  }
  Dir evalBumpImpl(IShadeContext const& context, MapCache* cache) const override {
    return getSide(context).evalBump(context, cache);
  }
  // Replaces both evaluators by default ones, so that this map keeps no reference to the maps of
  // the two sides after it has left the render context.
  void detachFromRenderContext(MaterialPool* pool) override {
    AbstractCinemaMap::detachFromRenderContext(pool);
    mFront = mBack = ColorOrMap::Evaluator{ColorOrMap()};
  }

 private:
  ColorOrMap::Evaluator const& getSide(IShadeContext const& context) const {
    return context.isBacksideHit() ? mBack : mFront;
  }

  ColorOrMap::Evaluator mFront{ColorOrMap()}, mBack{ColorOrMap()};
};

EntityHolder<IMap> NormalDirectionShaderReplacement::buildMap(BaseNubrixShader::BuildShaderData const& request,
                                                              BaseShader* shader) const {
  // The front is white if the shader stores no colour for it.
  constexpr Int32 FRONT = 1001, BACK = 1002;
  // Nobody outside the host knows the map.
  if (request.pool->getFlags().has(MaterialPool::Flag::ExportShaders)) return exportC4DShader(*shader);
  BaseContainer const& parameters = *shader->GetDataInstance();
  return makeEntity<FrontBackMap>(getLinearColor(request, parameters, FRONT, {1, 1, 1}),
                                  getLinearColor(request, parameters, BACK));
}

// Makes the replacement known to the plugin register; buildMap() is reached through that entry.
template<> void registerNode<NodeType::NormalDirectionShader>() {
  getPluginRegister().registerNubrixPlugin<NormalDirectionShaderReplacement>();
}

}
