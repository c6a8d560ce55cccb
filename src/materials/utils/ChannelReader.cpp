/*
 * Reads the two groups of parameters that need more than one slot, the medium and the
 * displacement. Both go from the material's container straight into data of the core, with
 * textures taken as they are stored.
 */
#include "materials/utils/ChannelReader.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/SimpleMaps.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

SimpleMediumParams::MediumParamsData ChannelReader::readMedium(MediumChannel const& channel) const {
  constexpr float STRAIGHT = 0.999f;
  SimpleMediumParams::MediumParamsData medium;
  medium.attenuationColor = readAmounts(channel.absorption);
  medium.attenuationDist = float(mParameters.GetFloat(channel.distance));
  medium.scatteringAlbedo = readAmounts(channel.scattering);
  // Keeps the value off both ends: a stored 1 becomes 0.999 and a stored -1 becomes -0.999.
  medium.meanCosine = std::clamp(float(mParameters.GetFloat(channel.directionality)), -STRAIGHT, STRAIGHT);
  medium.singleScatteringOnly = bool(mParameters.GetBool(channel.singleScattering));
  return medium;
}

DisplacementMaterialData ChannelReader::readDisplacement(DisplacementIdSet const& ids) const {
  DisplacementMaterialData result;
  result.enabled = true;
  BaseList2D* const texture = mParameters.GetLink(ids.shaderId, mPool.getDocument(), NodeType::Shader);
  EntityHolder<IMap> map;
  if (texture)
    map = mPool.getShader(static_cast<BaseShader*>(texture), mThread, AS_STORED,
                          {MapProperties::Standard | MapProperties::Displacement});
  // Reached without a link and also when the pool gives no map. The displacement stays enabled,
  // but a black map and two zero levels leave the surface where it is.
  if (!map) {
    result.map = MaterialMapSlot(Rgb(), makeEntity<SimpleColorMap>());
    result.minLevel = 0.f;
    result.maxLevel = 0.f;
    return result;
  }
  double const low = mParameters.GetFloat(ids.minHeightId), high = mParameters.GetFloat(ids.maxHeightId, 10);
  result.minLevel = float(low);
  result.maxLevel = float(high);
  // Equal heights would make the division below one by zero, so they turn the water level off.
  result.waterLevelEnabled = std::abs(high - low) > 1e-4 && mParameters.GetBool(ids.waterLevelEnabledId);
  if (result.waterLevelEnabled.get())
    result.waterLevel = float((mParameters.GetFloat(ids.waterLevelId, low) - low) / (high - low));
  result.map = MaterialMapSlot(Rgb(1, 1, 1), map);
  return result;
}

}
