#pragma once

#include <cstdint>

namespace Kestal {
int64_t getFreeMemory();  // of the machine, in bytes; what setFreeMemory says in tests
int64_t getFreeSwap();    // on its disks; slow
}
