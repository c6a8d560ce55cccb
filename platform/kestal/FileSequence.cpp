/*
 * Builds a list of numbered files from entries, from loose paths or from the siblings of one file.
 * The path constructor and fromPattern only work out the frames; the entry constructor sorts them
 * and drops duplicates, and the binary search in lowerBound relies on that order.
 */
#include "kestal/FileSequence.h"

#include <algorithm>
#include <charconv>
#include <cwctype>
#include <set>
#include <vector>

#include "kestal/FileUtils.h"
#include "kestal/Str.h"

namespace Kestal {

namespace {

bool isDigit(wchar_t c) { return c >= L'0' && c <= L'9'; }

// The whole text as a number; empty when it is none or too large.
Optional<int> parseNumber(StringView text) {
  // from_chars accepts a minus but no plus or blank: "0012" is 12, "-12" is -12, and "12b" fails
  // because its end is not reached.
  std::string ascii = Str::toAscii(text, '?');
  int number;
  auto [end, error] = std::from_chars(ascii.data(), ascii.data() + ascii.size(), number);
  return error == std::errc() && end == ascii.data() + ascii.size() ? Optional<int>(number) : Optional<int>();
}

// "shot2_010" gives 10. Without digits the run is empty and parseNumber fails.
Optional<int> findLastNumber(StringView name) {
  int end = name.size();
  while (end > 0 && !isDigit(name[end - 1])) --end;
  int start = end;
  while (start > 0 && isDigit(name[start - 1])) --start;
  return parseNumber(name.substr(start, end - start));
}

}

FileSequence::FileSequence(ArrayView<Entry const> entries) {
  std::vector<Entry> sorted(entries.begin(), entries.end());
  // Stable, so that of several files with one frame the first given is kept.
  std::stable_sort(sorted.begin(), sorted.end(), [](Entry const& a, Entry const& b) { return a.frame < b.frame; });
  for (Entry& entry : sorted)
    if (empty() || mEntries.back().frame != entry.frame) mEntries.push_back(std::move(entry));
}

FileSequence::FileSequence(ArrayView<Io::Path const> paths) {
  std::vector<Entry> entries;
  std::set<int> taken;
  int next = 0;
  for (Io::Path const& path : paths) {
    int frame = findLastNumber(path.getFileName()).value_or(next);
    // A taken number continues after the previous file: a_5, b_5, c become frames 5, 6 and 7.
    if (taken.contains(frame)) frame = next;
    while (!taken.insert(frame).second) ++frame;
    entries.push_back({path, frame});
    next = frame + 1;
  }
  *this = FileSequence(ArrayView<Entry const>(entries));
}

Expected<FileSequence> FileSequence::fromPattern(Io::Path const& path, RegExp const& numberPattern) {
  String name = path.getFileName();
  RegExpGroup number = numberPattern.search(name).getGroup(1);
  if (!number.isMatched()) return String("The file name has no number: ") + StringView(name);

  // In "smoke-0012" the dash joins name and number, in "smoke_-12" it is a sign.
  int start = number.getStart(), end = start + number.string().size();
  if (name.data()[start] == L'-' && start > 0 && std::iswalnum(name.data()[start - 1])) ++start;
  StringView before = StringView(name).substr(0, start), after = StringView(name).substr(end);

  Stack<Entry> entries;
  for (Io::Path const& sibling : Io::getFiles(path.getParent().empty() ? Io::Path(".") : path.getParent(), 0, {})) {
    String siblingName = sibling.getFileName();
    StringView rest = siblingName;
    // The name must be longer than both parts together, or they could overlap: "aba" starts with
    // "ab" and ends with "ba" but holds no number.
    if (rest.size() <= before.size() + after.size() || !rest.startsWith(before) || !rest.endsWith(after)) continue;
    // Padding does not matter: "smoke-9" and "smoke-0010" belong to one sequence.
    Optional<int> frame = parseNumber(rest.substr(start, rest.size() - before.size() - after.size()));
    if (frame) entries.push_back({sibling, *frame});
  }
  if (entries.empty()) return path.nativeStr() + StringView(L": There are no such files");
  return FileSequence(ArrayView<Entry const>(entries));
}

// The first entry at or after the frame: with 1, 5 and 9, frame 4 finds 5 and frame 10 nothing.
Optional<FileSequence::Entry> FileSequence::lowerBound(int frame) const {
  Entry const* entry =
      std::lower_bound(begin(), end(), frame, [](Entry const& entry, int frame) { return entry.frame < frame; });
  return entry == end() ? Optional<Entry>() : Optional<Entry>(*entry);
}

}
