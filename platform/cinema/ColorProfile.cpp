/*
 * Reduces a colour profile to one flag, linear or sRGB, writes it as ICC bytes and reads it back,
 * and converts rows of float pixels between two such profiles. Saving goes from the data type
 * class through WriteProfileToMemory to MakeIccProfile, which builds the data blocks first because
 * the header and tag table need their sizes and offsets. Loading checks the header, finds the tone
 * curve and keeps just the flag, so a profile with other primaries is saved again with those of
 * sRGB. A converter needs a successful Prepare before ConvertRow, which then only reads its
 * members.
 */
#include "cinema/ColorProfile.h"

#include <cmath>
#include <cstring>
#include <string_view>
#include <vector>

#include "cinema/Colour.h"
#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "cinema/RenderTypes.h"

namespace {
constexpr Int32 ProfileTypeId = 200000266;

// Writes an ICC profile: big-endian numbers, blocks padded to four bytes.
class IccWriter {
 public:
  void Word(UInt32 value) {
    for (Int32 shift = 24; shift >= 0; shift -= 8) bytes.push_back(UChar(value >> shift));
  }
  // Rounds to the nearest 1/65536, so 0.9642 becomes 63190. The step through Int32 keeps negative
  // values in two's complement.
  void Fixed(Float value) { Word(UInt32(Int32(std::lround(value * 65536)))); }  // 15.16
  void Text(std::string_view text) { bytes.insert(bytes.end(), text.begin(), text.end()); }
  // Rounds the size up to a multiple of four with zero bytes: 50 becomes 52, while 52 stays.
  void Pad() { bytes.resize((bytes.size() + 3) & ~std::size_t(3)); }
  std::vector<UChar> bytes;
};

// A version 4 display profile with the primaries of sRGB.
std::vector<UChar> MakeIccProfile(Bool linear) {
  // The first row is the D50 white, used for the wtpt tag and again in the header. The primaries
  // are adapted to it, so their rows add up to it: 0.4360747 + 0.3850649 + 0.1430804 is about
  // 0.9642.
  constexpr Float WhiteAndPrimaries[4][3] = {{0.9642, 1, 0.8249},
                                             {0.4360747, 0.2225045, 0.0139322},
                                             {0.3850649, 0.7168786, 0.0971045},
                                             {0.1430804, 0.0606169, 0.7141733}};
  std::vector<IccWriter> blocks;
  for (char const* text : {linear ? "linear sRGB" : "sRGB", "no copyright"}) {
    IccWriter& block = blocks.emplace_back();
    // The length is given because the literal holds zero bytes, at which a plain C string would
    // end.
    block.Text(std::string_view("mluc\0\0\0\0", 8));
    block.Word(1), block.Word(12);
    block.Text("enUS");
    // Length of the text in bytes, two for each UTF-16 character, then its offset from the block's
    // start: 8 + 4 + 4 + 4 + 4 + 4 = 28. Fields added before the text must raise the 28.
    block.Word(UInt32(2 * std::strlen(text))), block.Word(28);
    for (char const* c = text; *c; c++) block.bytes.push_back(0), block.bytes.push_back(UChar(*c));
    block.Pad();
  }
  for (auto const& xyz : WhiteAndPrimaries) {
    IccWriter& block = blocks.emplace_back();
    block.Text(std::string_view("XYZ \0\0\0\0", 8));
    for (Float value : xyz) block.Fixed(value);
  }
  IccWriter& curve = blocks.emplace_back();
  curve.Text(std::string_view("para\0\0\0\0", 8));
  if (linear) {
    // Function type 0 is a bare power, and an exponent of 1 leaves values alone. IsLinearCurve
    // looks for exactly this pair.
    curve.Word(0), curve.Fixed(1);
  } else {
    // Function type 3 sits in the upper two bytes. Its parameters g, a, b, c, d mean (a * x + b) ^
    // g from d upwards and c * x below, which is the curve that Decode in Colour.cpp computes.
    curve.Word(3u << 16);
    for (Float value : {2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045}) curve.Fixed(value);
  }

  // tag table: signature and block
  constexpr std::pair<char const*, Int32> Tags[] = {{"desc", 0}, {"cprt", 1}, {"wtpt", 2}, {"rXYZ", 3}, {"gXYZ", 4},
                                                    {"bXYZ", 5}, {"rTRC", 6}, {"gTRC", 6}, {"bTRC", 6}};
  // The header takes 128 bytes, the tag count 4 and each tag 12, so nine tags end at 240, where
  // the first block starts. The sRGB text block has 36 bytes, which puts the second block at 276.
  const UInt32 tableEnd = 132 + 12 * UInt32(std::size(Tags));
  std::vector<UInt32> offsets;
  UInt32 end = tableEnd;
  for (IccWriter const& block : blocks) {
    offsets.push_back(end);
    end += UInt32(block.bytes.size());
  }

  IccWriter out;
  out.Word(end), out.Word(0), out.Word(0x04300000);
  out.Text("mntrRGB XYZ ");
  out.Word(2026u << 16 | 1), out.Word(1u << 16), out.Word(0);  // date and time, two bytes each part
  out.Text("acsp");
  // Seven zero words move from offset 40 to 68, where the white of the header belongs.
  for (Int32 i = 0; i < 7; i++) out.Word(0);  // platform … rendering intent
  for (Float value : WhiteAndPrimaries[0]) out.Fixed(value);
  // Fills the rest of the header with zeros, since the tag count must stand at offset 128.
  out.bytes.resize(128);
  out.Word(UInt32(std::size(Tags)));
  for (auto const& [signature, block] : Tags) {
    out.Text(signature);
    // The three curve tags name block 6, so they share one offset and the curve is stored once.
    out.Word(offsets[block]), out.Word(UInt32(blocks[block].bytes.size()));
  }
  for (IccWriter const& block : blocks) out.bytes.insert(out.bytes.end(), block.bytes.begin(), block.bytes.end());
  return out.bytes;
}

// Reads bounds-checked big-endian numbers; 0 beyond the end.
class IccReader {
 public:
  IccReader(void const* data, Int64 size) : mData(static_cast<UChar const*>(data)), mSize(size) {}
  UInt32 Word(Int64 at) const { return UInt32(Short(at)) << 16 | Short(at + 2); }
  // Comparing with mSize - 2 rather than adding to the offset keeps the test right for blocks
  // shorter than two bytes too.
  UInt32 Short(Int64 at) const { return at < 0 || at > mSize - 2 ? 0 : UInt32(mData[at]) << 8 | mData[at + 1]; }
  // The offset must not be negative; the callers pass constants or unsigned words read from the
  // profile.
  Bool Has(Int64 at, char const* signature) const { return at <= mSize - 4 && !std::memcmp(mData + at, signature, 4); }

 private:
  UChar const* mData;
  Int64 mSize;
};

// Whether the curve at the offset leaves values as they are.
Bool IsLinearCurve(IccReader const& icc, Int64 at) {
  // The function type stands at 8 and the exponent at 12, where 65536 is 1.0 in 15.16. Other
  // function types count as bent, even if their parameters cancel out.
  if (icc.Has(at, "para")) return icc.Short(at + 8) == 0 && icc.Word(at + 12) == 65536;
  if (!icc.Has(at, "curv")) return false;
  const Int64 count = icc.Word(at + 8);
  // A curv block without entries is the identity by the ICC standard. A single entry is an
  // exponent in 8.8, so 256 means 1.0.
  if (count == 0) return true;
  if (count == 1) return icc.Short(at + 12) == 256;
  // Longer tables are judged by their middle entry alone. With 1024 entries, entry 512 has to lie
  // within 0.01 of 512 / 1023, about 0.5005; an sRGB curve has about 0.21 there and fails.
  const Float middle = icc.Short(at + 12 + 2 * (count / 2)) / 65535.0;
  return std::abs(middle - Float(count / 2) / (count - 1)) < 0.01;
}

class ColorProfileType final : public CustomDataTypeClass {
 public:
  Int32 GetId() override { return ProfileTypeId; }
  CustomDataType* AllocData() override { return ColorProfile::Alloc(); }
  void FreeData(CustomDataType* data) override { delete data; }
  Bool CopyData(CustomDataType const* source, CustomDataType* target, AliasTrans*) override {
    *static_cast<ColorProfile*>(target) = *static_cast<ColorProfile const*>(source);
    return true;
  }
  Int32 Compare(CustomDataType const* a, CustomDataType const* b) override {
    // Tells equal from different only; the 1 gives no order for sorting.
    return *static_cast<ColorProfile const*>(a) == *static_cast<ColorProfile const*>(b) ? 0 : 1;
  }
  Bool WriteData(CustomDataType const* data, HyperFile* file) override {
    void* block = nullptr;
    Int64 size = 0;
    if (!static_cast<ColorProfile const*>(data)->WriteProfileToMemory(block, size)) return false;
    const Bool done = file->WriteMemory(block, size);
    // The block belongs to this method and is released whether or not the file took it.
    HostFree(block);
    return done;
  }
  Bool ReadData(CustomDataType* data, HyperFile* file, Int32) override {
    void* block = nullptr;
    Int64 size = 0;
    if (!file->ReadMemory(&block, &size)) return false;
    const Bool done = static_cast<ColorProfile*>(data)->ReadProfileFromMemory(block, size);
    // Reading keeps no pointer into the block, so it can be freed at once.
    HostFree(block);
    return done;
  }
};
}

void RegisterColorProfileType() { AddCustomDataType(new ColorProfileType, "Colour Profile", 0, 1); }

ColorProfile* ColorProfile::Alloc() { return new ColorProfile; }

void ColorProfile::Free(ColorProfile*& profile) {
  delete profile;
  profile = nullptr;
}

ColorProfile const* ColorProfile::GetDefaultLinearRGB() {
  // Built on the first call and shared from then on, so the pointer must not be passed to Free.
  static const ColorProfile profile = [] {
    ColorProfile linear;
    linear.mLinear = true;
    return linear;
  }();
  return &profile;
}

ColorProfile const* ColorProfile::GetDefaultSRGB() {
  static const ColorProfile profile;
  return &profile;
}

// On failure the block is null and the size is left alone, so the size counts only after true.
Bool ColorProfile::WriteProfileToMemory(void*& block, Int64& size) const {
  const std::vector<UChar> bytes = MakeIccProfile(mLinear);
  block = HostAlloc(Int64(bytes.size()));
  if (!block) return false;
  std::memcpy(block, bytes.data(), bytes.size());
  size = Int64(bytes.size());
  return true;
}

Bool ColorProfile::ReadProfileFromMemory(void const* block, Int64 size) {
  // 132 bytes are the header and the tag count, the least that the reads below need.
  if (!block || size < 132) return false;
  const IccReader icc(block, size);
  if (!icc.Has(36, "acsp")) return false;
  const Int64 tags = icc.Word(128);
  // The whole tag table has to fit: 440 bytes leave room for (440 - 132) / 12 = 25 tags. This also
  // bounds the loop below.
  if (tags > (size - 132) / 12) return false;

  // Profiles without a curve (look-up tables) count as sRGB, like every curve that bends.
  Bool linear = false;
  for (Int64 tag = 132; tag < 132 + 12 * tags; tag += 12) {
    // The red curve or the grey one stands for the whole profile; green and blue are not compared.
    // If several such tags occur, the last decides.
    if (icc.Has(tag, "rTRC") || icc.Has(tag, "kTRC")) linear = IsLinearCurve(icc, icc.Word(tag + 4));
  }
  mLinear = linear;
  return true;
}

Bool ColorProfile::IsLinear() const { return mLinear; }
Bool ColorProfile::operator==(ColorProfile const& other) const { return mLinear == other.mLinear; }

ColorProfileConvert* ColorProfileConvert::Alloc() { return new ColorProfileConvert; }

void ColorProfileConvert::Free(ColorProfileConvert*& converter) {
  delete converter;
  converter = nullptr;
}

Bool ColorProfileConvert::Prepare(Int32 sourceMode, ColorProfile const* source, Int32 targetMode,
                                  ColorProfile const* target, Bool) {
  // Works on float modes only, and a refusal leaves the earlier setup in place. A null profile
  // counts as sRGB, so two null profiles need no transform.
  for (Int32 mode : {sourceMode, targetMode}) {
    if (mode != ColourMode::AlphaFloat && mode != ColourMode::RgbFloat && mode != ColourMode::RgbaFloat) return false;
  }
  mSourceComponents = ColourMode::GetComponents(sourceMode);
  mTargetComponents = ColourMode::GetComponents(targetMode);
  const Bool fromLinear = source && source->IsLinear(), toLinear = target && target->IsLinear();
  mTransform = fromLinear == toLinear ? 0 : toLinear ? SrgbToLinear : LinearToSrgb;
  return true;
}

void ColorProfileConvert::ConvertRow(void const* source, void* target, Int32 count, Int32 skipSource,
                                     Int32 skipTarget) const {
  auto const* from = static_cast<Float32 const*>(source);
  auto* to = static_cast<Float32*>(target);
  // The skips count floats, not bytes, and come on top of the components: RGBA with a skip of 2
  // advances by 6 floats.
  for (Int32 i = 0; i < count; i++, from += mSourceComponents + skipSource, to += mTargetComponents + skipTarget) {
    const Bool grey = mSourceComponents == 1;
    // A grey source gives its one value to all three channels. The pixel is read completely before
    // the target is written.
    Vector colour(from[0], from[grey ? 0 : 1], from[grey ? 0 : 2]);
    // Alpha is carried past the colour transform unchanged, and a source without alpha counts as
    // opaque.
    const Float32 alpha = mSourceComponents == 4 ? from[3] : 1;
    if (mTransform != 0) colour = TransformColor(colour, mTransform);
    if (mTargetComponents == 1) {
      // The weights apply after the transform, so they act on values in the target's curve. Pure
      // red gives 0.2126; a grey source skips the sum and keeps its value without rounding.
      to[0] = Float32(grey ? colour.x : 0.2126 * colour.x + 0.7152 * colour.y + 0.0722 * colour.z);
      continue;
    }
    to[0] = Float32(colour.x), to[1] = Float32(colour.y), to[2] = Float32(colour.z);
    if (mTargetComponents == 4) to[3] = alpha;
  }
}
