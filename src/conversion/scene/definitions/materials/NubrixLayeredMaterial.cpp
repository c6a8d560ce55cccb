/*
 * Writes a stack of materials, the base first, either into a node's parameters or into the data of
 * a render. Both ways keep the order in which the layers were added and treat the base apart from
 * the others.
 */
#include "conversion/scene/definitions/materials/NubrixLayeredMaterial.h"

#include "conversion/scene/definitions/Keeper.h"
#include "materials/LayeredMaterialParameters.h"
#include "materials/utils/SubmaterialList.h"
#include "renderer/MaterialPool.h"

namespace Conversion::Materials::Nubrix {

using namespace Kestal;
namespace Parameter = Kestal::Nubrix::LayeredMaterialParameter;

bool LayeredMaterial::save() {
  bool const isNamed = Definition::save();
  // Without a node or layers only the base class has done something, so its result is passed on.
  if (!getNode() || mLayers.empty()) return isNamed;
  BaseContainer& c = *getNode()->GetDataInstance();
  c.SetLink(Parameter::Base, mLayers[0].material);
  // The base has a parameter of its own, so layer 1 goes into row 0 and layer 10 into row 9.
  for (int i = 1; i < mLayers.size() && i <= Parameter::LAYERS; ++i) {
    int const row = i - 1;
    c.SetLink(Parameter::Material.getId(row), mLayers[i].material);
    c.SetFloat(Parameter::Amount.getId(row), 1);
    if (!mLayers[i].mask) continue;
    mLayers[i].mask->save();
    BaseShader* const mask = mLayers[i].mask->releaseNode();
    // Inserting hands the shader to the material, which then owns it; the link below only refers
    // to it and would keep nothing alive.
    if (mask) getNode()->InsertShader(mask);
    c.SetLink(Parameter::Mask.getId(row), mask);
  }
  return true;
}

// Without any layer the data stays empty, which stands for a link to the base or for no material at all.
void LayeredMaterial::save(Keeper& keeper) const {
  if (mLayers.empty()) return;
  using Kestal::Nubrix::MaterialFlag;
  BaseMaterial* const base = mLayers[0].material;
  Stack<EntityHolder<Kestal::Nubrix::IMaterialHandle>> materials;
  for (Layer const& layer : mLayers) {
    keeper.raw.submaterials.push_back(layer.material);
    materials.push_back(keeper.pool.getOrCreateMaterial(layer.material, keeper.thread, MaterialFlag::Default));
  }
  // Visibility and displacement come from the base alone, and before the return below, so that a
  // lone base passes them on too.
  keeper.raw.visibility = keeper.pool.getMaterialVisibility(base);
  keeper.displacement = Kestal::Nubrix::getSubmaterialDisplacement(base, keeper.pool, keeper.thread);
  if (mLayers.size() == 1) return;

  Kestal::Nubrix::LayeredMtlData data;
  data.baseMaterial = materials[0];
  // `materials` runs parallel to mLayers, so one index finds both material and mask.
  for (int i = 1; i < mLayers.size(); ++i)
    data.layers.appendItem({materials[i], MaterialMapSlot(Rgb(1, 1, 1), keeper.getValueMap(mLayers[i].mask))});
  keeper.raw.data = std::move(data);
}

}
