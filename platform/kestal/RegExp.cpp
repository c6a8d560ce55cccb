/*
 * Matches patterns against wide-character text with Qt's regular expressions. The constructor
 * compiles each pattern twice, as written for `search` and anchored for `match`; `find` runs one
 * of them and converts Qt's positions back to those of the subject. Copies of a RegExp share the
 * compiled pair, which is never changed.
 */
#include "kestal/RegExp.h"

#include <QRegularExpression>

namespace Kestal {

struct RegExp::Patterns {
  QRegularExpression part, whole;
};

static QString toQString(StringView text) { return QString::fromWCharArray(text.data(), text.size()); }

RegExp::RegExp(String const& pattern) {
  QString text = toQString(pattern);
  auto patterns = makeSharedPtr<Patterns>(
      Patterns{QRegularExpression(text), QRegularExpression(QRegularExpression::anchoredPattern(text))});
  if (!patterns->part.isValid())
    throw Exception(pattern + StringView(L": ") + String::fromUtf8(patterns->part.errorString().toStdString()));
  mPatterns = patterns;
}

RegExpMatch RegExp::find(StringView subject, bool isWhole) const {
  QString text = toQString(subject);
  QRegularExpressionMatch found = (isWhole ? mPatterns->whole : mPatterns->part).match(text);
  RegExpMatch match;
  if (!found.hasMatch()) return match;

  // Qt counts in 16-bit units, where some characters take two.
  auto toIndex = [&](qsizetype units) {
    // Each low surrogate marks a character that took two units: with one such character in front,
    // unit 2 is index 1.
    return int(units - std::count_if(text.begin(), text.begin() + units, [](QChar c) { return c.isLowSurrogate(); }));
  };
  // captureCount leaves out group 0, the whole match, hence `<=`.
  for (int i = 0; i <= found.regularExpression().captureCount(); ++i) {
    RegExpGroup& group = match.mGroups.emplace_back();
    // A group that took no part still gets its entry, so the numbers of later groups stay right.
    if (found.capturedStart(i) < 0) continue;
    group.mStart = toIndex(found.capturedStart(i));
    // The text is cut from the caller's subject, not from the local QString, so the subject must
    // outlive the match.
    group.mText = subject.substr(group.mStart, toIndex(found.capturedEnd(i)) - group.mStart);
  }
  return match;
}

RegExpMatch RegExp::match(StringView subject) const { return find(subject, true); }
RegExpMatch RegExp::search(StringView subject) const { return find(subject, false); }

RegExpGroup RegExpMatch::getGroup(int number) const {
  return number >= 0 && number < mGroups.size() ? mGroups[number] : RegExpGroup();
}

}
