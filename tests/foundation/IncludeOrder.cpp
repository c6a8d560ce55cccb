/*
 * Scans the #include lines of the source tree as plain text and fails for each one that points
 * upwards in a fixed order of folders. readIncludes gathers pairs of including file and included
 * header, findRow turns either path into its row in ROWS, and the tests compare the two numbers.
 * The render core has an order of its own and compares positions in CORE_ORDER instead. Nothing is
 * preprocessed, so an include inside a disabled block counts as well.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>
#include <string>
#include <vector>

namespace {

using Folders = std::vector<std::string>;
struct Include {
  std::string file, included;  // below src or platform
  // Comparing both paths lets std::erase strike a found pair off the list of exceptions.
  bool operator==(Include const&) const = default;
};

// The plug-in's folders from the ground up. A header includes its own row and those above it; platform headers are
// free.
std::vector<Folders> const ROWS = {{"foundation"},
                                   {"dataobjects"},
                                   {"nubrix"},
                                   {"utils", "api"},
                                   {"conversion"},
                                   {"materials/utils"},
                                   {"plugin"},
                                   {"materials", "lights", "tags"},
                                   {"conversion/scene"},
                                   {"renderer"},
                                   {"gui", "dialogs", "exchange", "menu", "legacy", "qt", "app"}};

// The render core's folders from the ground up, for its headers.
std::vector<std::string> const CORE_ORDER = {"basics", "scene", "materials", "media",
                                             "lights", "paths", "frame",     "denoiser"};

// Sources of the lowest rows that still include something above them. This list only gets shorter.
std::vector<Include> const EXCEPTIONS = {
    {"nubrix/utils/InstanceData.cpp", "conversion/ObjectConverter.h"},
    {"nubrix/utils/InstanceData.cpp", "renderer/utils/EnhancedRayObject.h"},
    {"nubrix/utils/InstanceData.cpp", "renderer/utils/RayObjectHelpers.h"},
    {"nubrix/utils/InstanceData.cpp", "tags/CompositingTag.h"},
    {"nubrix/utils/ObjectTexData.cpp", "conversion/GeometryMaterialAssignmentsConverter.h"},
    {"nubrix/utils/VDPool.cpp", "renderer/RenderFrameData.h"},
    {"utils/Logging.cpp", "app/Plugin.h"},
    {"utils/Logging.cpp", "plugin/PluginInfo.h"},
    {"utils/Logging.cpp", "renderer/RenderVP.h"},
    {"utils/NodeUtils.cpp", "plugin/HostVersion.h"},
    {"utils/NodeUtils.cpp", "plugin/PluginIds.h"},
    {"utils/PictureViewer.cpp", "app/Plugin.h"},
    {"utils/PictureViewer.cpp", "gui/GlobalPreferences.h"},
    {"utils/PictureViewer.cpp", "renderer/RenderSession.h"},
    {"utils/TelemetryUtils.cpp", "plugin/HostVersion.h"},
    {"utils/TelemetryUtils.cpp", "renderer/utils/SynchronizedSettings.h"},
    {"utils/TextureBakingThread.cpp", "materials/NubrixMaterialParameters.h"},
    {"utils/TextureBakingThread.cpp", "materials/utils/ChannelBaker.h"},
    {"utils/debugging/RayObjectLister.cpp", "renderer/RenderFrameData.h"},
    {"utils/debugging/UiTesting.cpp", "app/Plugin.h"},
    {"utils/debugging/UiTesting.cpp", "renderer/RenderSession.h"},
};

// The row of the innermost folder that the file lies in; -1: a header of the platform.
int findRow(std::string const& file) {
  // A file that matches no folder keeps -1 and so ranks below row 0, which is why everything may
  // include platform headers.
  int row = -1;
  // The longest match wins, whatever the order of the rows: "materials/utils/ChannelBaker.h"
  // matches "materials" in row 7 and "materials/utils" in row 5, and gets 5.
  size_t longest = 0;
  for (size_t i = 0; i < ROWS.size(); ++i)
    for (std::string const& folder : ROWS[i])
      if (folder.size() > longest && file.starts_with(folder + "/")) {
        row = int(i);
        longest = folder.size();
      }
  return row;
}

std::vector<Include> readIncludes(std::filesystem::path const& root, std::string const& suffix) {
  // Matches quoted includes that start in the first column; angle brackets and indented lines pass
  // by unseen.
  static std::regex const LINE("^#include \"([^\"]+)\"");
  std::vector<Include> result;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(root)) {
    if (!entry.path().string().ends_with(suffix)) continue;
    std::ifstream file(entry.path());
    // The match points into line, so its text has to be copied into the result before the next
    // line is read.
    std::smatch match;
    for (std::string line; std::getline(file, line);)
      if (std::regex_search(line, match, LINE) && !match[1].str().ends_with(".inc"))  // a text, no header
        result.push_back({std::filesystem::relative(entry.path(), root), match[1]});
  }
  return result;
}

}

TEST(IncludeOrder, HeadersOfThePlugInIncludeDownwardsOnly) {
  auto const includes = readIncludes(SOURCE_DIR "/src", ".h");
  // A scan that finds next to nothing would let the loop below pass without checking anything.
  ASSERT_GT(includes.size(), 100u);
  for (auto const& [file, included] : includes)
    EXPECT_LE(findRow(included), findRow(file)) << "src/" << file << " includes " << included;
}

TEST(IncludeOrder, SourcesOfTheGroundFloorIncludeNothingAboveIt) {
  // Pairs that are found get struck off this copy; whatever is left at the end is out of date and
  // is reported too.
  std::vector<Include> exceptions = EXCEPTIONS;
  for (Include const& include : readIncludes(SOURCE_DIR "/src", ".cpp")) {
    int const row = findRow(include.file);
    // The slash is needed because findRow looks for a folder followed by one. The result is 3, so
    // rows 0 to 3 are checked.
    if (row < 0 || row > findRow("utils/")) continue;  // Main.cpp lies in no folder
    // Folder api shares the row of utils but is exempt here.
    if (include.file.starts_with("api/") || findRow(include.included) <= row) continue;
    // The first find removes the pair, so a file that includes the same excepted header twice
    // fails at the second line.
    if (std::erase(exceptions, include) == 0)
      ADD_FAILURE() << "src/" << include.file << " includes " << include.included;
  }
  for (auto const& [file, included] : exceptions)
    ADD_FAILURE() << "src/" << file << " no longer includes " << included << ": take it off the list";
}

TEST(IncludeOrder, ThePlatformKnowsOfThePlugInOnlyWhatItShares) {
  for (std::string const suffix : {".h", ".cpp"})
    for (auto const& [file, included] : readIncludes(SOURCE_DIR "/platform", suffix)) {
      // Files below cinema may name only cinema and images; the rest of the platform may also
      // reach up to row 1, dataobjects.
      if (file.starts_with("cinema/"))
        EXPECT_TRUE(included.starts_with("cinema/") || included.starts_with("images/"))
            << "platform/" << file << " includes " << included;
      else
        EXPECT_LE(findRow(included), 1) << "platform/" << file << " includes " << included;
    }
}

TEST(IncludeOrder, HeadersOfTheCoreIncludeDownwardsOnly) {
  std::string const prefix = "nubrixcore/src/";
  // The render loop lies in no folder and stands above them all.
  auto const findFolder = [&](std::string const& file) {
    // Cuts out the folder after the prefix, "lights" for "nubrixcore/src/lights/X.h". Without a
    // further slash the file name itself is looked up, find returns the end, and the end compares
    // above every folder. A folder missing from CORE_ORDER ends up there too.
    return std::ranges::find(CORE_ORDER, file.substr(prefix.size(), file.find('/', prefix.size()) - prefix.size()));
  };
  for (auto const& [file, included] : readIncludes(SOURCE_DIR "/platform", ".h")) {
    // findFolder cuts off the prefix without looking, so both paths must have it.
    if (!file.starts_with(prefix) || !included.starts_with(prefix)) continue;
    EXPECT_LE(findFolder(included), findFolder(file)) << "platform/" << file << " includes " << included;
  }
}
