#pragma once

#include "foundation/FlatMap.h"
#include "foundation/StaticArray.h"
#include "kestal/Color.h"
#include "kestal/Environment.h"

namespace Kestal::Telemetry {

// a build setting
inline constexpr char const* TELEMETRY_INFO_PAGE_URL = "https://www.nubrix.example/privacy#usage-data";

struct SystemMessage {
  String osName, osVersion, cpuName, language;
  int logicalProcessors = 0;
  int64_t physicalMemory = 0;
  static SystemMessage gatherData();
};
struct AppSessionBeginMessage : SystemMessage {
  struct Software {
    String name;
    Optional<String> version;
  };
  String applicationName;  // "NubrixForC4D"
  VersionInfo libraryVersion;
  Optional<Software> host;
  Stack<Software> plugins;
};
struct SceneStatisticsMessage {
  struct Record {
    int64_t count = 0;
  };
  FlatMap<String, Record> objects, materials, shaders;  // key: type name | type id
};

// virtual operations in this order; empty: no such value or another type
class IRenderSettingsProvider {
 public:
  virtual ~IRenderSettingsProvider() = default;
  virtual Optional<int> getIntParam(int id) const = 0;
  virtual Optional<bool> getBoolParam(int id) const = 0;
  virtual Optional<float> getFloatParam(int id) const = 0;
  virtual Optional<String> getStringParam(int id) const = 0;
  virtual Optional<Rgb> getVec3Param(int id) const = 0;
};
// settings 102, 103, 118, 136, 144, 181, 183, read at once
struct RenderSettingsMessage {
  explicit RenderSettingsMessage(IRenderSettingsProvider const&);
  FlatMap<int, int> values;  // by setting; absent ones are left out
};
struct RenderFrameRecord {
  StaticArray<int64_t, 30> values{};
};
enum class RenderEndState : int { Unknown = 0, Finished = 1, Failed = 2, Cancelled = 3, Stopped = 4 };

}
