#pragma once

#include <memory>

#include "cinema/String.h"

class Filename {
 public:
  Filename();
  Filename(String const&);
  Filename(char const* utf8);
  String GetString() const;  // the whole name as given
  Filename GetFile() const;
  String GetFileString() const;  // last component, as file name and as text
  Filename GetDirectory() const;
  void SetDirectory(Filename const&);
  void SetFile(Filename const&);
  String GetSuffix() const;
  void SetSuffix(String const&);  // without the dot; last dot of the last component
  Bool IsSet() const;
  Bool IsBrowserUrl() const;                         // content-browser address: "asset://…" or "browser://…"
  Filename operator+(Filename const&) const;         // join with one "/"
  Bool operator==(Filename const&) const;            // exact text
  void SetMemoryRead(void const* data, Int64 size);  // reading from a block that the caller keeps alive
  void SetMemoryWrite(MemoryFileStruct*);            // writing into a memory file
  // file dialog; false = cancelled
  Bool FileSelect(Int32 kind, Int32 mode, String const& title, String const& forcedSuffix = {});

 private:
  friend class BaseFile;
  friend class HyperFile;
  friend Bool IsWrittenInPlace(Filename const&);
  // stands for a file on disk
  struct Memory {
    void const* data = nullptr;
    Int64 size = 0;
    MemoryFileStruct* file = nullptr;
  };
  Int64 LastSlash() const;  // -1 when there is none

  String mText;
  std::shared_ptr<Memory const> mMemory;
};
