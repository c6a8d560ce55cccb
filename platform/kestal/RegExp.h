#pragma once

#include "foundation/SharedPtr.h"
#include "foundation/String.h"

namespace Kestal {

// string() is a view into the subject
class RegExpGroup {
 public:
  bool isMatched() const { return mStart >= 0; }
  StringView string() const { return mText; }
  int getStart() const { return mStart; }  // in the subject; −1 when not matched

 private:
  friend class RegExp;
  StringView mText;
  int mStart = -1;
};
class RegExpMatch {
 public:
  explicit operator bool() const { return !mGroups.empty(); }
  RegExpGroup getGroup(int number) const;  // 0: the whole match; a missing one is not matched

 private:
  friend class RegExp;
  Stack<RegExpGroup> mGroups;
};
class RegExp {
 public:
  explicit RegExp(String const& pattern);        // Exception when it does not compile; copyable
  RegExpMatch match(StringView subject) const;   // the whole subject must match
  RegExpMatch search(StringView subject) const;  // first place inside the subject

 private:
  struct Patterns;
  RegExpMatch find(StringView subject, bool isWhole) const;

  SharedPtr<Patterns const> mPatterns;
};

}
