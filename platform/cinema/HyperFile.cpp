/*
 * Writes and reads a file of typed values, each led by a byte for its kind; containers and custom
 * data hold further values. When writing, everything passes through Put, the first error stops all
 * later output, and Close brings the result to its destination. When reading, the whole source
 * lies in memory and a position moves through it; a reader that fails leaves the position where
 * the value began. Links are stored as markers and are resolved through the LinkScope of the
 * thread or, without one, among the open documents.
 */
#include "cinema/HyperFile.h"

#include <bit>
#include <cstring>

#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/C4DThread.h"
#include "cinema/CustomData.h"
#include "cinema/Memory.h"
#include "cinema/src/CustomTypes.h"
#include "cinema/src/NodeCore.h"

// Numbers are copied to and from the file byte for byte. The ident in the head is the exception:
// Open lays out its bytes itself.
static_assert(std::endian::native == std::endian::little, "values are stored as they lie in memory");

namespace {
// Open accepts exactly this number, so raising it shuts out all files written before.
constexpr Int32 kVersion = 1;
constexpr Int32 kHeadSize = 8;    // ident and version
// Bounds the recursion through containers and custom data. Writing and reading count alike, so
// whatever could be written is not too deep to be read.
constexpr Int32 kMaxDepth = 200;  // of values inside each other
// A file on disk is written in pieces of about 65536 bytes; see Put.
constexpr Int64 kPieceSize = 64 << 10;
}  // namespace

// First byte of every value.
enum class HyperFile::Kind : UChar {
  // These numbers stand in files and must keep their meaning. A new kind needs a free number, and
  // a case in ReadData if it is to be read as a GeData.
  None = 0,
  Bool = 14,
  Int32 = 15,
  Float = 19,
  Time = 22,
  Vector = 23,
  Int64 = 26,
  String = 130,
  Filename = 131,
  Container = 132,
  Link = 133,
  Custom = 134,
  // Memory and Array have no case in ReadData. They are read by ReadMemory and ReadArray, where
  // the caller knows what comes next.
  Memory = 135,
  Array = 136
};

// The nodes of all open documents by marker, gathered by FindOpenNode at the first link that needs
// them. Blocks opened after that share the map with the outer file.
struct HyperFile::OpenNodes {
  NodeCore::MarkerMap byMarker;
};

HyperFile* HyperFile::Alloc() { return new HyperFile; }

void HyperFile::Free(HyperFile*& file) {
  delete file;
  file = nullptr;
}

HyperFile::~HyperFile() { Close(); }

// A reader for the block of bytes at the outer file's position. It copies nothing, so the outer
// file has to stay open meanwhile. Its size keeps a custom type from reading past its own data,
// and the depth goes on counting from the outer one.
HyperFile::HyperFile(HyperFile const& outer, Int64 size)
    : mMode(Mode::Reading),
      mData(outer.mData + outer.mPosition),
      mSize(size),
      mDepth(outer.mDepth + 1),
      mOpenNodes(outer.mOpenNodes) {}

Bool HyperFile::Open(Int32 ident, Filename const& name, FILEOPEN mode) {
  // Finishes the former file, which stores it if it was being written.
  Close();
  mError = FILEERROR::None;
  mPosition = mDepth = 0;
  mOpenNodes.reset();
  // The high byte comes first whatever the machine's order: 0x01020304 is stored as 1, 2, 3, 4.
  UChar const head[] = {UChar(ident >> 24), UChar(ident >> 16), UChar(ident >> 8), UChar(ident)};

  if (mode != FILEOPEN::Read) {
    // A name that is written in place has no disk file; its bytes gather in mBytes until Store.
    if (!IsWrittenInPlace(name) && !mDisk.Open(name)) {
      mError = FILEERROR::Open;
      return false;
    }
    mMode = Mode::Writing;
    mName = name;
    mBytes = {};
    Put(head, sizeof head);
    Put(&kVersion, sizeof kVersion);
    return true;
  }

  // a block of memory is read where it lies
  if (name.mMemory && name.mMemory->data) {
    // Nothing is copied, so the block has to stay valid until Close.
    mData = static_cast<UChar const*>(name.mMemory->data);
    mSize = name.mMemory->size;
  } else if (ReadWholeFile(name, mFile)) {
    mData = mFile.data();
    mSize = Int64(mFile.size());
  } else {
    mError = FILEERROR::Open;
    return false;
  }
  Int32 version = 0;
  // A source shorter than the head leaves the version at 0. That already differs from kVersion, so
  // the comparison below does not touch the missing bytes.
  if (mSize >= kHeadSize) std::memcpy(&version, mData + sizeof head, sizeof version);
  if (version != kVersion || std::memcmp(mData, head, sizeof head) != 0) {
    // The mode is still Closed from the call above, so later reads fail.
    mError = FILEERROR::WrongHead;
    return false;
  }
  mPosition = kHeadSize;
  mMode = Mode::Reading;
  return true;
}

Bool HyperFile::Store() {
  // Put may have written earlier pieces already; what is left in the buffer follows, and then
  // Commit completes the file.
  if (mDisk.IsOpen()) return mDisk.Write(mBytes.GetData(), mBytes.GetSize()) && mDisk.Commit();
  MemoryFileStruct* const memory = mName.mMemory ? mName.mMemory->file : nullptr;
  if (!memory) return WriteWholeFile(mName, mBytes.GetData(), mBytes.GetSize());
  // The memory file can be shared with other threads, so its bytes are swapped in under its lock.
  std::lock_guard const guard(memory->mLock);
  memory->mBytes = std::move(mBytes);
  return true;
}

Bool HyperFile::Close() {
  // The mode is taken first, so a second Close, such as the one in the destructor, stores nothing
  // again.
  Mode const mode = std::exchange(mMode, Mode::Closed);
  if (mode == Mode::Writing && mError == FILEERROR::None && !Store()) mError = FILEERROR::Write;
  mDisk.Discard();
  mBytes = {};
  mFile = {};
  mData = nullptr;
  mSize = mPosition = 0;
  // Closing after reading succeeds in any case; after writing it tells whether everything arrived.
  return mode != Mode::Writing || mError == FILEERROR::None;
}

void HyperFile::Discard() {
  // With the mode already Closed, Close skips Store and just drops the data.
  if (mMode == Mode::Writing) mMode = Mode::Closed;
  Close();
}

FILEERROR HyperFile::GetError() const { return mError; }

// --- writing ---

// After an error Close leaves the file as it was.
void HyperFile::Put(void const* bytes, Int64 count) {
  if (mError != FILEERROR::None) return;
  // Without a disk file everything stays in the buffer. With one, 65000 bytes waiting and 600 new
  // ones make 65600, which is over the limit, so both go to disk.
  if (!mDisk.IsOpen() || mBytes.GetSize() + count <= kPieceSize) {
    if (!mBytes.Append(bytes, count)) mError = FILEERROR::Memory;
    return;
  }
  // The buffer goes first to keep the order. The new bytes follow directly, so a large block is
  // not copied into the buffer.
  if (!mDisk.Write(mBytes.GetData(), mBytes.GetSize()) || !mDisk.Write(bytes, count)) mError = FILEERROR::Write;
  mBytes.Resize(0);
}

// Overwrites bytes that were put earlier, with the position counted from the start of the file. If
// 70000 bytes are on disk, position 70012 is byte 12 of the buffer. The range must come from a
// single Put, which leaves its bytes wholly on disk or wholly in the buffer.
void HyperFile::ChangePut(Int64 position, void const* bytes, Int64 count) {
  if (mError != FILEERROR::None) return;
  if (position >= mDisk.GetSize())
    std::memcpy(mBytes.GetData() + position - mDisk.GetSize(), bytes, std::size_t(count));
  else if (!mDisk.Change(position, bytes, count))
    mError = FILEERROR::Write;
}

// The kind and then the value as it lies in memory, so an Int32 takes 5 bytes. Fails unless the
// file is open for writing.
template<class T> Bool HyperFile::WritePlain(Kind kind, T const& value) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (mMode != Mode::Writing) return false;
  Put(&kind, 1);
  Put(&value, sizeof value);
  return mError == FILEERROR::None;
}

// The length counts UTF-8 bytes, not characters: "é" is stored with length 2. An error while
// putting the text itself shows up in GetError and Close.
Bool HyperFile::WriteText(Kind kind, String const& value) {
  std::string const text = value.ToUtf8();
  if (text.size() > INT32_MAX || !WritePlain(kind, Int32(text.size()))) return false;
  Put(text.data(), Int64(text.size()));
  return true;
}

Bool HyperFile::WriteBool(Bool value) { return WritePlain(Kind::Bool, UChar(value)); }
Bool HyperFile::WriteInt32(Int32 value) { return WritePlain(Kind::Int32, value); }
Bool HyperFile::WriteInt64(Int64 value) { return WritePlain(Kind::Int64, value); }
Bool HyperFile::WriteFloat(Float value) { return WritePlain(Kind::Float, value); }
Bool HyperFile::WriteVector(Vector const& value) { return WritePlain(Kind::Vector, value); }
Bool HyperFile::WriteString(String const& value) { return WriteText(Kind::String, value); }
Bool HyperFile::WriteFilename(Filename const& value) { return WriteText(Kind::Filename, value.GetString()); }

// Both parts of the fraction are kept, so the time is not rounded to a single number.
Bool HyperFile::WriteTime(BaseTime const& value) {
  return WritePlain(Kind::Time, std::array{value.GetNumerator(), value.GetDenominator()});
}

Bool HyperFile::WriteData(GeData const& value) {
  switch (value.GetType()) {
    case DataType::None:
    case DataType::Pointer:  // an address means nothing in another run
      // Put does not look at the mode, so it is tested here; the other cases leave that to
      // WritePlain.
      if (mMode != Mode::Writing) return false;
      Put("", 1);
      return true;
    case DataType::Integer:
      return WriteInt32(value.GetInt32());
    case DataType::Integer64:
      return WriteInt64(value.GetInt64());
    case DataType::Real:
      return WriteFloat(value.GetFloat());
    case DataType::Time:
      return WriteTime(value.GetTime());
    case DataType::Vector:
      return WriteVector(value.GetVector());
    case DataType::String:
      return WriteString(value.GetString());
    case DataType::Filename:
      return WriteFilename(value.GetFilename());
    case DataType::Container:
      // FindContainer cannot be called on a const value; the container is just read.
      return WriteContainer(*const_cast<GeData&>(value).FindContainer());
    case DataType::Link:
      return WriteLink(value.GetBaseLink());
  }
  return WriteCustom(value);
}

// Stores the marker and the name of the target. A link without a target gets an empty marker,
// which ReadLink turns back into no link.
Bool HyperFile::WriteLink(BaseLink const* link) {
  BaseList2D const* const target = link ? link->ForceGetLink() : nullptr;
  if (!WritePlain(Kind::Link, target ? target->GetMarker() : GeMarker())) return false;
  return WriteString(target ? target->GetName() : String());
}

// The count goes ahead of the entries, and each entry is a bare id followed by a full value. A
// container with one Int32 takes 1 + 8 + 4 + 5 = 18 bytes.
Bool HyperFile::WriteContainer(BaseContainer const& container) {
  auto const count = Int32(container.mIds.size());
  if (mDepth >= kMaxDepth || !WritePlain(Kind::Container, std::array{container.GetId(), count})) return false;
  ++mDepth;
  Bool written = true;
  for (Int32 i = 0; i < count && written; ++i) {
    Int32 const id = container.IdAt(i);
    Put(&id, sizeof id);
    written = WriteData(*container.DataAt(i));
  }
  --mDepth;
  return written;
}

// Type, disk level and length, then what the type writes.
Bool HyperFile::WriteCustom(GeData const& value) {
  Int32 const type = value.GetType();
  CustomDataTypeClass* const writer = FindCustomDataType(type);
  // Refused before anything is put, so an unknown type leaves no half value behind.
  if (!writer || mDepth >= kMaxDepth) return false;
  if (!WritePlain(Kind::Custom, std::array{type, GetCustomDiskLevel(type)})) return false;
  Int64 const start = PutSize();
  // The length is not known until the type has written its data, so a zero holds its place and
  // ChangePut fills it in.
  Int64 length = 0;
  Put(&length, sizeof length);
  ++mDepth;
  Bool const written = writer->WriteData(value.GetCustomData(type), this);
  --mDepth;
  // If start is 100 and the type writes 20 bytes, PutSize is 128 and the length is 128 - 100 - 8 =
  // 20.
  length = PutSize() - start - Int64(sizeof length);
  ChangePut(start, &length, sizeof length);
  return written;
}

Bool HyperFile::WriteMemory(void const* data, Int64 size) {
  if (size < 0 || (size > 0 && !data) || !WritePlain(Kind::Memory, size)) return false;
  Put(data, size);
  return true;
}

// Elements are stored as they lie in memory. Kind, element size and count go ahead, and ReadArray
// insists on the same three.
Bool HyperFile::WriteArray(void const* data, Int32 kind, Int32 elementSize, Int64 count) {
  Int64 bytes = 0;
  if (elementSize <= 0 || count < 0 || (count > 0 && !data)) return false;
  // The byte count has to fit into an Int64; a product that does not is refused before anything is
  // put.
  if (__builtin_mul_overflow(count, elementSize, &bytes)) return false;
  if (!WritePlain(Kind::Array, std::array<Int64, 3>{kind, elementSize, count})) return false;
  Put(data, bytes);
  return true;
}

// --- reading ---

Bool HyperFile::Next(Kind kind, Int64 size) const {
  // More than size, not just as much, because the kind byte comes on top: an Int32 needs 5 bytes.
  return mMode == Mode::Reading && Left() > size && mData[mPosition] == UChar(kind);
}

template<class T> Bool HyperFile::Take(T* value) {
  static_assert(std::is_trivially_copyable_v<T>);
  if (Left() < Int64(sizeof(T))) return false;
  // Copied rather than cast, since values follow each other without gaps and may lie at any
  // address.
  std::memcpy(static_cast<void*>(value), mData + mPosition, sizeof(T));
  mPosition += sizeof(T);
  return true;
}

// Kind and size are checked before the position moves, so the caller can try another kind after a
// failure. Kinds must match exactly: an Int32 is not read as an Int64.
template<class T> Bool HyperFile::ReadPlain(Kind kind, T* value) {
  if (!value || !Next(kind, sizeof(T))) return false;
  ++mPosition;
  return Take(value);
}

Bool HyperFile::ReadText(Kind kind, String* text) {
  Int64 const start = mPosition;
  Int32 size = 0;
  if (!text || !ReadPlain(kind, &size)) return false;
  // A length that is negative or runs past the end puts the position back before the kind byte.
  if (size < 0 || size > Left()) {
    mPosition = start;
    return false;
  }
  *text = String::FromUtf8(mData + mPosition, size);
  mPosition += size;
  return true;
}

Bool HyperFile::ReadBool(Bool* value) {
  UChar byte = 0;
  if (!value || !ReadPlain(Kind::Bool, &byte)) return false;
  *value = byte != 0;
  return true;
}

Bool HyperFile::ReadInt32(Int32* value) { return ReadPlain(Kind::Int32, value); }
Bool HyperFile::ReadInt64(Int64* value) { return ReadPlain(Kind::Int64, value); }
Bool HyperFile::ReadFloat(Float* value) { return ReadPlain(Kind::Float, value); }
Bool HyperFile::ReadVector(Vector* value) { return ReadPlain(Kind::Vector, value); }
Bool HyperFile::ReadString(String* value) { return ReadText(Kind::String, value); }

Bool HyperFile::ReadFilename(Filename* value) {
  String text;
  if (!value || !ReadText(Kind::Filename, &text)) return false;
  *value = text;
  return true;
}

Bool HyperFile::ReadTime(BaseTime* value) {
  std::array<Float, 2> parts;
  if (!value || !ReadPlain(Kind::Time, &parts)) return false;
  *value = BaseTime(parts[0], parts[1]);
  return true;
}

Bool HyperFile::ReadData(GeData* value) {
  if (!value || !(mMode == Mode::Reading && Left() > 0)) return false;
  // Reads into a value of its own type first, so the caller's value changes only on success.
  auto const read = [&]<class T>(T init, Bool (HyperFile::*reader)(T*)) {
    if (!(this->*reader)(&init)) return false;
    *value = init;
    return true;
  };
  // Just looks at the kind; the reader that is chosen checks and consumes it.
  switch (Kind(mData[mPosition])) {
    case Kind::None:
      ++mPosition;
      *value = {};
      return true;
    case Kind::Bool:
      return read(false, &HyperFile::ReadBool);
    case Kind::Int32:
      return read(Int32(), &HyperFile::ReadInt32);
    case Kind::Int64:
      return read(Int64(), &HyperFile::ReadInt64);
    case Kind::Float:
      return read(Float(), &HyperFile::ReadFloat);
    case Kind::Time:
      return read(BaseTime(), &HyperFile::ReadTime);
    case Kind::Vector:
      return read(Vector(), &HyperFile::ReadVector);
    case Kind::String:
      return read(String(), &HyperFile::ReadString);
    case Kind::Filename:
      return read(Filename(), &HyperFile::ReadFilename);
    case Kind::Container: {
      GeData container = BaseContainer();
      if (!ReadContainer(container.FindContainer(), true)) return false;
      *value = std::move(container);
      return true;
    }
    case Kind::Link: {
      GeData link = nullptr;
      if (!ReadLink(link.GetBaseLink())) return false;
      *value = std::move(link);
      return true;
    }
    case Kind::Custom:
      return ReadCustom(*value);
    default:
      return false;
  }
}

// An empty marker clears the link. While a document is being read on this thread its LinkScope
// resolves the marker, even for nodes still to come. Otherwise the main thread searches the open
// documents, and other threads get an empty link. A target that is not found is no failure.
Bool HyperFile::ReadLink(BaseLink* link) {
  Int64 const start = mPosition;
  GeMarker marker;
  String name;
  if (!link || !ReadPlain(Kind::Link, &marker)) return false;
  if (!ReadString(&name)) {
    mPosition = start;
    return false;
  }
  if (marker == GeMarker())
    link->SetLink(nullptr);
  else if (NodeCore::LinkScope* const scope = NodeCore::LinkScope::Get())
    scope->SetLink(*link, marker);
  else  // open documents are the main thread's
    link->SetLink(GeIsMainThread() ? FindOpenNode(marker) : nullptr);
  return true;
}

BaseList2D* HyperFile::FindOpenNode(GeMarker const& marker) {
  // Built once, as walking all documents for each link would be slow. Nodes added later are
  // missing from it until Open resets the map.
  if (!mOpenNodes) {
    mOpenNodes = std::make_shared<OpenNodes>();
    for (BaseDocument* document = GetFirstDocument(); document; document = document->GetNext())
      NodeCore::Walk(document, [this](BaseList2D& node) {
        // If a marker occurs twice, the node met first keeps it.
        mOpenNodes->byMarker.try_emplace(node.GetMarker(), &node);
        return true;
      });
  }
  auto const found = mOpenNodes->byMarker.find(marker);
  return found == mOpenNodes->byMarker.end() ? nullptr : found->second;
}

Bool HyperFile::ReadContainer(BaseContainer* into, Bool flush) {
  Int64 const start = mPosition;
  // Filled apart from the target, so a damaged container leaves the caller's one unchanged.
  BaseContainer read;
  if (!into || mDepth >= kMaxDepth || !Next(Kind::Container, 2 * sizeof(Int32))) return false;
  ++mDepth;
  Bool const complete = ReadEntries(read);
  --mDepth;
  if (!complete) {
    mPosition = start;
    return false;
  }
  into->SetId(read.GetId());
  // A container without a first entry has nothing to merge with, so it is replaced as if flush
  // were set.
  if (flush || !into->DataAt(0))
    *into = std::move(read);
  else
    into->Merge(read);
  return true;
}

Bool HyperFile::ReadEntries(BaseContainer& into) {
  std::array<Int32, 2> head;  // id and count
  if (!ReadPlain(Kind::Container, &head) || head[1] < 0) return false;
  into.SetId(head[0]);
  // No space is reserved for the count; if it is larger than the data, the loop ends when Take or
  // ReadData runs out of bytes.
  for (Int32 i = 0; i < head[1]; ++i) {
    Int32 id = 0;
    GeData value;
    if (!Take(&id) || !ReadData(&value)) return false;
    into.mIds.push_back(id);
    into.mValues.push_back(std::move(value));
  }
  into.Adopt();
  return true;
}

// Data of an unknown type, or one that its reader refuses, reads as none: the values behind it stay readable.
Bool HyperFile::ReadCustom(GeData& value) {
  Int64 const start = mPosition;
  std::array<Int32, 2> head;  // type and disk level
  Int64 length = 0;
  if (mDepth >= kMaxDepth || !ReadPlain(Kind::Custom, &head)) return false;
  if (!Take(&length) || length < 0 || length > Left()) {
    mPosition = start;
    return false;
  }
  value = {};
  CustomDataTypeClass* const reader = FindCustomDataType(head[0]);
  if (reader) {
    // The default may turn out to be of another type, so the type is checked before the reader
    // gets its data.
    GeData data = GeData::MakeDefault(head[0]);
    HyperFile block(*this, length);
    if (data.GetType() == head[0] && reader->ReadData(data.GetCustomData(head[0]), &block, head[1]))
      value = std::move(data);
  }
  // Moves on by the stored length, whatever the reader used: if it took 12 of 20 bytes, the next
  // value is still found after 20.
  mPosition += length;
  return true;
}

// On success the caller owns the block, which comes from HostAlloc. On failure both results stay
// untouched.
Bool HyperFile::ReadMemory(void** data, Int64* size) {
  Int64 const start = mPosition;
  Int64 length = 0;
  if (!data || !size || !ReadPlain(Kind::Memory, &length)) return false;
  // The length is checked against the bytes left before memory is requested for it.
  void* const block = length >= 0 && length <= Left() ? HostAlloc(length) : nullptr;
  if (!block) {
    mPosition = start;
    return false;
  }
  std::memcpy(block, mData + mPosition, std::size_t(length));
  mPosition += length;
  *data = block;
  *size = length;
  return true;
}

// The caller's memory has to hold count times elementSize bytes. Nothing is converted: a stored
// array of another kind, element size or count is refused.
Bool HyperFile::ReadArray(void* data, Int32 kind, Int32 elementSize, Int64 count) {
  Int64 const start = mPosition;
  std::array<Int64, 3> head;
  if ((!data && count > 0) || !ReadPlain(Kind::Array, &head)) return false;
  Int64 bytes = 0;
  Bool const fits = head == std::array<Int64, 3>{kind, elementSize, count} && elementSize > 0 && count >= 0 &&
                    !__builtin_mul_overflow(count, elementSize, &bytes) && bytes <= Left();
  if (!fits) {
    mPosition = start;
    return false;
  }
  // With a count of 0 the data may be null, and memcpy must not be given that.
  if (bytes > 0) std::memcpy(data, mData + mPosition, std::size_t(bytes));
  mPosition += bytes;
  return true;
}

// --- links while a document is read ---

namespace {
// One per thread, so documents can be read on several threads without mixing their links.
thread_local NodeCore::LinkScope* tLinkScope = nullptr;
}

// Scopes can be nested: the former one is kept and comes back in the destructor, so they have to
// end in reverse order.
NodeCore::LinkScope::LinkScope(MarkerMap const& nodes) : mNodes(nodes), mFormer(std::exchange(tLinkScope, this)) {}
NodeCore::LinkScope::~LinkScope() { tLinkScope = mFormer; }
NodeCore::LinkScope* NodeCore::LinkScope::Get() { return tLinkScope; }

// A node that is already known is linked at once. For another marker the link takes on the awaited
// identity, which AddOwnNode later gives to the node with that marker.
void NodeCore::LinkScope::SetLink(BaseLink& link, GeMarker const& marker) {
  auto const found = mNodes.find(marker);
  if (found != mNodes.end() && found->second)
    link.SetLink(found->second);
  else
    link = GetAwaited(marker).mLink;
}

void NodeCore::LinkScope::AddOwnNode(BaseList2D& node) { SetIdentity(node, GetAwaited(node.GetMarker())); }

NodeCore::Identity const& NodeCore::LinkScope::GetAwaited(GeMarker const& marker) {
  // All links to one marker share a single identity, and AwaitNode is called just for the first of
  // them.
  auto const [awaited, isNew] = mAwaited.try_emplace(marker);
  if (isNew) awaited->second = AwaitNode(marker);
  return awaited->second;
}
