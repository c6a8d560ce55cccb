/*
 * Reports the versions of the plug-in, its core and the host, as numbers or as text. R20 numbers
 * its products differently from other releases, so whatever interprets the host's version type
 * asks first whether this is R20. No state is kept between calls.
 */
#include "plugin/PluginInfo.h"

#include <cstdio>
#include <cstdlib>
#include <string_view>

#include "cinema/HostInfo.h"
#include "nubrixcore/Core.h"
#include "plugin/HostVersion.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

// Day, month and year of the compiler's date ("Sep 22 2021") in one number: year offset, month from 0, day.
uint16_t getBuildNumber(std::string_view date) {
  constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
  size_t position = months.find(date.substr(0, 3));
  // The modulo refuses a match that straddles two names. "Sep" is found at 24, which gives month
  // 8; an unknown name counts as 0.
  int month = position != months.npos && position % 3 == 0 ? int(position / 3) : 0;
  int day = std::atoi(date.data() + 4), year = std::atoi(date.data() + 7);
  // Sep 22 2021 gives 21 * 512 + 8 * 32 + 22 = 11030. Days stay below 32 and months below 16, so a
  // later date has a larger number, until 16 bits run out in 2128.
  return uint16_t((year - 2000) * 512 + month * 32 + day);
}

struct Product {
  int versionType;
  char const* name;
};
constexpr Product PRODUCTS[] = {{1, "Cinema 4D Lite"},    {2, "Cinebench"},         {3, "Online updater"},
                                {4, "TeamRender client"}, {5, "TeamRender server"}, {10, "Cinema 4D"},
                                {11, "Command line"},     {12, "Cineware"},         {14, "Python"},
                                {15, "Python 3"}};
constexpr Product PRODUCTS_R20[] = {{0, "CINEMA 4D Prime"},
                                    {1, "BodyPaint 3D"},
                                    {2, "CINEMA 4D Studio"},
                                    {3, "CINEMA 4D Visualize"},
                                    {4, "CINEMA 4D Broadcast"},
                                    {5, "CINEBENCH"},
                                    {6, "Online updater"},
                                    {7, "Installer"},
                                    {8, "CINEMA 4D NET client"},
                                    {9, "CINEMA 4D NET server (3)"},
                                    {10, "CINEMA 4D NET server (unlimited)"},
                                    {12, "CINEMA 4D License Server"}};

bool isR20() { return getHostVersion().getRelease() == 20; }

}

CinemaPluginVersionInfo::Tuple CinemaPluginVersionInfo::getVersionTuple() const {
  // Filled by position, and the fields stand in the order first, third, second: release 48 lands
  // in third and minor number 2 in second.
  return {majorNumber, release, minorNumber, build};
}

VersionInfo PluginInfo::getPluginVersion() {
  VersionInfo version;
  version.majorNumber = 7;
  version.minorNumber = 2;
  version.release = 48;
  version.build = getBuildNumber(__DATE__);
  version.date = __DATE__;
  return version;
}

::String PluginInfo::getNubrixCoreVersionString() {
  String const version = Core::getLibVersion();
  Optional<int> const end = StringView(version).find(L"(");
  ::String result;
  // Keeps what stands before the bracket; the trim then takes the space in front of it.
  Converter::ConvertString(String(StringView(version).substr(0, end ? *end : -1).getTrimmed()), result);
  return result;
}

::String PluginInfo::getCinemaVersionString() {
  ArrayView<Product const> products = PRODUCTS;
  if (isR20()) products = PRODUCTS_R20;
  int const type = GeGetVersionType();
  char const* product = "Unknown CINEMA 4D";
  for (Product const& entry : products)
    if (entry.versionType == type) product = entry.name;

  char release[32] = "";
  int const api = GetApiVersion();
  // An api of 21026 becomes R21.026, with zeros filling up to three digits; a plain 20 becomes
  // R20, and 0 or less leaves the release empty.
  if (api >= 1000)
    std::snprintf(release, sizeof release, "R%d.%03d", api / 1000, api % 1000);
  else if (api > 0)
    std::snprintf(release, sizeof release, "R%d", api);
  bool const commandLine = type == 11 && !isR20();
  return ::String(release) + " " + product + (commandLine ? " (commandline)" : "");
}

PluginInfo::CinemaRuntimeInfo PluginInfo::getCinemaRuntimeInfo() {
  int const type = GeGetVersionType();
  CinemaRuntimeInfo info{GetApiVersion(), type, 0};
  // The bool parameter turns any nonzero value into 1 before the shift, so a masked 2 sets bit 0
  // and not bit 1. Type 4 outside R20 gives flags 2.
  auto set = [&](int bit, bool on) { info.flags |= uint32_t(on) << bit; };
  set(0, isR20() ? GeGetSystemInfo() & 2 : type == 11);
  set(1, type == (isR20() ? 8 : 4));
  set(2, isR20() ? type == 9 || type == 10 : type == 5);
  set(3, GeGetCinemaInfo(9));
  return info;
}

}
