#pragma once

#include <span>
#include <variant>

#include "cinema/BaseContainer.h"

namespace Kestal::Nubrix {

// What a parameter holds until somebody sets it. Tables of these are a node's defaults. The value is stored with the
// type it has here: 1.0 for a real number, 1 for a whole one.
struct Default {
  Int32 id;
  std::variant<bool, Int32, Float, ::Vector, char const*> value;

  GeData getData() const {
    return std::visit([](auto const& typed) { return GeData(typed); }, value);
  }
};

inline void setDefaults(BaseContainer& parameters, std::span<Default const> defaults) {
  for (Default const& entry : defaults) parameters.SetData(entry.id, entry.getData());
}

}
