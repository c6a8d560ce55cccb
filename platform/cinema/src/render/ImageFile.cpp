/*
 * Reads picture files into the host's bitmaps and writes bitmaps to files. Reading fills new
 * buffers and hands them to the bitmap only when all of them are complete. Writing collects the
 * picture and its layers as planes, prepares a colour conversion for each, describes the channels
 * in a header and feeds interleaved float rows to the encoder. The planes' order and component
 * counts fix both the header's channel list and the place of each number in a row, so MakeHeader
 * and WriteRows must go through them alike. The encoder works in memory, and the real file is
 * written at the end.
 */
#include "cinema/src/render/ImageFile.h"

#include <cerrno>
#include <cstring>
#include <limits>
#include <optional>
#include <vector>

#include "cinema/BitmapFilters.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "cinema/Problems.h"
#include "cinema/Registration.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/ParallelFor.h"
#include "images/Picture.h"
#include "images/PictureWriter.h"

namespace {
using Images::Number;

constexpr Int32 Bits8 = PluginInfo::BitmapSaver::Bits8, Bits16 = PluginInfo::BitmapSaver::Bits16,
                Bits32 = PluginInfo::BitmapSaver::Bits32, Options = PluginInfo::BitmapSaver::HasOptions;
constexpr Int32 Png = 9001, Jpeg = 1103, Tiff = 9002;
// The OpenEXR rows differ only in id and name, so documents with any of these ids get the same
// kind of file.
constexpr ImageFormat Formats[] = {{Png, "PNG", "png", "", Bits8 | Bits16, true, false, false},
                                   {Jpeg, "JPEG", "jpg", "jpeg", Bits8 | Options, false, false, false},
                                   {Tiff, "TIFF", "tif", "tiff", Bits8 | Bits16 | Bits32, true, false, false},
                                   {1106, "OpenEXR", "exr", "", Bits16 | Bits32, true, true, true},
                                   {1100, "OpenEXR 1100", "exr", "", Bits16 | Bits32, true, true, true},
                                   {1109, "OpenEXR 1109", "exr", "", Bits16 | Bits32, true, true, true},
                                   {1110, "OpenEXR 1110", "exr", "", Bits16 | Bits32, true, true, true},
                                   {1111, "OpenEXR 1111", "exr", "", Bits16 | Bits32, true, true, true},
                                   {1016606, "OpenEXR 1016606", "exr", "", Bits16 | Bits32, true, true, true},
                                   {1104, "Radiance HDR", "hdr", "", Bits32, false, false, true},
                                   {1001379, "BMP", "bmp", "", Bits8, false, false, false},
                                   {1102, "PPM", "ppm", "", Bits8, false, false, false}};

// Alpha and colours are independent in the host's bitmaps: with this the library neither multiplies nor divides them.
// It leaves them alone in TIFF anyway, whose files then say that the colours are straight.
constexpr char const* LeaveAlphaAlone = "oiio:UnassociatedAlpha";

Int32 ModeFor(Number number, Bool alpha) {
  if (number == Number::Byte) return alpha ? ColourMode::Rgba8 : ColourMode::Rgb8;
  if (number == Number::Short) return alpha ? ColourMode::Rgba16 : ColourMode::Rgb16;
  // Half floats end here too: bitmaps hold them as full floats, and the reader is asked for that
  // type.
  return alpha ? ColourMode::RgbaFloat : ColourMode::RgbFloat;
}

Number NumberOf(PixelBuffer const& pixels) {
  return pixels.componentBytes == 4 ? Number::Float : pixels.componentBytes == 2 ? Number::Short : Number::Byte;
}

// Grey files: the first component is the picture's value in all three.
void SpreadGrey(PixelBuffer& pixels) {
  // Needs at least three components in a pixel, which ModeFor's modes have. A fourth one, the
  // alpha, is left alone.
  for (Int32 y = 0; y < pixels.height; y++) {
    UChar* pixel = pixels.At(0, y);
    for (Int32 x = 0; x < pixels.width; x++, pixel += pixels.pixelBytes) {
      for (Int32 k = 1; k < 3; k++) std::memcpy(pixel + k * pixels.componentBytes, pixel, pixels.componentBytes);
    }
  }
}

// The profile embedded in the file, else what its format says, else none.
ColorProfile const* FileProfile(Images::FileHeader const& header, ColorProfile& embedded) {
  // The result can point to `embedded`, so the caller must keep that object for as long as it uses
  // the profile.
  auto const& profile = header.profile;
  if (!profile.empty() && embedded.ReadProfileFromMemory(profile.data(), Int64(profile.size()))) return &embedded;
  return header.isLinear() ? ColorProfile::GetDefaultLinearRGB() : nullptr;
}

// The channels of one picture inside a file, and how its rows are read.
struct Plane {
  // Not owned; the bitmap must outlive the plane.
  BaseBitmap const* bitmap;
  std::string prefix;  // of the channel names
  Int32 components;
  std::optional<ColorProfileConvert> toLight;  // for dividing the colours by their alpha
  std::optional<ColorProfileConvert> converter;
};

// How the numbers of a picture or layer stand for light. Null: they don't (alpha, depth, normals), or nobody knows.
ColorProfile const* LightProfile(BaseBitmap const& bitmap) {
  PixelBuffer const& pixels = *ContentOf(bitmap).pixels;
  // Tested before the profile, so that a one-component layer is not converted even if it carries
  // one.
  if (pixels.components == 1) return nullptr;
  if (ColorProfile const* own = bitmap.GetProfile()) return own;
  return pixels.componentBytes == 1 ? ColorProfile::GetDefaultSRGB() : nullptr;  // bytes are made for displays
}

std::vector<Plane> CollectPlanes(BaseBitmap const& bitmap, ImageFormat const& format, SAVEBIT flags) {
  const Bool alpha = format.alpha && Has(flags, SAVEBIT::Alpha);
  // The picture itself comes first with an empty prefix, which MakeHeader takes as its mark. It
  // has three or four components whatever the bitmap holds; layers keep their own count.
  std::vector<Plane> planes = {{&bitmap, "", alpha ? 4 : 3, {}, {}}};
  if (!format.layers || !Has(flags, SAVEBIT::MultiLayer)) return planes;
  for (auto& [layer, name] : GetSavedLayers(bitmap)) {
    BitmapContent const& content = ContentOf(*layer);
    // A layer that shares its pixels with the picture would be stored twice.
    if (content.pixels == ContentOf(bitmap).pixels) continue;
    // A layer called "a.b" gets the prefix "a_b." and thus channels such as "a_b.R".
    std::ranges::replace(name, '.', '_');  // the dot ends the layer's part of a channel name
    planes.push_back({layer, name + ".", content.pixels->components, {}, {}});
  }
  return planes;
}

Images::FileHeader MakeHeader(BaseBitmap const& bitmap, ImageFormat const& format, std::vector<Plane> const& planes,
                              BaseContainer const* settings, SAVEBIT flags, ColorProfile const* profile) {
  const Bool wants32 = Has(flags, SAVEBIT::Bits32), wants16 = Has(flags, SAVEBIT::Bits16);
  Images::FileHeader header;
  header.width = bitmap.GetWidth();
  header.height = bitmap.GetHeight();
  // Formats without 8 bits take half floats unless 32 bits are asked for; Radiance HDR, which has
  // no 16 bits either, takes full floats in both cases.
  if (!(format.info & Bits8)) {
    header.number = wants32 || !(format.info & Bits16) ? Number::Float : Number::Half;
  } else if (wants32 && (format.info & Bits32)) {
    header.number = Number::Float;
  } else if ((wants16 || wants32) && (format.info & Bits16)) {
    // A wish for 32 bits falls back to 16 where the format has no more: PNG gets Short, while TIFF
    // was served by the branch above. JPEG reaches none of these branches and keeps the header's
    // default.
    header.number = Number::Short;
  }
  for (Plane const& plane : planes) {
    char const* names[] = {"R", "G", "B", "A"};
    for (Int32 k = 0; k < plane.components; k++) {
      // The count before the push is the index of the channel about to be added. A picture with
      // alpha and a one-component layer "Depth" gives R, G, B, A, Depth.Y, with 3 as the alpha's
      // index.
      if (plane.prefix.empty() && k == 3) header.alpha = header.getChannelCount();
      header.channels.push_back(plane.prefix + (plane.components == 1 ? "Y" : names[k]));
    }
  }
  const Bool isStraight = settings && settings->GetBool(SaverSetting::StraightAlpha);
  if (format.id != Tiff || isStraight) header.numbers[LeaveAlphaAlone] = 1;
  header.texts["compression"] = format.layers ? "zip" : "";
  if (format.id == Jpeg) header.texts["jpeg:subsampling"] = "4:4:4";  // thin coloured lines stay coloured
  if (format.id == Png) header.numbers["png:compressionLevel"] = 4;   // of the largest, a third of the usual time
  if (settings && (format.info & Options)) {
    header.numbers["CompressionQuality"] = settings->GetInt32(SaverSetting::JpegQuality, 90);
  }

  // The profile says how the numbers were written. The library's TIFF files in memory break when they say sRGB twice.
  const Bool linear = profile && profile->IsLinear();
  if (linear || format.id != Tiff) header.colorSpace = linear ? "Linear" : "sRGB";
  void* block = nullptr;
  Int64 size = 0;
  // When no profile gets embedded, colorSpace above is what FileProfile has to go by on reading,
  // through isLinear.
  if (profile && !format.layers && profile->WriteProfileToMemory(block, size)) {  // OpenEXR knows no ICC profiles
    header.profile.assign(static_cast<UChar*>(block), static_cast<UChar*>(block) + size);
    // The block is allocated by the profile and belongs to the caller, so it is freed once its
    // bytes are in the header.
    HostFree(block);
  }
  return header;
}

// Formats for light hold light; others the colours of the temporary profile, when there is one.
void PrepareConversion(std::vector<Plane>& planes, ImageFormat const& format, ColorProfile const* temporary,
                       Bool straightAlpha) {
  for (Plane& plane : planes) {
    ColorProfile const* light = LightProfile(*plane.bitmap);
    // Formats for light need to know what the numbers mean, so LightProfile's guess for bytes is
    // used. For others the bitmap's own profile is enough.
    ColorProfile const* source = format.light ? light : plane.bitmap->GetProfile();
    ColorProfile const* target = format.light ? ColorProfile::GetDefaultLinearRGB() : temporary;
    // Division by alpha is right only in linear light. The row goes to linear first, is divided,
    // and the converter then starts from linear. Without another target it returns to the profile
    // it came from: sRGB bytes go from sRGB to linear, are divided, and go back to sRGB.
    if (straightAlpha && light) {
      if (!target) target = light;
      source = ColorProfile::GetDefaultLinearRGB();
      plane.toLight.emplace().Prepare(ColourMode::RgbaFloat, light, ColourMode::RgbaFloat, source);
    }
    // Without a converter the numbers are written as they are. In formats for light this is what
    // happens to depth and other one-component layers, whose source is null.
    if (!target || (format.light && !source)) continue;
    plane.converter.emplace().Prepare(ColourMode::RgbaFloat, source, ColourMode::RgbaFloat, target);
  }
}

// Where nothing covers a pixel, its light (of a glow) stays as it is.
void DivideByAlpha(std::vector<Float32>& rgba) {
  for (std::size_t i = 0; i < rgba.size(); i += 4) {
    const Float32 alpha = rgba[i + 3];
    // Only the three colours change: 0.2 with alpha 0.5 becomes 0.4, and the alpha stays 0.5.
    for (std::size_t k = i; alpha > 0 && k < i + 3; k++) rgba[k] /= alpha;
  }
}

void WriteRows(Images::Writer& output, Images::FileHeader const& header, std::vector<Plane> const& planes) {
  const Int32 width = header.width, height = header.height, channels = header.getChannelCount();
  // Many rows at once: encoders that can compress them beside each other.
  constexpr Int64 PartBytes = 32 << 20;
  // In 64 bits, as the sizes derived from it can pass the range of 32.
  const Int64 rowSize = Int64(width) * channels;
  // 8000 pixels with 4 channels take 128000 bytes a row, so a part has 33554432 / 128000 = 262
  // rows. The lower bound of 1 still lets a row through that is larger than a whole part.
  const Int32 partHeight = Int32(std::clamp<Int64>(PartBytes / (rowSize * Int64(sizeof(Float32))), 1, height));
  // Left unwritten, because the planes' components add up to `channels` and so fill every number
  // of the rows that are passed on.
  auto const rows = std::make_unique_for_overwrite<Float32[]>(std::size_t(rowSize * partHeight));
  // Brighter light would become infinite in half floats, and compositing spreads that over the picture.
  const Float32 most = output.getNumber() == Number::Half ? 65504 : std::numeric_limits<Float32>::infinity();
  for (Int32 top = 0; top < height; top += partHeight) {
    const Int32 end = std::min(top + partHeight, height);
    ParallelFor(end - top, GetCpuCount(), [&](Int64 y) {
      std::vector<Float32> rgba(std::size_t(width) * 4);
      // Each row has its own stretch of the buffer and its own `rgba`, so rows can be worked on at
      // the same time without a lock.
      Float32* to = &rows[std::size_t(y * rowSize)];
      for (const Plane& plane : planes) {
        // Gives four floats a pixel for any plane; the copy below takes only as many as the plane
        // has components.
        plane.bitmap->ReadRow(0, top + Int32(y), width, rgba.data());
        if (plane.toLight) {
          plane.toLight->ConvertRow(rgba.data(), rgba.data(), width, 0, 0);
          DivideByAlpha(rgba);
        }
        if (plane.converter) plane.converter->ConvertRow(rgba.data(), rgba.data(), width, 0, 0);
        // After the conversions, since they and the division can raise a value above the limit.
        // For types other than half the limit is infinity, which changes nothing.
        for (Float32& value : rgba) value = std::clamp(value, -most, most);
        for (Int32 x = 0; x < width; x++) {
          // Pixels are interleaved across all planes. With the channels R, G, B, A, Depth.Y, the
          // depth of pixel 2 lands at 2 * 5 + 4 = 14.
          std::copy_n(&rgba[std::size_t(x) * 4], plane.components, to + std::size_t(x) * channels);
        }
        to += plane.components;
      }
    });
    // The buffer is used again for the next part, so these rows go out before the loop continues.
    output.writeRows(top, end, rows.get());
  }
}

// The whole file in memory: at a full disk some encoders end the process, and others notice nothing.
class EncodedImage final : public Images::Content {
 public:
  EncodedImage() {
    Filename memory;
    // From here on, what is written to mFile collects in mBytes.
    memory.SetMemoryWrite(mBytes);
    mFile.Open(memory, FILEOPEN::Write);
  }
  ~EncodedImage() override { HostFree(mBlock); }
  std::uint64_t getSize() const override { return std::uint64_t(mFile.GetLength()); }
  std::size_t read(void* bytes, std::size_t count, std::uint64_t place) override {
    return mFile.Seek(Int64(place)) ? std::size_t(mFile.TryReadBytes(bytes, Int64(count))) : 0;
  }
  bool write(void const* bytes, std::size_t count, std::uint64_t place) override {
    // Every write names its place, so an encoder can go back and complete an earlier part, such as
    // a header.
    return mFile.Seek(Int64(place)) && mFile.WriteBytes(bytes, Int64(count));
  }

  // At the end, once. False: memory ran out.
  Bool WriteTo(Filename const& file) {
    Int64 size = 0;
    // Errors of earlier writes show up here. Detach passes the block to this object, whose
    // destructor frees it.
    if (mFile.GetError() != FILEERROR::None || !mBytes->Detach(mBlock, size)) {
      // WriteImageFile turns errno into its message, so this failure has to set it as a failed
      // system call would.
      errno = ENOMEM;
      return false;
    }
    return WriteWholeFile(file, mBlock, size);
  }

 private:
  // Declared before mFile, so that it is destroyed after the file that writes into it.
  AutoAlloc<MemoryFileStruct> mBytes;
  BaseFile mFile;
  void* mBlock = nullptr;
};
}

ImageFormat const* GetImageFormats(Int32& count) {
  count = Int32(std::size(Formats));
  return Formats;
}

ImageFormat const* FindImageFormat(Int32 id) {
  for (ImageFormat const& format : Formats) {
    if (format.id == id) return &format;
  }
  return nullptr;
}

Bool ReadImageFile(Filename const& file, BaseBitmap& bitmap, String& error) {
  Images::Picture picture(file.GetString().ToUtf8());
  if (!picture.isOpen()) {
    error = picture.getProblem().c_str();
    return false;
  }
  Images::FileHeader const& header = picture.getHeader();
  // Fewer than three channels count as grey, so a file with grey and alpha is both. Four channels
  // without a marked alpha use the last as alpha; five without a mark have none.
  const Bool grey = header.getChannelCount() < 3, alpha = header.alpha >= 0 || header.getChannelCount() == 4;
  const Int32 alphaChannel = header.alpha >= 0 ? header.alpha : 3;
  const Bool multipass = dynamic_cast<MultipassBitmap*>(&bitmap);

  // Colours, with the alpha beside them in a multipass bitmap.
  std::shared_ptr<PixelBuffer> pixels =
      PixelBuffer::CreateUnwritten(header.width, header.height, ModeFor(header.number, multipass && alpha));
  if (!pixels) {
    error = "not enough memory for " + IntToString(header.width) + " x " + IntToString(header.height) + " pixels";
    return false;
  }
  // Reads channels straight into interleaved pixels: pixelBytes is the step from pixel to pixel,
  // and the component sets the start. In Rgba16 the alpha starts at byte 6 and recurs every 8
  // bytes.
  auto const read = [&](Int32 first, Int32 count, PixelBuffer& target, Int32 component) {
    return picture.read(first, first + count, NumberOf(target), target.At(0, 0) + component * target.componentBytes,
                        target.pixelBytes);
  };
  Bool done = read(0, grey ? 1 : 3, *pixels, 0);
  if (done && grey) SpreadGrey(*pixels);
  if (done && alpha && multipass) done = read(alphaChannel, 1, *pixels, 3);

  std::unique_ptr<BaseBitmap> channel;
  // Other bitmaps keep the alpha in a channel of its own, with the same number of bits as the
  // colours.
  if (done && alpha && !multipass) {
    channel.reset(BaseBitmap::Alloc());
    const Int32 mode = pixels->componentBytes == 4   ? ColourMode::AlphaFloat
                       : pixels->componentBytes == 2 ? ColourMode::Alpha16
                                                     : ColourMode::Alpha8;
    ContentOf(*channel).pixels = PixelBuffer::CreateUnwritten(header.width, header.height, mode);
    done = ContentOf(*channel).pixels && read(alphaChannel, 1, *ContentOf(*channel).pixels, 0);
  }
  if (!done) {
    // An empty problem means that the reader did not fail, so it was the alpha channel's buffer
    // that could not be made.
    error = picture.getProblem().empty() ? "there is not enough memory" : picture.getProblem().c_str();
    return false;
  }

  // Nothing of the bitmap has changed up to here, so after a failed read it still holds its old
  // picture.
  BitmapContent& content = ContentOf(bitmap);
  content.pixels = std::move(pixels);
  content.layers.clear();
  // It points into the layers just destroyed.
  content.selectedLayer = nullptr;
  content.channels.clear();
  // Must come before the move below, which leaves `channel` null.
  content.hasInternalAlpha = channel != nullptr;
  if (channel) content.channels.push_back(std::move(channel));
  ColorProfile embedded;
  bitmap.SetProfile(FileProfile(header, embedded));
  return true;
}

// As Images::Picture reads them.
String GetReadableSuffixes() { return ".png, .jpg, .jpeg, .tif, .tiff, .tx, .exr, .hdr, .bmp, .tga, .psd, .ppm, .pgm"; }

Bool ReadImageSize(Filename const& file, Int32& width, Int32& height) {
  const Images::Picture picture(file.GetString().ToUtf8());
  if (!picture.isOpen()) return false;
  width = picture.getHeader().width;
  height = picture.getHeader().height;
  return true;
}

Bool WriteImageFile(Filename const& file, ImageFormat const& format, BaseBitmap const& bitmap,
                    BaseContainer const* settings, SAVEBIT flags, String& error) try {
  if (bitmap.GetWidth() < 1) {
    error = "the image is empty";
    return false;
  }

  ColorProfile const* temporary = ContentOf(bitmap).tempProfile.get();
  std::vector<Plane> planes = CollectPlanes(bitmap, format, flags);
  PrepareConversion(planes, format, temporary, settings && settings->GetBool(SaverSetting::StraightAlpha));
  // Has to name the colours that PrepareConversion's targets produce, in the same order of choice;
  // otherwise the file would describe its numbers wrongly.
  ColorProfile const* profile = format.light ? ColorProfile::GetDefaultLinearRGB()
                                : temporary  ? temporary
                                             : bitmap.GetProfile();
  const Images::FileHeader header = MakeHeader(bitmap, format, planes, settings, flags, profile);

  // Destroyed after `output`, being declared first, as the encoder writes into it.
  EncodedImage encoded;  // outlives the encoder
  auto const output = Images::startPicture(format.suffix, header, encoded);
  WriteRows(*output, header, planes);
  // The encoder must finish before WriteTo, which takes the memory away from the file.
  output->finish();
  if (encoded.WriteTo(file)) return true;
  error = std::strerror(errno);
  return false;
} catch (std::bad_alloc const&) {
  error = "there is not enough memory";
  return false;
} catch (Images::Problem const& problem) {
  error = problem.what();
  return false;
}

// Tries the encoder with a header of the full size, 16 bits and four channels, without any pixels,
// so that a problem shows before time is spent on rendering.
Bool CanWriteImages(Int32 id, Int32 width, Int32 height) try {
  ImageFormat const* const format = FindImageFormat(id);
  if (!format) return true;  // a plug-in's
  Images::FileHeader largest;
  largest.width = width;
  largest.height = height;
  largest.number = Number::Short;
  largest.channels.resize(4);
  Images::checkWriter(format->suffix, largest);
  return true;
} catch (Images::Problem const& problem) {
  GePrintError(String("Pictures cannot be saved: ") + problem.what());
  return false;
}
