/*
 * Turns a trait of the shaded point into a number for choosing among maps. Three modes hand back
 * an id as it is; the other four gather a 64-bit source and hash it with the seed, so the seed
 * changes nothing for the first three.
 */
#include "tintora/Randomizer.h"

#include "tintora/MapMath.h"

namespace Kestal {

uint32_t Randomizer::pick(Mode mode, int seed, IShadeContext const& context) {
  constexpr uint64_t BUFFER_ID = 0x2ac4c1c8e6cce247;
  // The core returns an untyped address, so T must match the stored type; null yields `absent`.
  auto const getProperty = [&]<class T>(uint64_t key, T absent) {
    auto const* const value = static_cast<T const*>(context.getUserPropertyImpl(0, key));
    return value ? *value : absent;
  };
  uint64_t source = 0;
  switch (mode) {
    // The plain numbers choose an entry themselves.
    case Mode::SubMaterial:
      return uint32_t(context.getMaterialId());
    case Mode::MaterialId:
      return uint32_t(context.getMaterialGBufferId());
    case Mode::ObjectId:
      return getProperty(BUFFER_ID, uint32_t(0));
    case Mode::Instance:
      source = getProperty(INSTANCE_HASH, uint64_t(0));
      break;
    case Mode::MeshComponent:
      // Without a component all 64 bits are set, so such points share one choice per seed.
      source = uint64_t(context.getMeshComponentId().value_or(-1));
      break;
    case Mode::Object:
      source = getProperty(SOURCE_NUMBER, uint64_t(0));
      break;
    case Mode::Primitive:
      source = uint64_t(context.getPrimitiveIndex());
      break;
  }
  return MapMath::hashCell(int(source), int(source >> 32), 0, uint32_t(seed));
}

}
