/*
 * Gathers the figures of telemetry reports from the host, from a document and from a render. Scene
 * statistics walk the document's lists and count nodes by a text for their type, which comes from
 * a guarded cache shared by all callers. Frame data is copied from the rendering core into an
 * array where the position alone tells the meaning. The settings provider answers queries by id
 * and gives a value just when the stored type is the one asked for.
 */
#include "utils/TelemetryUtils.h"

#include "cinema/BasePlugin.h"
#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "cinema/HostInfo.h"
#include "foundation/Guarded.h"
#include "foundation/StringUtils.h"
#include "kestal/Memory.h"
#include "plugin/HostVersion.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using namespace Telemetry;

namespace {

struct HostKind {
  Int32 versionType;
  char const* name;
};
constexpr HostKind HOST_KINDS[] = {
    {1, "LITE"},     {2, "BENCHMARK"},    {3, "UPDATER"},   {4, "TEAMRENDER_CLIENT"}, {5, "TEAMRENDER_SERVER"},
    {10, "DEFAULT"}, {11, "COMMANDLINE"}, {12, "CINEWARE"}, {14, "CPYTHON"},          {15, "CPYTHON3"}};
// The same number means something else in this release: 1 is LITE above, but BODYPAINT here.
constexpr HostKind HOST_KINDS_R20[] = {{0, "PRIME"},      {1, "BODYPAINT"},  {2, "STUDIO"},      {3, "VISUALIZE"},
                                       {4, "BROADCAST"},  {5, "BENCHMARK"},  {6, "UPDATER"},     {7, "INSTALLER"},
                                       {8, "NET_CLIENT"}, {9, "NET_SERVER"}, {10, "NET_SERVER"}, {12, "LICENSESERVER"}};

// "Ocube|5159", by type of node. Reading a description takes long, so each is read once.
Guarded<FlatMap<int, String>> gTypeTexts;

// A type whose description cannot be loaded or has no symbol gets the fallback name, which is
// cached as well, so the failed load is not repeated.
String getTypeText(BaseList2D const& node) {
  constexpr Int32 ROOT = 1000491;
  int const type = node.GetType();
  // Held until the return, so two threads never load a description at the same time.
  auto const texts = gTypeTexts.access();
  if (auto const* const known = texts->find(type); known != texts->end()) return known->value;
  String name;
  AutoAlloc<Description> const description;
  if (description && description->LoadDescription(type))
    if (BaseContainer const* const root = description->GetParameterI(DescID(ROOT)))
      name = Converter::convertString(root->GetString(DescKey::Symbol));
  if (name.empty()) name = "Tbaselist2d";
  return (*texts)[type] = name + "|" + toStr(type);
}

// A record comes into being with the first node of its type, so types that do not occur are absent
// rather than zero.
template<class Node> void count(Node* first, int mode, FlatMap<String, SceneStatisticsMessage::Record>& records) {
  for (Detail::C4DNodeIterator<Node> node(first, mode); node; ++node) ++records[getTypeText(**node)].count;
}

}

// Nothing has to be set up: the cache fills on demand, and the returned function empties it.
Function<void()> C4DTelemetry::initialize() {
  return [] {
    auto const texts = gTypeTexts.access();
    *texts = {};
  };
}

SceneStatisticsMessage C4DTelemetry::gatherSceneStatisticsMessageData(BaseDocument* document) {
  constexpr int SIBLINGS = 10, WHOLE_LIST = 11;
  SceneStatisticsMessage message;
  if (!document) return message;
  count(document->GetFirstMaterial(), SIBLINGS, message.materials);
  // Shaders are reached through the materials that own them; those that hang on objects are not
  // counted.
  for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
    count(material->GetFirstShader(), WHOLE_LIST, message.shaders);
  count(document->GetFirstObject(), WHOLE_LIST, message.objects);
  return message;
}

RenderFrameRecord C4DTelemetry::gatherRenderFrameData(IRenderingCore& core) {
  constexpr int PEAK_MEMORY = -1, NOTHING = -2, TIMINGS = 10;
  // The position in this table is the position in the record, whatever the id: place 8 gets 0,
  // place 9 gets id 11 and place 10 gets id 9. Reordering it would change the meaning of reported
  // values.
  constexpr int VALUES[] = {0, 1, 2, 3, 4, 5, 6, 8, NOTHING, 11, 9, 12, 13, 14, 15, 16, 17, 18, PEAK_MEMORY, 20};
  FrameBufferMemory const buffers = core.getMemory();
  IStats const& stats = core.getStats();
  RenderFrameRecord record;
  int i = 0;
  for (int const id : VALUES)
    record.values[i++] = id == PEAK_MEMORY ? buffers.beauty + buffers.elements + getPeakKestalAllocatedMemory()
                         : id == NOTHING   ? 0
                                           : stats.getValue(id);
  // The timings follow the 20 values above, in places 20 to 29.
  for (int id = 0; id < TIMINGS; ++id) record.values[i++] = stats.getTiming(id);
  return record;
}

// The names cross: UserStopState::Finished becomes Stopped, while EndedByItself becomes Finished.
RenderEndState C4DTelemetry::convertToTelemetryRenderEndState(UserStopState state) {
  switch (state) {
    case UserStopState::EndedByItself:
      return RenderEndState::Finished;
    case UserStopState::Finished:
      return RenderEndState::Stopped;
    case UserStopState::Cancelled:
      return RenderEndState::Cancelled;
  }
  return RenderEndState::Unknown;
}

// The first two digits are the release: API version 20059 with version type 2 gives "R20.059,
// STUDIO" when the host's release is 20. A type that the chosen table lacks gives UNKNOWN.
C4DTelemetry::Software C4DTelemetry::gatherC4dVersionData() {
  String const api = toStr(int(GetApiVersion()));
  StringView const digits = api;
  String release = String(digits.substr(0, 2));
  if (digits.size() > 2) release << StringView(L".") << digits.substr(2);
  ArrayView<HostKind const> kinds = HOST_KINDS;
  if (getHostVersion().getRelease() == 20) kinds = HOST_KINDS_R20;
  Int32 const type = GeGetVersionType();
  char const* kind = "UNKNOWN";
  for (HostKind const& row : kinds)
    if (row.versionType == type) kind = row.name;
  return {"Cinema 4D", "R" + release + ", " + String::fromAscii(kind)};
}

Stack<C4DTelemetry::Software> C4DTelemetry::gatherActivePluginsMessageData() {
  Stack<Software> plugins;
  FlatSet<String> known;
  for (Detail::C4DNodeIterator<BasePlugin> plugin(GetFirstPlugin()); plugin; ++plugin) {
    Filename const module = (*plugin)->GetFilename();
    // Plug-ins without a file have nothing to report, and those of type Module are left out.
    if (!module.IsSet() || (*plugin)->GetPluginType() == PluginType::Module) continue;
    String const name = Converter::convertString(module.GetFileString());
    // One file can register many plug-ins; it is listed once, with an empty version.
    if (known.insert(name)) plugins.push_back({name, {}});
  }
  return plugins;
}

// A stored value of another type counts as absent and is not converted: a Float setting asked for
// through getIntParam gives nothing.
template<class T>
static Optional<T> getSetting(SynchronizedSettings const& settings, int id, PropertyType type,
                              T (Property::*read)() const) {
  Property const value = settings.get(id);
  return value.getType() == type ? Optional<T>((value.*read)()) : Optional<T>();
}

Optional<int> C4DTelemetry::C4DRenderSettingsProvider::getIntParam(int id) const {
  return getSetting(mSettings, id, PropertyType::Int, &Property::toInt);
}
Optional<bool> C4DTelemetry::C4DRenderSettingsProvider::getBoolParam(int id) const {
  return getSetting(mSettings, id, PropertyType::Bool, &Property::toBool);
}
Optional<float> C4DTelemetry::C4DRenderSettingsProvider::getFloatParam(int id) const {
  return getSetting(mSettings, id, PropertyType::Float, &Property::toFloat);
}
Optional<String> C4DTelemetry::C4DRenderSettingsProvider::getStringParam(int id) const {
  return getSetting(mSettings, id, PropertyType::String, &Property::toString);
}
Optional<Rgb> C4DTelemetry::C4DRenderSettingsProvider::getVec3Param(int id) const {
  return getSetting(mSettings, id, PropertyType::Vec3, &Property::toRgb);
}

}
