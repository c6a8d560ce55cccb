#pragma once

#include "nubrixcore/SettingIds.h"
#include "nubrixcore/Settings.h"

namespace Kestal::Nubrix {

// Of passes, time or noise; without any a render goes on until it is stopped.
inline bool hasLimit(ISettings const& settings) {
  return settings.get(Setting::PassLimit).toInt() > 0 || settings.get(Setting::TimeLimit).toInt() > 0 ||
         (settings.get(Setting::NoiseStopAllowed).toBool() && settings.get(Setting::NoiseLimit).toFloat() > 0);
}

}
