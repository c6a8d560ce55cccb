#include "tintora/Randomizer.h"

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

constexpr uint64_t INSTANCE_HASH = 0x7f1e9b9d4d1d4b35, BUFFER_ID = 0x2ac4c1c8e6cce247;  // instance properties

}

uint32_t Randomizer::pick(Mode mode, int seed, IShadeContext const& context) {
  // The plain numbers first: they choose an entry themselves.
  if (mode == Mode::SubMaterial) return uint32_t(context.getMaterialId());
  if (mode == Mode::MaterialId) return uint32_t(context.getMaterialGBufferId());
  if (mode == Mode::ObjectId) {
    auto* id = static_cast<uint32_t const*>(context.getUserPropertyImpl(0, BUFFER_ID));
    return id ? *id : 0;
  }
  uint64_t source = 0;
  switch (mode) {
    case Mode::Instance:
      if (auto* hash = static_cast<uint64_t const*>(context.getUserPropertyImpl(0, INSTANCE_HASH))) source = *hash;
      break;
    case Mode::MeshComponent:
      source = uint64_t(context.getMeshComponentId().value_or(-1));
      break;
    case Mode::Object:
      source = uint64_t(context.getSourceNode().pointer);
      break;
    default:
      source = uint64_t(context.getPrimitiveIndex());
      break;
  }
  return MapMath::hashCell(int(source), int(source >> 32), 0, uint32_t(seed));
}

}
