#pragma once

#include <vector>

#include "foundation/Array.h"
#include "foundation/StaticArray.h"
#include "foundation/String.h"
#include "foundation/Variant.h"

namespace Kestal {

namespace Io {
class SeekableBinaryInputStream;
class SeekableBinaryOutputStream;
}

// values and records nest; a name may be empty
class ISerializer : public Polymorphic {
 public:
  virtual void open(StringView name) = 0;
  virtual void close() = 0;
  virtual void abort() noexcept = 0;              // gives up the open value
  virtual void writeInt(int64_t, int width) = 0;  // width in bytes
  virtual void writeUnsigned(uint64_t, int width) = 0;
  virtual void writeBool(bool) = 0;
  virtual void writeFloat(double, int width) = 0;
  virtual void writeText(StringView) = 0;
  virtual void writeBytes(void const*, int64_t count) = 0;
};
// the mirror
class IDeserializer : public Polymorphic {
 public:
  virtual bool open(StringView name) = 0;  // false: no such value in this record
  virtual void close() = 0;                // skips what was not read, as abort does
  virtual void abort() noexcept = 0;
  virtual int64_t readInt(int width) = 0;
  virtual uint64_t readUnsigned(int width) = 0;
  virtual bool readBool() = 0;
  virtual double readFloat(int width) = 0;
  virtual String readText() = 0;
  virtual Stack<uint8_t> readBytes() = 0;
};
// one of the two is set: one function serves both directions
class SerializationVisitor {
 public:
  explicit SerializationVisitor(ISerializer& s) : mSerializer(&s) {}
  explicit SerializationVisitor(IDeserializer& d) : mDeserializer(&d) {}
  ISerializer* getSerializer() const { return mSerializer; }
  IDeserializer* getDeserializer() const { return mDeserializer; }
  // open, serializeValue, close; abort when it throws; false: no such value in the input, the item stays as it is
  template<class T> bool value(StringView name, T&);

 private:
  ISerializer* mSerializer = nullptr;
  IDeserializer* mDeserializer = nullptr;
};

// serializeValue(visitor, value): both directions in one; every value type of a property has an overload beside it
void serializeValue(SerializationVisitor&, bool&);
void serializeValue(SerializationVisitor&, int&);
void serializeValue(SerializationVisitor&, uint32_t&);
void serializeValue(SerializationVisitor&, float&);
void serializeValue(SerializationVisitor&, double&);
void serializeValue(SerializationVisitor&, String&);
void serializeBytes(SerializationVisitor&, void*, int64_t count);
// enumerations, plain records
template<class T>
requires std::is_trivially_copyable_v<T>
void serializeValue(SerializationVisitor& visitor, T& value) {
  if constexpr (std::is_enum_v<T>) {
    int number = int(value);
    serializeValue(visitor, number);
    value = T(number);
  } else
    serializeBytes(visitor, &value, sizeof(T));
}
template<class T, int N, class I> void serializeValue(SerializationVisitor& visitor, StaticArray<T, N, I>& list) {
  for (T& item : list) visitor.value({}, item);
}
template<class T, class A> void serializeValue(SerializationVisitor& visitor, Stack<T, A>& list) {
  int count = list.size();
  visitor.value(L"count", count);
  if (visitor.getDeserializer()) list.clear();
  for (int i = 0; i < count; ++i) {
    if (visitor.getDeserializer()) list.emplace_back();
    if (!visitor.value({}, list[i])) throw Exception("The list is shorter than its count says");
  }
}
template<class T> void serializeValue(SerializationVisitor& visitor, Array<T>& list) {
  Stack<T> items{ArrayView<T const>(list)};
  serializeValue(visitor, items);
  list = Array<T>(items);
}
template<class T> void serializeValue(SerializationVisitor& visitor, Optional<T>& value) {
  bool isSet = bool(value);
  visitor.value(L"set", isSet);
  if (!isSet) value.reset();
  if (isSet && !value) value.emplace();
  if (isSet) visitor.value(L"value", *value);
}
template<class... T> void serializeValue(SerializationVisitor& visitor, Variant<T...>& value) {
  int index = value.index(), i = 0;
  visitor.value(L"index", index);
  if (index == int(sizeof...(T))) value.destroy();
  auto part = [&]<class P>(P*) {
    if (i++ != index) return;
    if (!value.template is<P>()) value.template emplace<P>();
    visitor.value(L"value", value.template get<P>());
  };
  (part(static_cast<T*>(nullptr)), ...);
}
template<class T> bool SerializationVisitor::value(StringView name, T& item) {
  if (mSerializer)
    mSerializer->open(name);
  else if (!mDeserializer->open(name))
    return false;
  try {
    serializeValue(*this, item);
  } catch (...) {
    mSerializer ? mSerializer->abort() : mDeserializer->abort();
    throw;
  }
  mSerializer ? mSerializer->close() : mDeserializer->close();
  return true;
}

// The one text form of values: decimal digits, true and false, the shortest number that reads back equal (without
// exponent from 1e-5 to 1e15), bytes in hexadecimal. Names, when shown, stand before their value with ": ".
class SimpleTextSerializer : public ISerializer {
 public:
  enum VariableNames : int { Shown = 0, Hidden = 1 };
  SimpleTextSerializer(String const& separator, VariableNames);
  String getResult();  // and begins anew
  void open(StringView) override;
  void close() override;
  void abort() noexcept override;
  void writeInt(int64_t, int) override;
  void writeUnsigned(uint64_t, int) override;
  void writeBool(bool) override;
  void writeFloat(double, int) override;
  void writeText(StringView) override;
  void writeBytes(void const*, int64_t) override;

 private:
  void write(char const* text, int64_t length);

  String mSeparator, mText;
  VariableNames mVariableNames;
  bool mIsSeparatorDue = false;
  Stack<int, HybridAllocator<int, 8>> mOpenValues;  // where the text of each begins
};
// What stands before each element of the binary form. Record: name length (2 bytes), name in UTF-8, content length (8).
// Text and bytes: length (8). Numbers: width (1).
enum class BinaryElementKind : uint8_t { Record = 1, Int = 2, Unsigned = 3, Bool = 4, Float = 5, Text = 6, Bytes = 7 };

// Little endian. Every value and record begins with its kind and length, so that a reader finds records by name and
// leaves out what it does not know. The outermost record is written when it is closed.
class BinarySerializer : public ISerializer {
 public:
  explicit BinarySerializer(Io::SeekableBinaryOutputStream&);
  void open(StringView) override;
  void close() override;
  void abort() noexcept override;
  void writeInt(int64_t, int) override;
  void writeUnsigned(uint64_t, int) override;
  void writeBool(bool) override;
  void writeFloat(double, int) override;
  void writeText(StringView) override;
  void writeBytes(void const*, int64_t) override;

 private:
  void append(void const*, int64_t count);
  void flushWhenComplete();

  struct OpenRecord {
    size_t start, content;
  };
  Io::SeekableBinaryOutputStream& mStream;
  std::vector<uint8_t> mBytes;
  std::vector<OpenRecord> mOpenRecords;
};
// Throws Exception when the input is damaged or ends early.
class BinaryDeserializer : public IDeserializer {
 public:
  explicit BinaryDeserializer(Io::SeekableBinaryInputStream&);
  bool open(StringView) override;
  void close() override;
  void abort() noexcept override;
  int64_t readInt(int) override;
  uint64_t readUnsigned(int) override;
  bool readBool() override;
  double readFloat(int) override;
  String readText() override;
  Stack<uint8_t> readBytes() override;

 private:
  struct Element;
  struct Range {
    int64_t start, end;
  };
  bool findRecord(StringView name, int64_t end);
  Element readElement(int64_t end);
  Element readValue(bool (*isWanted)(Element const&));
  void read(void*, int64_t count, int64_t end);

  Io::SeekableBinaryInputStream& mStream;
  std::vector<Range> mRecords;  // the whole input first
};

// handed to long operations; the default does nothing
class TaskProgress : public Polymorphic {
 public:
  virtual void setFraction(float) const {}
  virtual bool isCancelled() const { return false; }
};

}
