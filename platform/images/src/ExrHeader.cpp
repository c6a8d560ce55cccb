/*
 * Walks through the attributes of an OpenEXR header and throws if the file is too short for the
 * size it promises. An attribute is a name, a type, a length and as many bytes; only dataWindow is
 * looked into, the others are passed over.
 */
#include "images/src/ExrHeader.h"

#include <string>

#include "images/src/FileBytes.h"

namespace Images {
namespace {

std::string readText(FileBytes& file) {
  constexpr size_t LONGEST = 255;
  std::string text;
  while (uint8_t const letter = file.readLittle<uint8_t>()) {
    if (text.size() == LONGEST) throw Damaged();
    text += char(letter);
  }
  return text;
}

// Every row has its share in the file, a few bytes at least for some hundred of them.
void checkSize(FileBytes& file, uint64_t fileSize) {
  constexpr int64_t MOST_COLUMNS = 1 << 20, ROWS_PER_BYTE = 32;
  int64_t const left = file.readLittle<int32_t>(), top = file.readLittle<int32_t>();
  int64_t const right = file.readLittle<int32_t>(), bottom = file.readLittle<int32_t>();
  // Both edges belong to the window, so a file of 1000 bytes may have up to 32000 rows.
  if (right - left >= MOST_COLUMNS || bottom - top >= int64_t(fileSize) * ROWS_PER_BYTE)
    throw Problem("the file is too short for its " + std::to_string(right - left + 1) + " x " +
                  std::to_string(bottom - top + 1) + " pixels");
}

}

void checkExrHeader(Content& content) {
  constexpr uint32_t SEVERAL_PARTS = 0x1000;
  FileBytes file(content);
  file.skip(4);
  bool const hasParts = file.readLittle<uint32_t>() & SEVERAL_PARTS;
  do {
    std::string name = readText(file);
    // An empty name also ends each part, in the loop below. With several parts, a second one
    // directly after it ends them all.
    if (name.empty()) return;  // the end of the last part's header
    for (; !name.empty(); name = readText(file)) {
      readText(file);  // its type
      uint32_t const size = file.readLittle<uint32_t>();
      uint64_t const start = file.getPlace();
      if (name == "dataWindow") checkSize(file, content.getSize());
      // checkSize has moved the place, so the step to the next attribute starts again from where
      // the value began.
      file.seek(start);
      file.skip(size);
    }
  } while (hasParts);
}

}
