#pragma once

#include "cinema/BaseDocument.h"
#include "renderer/utils/SynchronizedSettings.h"

namespace Kestal::Nubrix {

// Light-mix values of the document's light-select passes. Passes are not built yet, so no document has any.
class LightMixProperties : public Noncopyable {
 public:
  void initialize(BaseDocument&, SynchronizedSettings&) {}
  void finalize() {}
  void saveToMultipass(ISettings const&) {}
  void saveToMultipass(Property const&, int) {}
};

}
