// Colours a surface by its distance to chosen objects.
#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/ShaderSampling.h"
#include "conversion/ContainerConverter.h"
#include "materials/nodesystem/PortMessage.h"
#include "materials/shaders/DistanceGeometry.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialDependencies.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 DistanceGroup = 26010, Near = 26011, Far = 26012, Scale = 26013;
constexpr ColorChannel NearColor(26021), FarColor(26031), InsideColor(26041);
constexpr Int32 HasInside = 26046, InsideDetection = 26047, Objects = 26051, WithChildren = 26052;
enum InsideDetections { AnySurface = 0, BackOfNearest = 1 };

class DistanceShader final : public NubrixShaderPlugin<DistanceShader, ShaderType::Distance> {
 public:
  static constexpr Default DEFAULTS[] = {{Near, 0.0},
                                         {Far, 100.0},
                                         {NearColor.color, ::Vector(0, 0, 0)},
                                         {NearColor.level, 1.0},
                                         {NearColor.mode, 0},
                                         {NearColor.amount, 1.0},
                                         {FarColor.color, ::Vector(1, 1, 1)},
                                         {FarColor.level, 1.0},
                                         {FarColor.mode, 0},
                                         {FarColor.amount, 1.0},
                                         {InsideColor.color, ::Vector(0, 0, 0)},
                                         {InsideColor.level, 1.0},
                                         {InsideColor.mode, 0},
                                         {InsideColor.amount, 1.0},
                                         {HasInside, false},
                                         {InsideDetection, AnySurface}};

  static Bool registerPlugin() { return registerShader("xnubrixdistance", 1); }
  int defaultSubshaderId() const override { return NearColor.texture; }
  bool looksAtSurface() const override { return true; }
  bool takesColors() const override { return true; }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // The range test relies on the ids of the inside colour lying between those of its colour and
    // its mode.
    if ((id >= InsideColor.color && id <= InsideColor.mode) || id == InsideDetection) return c.GetBool(HasInside);
    return BaseNubrixShader::isEnabled(id, c);
  }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type == NodeSystem::PORTS_MESSAGE) NodeSystem::nameGroup(data, DistanceGroup, Scale);
    return BaseNubrixShader::Message(node, type, data);
  }

  // Copies the parameters into a DistanceMap and adds the geometry last. Without a document there
  // are no objects to measure, so no map is made.
  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseDocument* const document = inputs.request.document;
    if (!document) return {};
    BaseContainer const& c = inputs.parameters;
    auto const map = makeEntity<DistanceMap>();
    DistanceMap::Data& data = map->data;
    data.nearDistance = float(c.GetFloat(Near));
    data.farDistance = float(c.GetFloat(Far));
    // The texture scales distances and is no colour, so it is read without colour conversion.
    // Without one, the map keeps its default modulation.
    ColorOrMap const scale = inputs.getTexture(Scale, inputs.request.flags | ShaderFlag::NoColorConversion);
    if (scale.map) data.modulation = scale;
    data.nearColor = inputs.getSlot(toIds(NearColor));
    data.farColor = inputs.getSlot(toIds(FarColor));
    data.insideColor = inputs.getSlot(toIds(InsideColor));
    // The inside colour is filled in regardless; this switch decides whether it counts.
    data.useInside = bool(c.GetBool(HasInside));
    // Any stored value other than BackOfNearest means AnySurface.
    data.insideMode = c.GetInt32(InsideDetection) == BackOfNearest ? DistanceMap::InsideDetectionMode::NearestFacing
                                                                   : DistanceMap::InsideDetectionMode::RayParity;
    // Has to follow the two distances above, because it may overwrite them with 0.
    setGeometry(*document, c, inputs.request.pool, data);
    return map;
  }

 private:
  void setGeometry(BaseDocument& document, BaseContainer const& c, MaterialPool* pool, DistanceMap::Data& data) const {
    auto const* const list = static_cast<InExcludeData const*>(c.FindCustomData(Objects, InExcludeData::ID));
    // Without a list of objects the geometry stays as the map was made, and so do the distances.
    if (!list) return;
    ExcludedNodes chosen;
    // Children have to be added to the selection here, since the collector doesn't take them along
    // with a chosen parent.
    ContainerConverter::toExcludedNodes(chosen, &document, *list, c.GetBool(WithChildren));
    MaterialDependencies* const dependencies = pool ? pool->getDependencies() : nullptr;
    // Records the originals behind instances as used by this shader. The geometry itself may come
    // from copies in caches, which don't lead back to them. The callback runs only during this
    // call, so it may capture by reference.
    auto geometry = collectDistanceGeometry(document, chosen, [&](BaseObject& original) {
      if (dependencies) dependencies->recordUse(original, *static_cast<BaseShader*>(GetNode()));
    });
    // Objects without a surface are far away from everything.
    if (geometry.empty() && !chosen.nodes.empty()) {
      // One default triangle keeps the list from being empty, and with both distances at 0 no
      // point is nearer than the far distance.
      data.nearDistance = data.farDistance = 0;
      geometry.resize(1);
    }
    data.geometry = std::move(geometry);
  }
};

}

template<> void registerNode<ShaderType::Distance>() { getPluginRegister().registerNubrixPlugin<DistanceShader>(); }

}
