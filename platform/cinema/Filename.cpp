/*
 * Keeps a path as text and takes it apart or joins it without asking the file system. Both kinds
 * of slash separate components, and LastSlash is the point from which file, folder and suffix are
 * worked out. The setters put the text together again from those pieces.
 */
#include "cinema/Filename.h"

Filename::Filename() = default;
Filename::Filename(String const& name) : mText(name) {}
Filename::Filename(char const* utf8) : mText(utf8) {}

Int64 Filename::LastSlash() const {
  Int64 i = mText.GetLength() - 1;
  while (i >= 0 && mText[i] != '/' && mText[i] != '\\') --i;
  return i;
}

String Filename::GetString() const { return mText; }
Filename Filename::GetFile() const { return GetFileString(); }
// Without a slash the start is -1 + 1 = 0, so the whole text is the file.
String Filename::GetFileString() const { return mText.SubStr(LastSlash() + 1, mText.GetLength()); }

Filename Filename::GetDirectory() const {
  Int64 const slash = LastSlash();
  return mText.SubStr(0, slash == 0 ? 1 : slash);  // "/file" lies in "/"
}

void Filename::SetDirectory(Filename const& directory) { *this = directory + GetFile(); }
void Filename::SetFile(Filename const& file) { *this = GetDirectory() + file; }

String Filename::GetSuffix() const {
  String const file = GetFileString();
  for (Int64 i = file.GetLength() - 1; i >= 0; --i)
    if (file[i] == '.') return file.SubStr(i + 1, file.GetLength());
  return {};
}

void Filename::SetSuffix(String const& suffix) {
  // Dots in folder names don't count: "/a.b/c" with "png" becomes "/a.b/c.png". An empty suffix
  // takes the dot away too.
  Int64 const first = LastSlash() + 1;
  Int64 dot = mText.GetLength() - 1;
  while (dot >= first && mText[dot] != '.') --dot;
  String const stem = dot >= first ? mText.SubStr(0, dot) : mText;
  mText = suffix.IsEmpty() ? stem : stem + "." + suffix;
}

// A memory file counts as set even without a text.
Bool Filename::IsSet() const { return !mText.IsEmpty() || mMemory; }

Bool Filename::IsBrowserUrl() const {
  Int64 pos = -1;
  // Find also matches further inside the text, hence the test for position 0.
  return (mText.Find("asset://", &pos) && pos == 0) || (mText.Find("browser://", &pos) && pos == 0);
}

Filename Filename::operator+(Filename const& other) const {
  if (mText.IsEmpty()) return other;
  if (other.mText.IsEmpty()) return *this;
  UInt32 const last = mText[mText.GetLength() - 1];
  Bool const leftSlash = last == '/' || last == '\\';
  Bool const rightSlash = other.mText[0] == '/' || other.mText[0] == '\\';
  // "a/" and "/b" would give two slashes, so the right one is dropped.
  if (leftSlash && rightSlash) return mText + other.mText.SubStr(1, other.mText.GetLength());
  return leftSlash || rightSlash ? mText + other.mText : mText + "/" + other.mText;
}

Bool Filename::operator==(Filename const& other) const { return mText == other.mText; }

void Filename::SetMemoryRead(void const* data, Int64 size) {
  // Copies of this name share the record, which holds only the caller's pointer.
  mMemory = std::make_shared<Memory>(Memory{data, size, nullptr});
}

void Filename::SetMemoryWrite(MemoryFileStruct* file) { mMemory = std::make_shared<Memory>(Memory{nullptr, 0, file}); }
