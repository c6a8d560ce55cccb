#pragma once

#include <memory>

#include "cinema/BaseList2D.h"

namespace Kestal::Nubrix {

struct NodeDeleter {
  void operator()(BaseList2D* node) const { BaseList2D::FreeNode(node); }
};
// Owns a node until a document takes it over.
template<class T> using NodePtr = std::unique_ptr<T, NodeDeleter>;

}
