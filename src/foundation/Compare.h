#pragma once

#include <functional>

namespace Kestal {
template<class T> using HeteroOperatorLess = std::less<void>;
}
