/*
 * Tells callers what host they run in: its version, kind, machine, memory and folders. Most
 * answers come from the options in the HostState, and the functions that read it have a fallback
 * for when there is none. The kind selects a row of one table, from which the version type and the
 * presence of an interface follow. The two plug-in paths depend on which module calls.
 */
#include "cinema/HostInfo.h"

#include <cstdio>
#include <thread>

#include "cinema/src/HostState.h"
#include "cinema/src/views/GlContext.h"

namespace {

constexpr Int32 R21 = 21000;

// What each kind of host answers to GeGetVersionType. R20 counted otherwise.
struct KindRow {
  HostKind kind;
  Int32 versionType, versionTypeR20;
  Bool interface;
};
constexpr KindRow Kinds[] = {
    {HostKind::Full, 10, 2, true},      {HostKind::CommandLine, 11, 2, false}, {HostKind::NetClient, 4, 8, false},
    {HostKind::NetServer, 5, 9, false}, {HostKind::Lite, 1, 0, true},          {HostKind::Benchmark, 2, 5, true},
    {HostKind::Updater, 3, 6, true},    {HostKind::Exchange, 12, 2, true},     {HostKind::Python, 14, 2, true},
    {HostKind::Python3, 15, 2, true},
};

// The first row serves when there is no host state, so Full must stay first. GeGetVersionType then
// gives 2, as version 0 lies below 21000.
KindRow const& GetKindRow() {
  HostState const* const state = GetHostState();
  for (KindRow const& row : Kinds)
    if (state && row.kind == state->options.kind) return row;
  return Kinds[0];
}

Filename FolderOf(ModuleRecord const* module) { return module ? module->folder : Filename(); }

}  // namespace

Int32 GetApiVersion() {
  HostState const* const state = GetHostState();
  return state ? state->options.api : 0;
}

Int32 GeGetVersionType() {
  KindRow const& row = GetKindRow();
  return GetApiVersion() >= R21 ? row.versionType : row.versionTypeR20;
}

// Below 21000 CommandLine and Full share version type 2, and this bit tells them apart.
Int32 GeGetSystemInfo() {
  constexpr Int32 CommandLineBit = 2;
  return GetApiVersion() < R21 && GetKindRow().kind == HostKind::CommandLine ? CommandLineBit : 0;
}

Bool GeGetCinemaInfo(Int32 query) {
  constexpr Int32 RunsWithoutInterface = 9;
  HostState const* const state = GetHostState();
  return query == RunsWithoutInterface && state && state->options.noInterface;
}

Bool HasInterface() { return GetKindRow().interface && !GeGetCinemaInfo(9); }

BaseContainer GeGetMemoryStat() {
  constexpr Int32 BytesInUse = 1;
  Int64 pages = 0, resident = 0;
  if (std::FILE* const file = std::fopen("/proc/self/statm", "r")) {
    if (std::fscanf(file, "%ld %ld", &pages, &resident) != 2) resident = 0;
    std::fclose(file);
  }
  BaseContainer result;
  // The second number of statm is the resident size in pages, counted here as 4096 bytes each:
  // 2560 pages give 10485760. It is 0 when the file can't be read.
  result.SetInt64(BytesInUse, resident * 4096);
  return result;
}

BaseContainer GetMachineFeatures(Int32 type) {
  constexpr Int32 Graphics = 1, GlslVersion = 1040;
  BaseContainer result;
  HostState const* const state = GetHostState();
  if (type != Graphics || !state) return result;
  Int32 const wanted = state->options.glslVersion;
  // 0 is an answer in its own right; only a negative option asks OpenGL.
  result.SetInt32(GlslVersion, wanted >= 0 ? wanted : GlContext::GetGlslVersion());
  return result;
}

Int32 GetCpuCount() {
  HostState const* const state = GetHostState();
  if (state && state->options.cpuCount > 0) return state->options.cpuCount;
  // The standard library may answer 0 when it can't tell.
  return std::max(1, Int32(std::thread::hardware_concurrency()));
}

// The return address has to be taken in the very function that the module calls. If
// GeGetPluginResourcePath went through this function, the address would lie in this code and no
// longer in the plug-in.
Filename GeGetPluginPath() { return FolderOf(GetCallingModule(__builtin_return_address(0))); }

Filename GeGetPluginResourcePath() {
  Filename const folder = FolderOf(GetCallingModule(__builtin_return_address(0)));
  return folder.IsSet() ? folder + Filename("res") : Filename();
}

Filename GeGetStartupApplication() {
  HostState const* const state = GetHostState();
  return state ? state->options.program.GetDirectory() : Filename();
}

Filename GeGetStartupWritePath() {
  HostState const* const state = GetHostState();
  return state ? state->options.writeFolder : Filename();
}
