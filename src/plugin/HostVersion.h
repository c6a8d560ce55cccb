#pragma once

// The host version that this plug-in library is built for. One small source per library answers; where behaviour
// differs, code asks here.
struct HostVersion {
  int minimumApi;  // 24000
  int getRelease() const { return minimumApi / 1000; }
};
HostVersion const& getHostVersion();
