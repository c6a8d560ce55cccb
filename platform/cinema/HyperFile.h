#pragma once

#include <cstdio>
#include <memory>
#include <mutex>
#include <vector>

#include "cinema/BaseContainer.h"

enum class FILEOPEN : Int32 { Read = 1, Write = 2, ReadWrite = 3 };
enum class FILEERROR : Int32 {
  None = 0,
  Open = -1,
  Close = -2,
  Read = -3,
  Write = -4,
  Seek = -5,
  Invalid = -6,
  Memory = -7,
  UserBreak = -8,
  UnexpectedValue = -100,
  WrongHead = -101,
  ChunkCount = -102,
  ChunkStart = -103,
  EndOfFile = -104,
  UnknownValue = -105
};

// Bytes that grow at their end. Host memory takes large blocks in large pages, so filling them is cheap.
class ByteBuffer {
 public:
  ByteBuffer() = default;
  ByteBuffer(ByteBuffer&& other) noexcept;
  ByteBuffer& operator=(ByteBuffer&& other) noexcept;
  ~ByteBuffer();
  UChar* GetData() const { return mData; }
  Int64 GetSize() const { return mSize; }
  Bool Resize(Int64 size);  // what is new is not cleared; false: out of memory, nothing changed
  Bool Append(void const* bytes, Int64 count);
  UChar* Release();  // the caller's, for HostFree; empty afterwards

 private:
  UChar* mData = nullptr;
  Int64 mSize = 0, mRoom = 0;
};

// growing block behind Filename::SetMemoryWrite
class MemoryFileStruct {
 public:
  static MemoryFileStruct* Alloc();
  static void Free(MemoryFileStruct*&);
  Bool Detach(void*& data, Int64& size);  // after Close: the block is the caller's, released with HostFree

 private:
  friend class BaseFile;
  friend class HyperFile;
  std::mutex mLock;
  ByteBuffer mBytes;
};

// The next content of a file on disk. It is written beside the file and takes its place in Commit; otherwise the former
// file stays as it was, and nothing is left beside it.
class FileReplacement {
 public:
  FileReplacement() = default;
  FileReplacement(FileReplacement const&) = delete;
  ~FileReplacement() { Discard(); }
  Bool Open(Filename const&);
  Bool IsOpen() const { return mFile >= 0; }
  Int64 GetSize() const { return mSize; }                 // of what was written
  Bool Write(void const* bytes, Int64 count);             // at the end
  Bool Change(Int64 position, void const*, Int64 count);  // of what was written
  Bool Commit();
  void Discard();

 private:
  std::string mTarget, mFresh;
  Int64 mSize = 0;
  int mFile = -1;
};

// A sequence of typed values. Reading another kind than comes next, or past the end, gives false and moves nothing.
// What is written takes the file's place in Close, whole or not at all: a failure leaves the former file as it was.
// Writing to disk needs hardly any memory, so that a document can be saved when there is none left.
class HyperFile {
 public:
  ~HyperFile();
  static HyperFile* Alloc();
  static void Free(HyperFile*&);
  Bool Open(Int32 ident, Filename const&, FILEOPEN);  // no dialog; reading refuses another ident
  Bool Close();
  void Discard();  // ends writing; no file is made and a former one stays
  FILEERROR GetError() const;
  Bool WriteBool(Bool);
  Bool WriteInt32(Int32);
  Bool WriteInt64(Int64);
  Bool WriteFloat(Float);
  Bool WriteVector(Vector const&);
  Bool WriteString(String const&);
  Bool WriteFilename(Filename const&);
  Bool WriteTime(BaseTime const&);
  Bool WriteData(GeData const&);
  Bool WriteLink(BaseLink const*);                 // null or empty = the empty link record
  Bool WriteContainer(BaseContainer const&);       // with id, repeated ids, sub-containers, links, custom data
  Bool WriteMemory(void const* data, Int64 size);  // length-prefixed block
  Bool WriteArray(void const* data, Int32 kind, Int32 elementSize, Int64 count);  // kind 1 = bytes
  Bool ReadBool(Bool*);
  Bool ReadInt32(Int32*);
  Bool ReadInt64(Int64*);
  Bool ReadFloat(Float*);
  Bool ReadVector(Vector*);
  Bool ReadString(String*);
  Bool ReadFilename(Filename*);
  Bool ReadTime(BaseTime*);
  Bool ReadData(GeData*);
  Bool ReadLink(BaseLink*);
  // flush empties `into` first, else entries are set one by one
  Bool ReadContainer(BaseContainer* into, Bool flush = false);
  Bool ReadMemory(void** data, Int64* size);  // new block, released by the caller with HostFree
  Bool ReadArray(void* data, Int32 kind, Int32 elementSize, Int64 count);

 private:
  enum class Kind : UChar;
  enum class Mode { Closed, Reading, Writing };
  HyperFile() = default;
  HyperFile(HyperFile const& outer, Int64 size);  // reads the next `size` bytes of another file

  Bool Store();
  void Put(void const* bytes, Int64 count);
  Int64 PutSize() const { return mDisk.GetSize() + mBytes.GetSize(); }
  void ChangePut(Int64 position, void const* bytes, Int64 count);
  template<class T> Bool WritePlain(Kind, T const&);
  Bool WriteText(Kind, String const&);
  Int64 Left() const { return mSize - mPosition; }
  Bool Next(Kind, Int64 size) const;  // the next value is of the kind and at least so long
  template<class T> Bool Take(T* value);
  template<class T> Bool ReadPlain(Kind, T* value);
  Bool ReadText(Kind, String* text);
  Bool ReadEntries(BaseContainer& into);
  Bool WriteCustom(GeData const&);
  Bool ReadCustom(GeData& value);
  BaseList2D* FindOpenNode(GeMarker const&);

  Mode mMode = Mode::Closed;
  FILEERROR mError = FILEERROR::None;
  Filename mName;
  FileReplacement mDisk;     // what was written, if it goes to a file on disk
  ByteBuffer mBytes;         // the rest of it
  std::vector<UChar> mFile;  // all of a file that is read
  UChar const* mData = nullptr;
  Int64 mSize = 0, mPosition = 0;
  Int32 mDepth = 0;  // of values inside each other
  struct OpenNodes;
  std::shared_ptr<OpenNodes> mOpenNodes;  // of the open documents, by marker; made with the first link read
};

// plain bytes; disk paths and "mfs://"
class BaseFile {
 public:
  static BaseFile* Alloc();
  static void Free(BaseFile*&);
  Bool Open(Filename const&, FILEOPEN = FILEOPEN::Read, Int32 byteOrder = 1, Int32 type = FourCC("C4DC"),
            Int32 creator = FourCC("C4D1"));
  Bool Close();
  Int64 TryReadBytes(void* data, Int64 count);  // number read, 0 at the end or on an error
  Bool WriteBytes(void const*, Int64);
  Bool Seek(Int64 offset, Bool relative = false);
  Int64 GetPosition() const;
  Int64 GetLength() const;
  FILEERROR GetError() const;

  BaseFile() = default;
  ~BaseFile();
  BaseFile(BaseFile const&) = delete;

 private:
  Bool Fail(FILEERROR);

  std::FILE* mDisk = nullptr;
  std::shared_ptr<MemoryFileStruct> mMemory;
  UChar const* mBlock = nullptr;  // read only, the caller's
  Int64 mBlockSize = 0;
  Int64 mPosition = 0;  // in memory
  Bool mWriting = false;
  FILEERROR mError = FILEERROR::None;
};
Bool RemoveMemoryFile(Filename const&);  // "mfs://"; false when there is none
// Whole files, from and to wherever the name points.
Bool ReadWholeFile(Filename const&, std::vector<UChar>& bytes);
Bool IsWrittenInPlace(Filename const&);  // in memory, a device or a pipe: no other content can take its place
// Writes beside the file and renames: a failure leaves the former file as it was, and errno says why.
Bool WriteWholeFile(Filename const&, void const* bytes, Int64 count);
