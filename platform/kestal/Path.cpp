#include "kestal/Path.h"

namespace Kestal::Io {

namespace {

// Length of what ".." cannot leave: "scheme://" or "/".
int getRootLength(StringView path) {
  Optional<int> scheme = path.find(L"://");
  if (scheme && *scheme > 0 && !path.substr(0, *scheme).find(L"/")) return *scheme + 3;
  return path.startsWith(L"/") ? 1 : 0;
}

int findLast(StringView text, wchar_t character) {
  int i = text.size() - 1;
  while (i >= 0 && text[i] != character) --i;
  return i;
}

int findExtension(StringView fileName) {
  // A dot in first place begins a hidden file's name, not an extension, so ".profile" has none,
  // while "a.tar.gz" is cut at 5, before ".gz". Without an extension the result is the length of
  // the name.
  int dot = findLast(fileName, L'.');
  return dot > 0 && fileName != L".." ? dot : fileName.size();
}

Stack<StringView> getNames(StringView normalized) {
  // Expects normalized text, where "." alone stands for a path without names.
  StringView names = normalized.substr(getRootLength(normalized));
  return names.empty() || names == L"." ? Stack<StringView>() : names.explode(L"/");
}

}

String Path::nativeStr() const { return mText; }

bool Path::isAbsolute() const { return StringView(mText).startsWith(L"/"); }

Path Path::operator/(Path const& right) const {
  // A right side with a scheme replaces the left one too, not just one that begins with "/".
  if (empty() || getRootLength(right.mText) > 0) return right;
  if (right.empty()) return *this;
  StringView separator = StringView(mText).endsWith(L"/") ? StringView() : StringView(L"/");
  return Path(mText + separator + right.mText);
}

Path Path::normalized() const {
  if (empty()) return {};
  StringView text = mText;
  int rootLength = getRootLength(text);
  Stack<StringView> names;
  for (StringView name : text.substr(rootLength).explode(L"/")) {
    if (name.empty() || name == L".") continue;
    // ".." takes away the name before it. With none left to take, it is dropped below a root but
    // kept in a relative path: "/../a" becomes "/a", "a/../../b" becomes "../b".
    bool goesUp = name == L"..";
    if (goesUp && !names.empty() && names.back() != L"..")
      names.pop_back();
    else if (!goesUp || rootLength == 0)
      names.push_back(name);
  }
  String result(text.substr(0, rootLength));
  for (int i = 0; i < names.size(); ++i) {
    if (i > 0) result << L'/';
    result << names[i];
  }
  // A relative path whose names cancel out, such as "a/..", becomes "." because an empty path
  // means no path.
  return Path(result.empty() ? String(".") : std::move(result));
}

Path Path::getParent() const {
  StringView text = mText;
  int rootLength = getRootLength(text), slash = findLast(text, L'/');
  // The root is never cut: the parent of "/a" is "/". A lone name has an empty parent.
  return Path(String(text.substr(0, std::max(rootLength, slash))));
}

String Path::getFileName() const {
  StringView text = mText;
  return String(text.substr(std::max(getRootLength(text), findLast(text, L'/') + 1)));
}

String Path::getStem() const {
  String name = getFileName();
  return String(StringView(name).substr(0, findExtension(name)));
}

String Path::getExtension() const {
  String name = getFileName();
  return String(StringView(name).substr(findExtension(name) + 1));
}

Path Path::getRelativeTo(Path const& base) const {
  Path from = base.normalized(), to = normalized();
  StringView fromRoot = StringView(from.mText).substr(0, getRootLength(from.mText));
  // No chain of ".." leads from one root to another, so the path is then returned as it was given,
  // not normalized.
  if (empty() || fromRoot != StringView(to.mText).substr(0, getRootLength(to.mText))) return *this;

  Stack<StringView> fromNames = getNames(from.mText), toNames = getNames(to.mText);
  int common = 0;
  while (common < fromNames.size() && common < toNames.size() && fromNames[common] == toNames[common]) ++common;
  // One ".." for each name left in the base, then the rest of the target: from "/a/b" to "/a/c/d"
  // gives "../c/d".
  Path result;
  for (int i = common; i < fromNames.size(); ++i) result = result / Path("..");
  for (int i = common; i < toNames.size(); ++i) result = result / Path(String(toNames[i]));
  return result.empty() ? Path(".") : result;
}

PathParts Path::split(int flags) const {
  constexpr int WITHOUT_DOT = 1;
  String name = getFileName();
  int extension = findExtension(name);
  StringView tail = StringView(name).substr(extension);
  return {getParent(), String(StringView(name).substr(0, extension)),
          String(flags & WITHOUT_DOT ? tail.substr(1) : tail)};
}

FileFilter::FileFilter(String label, ArrayView<String const> patterns) : label(std::move(label)) {
  for (String const& pattern : patterns) this->patterns.push_back(pattern);
}

FileId FileId::createPseudoId(uint64_t number) {
  FileId id;
  id.mHash = number;
  return id;
}

}
