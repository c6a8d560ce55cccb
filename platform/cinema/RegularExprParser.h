#pragma once

#include "cinema/String.h"

enum class REGPARSEMODE : Int32 { CONTAINS, ENDS };  // anywhere / the match must end the string
class RegularExprParser {
 public:
  static RegularExprParser* Alloc();
  static void Free(RegularExprParser*&);
  Bool Init(String const& pattern);  // false: pattern refused, nothing will match
  Bool FindFirst(String const& in, REGPARSEMODE, Bool option, Int64& pos, String& match);  // option has no effect
  Bool FindNext(Int64& pos, String& match);                                                // behind the previous match
};
