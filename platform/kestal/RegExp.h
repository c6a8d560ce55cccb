#pragma once

#include "foundation/String.h"

namespace Kestal {

// string() is a view into the subject
class RegExpGroup {
 public:
  bool isMatched() const;
  StringView string() const;
  int getStart() const;
};
class RegExpMatch {
 public:
  explicit operator bool() const;
  RegExpGroup getGroup(int number) const;
};
class RegExp {
 public:
  explicit RegExp(String const& pattern);        // Exception when it does not compile; copyable
  RegExpMatch match(StringView subject) const;   // the whole subject must match
  RegExpMatch search(StringView subject) const;  // first place inside the subject
};

}
