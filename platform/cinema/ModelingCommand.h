#pragma once

#include <vector>

#include "cinema/Types.h"

// its destructor frees results nobody took, never `object`
struct ModelingCommandData {
  BaseDocument* document = nullptr;
  BaseObject* object = nullptr;
  Int32 command = 0;
  Int32 mode = 0;
  BaseContainer* settings = nullptr;
  std::vector<BaseObject*> result;  // a caller takes an entry by setting it to null
  ModelingCommandData() = default;
  ModelingCommandData(ModelingCommandData const&) = delete;
  ~ModelingCommandData();
};
Bool SendModelingCommand(ModelingCommandData&);  // any thread, on a private document too
