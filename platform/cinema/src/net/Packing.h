#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "cinema/src/net/Records.h"

// What goes over a line to another machine, compressed: in blocks of a known length, each behind the end of a line, as
// some ways there pass on whole lines only. Numbers of four bytes are taken apart before: all first bytes, then all
// second ones, each with a code of their own, as only some of them are alike. Both classes belong to one thread, and
// answer false when the line is gone.
class Packer {
 public:
  using Write = std::function<Bool(void const*, Int64)>;
  explicit Packer(Write write);
  ~Packer();
  Bool Add(void const* bytes, Int64 count, Bool areNumbers = false);  // also with other bytes before the first number
  Bool Flush();                                                       // the other end then has all of it

 private:
  enum class Then { GoOn, BeginCode, Send };
  Bool Pack(void const* bytes, std::size_t count, Then);
  Bool WriteBlock();

  Write const mWrite;
  struct Stream;
  std::unique_ptr<Stream> mStream;
  std::vector<UChar> mBlock, mApart;
};

class Unpacker {
 public:
  using Read = std::function<Bool(void*, Int64)>;
  explicit Unpacker(Read read);
  ~Unpacker();
  Bool Take(void* into, Int64 count);

 private:
  Bool TakePart();
  Bool Unpack(void* into, Int64 count);
  Bool ReadBlock();

  Read const mRead;
  struct Stream;
  std::unique_ptr<Stream> mStream;
  std::vector<UChar> mBlock, mApart, mPart;
  std::size_t mTaken = 0;  // of the part
};

// What `next` has beyond `former`, for somebody who has that one. Null: no memory, or the changes make no sense.
Bytes PackChanges(ByteBuffer const& former, ByteBuffer const& next);
Bytes ApplyChanges(ByteBuffer const& former, ByteBuffer const& changes);
