#pragma once

#include "foundation/FlatMap.h"
#include "foundation/FlatSet.h"
#include "foundation/StringUtils.h"
#include "kestal/RegExp.h"

namespace Kestal {
template<bool counting, class Less = HeteroOperatorLess<String>> class UniqueNameGenerator {
 public:
  UniqueNameGenerator(StringView pattern, unsigned first)
      : mPieces(splitUniqueNameFormat(pattern)),
        mReserve(pattern.size() - 2),
        mFirst(first),
        mExpression(makeRegExpFromUniqueNameFormat(pattern)) {}
  void insert(StringView name) {
    if constexpr (counting)
      ++mTaken[String(name)];
    else
      mTaken.insert(String(name));
  }
  String previewNextUnique(StringView name) const {
    if (!mTaken.contains(name)) return String(name);
    StringView base = toBaseName(name);
    String candidate(base);
    for (unsigned n = mFirst; mTaken.contains(candidate); ++n) {
      String number = toStr(n);
      candidate.clear();
      candidate.reserve(mReserve + base.size() + number.size());
      for (String const& p : mPieces) candidate << (p == "@" ? base : p == "#" ? StringView(number) : StringView(p));
    }
    return candidate;
  }
  StringView toBaseName(StringView name) const {
    RegExpMatch m = mExpression.match(name);
    return m ? m.getGroup(1).string() : name;
  }
  static Stack<String> splitUniqueNameFormat(StringView p) {
    int a = *p.find(L"@"), b = *p.find(L"#"), lo = std::min(a, b), hi = std::max(a, b);
    Stack<String> r;
    for (StringView v :
         {p.substr(0, lo), p.substr(lo, 1), p.substr(lo + 1, hi - lo - 1), p.substr(hi, 1), p.substr(hi + 1)})
      if (!v.empty()) r.push_back(String(v));
    return r;
  }
  static RegExp makeRegExpFromUniqueNameFormat(StringView p) {
    String s(p);
    s.replaceAll(L".", L"\\.");
    s.replaceAll(L"@", L"(.*?)");
    s.replaceAll(L"#", L"\\d+");
    return RegExp(s);
  }

 private:
  std::conditional_t<counting, FlatMap<String, unsigned, Less>, FlatSet<String, Less>> mTaken;
  Stack<String> mPieces;
  int mReserve;
  unsigned mFirst;
  RegExp mExpression;
};
}
