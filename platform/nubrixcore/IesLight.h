#pragma once

#include "kestal/Entity.h"
#include "kestal/Geometry.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix::Io {
class IesLight : public EntityClass<IesLight> {
 public:
  float evaluate(Dir const& fromAxis) const;  // relative to the largest candela value
};
EntityHolder<IesLight> createIesLightFromFile(Path const&);  // both throw Exception for unreadable data
EntityHolder<IesLight> createIesLightFromMemory(ArrayView<uint8_t const>);
}
