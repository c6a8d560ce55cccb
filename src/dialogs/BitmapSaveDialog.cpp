/*
 * Asks for a file and the way to write it, then turns the core's float image into that file.
 * `open` finds a saver of the host by the file's suffix, presets depth and alpha, and shows the
 * dialog only if there is something to choose or the caller insists. The dialog edits the caller's
 * SaveInfo directly. `prepareImage` takes that SaveInfo, copies the pixels into the form the
 * writer needs and returns a function that does the writing; `saveImage` runs both steps at once.
 */
#include "dialogs/BitmapSaveDialog.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/BitmapFilters.h"
#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "foundation/ImageIterators.h"
#include "kestal/FileDialogs.h"
#include "kestal/Str.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/RenderSettingsParameters.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 OK = 1, CANCEL = 2, MODAL = 10;
enum Gadget : Int32 { Rows = 1000, DepthLabel, Depth, FormatLabel, Options, AlphaLabel, Alpha };

// What the host tells of its savers.
enum SaverInfo : Int32 { Bits32 = 1, Bits8 = 2, Bits16 = 4, Hidden = 0x40, HasOptions = 0x8000000 };

// The choices of `SaveInfo::depth`, and what the host's images and savers call them.
struct DepthRow {
  Int32 saverInfo;
  char const* name;
  Int32 colors, colorsAndAlpha, alpha;  // ColourMode
  Int32 saveBits;
};
// The index is the value of `SaveInfo::depth` and also the id of the entry in the dialog's choice.
// The order has to stay ascending, as `open` looks for the lowest depth by counting down.
constexpr DepthRow DEPTHS[] = {
    {Bits8, "8 bits / channel", ColourMode::Rgb8, ColourMode::Rgba8, ColourMode::Alpha8, 0},
    {Bits16, "16 bits / channel", ColourMode::Rgb16, ColourMode::Rgba16, ColourMode::Alpha16, Int32(SAVEBIT::Bits16)},
    {Bits32, "32 bits / channel", ColourMode::RgbFloat, ColourMode::RgbaFloat, ColourMode::AlphaFloat,
     Int32(SAVEBIT::Bits32)}};
constexpr int FLOAT_DEPTH = 2;

bool canWrite(BitmapSaverPlugin const* saver, int depth) {
  // Without a saver the image library writes, and it is given 32 bits per channel only.
  return saver ? (saver->GetInfo() & DEPTHS[depth].saverInfo) != 0 : depth == FLOAT_DEPTH;
}
bool hasOptions(BitmapSaverPlugin const* saver) { return saver && saver->GetInfo() & HasOptions; }

Io::Path askForFile() {
  constexpr int ONE_ENTRY_PER_FORMAT = 8, NEW_NAME = 1;
  return Wx::filenameSaveDlg(getMainC4DWindowHandle(), "Save as",
                             getImageFormatsFileDialogFilter(ImageFeature::Save, ONE_ENTRY_PER_FORMAT), NEW_NAME, {});
}

// The first of the host's savers for the format that the name asks for, whichever of its suffixes that has.
BitmapSaverPlugin* findSaver(Io::Path const& path) {
  Stack<String> suffixes;
  // If the format lists both "jpg" and "jpeg", a file named with one of them also finds a saver
  // that reports the other. An unknown format is matched by the suffix of the file alone.
  if (Optional<int> const format = getImageFormatFromFileName(path))
    suffixes = getImageFormatDescriptor(*format).extensions;
  else
    suffixes.push_back(path.getExtension());
  FilterPluginList const savers(PluginType::BitmapSaver);
  for (Int32 i = 0; i < savers.GetCount(); ++i) {
    auto* const saver = static_cast<BitmapSaverPlugin*>(savers.At(i));
    ::String suffix;
    saver->BmGetDetails(nullptr, &suffix);
    String const known = Str::toLower(Converter::convertString(suffix));
    bool const fits =
        std::any_of(suffixes.begin(), suffixes.end(), [&](auto& each) { return Str::toLower(each) == known; });
    // A hidden saver doesn't end the search; a later one with the same suffix may still be taken.
    if (fits && !(saver->GetInfo() & Hidden)) return saver;
  }
  return nullptr;
}

// The host's savers don't say what failed: a full disk is found out here.
void reportFailure(Io::Path const& path, char const* reason, int64_t bytes) {
  constexpr int SAVE_FAILED = 1;
  String text = "Failed to save image: " + path.nativeStr();
  if (*reason) text << StringView(L"\n") << String::fromUtf8(reason);
  std::error_code error;
  auto const folder = std::filesystem::path(path.nativeStr().toUtf8()).parent_path();
  // A bare file name has no parent folder and means the current one. With the error code the query
  // doesn't throw; if it fails, the message just says nothing about the disk.
  auto const room = std::filesystem::space(folder.empty() ? "." : folder, error);
  if (!error && int64_t(room.available) < bytes)
    text << L"\nThe disk is full: " << Str::getFormattedMemorySize(int64_t(room.available)) << L" are free";
  reportError(text, {.code = SAVE_FAILED});
}

// Light that covers nothing, as a glow does, stays as it is.
BitmapImpl<Rgb, false> divideByAlpha(BitmapImpl<Rgb, false> image) {
  for (int y = 0; y < image.getSize().y; ++y)
    for (int x = 0; x < image.getSize().x; ++x) {
      Rgb& color = image(x, y);
      // A red of 0.25 under an alpha of 0.5 becomes 0.5. The condition also keeps a zero alpha
      // from being a divisor.
      if (color.a > 0) color = {color.r / color.a, color.g / color.a, color.b / color.a, color.a};
    }
  return image;
}

// Copies the core's image as the host's savers want it: encoded for displays, its alpha once more as a layer of its
// own. False: no memory.
bool copyImage(BitmapImpl<Rgb, false> const& image, MultipassBitmap& bitmap, DepthRow const& depth, bool withAlpha) {
  constexpr Int32 LAYER_IS_SAVED = 1001;
  AutoAlloc<ColorProfileConvert> const converter;
  // Both sides are float, so the encoding itself doesn't round to the file's depth.
  if (!converter || !converter->Prepare(ColourMode::RgbFloat, ColorProfile::GetDefaultLinearRGB(), ColourMode::RgbFloat,
                                        ColorProfile::GetDefaultSRGB()))
    return false;
  bitmap.SetProfile(ColorProfile::GetDefaultSRGB());
  MultipassBitmap* const layer = withAlpha ? bitmap.AddAlphaLayer(depth.alpha) : nullptr;
  // A missing layer is a failure only if alpha was asked for; otherwise null is the normal case.
  if (withAlpha && !layer) return false;
  if (layer) layer->SetParameter(LAYER_IS_SAVED, GeData(1));

  constexpr Int32 COLORS = 3, ALL_FLOATS = 32;
  // With alpha a pixel takes four floats in the line, without it three: a row of 100 pixels needs
  // 400 or 300.
  Int32 const components = withAlpha ? COLORS + 1 : COLORS;
  auto const [width, height] = image.getSize();
  std::vector<float> line(size_t(width) * components), alpha(width);
  for (int y = 0; y < height; ++y) {
    Rgb const* const row = &image(0, y);
    // One float is skipped after each source colour, where the alpha lies, and one or none after
    // each written colour. The alpha is therefore not encoded with the colours and has to be
    // copied separately.
    converter->ConvertRow(row, line.data(), width, 1, components - COLORS);
    // Without a layer the loop doesn't run, as the line then has no place for alpha. With it, the
    // alpha of pixel 2 goes to index 2 * 4 + 3 = 11.
    for (int x = 0; layer && x < width; ++x) line[size_t(x) * components + COLORS] = alpha[x] = row[x].a;
    bitmap.SetLine(0, y, width, line.data(), ALL_FLOATS, true);
    if (layer) layer->SetLine(0, y, width, alpha.data(), ALL_FLOATS, true);
  }
  return true;
}

}

Optional<BitmapSaveDialog::SaveInfo> BitmapSaveDialog::open(Flags<OptionsFlag> flags, Optional<Io::Path> path) {
  SaveInfo info;
  // A path from the caller skips the file dialog; an empty one, from either source, ends the whole
  // call.
  info.path = path ? *path : askForFile();
  if (info.path.empty()) return {};

  // The host's saver with the least that it offers, unless the image library shall do it.
  info.saver = findSaver(info.path);
  Int32 alphaCount = 1;  // the library finds out by itself
  if (info.saver) info.saver->BmGetDetails(&alphaCount, nullptr);
  bool const offersAlpha = flags.has(OptionsFlag::OFFER_ALPHA) && alphaCount > 0;
  info.saveAlpha = offersAlpha;
  BaseDocument const* const document = GetActiveDocument();
  RenderData const* const settings = document ? document->GetActiveRenderData() : nullptr;
  info.straightAlpha = settings && settings->GetData().GetBool(RenderSettingsParameter::StraightAlpha);
  // Comes after the question about alpha, so a host's saver that fits the name still decides
  // whether alpha is offered, even if the library writes the file.
  if (flags.has(OptionsFlag::LIBRARY_ONLY)) info.saver = nullptr;
  int depths = 0;
  // Counts down, so the last hit is the lowest depth. A saver for 8 and 16 bits leaves `depth` at
  // 0 and `depths` at 2. If none fits, the default of 32 bits stays.
  for (int depth = FLOAT_DEPTH; depth >= 0; --depth) {
    if (!canWrite(info.saver, depth)) continue;
    info.depth = depth;
    ++depths;
  }

  bool const asks = flags.has(OptionsFlag::ALWAYS_SHOW) || (info.saver && (depths > 1 || offersAlpha));
  // With nothing to choose here, the saver's own options, if it has some, come up at once, and
  // cancelling them cancels the saving.
  if (!asks) return !hasOptions(info.saver) || info.saver->BmEdit(&info.saverSettings) ? info : Optional<SaveInfo>();
  BitmapSaveDialog dialog(info, offersAlpha);
  // The dialog holds a reference to `info` and has already written to it, even if the user
  // cancels. The changed values are then dropped by returning nothing.
  return dialog.Open(MODAL, 0) && dialog.mAccepted ? info : Optional<SaveInfo>();
}

Bool BitmapSaveDialog::CreateLayout() {
  SetTitle("Image save options");
  BeginGroup(Rows, BFH_SCALEFIT, 2, 0);
  AddLabel(DepthLabel, BFH_RIGHT, "Depth:");
  AddChoice(Depth, BFH_SCALEFIT, 150);
  AddLabel(FormatLabel, BFH_RIGHT, "File format:");
  AddPushButton(Options, BFH_LEFT, "Options...");
  AddLabel(AlphaLabel, BFH_RIGHT, "Save alpha:");
  AddSwitch(Alpha, BFH_LEFT, {});
  EndGroup();
  return AddOkCancel(OK | CANCEL);
}

Bool BitmapSaveDialog::InitValues() {
  // Offers only what the saver can write. The entries keep their depth as id, so `Command` can
  // store the chosen id without translating it.
  for (int depth = 0; depth <= FLOAT_DEPTH; ++depth)
    if (canWrite(mInfo.saver, depth)) AddOption(Depth, depth, DEPTHS[depth].name);
  PutInteger(Depth, mInfo.depth);
  PutSwitch(Alpha, mInfo.saveAlpha);
  // The library has a single depth, so there is nothing to choose without a saver.
  Enable(Depth, mInfo.saver);
  Enable(Alpha, mAlphaAvailable);
  Enable(Options, hasOptions(mInfo.saver));
  return true;
}

Bool BitmapSaveDialog::Command(Int32 id, BaseContainer const& message) {
  GeData const& value = message.GetData(BFM_ACTION_VALUE);
  switch (id) {
    case OK:
      mAccepted = true;
      return Close();
    case CANCEL:
      return Close(false);
    case Depth:
      mInfo.depth = value.GetInt32();
      break;
    case Options:
      // The saver can't be null here, because the button is enabled only for a saver with options.
      mInfo.saver->BmEdit(&mInfo.saverSettings);
      break;
    case Alpha:
      mInfo.saveAlpha = value.GetBool();
  }
  return true;
}

bool BitmapSaveDialog::saveImage(BitmapImpl<Rgb, false> const& image, SaveInfo const& info) {
  return prepareImage(image, info)();
}

Function<bool()> BitmapSaveDialog::prepareImage(BitmapImpl<Rgb, false> image, SaveInfo const& info) {
  // Done before the two ways of writing part, so both get the same colours. The image was passed
  // by value, and the caller's pixels don't change.
  if (info.saveAlpha && info.straightAlpha) image = divideByAlpha(std::move(image));
  Pixel const size = image.getSize();
  // Path and size are captured by value, since the returned function may run long after this call.
  // Three bytes per pixel are an estimate: 1920 x 1080 gives 6,220,800 bytes, which the failure
  // report compares with the free space.
  auto const fail = [path = info.path, bytes = int64_t(size.x) * size.y * 3](char const* reason) {
    reportFailure(path, reason, bytes);
    return false;
  };
  if (!info.saver)
    return [info, fail, image = std::move(image)] {
      try {
        auto const save = [&](IImageIterator const& pixels) {
          Kestal::saveImage(info.path, pixels, true, {}, ImageSaveSettings{}, TaskProgress());
        };
        info.saveAlpha ? save(RgbaImageIterator(image)) : save(RgbImageIterator(image));
        return true;
      } catch (Exception const& e) { return fail(e.what()); }
    };

  // Limits the index to the table: -1 becomes 0 and 7 becomes 2.
  DepthRow const& depth = DEPTHS[std::clamp(info.depth, 0, FLOAT_DEPTH)];
  // Shared, so that copies of the returned function use one bitmap, which lives until the last of
  // them is gone.
  auto const bitmap = std::make_shared<AutoAlloc<MultipassBitmap>>(
      size.x, size.y, info.saveAlpha ? depth.colorsAndAlpha : depth.colors);
  // A lack of memory isn't reported here but by the returned function, so the caller hears of it
  // when it tries to write.
  if (!*bitmap || !copyImage(image, **bitmap, depth, info.saveAlpha)) return [fail] { return fail("memory error"); };
  Int32 const saveBits = depth.saveBits | (info.saveAlpha ? Int32(SAVEBIT::Alpha) : 0);
  return [info, fail, bitmap, saveBits] {
    Filename file;
    Converter::convertPath(info.path, file);
    // The saver wants settings it may change, while the captured ones are constant; each run
    // starts from a fresh copy.
    BaseContainer settings = info.saverSettings;
    // Only 1 means success. `fail` reports and returns false, which is then the result of the
    // whole expression.
    return info.saver->BmSave(file, *bitmap, &settings, SAVEBIT(saveBits)) == 1 || fail("");
  };
}

}
