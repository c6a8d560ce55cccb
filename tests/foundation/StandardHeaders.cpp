/*
 * Reads headers as text and reports a listed std:: name whose declaring header is not reached
 * through the project's own includes. readHeader collects the includes and names of one file, and
 * the test keeps the results by path, follows the quoted includes from each header and compares
 * with DECLARED. The map has to be complete before that walk, since included headers are looked up
 * in it.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace {

// Names of the standard library that headers use, by the headers that declare them.
std::map<std::string, std::vector<std::string>> const DECLARED = {
    {"algorithm", {"min", "max", "clamp", "sort", "copy", "fill", "find_if", "any_of", "all_of", "none_of"}},
    {"array", {"array"}},
    {"atomic", {"atomic"}},
    {"cmath", {"sqrt", "pow", "floor", "ceil", "sin", "cos", "isfinite"}},
    {"condition_variable", {"condition_variable"}},
    {"cstring", {"memcpy", "memset", "strlen"}},
    {"filesystem", {"filesystem"}},
    {"functional", {"function"}},
    {"limits", {"numeric_limits"}},
    {"map", {"map", "multimap"}},
    {"memory", {"unique_ptr", "shared_ptr", "weak_ptr", "make_unique", "make_shared"}},
    {"mutex", {"mutex", "recursive_mutex", "lock_guard", "unique_lock", "scoped_lock"}},
    {"optional", {"optional", "nullopt"}},
    {"shared_mutex", {"shared_mutex", "shared_lock"}},
    {"span", {"span"}},
    {"string", {"string", "to_string"}},
    {"string_view", {"string_view"}},
    {"thread", {"thread", "jthread"}},
    {"typeindex", {"type_index"}},
    {"unordered_map", {"unordered_map"}},
    {"variant", {"variant", "visit", "monostate"}},
    {"vector", {"vector"}}};

struct Header {
  std::set<std::string> standard, ours, names;  // headers that it includes; names that it uses
};

Header readHeader(std::filesystem::path const& path) {
  Header result;
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    // Both forms of the directive have 10 characters before the header's name.
    auto between = [&](size_t start, char end) { return line.substr(start, line.find(end, start) - start); };
    if (line.starts_with("#include <")) result.standard.insert(between(10, '>'));
    if (line.starts_with("#include \"")) result.ours.insert(between(10, '"'));
    // Names after // do not count; block comments and string literals are still searched.
    line = line.substr(0, line.find("//"));
    // A name ends at the first character that is no letter, digit or underscore:
    // "std::filesystem::path" yields "filesystem", which is why DECLARED lists that as a name.
    for (size_t at = line.find("std::"); at != std::string::npos; at = line.find("std::", at + 5)) {
      auto const isPart = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; };
      result.names.insert({line.begin() + at + 5, std::find_if_not(line.begin() + at + 5, line.end(), isPart)});
    }
  }
  return result;
}

}

// Precompiled headers hide from the compiler what is missing here; the next user without them would find it.
TEST(StandardHeaders, AreIncludedWhereTheirNamesAreUsed) {
  std::map<std::string, Header> headers;
  for (std::string const root : {SOURCE_DIR "/platform", SOURCE_DIR "/src"})
    for (auto const& entry : std::filesystem::recursive_directory_iterator(root))
      if (entry.path().extension() == ".h")
        headers[std::filesystem::relative(entry.path(), root)] = readHeader(entry.path());
  ASSERT_GT(headers.size(), 500u);

  for (auto const& [name, header] : headers) {
    // What it includes itself or through our other headers.
    std::set<std::string> seen = {name}, standard;
    // A header is queued only when it is new in seen, so circular includes come to an end.
    for (std::vector<std::string> next = {name}; !next.empty();) {
      // This refers into the map and not into next, so it stays valid after the pop_back. Queued
      // names are known to be in the map, so the lookup adds no entry while the outer loop runs
      // over it.
      Header const& each = headers[next.back()];
      next.pop_back();
      standard.insert(each.standard.begin(), each.standard.end());
      for (std::string const& included : each.ours)
        if (headers.contains(included) && seen.insert(included).second) next.push_back(included);
    }
    for (auto const& [declaring, names] : DECLARED)
      for (std::string const& used : names)
        if (header.names.contains(used) && !standard.contains(declaring))
          ADD_FAILURE() << name << " uses std::" << used << " without including <" << declaring << ">";
  }
}
