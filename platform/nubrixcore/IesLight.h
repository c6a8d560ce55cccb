#pragma once

#include "kestal/Entity.h"
#include "kestal/Geometry.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix::Io {
class IesLight : public EntityClass<IesLight> {
 public:
  float evaluate(Dir const& fromAxis) const;  // relative to the largest candela value

  // Angles in degrees, ascending; one row of candela values per horizontal angle.
  IesLight() = default;
  IesLight(Stack<float> vertical, Stack<float> horizontal, Stack<float> candela);
  void copyStateFrom(Entity const&) override;
  void saveInternalData(ISerializer&) const override;
  void loadInternalData(IDeserializer&) override;

 private:
  Stack<float> mVertical, mHorizontal;  // the second covers what the file gives: 0, 0 … 90, 0 … 180, 90 … 270, 0 … 360
  Stack<float> mValues;                 // 0 … 1
};
EntityHolder<IesLight> createIesLightFromFile(Path const&);  // both throw Exception for unreadable data
EntityHolder<IesLight> createIesLightFromMemory(ArrayView<uint8_t const>);
}
