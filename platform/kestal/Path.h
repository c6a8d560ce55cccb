#pragma once

#include "foundation/String.h"

namespace Kestal::Io {

struct PathParts;

// keeps its text as given: "mfs://…" and "asset://…" survive
class Path {
 public:
  Path() = default;
  explicit Path(String text) : mText(std::move(text)) {}
  template<int N> explicit Path(char const (&literal)[N]) : mText(literal) {}
  String const& genericStr() const { return mText; }  // '/' between names
  String nativeStr() const;
  bool empty() const { return mText.empty(); }
  bool isAbsolute() const;            // begins with '/'
  Path operator/(Path const&) const;  // an absolute right side replaces the left
  Path normalized() const;            // '.', '..', doubled '/' removed, "scheme://" kept; touches no disk
  Path getParent() const;
  String getFileName() const;
  String getStem() const;
  String getExtension() const;  // without dot
  Path getRelativeTo(Path const& base) const;
  PathParts split(int flags) const;              // flag 1: extension without dot
  bool operator==(Path const&) const = default;  // by generic text
  auto operator<=>(Path const&) const = default;

 private:
  String mText;
};
struct PathParts {
  Path directory;
  String stem, extension;
};

// "*" or an extension without dot
struct FileFilter {
  FileFilter(String label, ArrayView<String const> patterns);
  String label;
  Stack<String, HybridAllocator<String, 4>> patterns;
};

// key of cached files
class FileId {
 public:
  static FileId createPseudoId(uint64_t);
  uint64_t getHash() const { return mHash; }
  bool operator==(FileId const&) const = default;

 private:
  uint64_t mHash = 0;
};

}
namespace Kestal {
class SerializationVisitor;
void serializeValue(SerializationVisitor&, Io::Path&);
}
template<> struct std::hash<Kestal::Io::Path> {
  size_t operator()(Kestal::Io::Path const& path) const { return std::hash<Kestal::String>()(path.genericStr()); }
};
template<> struct std::hash<Kestal::Io::FileId> {
  size_t operator()(Kestal::Io::FileId id) const { return id.getHash(); }
};
