/*
 * Turns a pattern into a tree of items and searches a text by following sets of positions through
 * that tree. Init builds the tree and must succeed before a search can find anything. FindFirst
 * stores the text and the mode, and FindNext goes on from the end of the last match, so both share
 * their state through the parser object.
 */
#include "cinema/RegularExprParser.h"

#include <algorithm>

namespace {

constexpr UInt32 kDigit = 3;
// Bounds the recursion of the parser and of the search, which both go one call deeper per group.
// The whole pattern is depth 0, so 100 nested groups pass and 101 are refused.
constexpr Int32 kMaxGroups = 100;  // inside each other

using Positions = std::vector<Int64>;  // ascending

}  // namespace

RegularExprParser* RegularExprParser::Alloc() { return new RegularExprParser; }

void RegularExprParser::Free(RegularExprParser*& parser) {
  delete parser;
  parser = nullptr;
}

Bool RegularExprParser::Init(String const& pattern) {
  mPattern = {};
  Int64 pos = 0;
  // Parsing must also have used up the whole pattern. A refused pattern may leave a partial tree
  // behind, which mReady keeps from being searched.
  mReady = !pattern.IsEmpty() && ParseAlternatives(pattern, pos, 0, mPattern) && pos == pattern.GetLength();
  return mReady;
}

// Reads up to the closing parenthesis or the end of the pattern.
Bool RegularExprParser::ParseAlternatives(String const& pattern, Int64& pos, Int32 depth, Item& item) {
  if (depth > kMaxGroups) return false;
  item.alternatives.emplace_back();
  for (; pos < pattern.GetLength(); ++pos) {
    UInt32 const character = pattern[pos];
    // `pos` stays on the parenthesis, so the caller can check it and its loop then steps over it.
    // At depth 0 nothing is open, and the pattern is refused.
    if (character == ')') return depth > 0;
    if (character == '|') {
      item.alternatives.emplace_back();
      continue;
    }
    Item& next = item.alternatives.back().emplace_back();
    next.character = character == '(' ? 0 : character;
    // The increment steps over the opening parenthesis. A nested call succeeds only when it stops
    // on a closing one, so pattern[pos] is not read past the end. The call adds only to `next`,
    // which keeps that reference valid.
    if (character == '(' && !(ParseAlternatives(pattern, ++pos, depth + 1, next) && pattern[pos] == ')')) return false;
  }
  // Reaching the end inside a group means it was not closed, as in "a(b|c".
  return depth == 0;
}

Bool RegularExprParser::FindFirst(String const& in, REGPARSEMODE mode, Bool, Int64& pos, String& match) {
  mText = in;
  mMode = mode;
  return FindFrom(0, pos, match);
}

Bool RegularExprParser::FindNext(Int64& pos, String& match) { return FindFrom(mNext, pos, match); }

// For the pattern "a(b|bc)" and the text "abc", the start {0} becomes {1} after "a", and the two
// alternatives give {2, 3}. The last one wins, so the match is "abc" and the next search starts at
// 3. When nothing is found, `pos`, `match` and mNext stay as they were.
Bool RegularExprParser::FindFrom(Int64 start, Int64& pos, String& match) {
  // every position at which a match of the item can end that begins at one of `starts`
  auto const ends = [this](auto const& self, Item const& item, Positions const& starts) -> Positions {
    Positions result;
    if (item.character) {
      for (Int64 const at : starts) {
        UInt32 const found = mText[at];
        if (item.character == kDigit ? found >= '0' && found <= '9' : found == item.character) result.push_back(at + 1);
      }
      return result;
    }
    for (Sequence const& alternative : item.alternatives) {
      Positions reached = starts;
      for (Item const& next : alternative) reached = self(self, next, reached);
      result.insert(result.end(), reached.begin(), reached.end());
    }
    // Alternatives can end in any order and at the same place. Sorting makes back() the longest
    // match, and dropping duplicates keeps the sets from growing with each group.
    std::sort(result.begin(), result.end());
    result.erase(std::unique(result.begin(), result.end()), result.end());
    return result;
  };

  if (!mReady) return false;
  for (Int64 first = start; first < mText.GetLength(); ++first) {
    Positions const found = ends(ends, mPattern, {first});
    // Empty matches are passed over, so mNext moves forward with every match and a FindNext loop
    // comes to an end.
    if (found.empty() || found.back() == first) continue;
    // Testing the longest end is enough: if it falls short of the end of the text, the shorter
    // ones do too.
    if (mMode == REGPARSEMODE::ENDS && found.back() != mText.GetLength()) continue;
    pos = first;
    mNext = found.back();
    match = mText.SubStr(first, mNext - first);
    return true;
  }
  return false;
}
