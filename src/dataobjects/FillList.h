#pragma once

#include <algorithm>

#include "dataobjects/DataObject.h"

namespace Kestal {

// the list of what the function makes of each item of a container; sized and made writable once
template<class Container, class F> auto efficientlyFillList(Container const& source, F&& convert) {
  ListPropertyValue<std::decay_t<decltype(convert(*source.begin()))>> list;
  list.resize(source.size());
  if (!source.empty()) std::transform(source.begin(), source.end(), list.getMutableItems(), convert);
  return list;
}

}
