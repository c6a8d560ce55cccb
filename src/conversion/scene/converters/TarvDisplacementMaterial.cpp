// Tarv's displacement material becomes a general one that looks as new and has its displacement.
#include "conversion/scene/definitions/materials/TarvDisplacementMaterial.h"

#include "conversion/scene/converters/MaterialTasks.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"

namespace Conversion {

using Kestal::Nubrix::MaterialPool;
using Materials::Nubrix::NubrixMaterial;
using Materials::Tarv::DisplacementMaterial;

// Both the conversion and the render go through this function, so a change here affects both. What
// it doesn't set keeps the value that the target came with.
static void fill(NubrixMaterial& target, DisplacementMaterial const& source) {
  // Only the switch is set here; the colour and the texture of the diffuse part are left alone.
  target.diffuse.enabled = true;
  target.displacement.texture = source.displacement.texture;
  // The amount is taken over as it is, without any scaling.
  target.displacement.maxLevel = source.displacement.amount;
  target.displacement.waterLevelEnabled = source.displacement.waterLevelOn;
  target.displacement.waterLevel = source.displacement.waterLevel;
}

TaskPtr convertTarvDisplacement(Document& document, BaseMaterial& material) {
  return convertMaterial(document, material, fill);
}

ImplicitTaskPtr renderTarvDisplacement(BaseMaterial& material, MaterialPool* pool, BaseThread* thread) {
  return renderMaterial(material, pool, thread, fill);
}

}
