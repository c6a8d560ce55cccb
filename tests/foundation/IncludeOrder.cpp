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
                                   {"gui", "dialogs", "exchange", "menu", "legacy", "qt"}};

// The row of the innermost folder that the file lies in; -1: a header of the platform.
int findRow(std::string const& file) {
  int row = -1;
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
  static std::regex const LINE("^#include \"([^\"]+)\"");
  std::vector<Include> result;
  for (auto const& entry : std::filesystem::recursive_directory_iterator(root)) {
    if (!entry.path().string().ends_with(suffix)) continue;
    std::ifstream file(entry.path());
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
  ASSERT_GT(includes.size(), 100u);
  for (auto const& [file, included] : includes)
    EXPECT_LE(findRow(included), findRow(file)) << "src/" << file << " includes " << included;
}

TEST(IncludeOrder, ThePlatformKnowsOfThePlugInOnlyWhatItShares) {
  for (std::string const suffix : {".h", ".cpp"})
    for (auto const& [file, included] : readIncludes(SOURCE_DIR "/platform", suffix)) {
      if (file.starts_with("cinema/"))
        EXPECT_TRUE(included.starts_with("cinema/")) << "platform/" << file << " includes " << included;
      else
        EXPECT_LE(findRow(included), 1) << "platform/" << file << " includes " << included;
    }
}
