/*
 * Writes values to memory and reads them back, in binary form, as text and as the external data of
 * a data source. Two helpers make the round trip through a visitor, which uses the same
 * description of a record for both directions. Beyond plain round trips the tests cover records
 * whose fields have changed, old values that must be replaced, damaged bytes and values aborted
 * halfway.
 */
#include <gtest/gtest.h>

#include "kestal/Bitmap.h"
#include "kestal/Curve.h"
#include "kestal/DataSource.h"
#include "kestal/NodeHandles.h"
#include "kestal/Serializer.h"
#include "kestal/Streams.h"

using namespace Kestal;

namespace {

// The value is a copy because the visitor wants something it can modify. The default name is the
// one that the reading helper looks for.
template<class T> std::string write(T value, StringView name = L"value") {
  Io::MemoryOutputStream stream;
  BinarySerializer serializer(stream);
  SerializationVisitor(serializer).value(name, value);
  return {static_cast<char const*>(stream.getData()), size_t(stream.getWrittenLength())};
}

// The second argument is the value that is there before reading, so tests can see what gets
// replaced and what stays.
template<class T> T read(std::string const& bytes, T value = {}) {
  Io::MemoryInputStream stream(bytes.data(), int64_t(bytes.size()));
  BinaryDeserializer deserializer(stream);
  SerializationVisitor(deserializer).value(L"value", value);
  return value;
}

struct Version1 {
  String name = "one";
  int count = 1;
};
void serializeValue(SerializationVisitor& visitor, Version1& record) {
  visitor.value(L"name", record.name);
  visitor.value(L"count", record.count);
}
// Shares two fields with the other record in a different order and adds one, so each can be read
// from the other's bytes.
struct Version2 {
  int count = 2;
  double size = 2;
  String name = "two";
};
void serializeValue(SerializationVisitor& visitor, Version2& record) {
  visitor.value(L"count", record.count);
  visitor.value(L"size", record.size);
  visitor.value(L"name", record.name);
}

}

TEST(BinarySerializer, ValuesComeBack) {
  // Reading starts from a default value, so a match can only come from the bytes.
  auto expectBack = [](auto value) { EXPECT_EQ(read(write(value), decltype(value)()), value); };
  expectBack(-5);
  expectBack(~0u);
  expectBack(0.1f);
  expectBack(1e-300);
  expectBack(true);
  expectBack(String(L"Gr\u00f6\u00dfe \U0001F600"));
  expectBack(Stack<String>{String("a"), String(), String("c")});
  expectBack(Optional<int>(7));
  expectBack(Curve(Stack<Vector2>{{0, 1}, {1, 0}}, Curve::Interpolation::Linear));
  BitmapImpl<Rgb, false> bitmap(3, 2);
  bitmap(2, 1) = Rgb(1, 2, 3);
  expectBack(bitmap);
}

TEST(BinarySerializer, WhatIsReadReplacesTheOldValue) {
  // The old stack is longer than the new one, so writing over its elements without shrinking it
  // would leave the 9 behind.
  EXPECT_EQ(read(write(Stack<int>{1, 2}), Stack<int>{7, 8, 9}), (Stack<int>{1, 2}));
  // An empty optional has to clear the 7 that was there.
  EXPECT_EQ(read(write(Optional<int>()), Optional<int>(7)), Optional<int>());
  using Value = Variant<int, String>;
  for (Value const& value : {Value(), Value(3), Value(String("text"))})
    EXPECT_EQ(read(write(value), Value(String("old"))), value);
}

TEST(BinarySerializer, FindsRecordsByNameInAnyOrder) {
  Version2 newer = read<Version2>(write(Version1{"old", 5}));
  EXPECT_EQ(newer.count, 5);
  // The older bytes have no such field, so it keeps its default.
  EXPECT_EQ(newer.size, 2);
  EXPECT_EQ(newer.name, "old");
  // Here the reader meets a field that it doesn't know and has to pass over it to get the name.
  EXPECT_EQ(read<Version1>(write(Version2{6, 3, "new"})).name, "new");
}

TEST(BinarySerializer, DamagedInputThrows) {
  std::string whole = write(Stack<String>{String("first"), String("second")});
  // Every cut from one byte up to one short of the whole must be noticed.
  for (size_t length = 1; length < whole.size(); ++length)
    EXPECT_THROW(read<Stack<String>>(whole.substr(0, length)), Exception) << length;
  for (size_t i = 0; i < whole.size(); ++i)
    for (char damage : {'\x00', '\x7f', '\xff'}) {
      std::string damaged = whole;
      damaged[i] = damage;
      // A changed byte may still give a readable value, so returning and throwing this exception
      // are both fine. Anything else that is thrown fails the test.
      try {
        read<Stack<String>>(damaged);
      } catch (Exception const&) {}
    }
  // Text of the right name but the wrong type is not taken for a number.
  EXPECT_THROW(read<int>(write(String("text"))), Exception);
}

TEST(BinarySerializer, AbortedValuesLeaveNothing) {
  Io::MemoryOutputStream stream;
  BinarySerializer serializer(stream);
  serializer.open(L"outer");
  serializer.open(L"given up");
  serializer.writeInt(1, 4);
  // Drops only the innermost open value with its four bytes. The next number belongs to the outer
  // one again.
  serializer.abort();
  serializer.writeInt(5, 4);
  serializer.close();

  Io::MemoryInputStream input(stream.getData(), stream.getWrittenLength());
  BinaryDeserializer deserializer(input);
  ASSERT_TRUE(deserializer.open(L"outer"));
  // Opening a missing name returns false and doesn't disturb the position, so the 5 can still be
  // read.
  EXPECT_FALSE(deserializer.open(L"given up"));
  EXPECT_EQ(deserializer.readInt(4), 5);
}

TEST(TextSerializer, SeparatesAndNamesValues) {
  SimpleTextSerializer serializer(", ", SimpleTextSerializer::Shown);
  SerializationVisitor visitor(serializer);
  Version1 record;
  visitor.value(L"record", record);
  serializer.open(L"broken");
  serializer.writeText(L"half");
  // Takes back the name and the separator as well as the text, so nothing of it shows between the
  // count and the last value.
  serializer.abort();
  // A value with an empty name is written without a label.
  bool last = true;
  visitor.value({}, last);
  EXPECT_EQ(serializer.getResult(), "record: name: one, count: 1, true");
  visitor.value({}, last);
  EXPECT_EQ(serializer.getResult(), "true");  // begins anew
}

TEST(MemoryDataSource, KeepsItsBytesWhenCopiedAndSaved) {
  auto source = makeEntity<MemoryDataSource>(Stack<uint8_t>{1, 2, 3}, Optional<StringView>(L"image/png"));
  auto readAll = [](IDataSource const& source) {
    // Larger than the content, so the returned count shows where the data ends.
    uint8_t bytes[9] = {};
    int64_t count = source.openForReading()->read(bytes, sizeof bytes);
    return std::vector<uint8_t>(bytes, bytes + count);
  };
  std::vector<uint8_t> expected{1, 2, 3};
  // One instance is filled by copying state and the other by loading, so each way is tested by
  // itself.
  EntityHolder<Entity> copy = source->createInstance(), loaded = source->createInstance();
  copy->copyStateFrom(*source);
  EXPECT_EQ(readAll(static_cast<MemoryDataSource&>(*copy)), expected);

  Io::MemoryOutputStream output;
  BinarySerializer serializer(output);
  source->saveExternalData(serializer);
  Io::MemoryInputStream input(output.getData(), output.getWrittenLength());
  loaded->loadExternalData(BinaryDeserializer(input));
  EXPECT_EQ(readAll(static_cast<MemoryDataSource&>(*loaded)), expected);
  // Nothing copied state to this instance, so its type must have come with the external data.
  EXPECT_EQ(static_cast<MemoryDataSource&>(*loaded).getMimeType(), Optional<String>("image/png"));
}
