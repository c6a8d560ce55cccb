#pragma once

#include "foundation/Expected.h"
#include "kestal/Path.h"
#include "kestal/RegExp.h"

namespace Kestal {

// ascending by frame, one file per frame
class FileSequence {
 public:
  struct Entry {
    Io::Path path;
    int frame = 0;
  };
  FileSequence() = default;
  explicit FileSequence(ArrayView<Entry const>);
  // frame = last run of digits in the file name; without one, or when taken: one more than the file before, from 0
  explicit FileSequence(ArrayView<Io::Path const>);
  // siblings that differ only in the number group 1 finds
  static Expected<FileSequence> fromPattern(Io::Path const&, RegExp const&);
  Optional<Entry> lowerBound(int frame) const;
  int size() const { return mEntries.size(); }
  bool empty() const { return mEntries.empty(); }
  Entry const& operator[](int i) const { return mEntries[i]; }
  Entry const* begin() const { return mEntries.begin(); }
  Entry const* end() const { return mEntries.end(); }

 private:
  Stack<Entry> mEntries;
};

}
