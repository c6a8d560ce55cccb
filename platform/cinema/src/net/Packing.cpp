/*
 * Sends bytes over a line as compressed blocks, reads them back, and packs what one buffer has
 * beyond another. Add cuts its input into parts, Pack feeds them to one zstd stream that lasts as
 * long as the Packer, and WriteBlock hands on what has gathered. Unpacker goes the other way: Take
 * asks for parts, TakePart for their bytes, Unpack for blocks. As either end keeps one running
 * stream, blocks must arrive complete and in order. PackChanges and ApplyChanges stand apart, with
 * a context for each call.
 */
#include "cinema/src/net/Packing.h"

#include <zstd.h>

#include <algorithm>
#include <bit>

namespace {
constexpr Int32 LongestBlock = 256 << 10;
constexpr UChar LineEnd = '\n';
constexpr int Fastest = 1;

// What is compressed comes in parts, each behind this.
struct PartHead {
  Int32 length, areNumbers;
};
// A multiple of four, so that a full part of numbers has no bytes left over; the reader refuses
// longer ones.
constexpr Int64 LongestPart = 64 << 10;

// Bytes that are left over stay at the end.
void TakeApart(UChar const* numbers, std::size_t size, UChar* to) {
  // Ten bytes a0 a1 a2 a3 b0 b1 b2 b3 x y give a count of 2 and become a0 b0 a1 b1 a2 b2 a3 b3 x
  // y.
  std::size_t const count = size / 4;
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t byte = 0; byte < 4; ++byte) to[byte * count + i] = numbers[4 * i + byte];
  std::copy(numbers + 4 * count, numbers + size, to + 4 * count);
}
void PutTogether(UChar const* apart, std::size_t size, UChar* to) {
  std::size_t const count = size / 4;
  for (std::size_t i = 0; i < count; ++i)
    for (std::size_t byte = 0; byte < 4; ++byte) to[4 * i + byte] = apart[byte * count + i];
  std::copy(apart + 4 * count, apart + size, to + 4 * count);
}
}  // namespace

// --- Packer ---

struct Packer::Stream {
  ~Stream() { ZSTD_freeCCtx(context); }
  ZSTD_CCtx* const context = ZSTD_createCCtx();
  ZSTD_outBuffer out{};
};

Packer::Packer(Write write)
    : mWrite(std::move(write)), mStream(std::make_unique<Stream>()), mBlock(sizeof(Int32) + LongestBlock + 1) {
  ZSTD_CCtx_setParameter(mStream->context, ZSTD_c_compressionLevel, Fastest);
  // zstd writes behind the room for the length, which is known when the block is complete. The
  // stream keeps this pointer, so mBlock must not be resized.
  mStream->out = {mBlock.data() + sizeof(Int32), LongestBlock, 0};
}
Packer::~Packer() = default;

// 100000 bytes go as parts of 65536 and 34464. A count of zero sends nothing, not even a head.
Bool Packer::Add(void const* bytes, Int64 count, Bool areNumbers) {
  mApart.resize(LongestPart);
  for (auto const* next = static_cast<UChar const*>(bytes); count > 0;) {
    PartHead const head{Int32(std::min(count, LongestPart)), areNumbers};
    std::size_t const length = std::size_t(head.length), quarter = length / 4;
    if (!Pack(&head, sizeof head, Then::GoOn)) return false;
    if (areNumbers) {
      TakeApart(next, length, mApart.data());
      for (std::size_t byte = 0; byte < 4; ++byte)
        if (!Pack(&mApart[byte * quarter], byte < 3 ? quarter : length - 3 * quarter, Then::BeginCode)) return false;
    } else if (!Pack(next, length, Then::GoOn)) {
      return false;
    }
    next += length;
    count -= head.length;
  }
  return true;
}
Bool Packer::Flush() { return Pack(nullptr, 0, Then::Send); }

// GoOn is done once zstd has taken the input, which may still sit inside it. The other two go on
// until zstd holds nothing back, and of these Send also writes a block that is not full. After
// BeginCode the output can wait in mBlock for more.
Bool Packer::Pack(void const* bytes, std::size_t count, Then then) {
  ZSTD_inBuffer in{bytes, count, 0};
  ZSTD_outBuffer& out = mStream->out;
  while (true) {
    ZSTD_EndDirective const directive = then == Then::GoOn ? ZSTD_e_continue : ZSTD_e_flush;
    std::size_t const rest = ZSTD_compressStream2(mStream->context, &out, &in, directive);
    if (ZSTD_isError(rest)) return false;
    Bool const isDone = then == Then::GoOn ? in.pos == in.size : rest == 0;
    if ((out.pos == out.size || (then == Then::Send && isDone)) && !WriteBlock()) return false;
    if (isDone) return true;
  }
}

Bool Packer::WriteBlock() {
  // Taking the length also empties the buffer for what Pack compresses next.
  Int32 const length = Int32(std::exchange(mStream->out.pos, 0));
  // A Send can find nothing to write, and the reader takes a length of 0 for damage.
  if (length == 0) return true;
  std::copy_n(reinterpret_cast<UChar const*>(&length), sizeof length, mBlock.data());
  mBlock[sizeof length + length] = LineEnd;
  // A length of 10 makes 15 bytes: four for the length, ten compressed ones and the line end.
  return mWrite(mBlock.data(), sizeof length + length + 1);
}

// --- Unpacker ---

struct Unpacker::Stream {
  ~Stream() { ZSTD_freeDCtx(context); }
  ZSTD_DCtx* const context = ZSTD_createDCtx();
  ZSTD_inBuffer in{};
};

Unpacker::Unpacker(Read read) : mRead(std::move(read)), mStream(std::make_unique<Stream>()), mBlock(LongestBlock + 1) {}
Unpacker::~Unpacker() = default;

// Counts need not match those of Add, since a part can serve several calls and a call several
// parts. It waits for bytes until it has them all, so the sender has to flush before it expects an
// answer.
Bool Unpacker::Take(void* into, Int64 count) {
  for (auto* to = static_cast<UChar*>(into); count > 0;) {
    if (mTaken == mPart.size() && !TakePart()) return false;
    std::size_t const length = std::min(std::size_t(count), mPart.size() - mTaken);
    to = std::copy_n(mPart.data() + mTaken, length, to);
    mTaken += length;
    count -= Int64(length);
  }
  return true;
}

Bool Unpacker::TakePart() {
  PartHead head{};
  // The length is checked before it sizes a buffer, so a damaged head cannot ask for more than
  // LongestPart.
  if (!Unpack(&head, sizeof head) || head.length < 1 || head.length > LongestPart) return false;
  mPart.resize(std::size_t(head.length));
  mTaken = 0;
  if (!head.areNumbers) return Unpack(mPart.data(), head.length);
  mApart.resize(mPart.size());
  if (!Unpack(mApart.data(), head.length)) return false;
  PutTogether(mApart.data(), mApart.size(), mPart.data());
  return true;
}

Bool Unpacker::Unpack(void* into, Int64 count) {
  ZSTD_outBuffer out{into, std::size_t(count), 0};
  while (out.pos < out.size) {
    // What it holds back comes first.
    std::size_t const before = out.pos;
    if (ZSTD_isError(ZSTD_decompressStream(mStream->context, &out, &mStream->in))) return false;
    // Another block is read when zstd has used up the last one and gave nothing more. Reading as
    // soon as the input is used up could wait for a block that the sender has no reason to send
    // yet, while the wanted bytes are still inside zstd.
    if (out.pos == before && mStream->in.pos == mStream->in.size && !ReadBlock()) return false;
  }
  return true;
}

Bool Unpacker::ReadBlock() {
  Int32 length = 0;
  if (!mRead(&length, sizeof length) || length < 1 || length > LongestBlock) return false;
  mStream->in = {mBlock.data(), std::size_t(length), 0};
  // The line end is read along with the block, or it would count as the first byte of the next
  // length. It stays out of what zstd gets.
  return mRead(mBlock.data(), Int64(length) + 1);
}

// --- changes ---

Bytes PackChanges(ByteBuffer const& former, ByteBuffer const& next) {
  auto changes = std::make_shared<ByteBuffer>();
  std::size_t const size = std::size_t(next.GetSize());
  // With room for the worst case, the compression cannot fail for want of space; the last line
  // cuts the buffer to its real length.
  if (!changes->Resize(Int64(ZSTD_compressBound(size)))) return nullptr;
  std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> const context(ZSTD_createCCtx(), &ZSTD_freeCCtx);
  // It looks back over both of them, as far as it can.
  int const reach = int(std::bit_width(size + std::size_t(former.GetSize())));
  ZSTD_bounds const bounds = ZSTD_cParam_getBounds(ZSTD_c_windowLog);
  ZSTD_CCtx_setParameter(context.get(), ZSTD_c_compressionLevel, Fastest);
  // Buffers of 5000000 and 3000000 bytes together need 23 bits, a window of 8388608 bytes that
  // covers both. Very small or large sums are moved into the range that zstd takes.
  ZSTD_CCtx_setParameter(context.get(), ZSTD_c_windowLog, std::clamp(reach, bounds.lowerBound, bounds.upperBound));
  ZSTD_CCtx_setParameter(context.get(), ZSTD_c_enableLongDistanceMatching, 1);
  // zstd refers to this memory without a copy and for the next compression alone, so `former` must
  // stay as it is until that ends.
  ZSTD_CCtx_refPrefix(context.get(), former.GetData(), std::size_t(former.GetSize()));
  std::size_t const length =
      ZSTD_compress2(context.get(), changes->GetData(), std::size_t(changes->GetSize()), next.GetData(), size);
  return !ZSTD_isError(length) && changes->Resize(Int64(length)) ? changes : nullptr;
}

// `former` must be byte for byte the one that PackChanges had, as the changes point into it. The
// size of the result comes from the frame itself, where ZSTD_compress2 puts it.
Bytes ApplyChanges(ByteBuffer const& former, ByteBuffer const& changes) {
  auto next = std::make_shared<ByteBuffer>();
  unsigned long long const size = ZSTD_getFrameContentSize(changes.GetData(), std::size_t(changes.GetSize()));
  if (size == ZSTD_CONTENTSIZE_UNKNOWN || size == ZSTD_CONTENTSIZE_ERROR || !next->Resize(Int64(size))) return nullptr;
  std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> const context(ZSTD_createDCtx(), &ZSTD_freeDCtx);
  ZSTD_DCtx_refPrefix(context.get(), former.GetData(), std::size_t(former.GetSize()));
  std::size_t const length = ZSTD_decompressDCtx(context.get(), next->GetData(), std::size_t(size), changes.GetData(),
                                                 std::size_t(changes.GetSize()));
  // This covers errors too: zstd returns them as huge lengths, which differ from the size.
  return length == size ? next : nullptr;
}
