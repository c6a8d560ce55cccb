#pragma once

#include "foundation/Expected.h"
#include "foundation/Function.h"
#include "kestal/Streams.h"

namespace Kestal::Io {

bool fileExists(Path const&);
bool directoryExists(Path const&);
bool removeFile(Path const&);
bool createDirs(Path const&);  // with parents
bool copyFile(Path const& from, Path const& to, bool overwrite);
// made exclusively, readable by the user only
Expected<Path> createRandomNamedFile(Path const& directory, String const& prefix);
// What `write` writes becomes the file's content, whole or not at all: a failure throws, and the former file stays.
void replaceFile(Path const&, Function<void(FileOutputStream&)> const& write);
Path getUniqueFileName(Path const&);  // the path itself, else "name_1.ext", "name_2.ext" …
// ascending; flag 1: below too; extension in any letter case
Stack<Path> getFiles(Path const& directory, int flags, ArrayView<String const> extensions);
enum class TextEncoding : int { Ascii = 0, Latin1 = 1, Utf16 = 2, Utf8 = 3 };
// callers pass 3 and 1; a byte-order mark is dropped
Optional<String> readTextFile(Path const&, TextEncoding, Flags<OpenFlag>);

namespace StandardPaths {
Optional<Path> lutBundle(int type = 0);  // <data root>/lut when it exists; type 1: the user's own
Path dataRoot();                         // variable KESTAL_DATA_DIR, else share/nubrix beside the library
Path userSettings();  // $XDG_CONFIG_HOME/nubrix, variable KESTAL_SETTINGS_DIR for tests; made on first use
}

}
