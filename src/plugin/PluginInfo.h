/*
 * Declares the version numbers and texts of the plug-in, its core and the host, and the flags that
 * say how the host runs.
 */
#pragma once

#include "cinema/String.h"
#include "kestal/Environment.h"

namespace Kestal::Nubrix {

constexpr char PRODUCT_VERSION[] = "7 hotfix 2";

class CinemaPluginVersionInfo : public VersionInfo {
 public:
  struct Tuple {
    int first, third, second, build;
  };
  Tuple getVersionTuple() const;
};

namespace PluginInfo {
struct CinemaRuntimeInfo {
  int api = 0, versionType = 0;
  uint32_t flags = 0;  // 1 command line, 2 Team Render client, 4 server, 8 no interface
  // One flag of the four is enough to refuse: a client has 2, and 2 & 15 is not 0.
  bool isUiAllowed() const { return !(flags & 15); }
};
VersionInfo getPluginVersion();
::String getNubrixCoreVersionString();
::String getCinemaVersionString();
CinemaRuntimeInfo getCinemaRuntimeInfo();
}

}
