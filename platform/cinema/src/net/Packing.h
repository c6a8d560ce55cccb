#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "cinema/Types.h"

// What goes over a line to another machine, compressed: in blocks of a known length, each behind the end of a line, as
// some ways there pass on whole lines only. Both classes belong to one thread, and answer false when the line is gone.
class Packer {
 public:
  using Write = std::function<Bool(void const*, Int64)>;
  // `remembers`: whatever is sent again within 128 MB costs next to nothing, but takes as much memory at both ends.
  explicit Packer(Write write, Bool remembers = false);
  ~Packer();
  Bool Add(void const* bytes, Int64 count);
  Bool Flush();  // the other end then has all of it

 private:
  Bool Pack(void const* bytes, Int64 count, Bool isEnd);
  Bool WriteBlock();

  Write const mWrite;
  struct Stream;
  std::unique_ptr<Stream> mStream;
  std::vector<UChar> mBlock;
};

class Unpacker {
 public:
  using Read = std::function<Bool(void*, Int64)>;
  explicit Unpacker(Read read);
  ~Unpacker();
  Bool Take(void* into, Int64 count);

 private:
  Bool ReadBlock();

  Read const mRead;
  struct Stream;
  std::unique_ptr<Stream> mStream;
  std::vector<UChar> mBlock;
};
