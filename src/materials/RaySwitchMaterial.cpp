// Another material for each way in which a surface is seen.
#include "lights/LightChecks.h"
#include "materials/RaySwitchMaterialParameters.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/SubmaterialImport.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "renderer/MaterialPool.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using namespace RaySwitchMaterialParameter;

namespace {

// Sets the order in which links are listed, built and imported. The parameter of each follows from
// its type by getMaterialId.
constexpr RayType RAY_TYPES[] = {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct};

// Holds one link per ray type and no surface of its own. Rendering uses all links, while light,
// displacement and preview each follow a single one.
class RaySwitchMaterial final : public NubrixMaterialPlugin<RaySwitchMaterial, MaterialType::RaySwitch> {
 public:
  static constexpr Default DEFAULTS[] = {{ShownInViewport, int(RayType::direct)}};

  static Bool registerPlugin() { return registerMaterial("mrayswitchmaterial", 0, 0x11); }

  bool isLinkAllowed(int, BaseList2D& candidate) const override { return canBeSubmaterial(candidate); }
  // Lists every link even if only the selected ones are asked for, since the renderer needs them
  // all.
  void getSubmaterials(SubmaterialList& list, bool) const override {
    for (RayType const type : RAY_TYPES) list.addLink(getMaterial(), getMaterialId(type));
  }

  // By what most rays see. Materials that switch to each other in a circle give no light.
  bool emitsLight() const override {
    // The linked material may be a switch too and come back here, so depth counts the nested calls
    // on this thread. If two materials link to each other, the 33rd call finds 32 and answers
    // false. Early returns come before the increment, which keeps the count balanced and at 0
    // again after the outermost call.
    BaseContainer const* const c = getParameters(getMaterial());
    thread_local int depth = 0;
    constexpr int DEEPEST = 32;
    if (!c || depth == DEEPEST) return false;
    ++depth;
    bool const emits = Nubrix::emitsLight(getLink(*c, RayType::normal, getMaterial()->GetDocument()));
    --depth;
    return emits;
  }

  // The pool puts the core's materials into the switcher.
  RawMaterialData buildMaterial(BaseMaterial* material, MaterialPool* pool, BaseThread* thread) const override {
    RawMaterialData result;
    result.data = RaySwitcherMtlData();
    for (RayType const type : RAY_TYPES) {
      BaseMaterial* const seen = getLink(*getParameters(material), type, pool->getDocument());
      // An empty link is pushed as null too, so each material keeps the position of its type in
      // RAY_TYPES. Leaving it out would shift those after it.
      result.submaterials.push_back(seen);
      if (seen) pool->getOrCreateMaterialSlot(seen, thread);
    }
    return result;
  }
  DisplacementMaterialData buildDisplacement(BaseMaterial* material, MaterialPool* pool,
                                             BaseThread* thread) const override {
    BaseContainer const& c = *getParameters(material);
    int const source = c.GetInt32(DisplacedBy);
    // Any number outside the ray types means no displacement. The check relies on normal being the
    // lowest type and direct the highest.
    if (source < int(RayType::normal) || source > int(RayType::direct)) return {};
    return getSubmaterialDisplacement(getLink(c, RayType(source), pool->getDocument()), *pool, thread);
  }

  int getGlPreviewSize(BaseMaterial*, int maxSize, int depth) const override {
    // Starts from the smallest size, which remains if no submaterial asks for more.
    int size = 1 << CommonMaterial::SmallestExponent;
    submaterialsGlPreviewSize(size, maxSize, depth);
    return size;
  }
  int bakeGlPreview(BaseMaterial& material, BaseDocument* document, ChannelBaker& baker, double weight) const override {
    BaseContainer const& c = *getParameters(&material);
    int const chosen = c.GetInt32(ShownInViewport);
    // Normal is left out of the test because it is also the fallback: an unknown number and normal
    // itself both end at the normal material.
    bool const isKnown = chosen > int(RayType::normal) && chosen <= int(RayType::direct);
    BaseMaterial* const shown = getLink(c, isKnown ? RayType(chosen) : RayType::normal, document);
    if (shown) return addMaterialToBaker(document, baker, shown, weight);
    NubrixChannelProperties const white{.color = NubrixChannelProperties::WHITE}, faint{.color = {0, 0, 0.25f}};
    return baker.AddShader(white, faint, weight);  // such rays see nothing
  }

  // Hidden rays get no material; those that have none of their own see the normal one.
  static BaseMaterial* importMaterial(EntityHolder<RaySwitcherMtlHandle> const& handle, BaseDocument* document,
                                      ImportSettings const& settings) {
    AutoAlloc<BaseMaterial> material(MaterialType::RaySwitch);
    if (!material) return nullptr;
    SubmaterialImport submaterials(*material, document, settings);
    RaySwitcherMtlData data = handle->data;
    for (RayType const type : RAY_TYPES) {
      // No link is written for a hidden type, and buildMaterial later passes null for it.
      if (!data.visible(type).get()) continue;
      auto const& own = data.material(type).get();
      // The fallback is the normal material itself, whether or not normal rays are visible. If
      // they are hidden and reflected rays have nothing of their own, the reflected link still
      // gets the normal material.
      submaterials.link(getMaterialId(type), own ? own : data.normalMaterial.get());
    }
    return material.Release();
  }

 private:
  // All reading of links goes through here, so the parameter is found the same way for rendering,
  // light, displacement and preview.
  static BaseMaterial* getLink(BaseContainer const& c, RayType type, BaseDocument* document) {
    return getSubmaterial(c, getMaterialId(type), document);
  }
};

}

template<> void registerNode<MaterialType::RaySwitch>() {
  getPluginRegister().registerNubrixPlugin<RaySwitchMaterial>();
}

}
