/*
 * Stores values as a sequence of elements, each beginning with its kind and length; records also
 * have a name and hold further elements. The writer collects bytes in mBytes until no record is
 * open, because a record's length is known only at its close. The reader keeps the ranges of its
 * open records in mRecords and checks each element against the innermost one. On both sides open
 * must be followed by close, or by abort after a failure.
 */
#include <bit>
#include <cstring>
#include <limits>

#include "kestal/Serializer.h"
#include "kestal/Streams.h"

namespace Kestal {

namespace {

// Numbers are stored as they lie in memory, and their low bytes must come first for the narrow
// widths to work.
static_assert(std::endian::native == std::endian::little);

// The length of a name is stored in two bytes.
constexpr size_t LONGEST_NAME = 0xffff;

}

// Writing

BinarySerializer::BinarySerializer(Io::SeekableBinaryOutputStream& stream) : mStream(stream) {}

void BinarySerializer::append(void const* data, int64_t count) {
  auto* bytes = static_cast<uint8_t const*>(data);
  mBytes.insert(mBytes.end(), bytes, bytes + count);
}

void BinarySerializer::flushWhenComplete() {
  // While a record is open, its length still has to be filled in, so nothing may leave the buffer.
  if (!mOpenRecords.empty()) return;
  mStream.write(mBytes.data(), int64_t(mBytes.size()));
  mBytes.clear();
}

// A record named "ab" begins with 1 byte of kind, 2 of name length, 2 of name and 8 of content
// length, 13 in all. A name that is too long throws before anything is added. The length is zero
// until close.
void BinarySerializer::open(StringView name) {
  std::string text = String(name).toUtf8();
  if (text.size() > LONGEST_NAME) throw Exception("The name of a value is too long");
  size_t start = mBytes.size();
  uint16_t nameLength = uint16_t(text.size());
  uint64_t lengthToCome = 0;
  mBytes.push_back(uint8_t(BinaryElementKind::Record));
  append(&nameLength, sizeof nameLength);
  append(text.data(), nameLength);
  append(&lengthToCome, sizeof lengthToCome);
  mOpenRecords.push_back({start, mBytes.size()});
}

void BinarySerializer::close() {
  // Records are remembered by offset, as the buffer may move while it grows.
  size_t content = mOpenRecords.back().content;
  uint64_t length = mBytes.size() - content;
  std::memcpy(mBytes.data() + content - sizeof length, &length, sizeof length);
  mOpenRecords.pop_back();
  flushWhenComplete();
}

// Drops the record with all that is in it and keeps what stood before. An outermost one starts at
// 0, so nothing of it reaches the stream.
void BinarySerializer::abort() noexcept {
  mBytes.resize(mOpenRecords.back().start);
  mOpenRecords.pop_back();
}

// Takes only the lowest bytes: 300 with a width of 2 is stored as 2C 01.
static void appendNumber(std::vector<uint8_t>& bytes, BinaryElementKind kind, void const* number, int width) {
  auto* data = static_cast<uint8_t const*>(number);
  bytes.push_back(uint8_t(kind));
  bytes.push_back(uint8_t(width));
  bytes.insert(bytes.end(), data, data + width);
}

void BinarySerializer::writeInt(int64_t number, int width) {
  appendNumber(mBytes, BinaryElementKind::Int, &number, width);
  flushWhenComplete();
}

void BinarySerializer::writeUnsigned(uint64_t number, int width) {
  appendNumber(mBytes, BinaryElementKind::Unsigned, &number, width);
  flushWhenComplete();
}

void BinarySerializer::writeBool(bool value) {
  appendNumber(mBytes, BinaryElementKind::Bool, &value, 1);
  flushWhenComplete();
}

void BinarySerializer::writeFloat(double number, int width) {
  // Converted, because the low four bytes of a double are not a float.
  float narrow = float(number);
  appendNumber(mBytes, BinaryElementKind::Float, width == 4 ? static_cast<void*>(&narrow) : &number, width);
  flushWhenComplete();
}

static void appendBlock(std::vector<uint8_t>& bytes, BinaryElementKind kind, void const* block, uint64_t length) {
  auto *data = static_cast<uint8_t const*>(block), *lengthBytes = reinterpret_cast<uint8_t const*>(&length);
  bytes.push_back(uint8_t(kind));
  bytes.insert(bytes.end(), lengthBytes, lengthBytes + sizeof length);
  bytes.insert(bytes.end(), data, data + length);
}

void BinarySerializer::writeText(StringView text) {
  std::string utf8 = String(text).toUtf8();
  appendBlock(mBytes, BinaryElementKind::Text, utf8.data(), utf8.size());
  flushWhenComplete();
}

void BinarySerializer::writeBytes(void const* data, int64_t count) {
  appendBlock(mBytes, BinaryElementKind::Bytes, data, uint64_t(count));
  flushWhenComplete();
}

// Reading

struct BinaryDeserializer::Element {
  BinaryElementKind kind{};
  String name;
  int64_t length = 0;

  bool isInteger() const { return kind == BinaryElementKind::Int || kind == BinaryElementKind::Unsigned; }
};

// The rest of the stream serves as the outermost record, so there is a range even before the first
// open.
BinaryDeserializer::BinaryDeserializer(Io::SeekableBinaryInputStream& stream) : mStream(stream) {
  int64_t start = stream.tellg();
  stream.seekg(0, Io::SeekOrigin::End);
  mRecords.push_back({start, stream.tellg()});
  stream.seekg(start);
}

void BinaryDeserializer::read(void* data, int64_t count, int64_t end) {
  if (count > end - mStream.tellg() || mStream.read(data, count) != count)
    throw Exception("The stored data is damaged or incomplete");
}

// Reads what stands before the next element's content.
BinaryDeserializer::Element BinaryDeserializer::readElement(int64_t end) {
  Element element;
  read(&element.kind, 1, end);
  if (element.kind == BinaryElementKind::Record) {
    uint16_t nameLength;
    read(&nameLength, sizeof nameLength, end);
    std::string name(nameLength, 0);
    read(name.data(), nameLength, end);
    element.name = String::fromUtf8(name);
  }
  // One byte of length for numbers, eight for the rest. The single byte lands in the lowest place
  // of a length that was zero.
  if (element.isInteger() || element.kind == BinaryElementKind::Bool || element.kind == BinaryElementKind::Float)
    read(&element.length, 1, end);
  else if (element.kind <= BinaryElementKind::Bytes)
    read(&element.length, sizeof element.length, end);
  else
    element.length = -1;
  // An unknown kind has been given -1 and is refused here, too. Comparing with what is left avoids
  // a sum that could overflow.
  if (element.length < 0 || element.length > end - mStream.tellg())
    throw Exception("The stored data is damaged or incomplete");
  return element;
}

// Looks only at the elements directly in the open record, passing over others with all their
// content. On success the stream stands at the content and the range is pushed. The end may be an
// earlier place than the record's, so lengths are checked against the record itself.
bool BinaryDeserializer::findRecord(StringView name, int64_t end) {
  while (mStream.tellg() < end) {
    Element element = readElement(mRecords.back().end);
    int64_t content = mStream.tellg();
    if (element.kind == BinaryElementKind::Record && element.name == name) {
      mRecords.push_back({content, content + element.length});
      return true;
    }
    mStream.seekg(content + element.length);
  }
  return false;
}

bool BinaryDeserializer::open(StringView name) {
  // Mostly the values come in the order of writing. A named one may stand before the present place.
  Range record = mRecords.back();
  int64_t place = mStream.tellg();
  // With a, b and c stored and b just read, asking for a first passes c, then starts again at the
  // front and stops at b's end. Records without a name are only sought forwards, or a list would
  // be read again. On failure the place is restored.
  if (findRecord(name, record.end)) return true;
  mStream.seekg(record.start);
  if (!name.empty() && findRecord(name, place)) return true;
  mStream.seekg(place);
  return false;
}

void BinaryDeserializer::close() {
  // Jumps over what was not read, so that the next element is found at its beginning.
  mStream.seekg(mRecords.back().end);
  mRecords.pop_back();
}

void BinaryDeserializer::abort() noexcept {
  try {
    close();
  } catch (std::exception const&) {
    // The exception that led here tells more.
  }
}

// Passes over records that nobody asked for, but a plain value of the wrong type throws. On return
// the stream stands at the content, whose length is already known to fit, so the callers read
// without a further check.
BinaryDeserializer::Element BinaryDeserializer::readValue(bool (*isWanted)(Element const&)) {
  int64_t end = mRecords.back().end;
  while (true) {
    Element element = readElement(end);
    if (isWanted(element)) return element;
    if (element.kind != BinaryElementKind::Record) throw Exception("A stored value has another type than expected");
    mStream.seekg(mStream.tellg() + element.length);
  }
}

// The stored width counts, not the one asked for, so numbers can be read into wider or narrower
// types.
int64_t BinaryDeserializer::readInt(int) {
  Element element = readValue([](Element const& e) { return e.isInteger() && e.length >= 1 && e.length <= 8; });
  int64_t number = 0;
  mStream.read(&number, element.length);
  int unusedBits = 64 - int(element.length) * 8;
  bool isSigned = element.kind == BinaryElementKind::Int;
  // Shifting up and back spreads the sign: a single byte FF is first 255, then -1. Unsigned
  // numbers keep their zeros above.
  return isSigned ? int64_t(uint64_t(number) << unusedBits) >> unusedBits : number;
}

uint64_t BinaryDeserializer::readUnsigned(int width) { return uint64_t(readInt(width)); }

bool BinaryDeserializer::readBool() {
  readValue([](Element const& e) { return e.kind == BinaryElementKind::Bool && e.length == 1; });
  uint8_t value = 0;
  mStream.read(&value, 1);
  return value != 0;
}

double BinaryDeserializer::readFloat(int) {
  Element element = readValue(
      [](Element const& e) { return e.kind == BinaryElementKind::Float && (e.length == 4 || e.length == 8); });
  float narrow = 0;
  double number = 0;
  mStream.read(element.length == 4 ? static_cast<void*>(&narrow) : &number, element.length);
  return element.length == 4 ? narrow : number;
}

String BinaryDeserializer::readText() {
  Element element = readValue([](Element const& e) { return e.kind == BinaryElementKind::Text; });
  std::string text(element.length, 0);
  mStream.read(text.data(), element.length);
  return String::fromUtf8(text);
}

Stack<uint8_t> BinaryDeserializer::readBytes() {
  Element element = readValue([](Element const& e) { return e.kind == BinaryElementKind::Bytes; });
  // The size of the stack is an int, and a longer length would be cut.
  if (element.length > std::numeric_limits<int>::max()) throw Exception("A stored value is too large");
  Stack<uint8_t> bytes;
  bytes.resize(int(element.length));
  mStream.read(bytes.data(), element.length);
  return bytes;
}

}
