#pragma once

#include "foundation/FlatMap.h"
#include "foundation/FlatSet.h"
#include "foundation/StringUtils.h"
#include "kestal/RegExp.h"

namespace Kestal {

// Proposes names that are not taken yet, after a pattern with the markers @ (the base name) and # (a counter): "@.#"
// gives "Mat", "Mat.1", "Mat.2". A counting generator also counts how often each name was inserted.
template<bool counting, class Less = HeteroOperatorLess<String>> class UniqueNameGenerator {
 public:
  UniqueNameGenerator(StringView pattern, unsigned first)  // Exception when a marker is missing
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
  // records nothing: whoever takes the proposal inserts it
  String previewNextUnique(StringView name) const {
    if (!mTaken.contains(name)) return String(name);
    StringView base = toBaseName(name);
    String candidate(base);
    for (unsigned counter = mFirst; mTaken.contains(candidate); ++counter) candidate = makeName(base, toStr(counter));
    return candidate;
  }
  // the part of a numbered name that stands for @; a name that is all counter is its own base
  StringView toBaseName(StringView name) const {
    RegExpMatch match = mExpression.match(name);
    StringView base = match ? match.getGroup(1).string() : name;
    return base.empty() ? name : base;
  }

  static Stack<String> splitUniqueNameFormat(StringView pattern) {
    int base = *pattern.find(L"@"), counter = *pattern.find(L"#");
    int first = std::min(base, counter), second = std::max(base, counter);
    Stack<String> pieces;
    for (StringView piece :
         {pattern.substr(0, first), pattern.substr(first, 1), pattern.substr(first + 1, second - first - 1),
          pattern.substr(second, 1), pattern.substr(second + 1)})
      if (!piece.empty()) pieces.push_back(String(piece));
    pieces.shrinkToFit();
    return pieces;
  }
  static RegExp makeRegExpFromUniqueNameFormat(StringView pattern) {
    constexpr StringView replacements[][2] = {
        {L".", L"\\."}, {L"(", L"\\("}, {L")", L"\\)"}, {L"@", L"(.*?)"}, {L"#", L"\\d+"}};
    String expression(pattern);
    for (auto const& [from, to] : replacements) expression.replaceAll(from, to);
    return RegExp(expression);
  }

 private:
  String makeName(StringView base, StringView counter) const {
    String name;
    name.reserve(mReserve + base.size() + counter.size());
    for (String const& piece : mPieces) name << (piece == "@" ? base : piece == "#" ? counter : StringView(piece));
    return name;
  }

  std::conditional_t<counting, FlatMap<String, unsigned, Less>, FlatSet<String, Less>> mTaken;
  Stack<String> mPieces;
  int mReserve;  // characters beside the markers
  unsigned mFirst;
  RegExp mExpression;
};

}
