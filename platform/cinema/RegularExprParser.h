#pragma once

#include <vector>

#include "cinema/String.h"

enum class REGPARSEMODE : Int32 { CONTAINS, ENDS };  // anywhere / the match must end the string
// Searches a text for a token. Patterns hold literal characters, alternatives "(one|two)", of which the longest wins,
// and the byte 3 for one decimal digit. Nothing else is special.
class RegularExprParser {
 public:
  static RegularExprParser* Alloc();
  static void Free(RegularExprParser*&);
  Bool Init(String const& pattern);  // false: pattern refused, nothing will match
  Bool FindFirst(String const& in, REGPARSEMODE, Bool option, Int64& pos, String& match);  // option has no effect
  Bool FindNext(Int64& pos, String& match);                                                // behind the previous match

 private:
  struct Item;
  using Sequence = std::vector<Item>;
  struct Item {
    UInt32 character = 0;  // 0: the alternatives
    std::vector<Sequence> alternatives;
  };
  Bool ParseAlternatives(String const& pattern, Int64& pos, Int32 depth, Item& item);
  Bool FindFrom(Int64 start, Int64& pos, String& match);

  Item mPattern;
  Bool mReady = false;
  String mText;
  REGPARSEMODE mMode{};
  Int64 mNext = 0;
};
