#pragma once

#include "cinema/Types.h"

// The formats that the plug-in saves documents in, as the host knows them.
namespace Kestal::Nubrix::SaverType {
constexpr Int32 Proxy = 1036396, Standalone = 1056572;
}
