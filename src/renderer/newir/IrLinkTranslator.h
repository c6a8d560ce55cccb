#pragma once

#include <unordered_map>

#include "cinema/BaseList2D.h"

namespace Kestal::Nubrix {

// Pairs that are found from both sides. Nothing looks from the value's side yet.
template<class K, class V> struct BidirectionalMap { std::unordered_map<K, V> forward; };

// Nodes of the user's document and their copies in the rendered one. Not built yet: no node has a copy.
class IrLinkTranslator {
 public:
  BidirectionalMap<BaseList2D*, BaseList2D*> records;
};

}
