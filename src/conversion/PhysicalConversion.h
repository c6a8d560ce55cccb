#pragma once

#include <map>

#include "dataobjects/MaterialHandles.h"

namespace Kestal::Nubrix {

// Materials that may look different after their conversion. One report serves any number of conversions.
class ConversionReport {
 public:
  enum class Problem : int { BecameMetal = 0, ColoredRefraction = 1, GreyReflection = 2, ReflectingGlass = 3 };
  void add(Problem problem, String const& material) { mMaterials[problem].push_back(material); }
  void showInErrorWindow() const;  // a message for each kind of problem

 private:
  std::map<Problem, Stack<String>> mMaterials;
};

// The physical material that looks like this one. The report may be null.
EntityHolder<PhysicalMtlHandle> convertLegacyMaterialToPhysical(EntityHolder<NativeMtlHandle> const&,
                                                                ConversionReport*);

}
