/*
 * Converts each item of a container into a property list that is sized once, before the items are
 * written.
 */
#pragma once

#include <algorithm>

#include "dataobjects/DataObject.h"

namespace Kestal {
template<class C, class F> auto efficientlyFillList(C const& source, F&& convert) {
  ListPropertyValue<std::decay_t<decltype(convert(*source.begin()))>> list;
  list.resize(source.size());
  if (source.size()) std::transform(source.begin(), source.end(), list.getMutableItems(), convert);
  return list;
}
}
