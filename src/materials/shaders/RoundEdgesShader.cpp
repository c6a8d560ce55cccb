// Bends the normals near edges as if they were rounded.
#include "cinema/ShaderSampling.h"
#include "conversion/ContainerConverter.h"
#include "materials/shaders/RoundEdgesParameters.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/RoundEdgesMap.h"

namespace Kestal::Nubrix {

namespace {

using namespace RoundEdgesParameter;

class RoundEdgesShader final : public NubrixShaderPlugin<RoundEdgesShader, ShaderType::RoundEdges> {
 public:
  // SameMaterial starts off here, which is why Read has to switch it on for older data.
  static constexpr Default DEFAULTS[] = {
      {Radius.color, 10.0},  {Radius.level, 1.0},   {Radius.amount, 1.0},     {Method, 0},        {Samples, 10},
      {SameMaterial, false}, {Objects, AllButList}, {ListWithChildren, true}, {BumpStrength, 0.1}};

  static Bool registerPlugin() { return registerShader("xroundedgesshader", 1); }
  int defaultSubshaderId() const override { return Bump; }

  // Edges between materials were always left sharp once.
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    if (!BaseNubrixShader::Read(node, file, level)) return false;
    // This comes after the base class has read the node, so that the stored parameters cannot
    // replace the value set here.
    if (level < 1) static_cast<BaseShader*>(node)->GetDataInstance()->SetBool(SameMaterial, true);
    return true;
  }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // Method 0 works with rays. Any other value turns off the settings for samples, material and
    // objects, which serve the rays alone.
    bool const usesRays = c.GetInt32(Method) == 0;
    switch (id) {
      case Samples:
      case SameMaterial:
      case Objects:
        return usesRays;
      case List:
      case ListWithChildren:
        // The comparison relies on the order of ObjectsChoice: OnlyList (0) and AllButList (1) use
        // the list, while OwnObject (3) and OtherObjects (4) do not. A new choice that needs the
        // list must stay below these two limits or be named here.
        return usesRays && c.GetInt32(Objects) <= AllButList;
      default:
        return BaseNubrixShader::isEnabled(id, c);
    }
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseContainer const& c = inputs.parameters;
    auto const map = makeEntity<RoundEdgesMap>();
    RoundEdgesMap::Data& data = map->data;
    data.algorithm = c.GetInt32(Method) ? RoundEdgesMap::Algorithm::Mesh : RoundEdgesMap::Algorithm::Rays;
    data.radius = inputs.getSlot(toIds(Radius), ShaderFlag::NoColorConversion);
    data.additionalInput = inputs.getTexture(Bump);
    // The strength is set only if there is a bump map to apply it to. Otherwise the map keeps its
    // own default.
    if (data.additionalInput.get().map) data.additionalStrength = float(c.GetFloat(BumpStrength, 1));
    data.samples = c.GetInt32(Samples, 10);
    data.sameMaterialOnly = bool(c.GetBool(SameMaterial));

    using Mode = RoundEdgesMap::ExcludeMode;
    // Stays empty for OwnObject and OtherObjects, where the mode alone says which objects count.
    ExcludedNodes listed;
    Int32 const objects = c.GetInt32(Objects);
    if (objects == OwnObject) {
      data.excludeMode = Mode::SameObject;
    } else if (objects == OtherObjects) {
      data.excludeMode = Mode::OtherObjects;
    } else {
      // The converter gets the ids of the list, the choice and the children switch, and works out
      // from them what to exclude. A result equal to a fresh ExcludedNodes excludes nothing, so
      // the mode becomes None instead of List.
      ContainerConverter::toExcludedNodes(listed, inputs.request.document, c, List, Objects, ListWithChildren);
      data.excludeMode = listed == ExcludedNodes() ? Mode::None : Mode::List;
    }
    data.excluded = listed;
    return map;
  }

  // The host has no edges to look at, and a colour would say nothing.
  Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) override {
    return InitRenderResult::AssetMissing;
  }
};

}

template<> void registerNode<ShaderType::RoundEdges>() { getPluginRegister().registerNubrixPlugin<RoundEdgesShader>(); }

}
