#pragma once

struct VideoPostStruct;

namespace Kestal::Nubrix {

// Objects of other plug-ins that take part in a render. None are known yet.
class ExchangeRegister {
 public:
  static void rendererExecute(VideoPostStruct const&) {}
};

}
