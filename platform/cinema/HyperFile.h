#pragma once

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

// growing block behind Filename::SetMemoryWrite
class MemoryFileStruct {
 public:
  static MemoryFileStruct* Alloc();
  static void Free(MemoryFileStruct*&);
  Bool Detach(void*& data, Int64& size);  // after Close: the block is the caller's, released with HostFree
};

// sequence of typed values
class HyperFile {
 public:
  static HyperFile* Alloc();
  static void Free(HyperFile*&);
  Bool Open(Int32 ident, Filename const&, FILEOPEN);  // no dialog; reading refuses another ident
  Bool Close();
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
};
