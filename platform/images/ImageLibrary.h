#pragma once

#include <strings.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

// OpenImageIO brings 200 libraries, whose start takes longer than a small render. So it stands behind this border, and
// nothing of its own crosses it: what includes it lies in `images/library` and is loaded when it is first wanted.
namespace Images {

// Why a picture cannot be read or written. The text is for the user.
struct Problem : std::runtime_error {
  using runtime_error::runtime_error;
};

enum class Number : uint8_t { Byte, Short, Half, Float };  // whole ones stand for 0 to 1
constexpr size_t getSize(Number number) { return number == Number::Byte ? 1 : number == Number::Float ? 4 : 2; }

// What a file says of its picture.
struct FileHeader {
  int getChannelCount() const { return int(channels.size()); }
  size_t getPixelSize() const { return channels.size() * getSize(number); }
  size_t getRowSize() const { return getPixelSize() * size_t(width); }
  uint64_t getImageSize() const { return uint64_t(getRowSize()) * uint64_t(height); }
  bool isLinear() const { return strcasecmp(colorSpace.c_str(), "linear") == 0; }
  int getNumber(std::string const& name, int absent = 0) const {
    auto const found = numbers.find(name);
    return found == numbers.end() ? absent : found->second;
  }
  std::string getText(std::string const& name) const {
    auto const found = texts.find(name);
    return found == texts.end() ? std::string() : found->second;
  }

  int width = 0, height = 0;
  int left = 0, top = 0, fullWidth = 0, fullHeight = 0;  // its place in a larger picture; no size: there is none
  int tileSize = 0;                                      // 0: the file holds rows
  Number number = Number::Byte;
  std::vector<std::string> channels;   // their names
  int alpha = -1;                      // the channel that is the alpha
  std::string colorSpace;              // "Linear", "sRGB" or another one
  std::vector<uint8_t> profile;        // an ICC profile
  std::map<std::string, int> numbers;  // everything else, as OpenImageIO calls it
  std::map<std::string, std::string> texts;
};

// The bytes of a file, wherever they are. Several threads may read at once. Nothing is thrown: there is C behind it.
class Content {
 public:
  virtual ~Content() = default;
  virtual uint64_t getSize() const = 0;
  virtual size_t read(void* to, size_t count, uint64_t place) = 0;  // how many there were
  virtual bool write(void const*, size_t /*count*/, uint64_t /*place*/) { return false; }
};

// Is told how much is done, up to 1. True: the rest is not wanted.
using Progress = std::function<bool(float)>;

// An opened picture. All functions may throw a Problem.
class Reader {
 public:
  virtual ~Reader() = default;
  FileHeader const& getHeader() const { return mHeader; }

  // Channels of all pixels, as they are stored: colours stay the same where alpha is small. The stride in bytes leads
  // from a pixel to the next one in the same row; rows follow each other.
  virtual void read(int firstChannel, int endChannel, Number, void* pixels, size_t stride, Progress const&) = 0;

 protected:
  FileHeader mHeader;
};

// The same for files with tiles.
class TileReader : public Reader {
 public:
  // All channels of whole tiles, by their place in the larger picture
  virtual void readTiles(int left, int right, int top, int bottom, float* pixels) = 0;
};

// A picture that is being written, from the top. All functions may throw a Problem.
class Writer {
 public:
  virtual ~Writer() = default;
  virtual Number getNumber() const = 0;  // that the file holds: not every format has the one that was wanted
  virtual void writeRows(int top, int bottom, float const* pixels) = 0;
  virtual void finish() = 0;
};
class TileWriter : public Writer {
 public:
  virtual void writeTiles(int left, int right, int top, int bottom, float const* pixels) = 0;  // as they are read
};

// OpenImageIO. Its formats have the names that it gives them: "png", "jpeg", "openexr"…
class ImageLibrary {
 public:
  // Loads it when it is first wanted, and never lets it go. Problem: which file is missing.
  static ImageLibrary& get();
  static void endThreads();  // if it has any; its next use starts them again

  // The file of this name, or the content, which outlives the reader.
  virtual std::unique_ptr<TileReader> open(std::string const& format, std::string const& name, Content*) = 0;
  virtual std::unique_ptr<TileWriter> create(std::string const& format, FileHeader const&, Content&) = 0;

 protected:
  virtual ~ImageLibrary() = default;
  virtual void stopThreads() = 0;
};

}
