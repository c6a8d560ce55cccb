#pragma once

#include "foundation/SharedPtr.h"

namespace Kestal::Nubrix {
// virtual operations in this order
class ILightMixSetup {
 public:
  enum class GroupingMode : int { EachLight = 0, Hierarchy = 1, EachSource = 2 };
  enum class Options : int { StrictLights = 1, ThirdImage = 2 };
  virtual ~ILightMixSetup() = default;
  virtual bool hasLightSelectElements() const = 0;
  virtual int getNumLayers(GroupingMode, Flags<Options>) const = 0;
  virtual int64_t getElementSize(Flags<Options>) const = 0;  // bytes
  virtual void createElements(GroupingMode, Flags<Options>) = 0;
};
// modal; asks the three questions, creates on confirmation
void launchLightMixSetupDialog(SharedPtr<ILightMixSetup> const&);
}
