/*
 * Connects image formats with the plug-in table and picks the saver or loader for a file.
 * RegisterHostBitmapFilters enters the host's formats as ordinary savers, so the searches by
 * suffix and the plug-in lists treat them like those of plug-ins. Saving looks for a host format
 * first and then for a plug-in, while loading asks the plug-ins first and falls back to the host's
 * reader. The functions for names at the end set suffixes and fill in tokens before a file is
 * written.
 */
#include "cinema/BitmapFilters.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <string>

#include "cinema/BaseBitmap.h"
#include "cinema/ColorProfile.h"
#include "cinema/Console.h"
#include "cinema/HostDialogs.h"
#include "cinema/Problems.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/render/ImageFile.h"

namespace {
// What GetPluginStructure answers for savers and loaders.
struct SaverRecord {
  std::unique_ptr<BitmapSaverData> saver;
  String suffix;
};
struct LoaderRecord {
  std::unique_ptr<BitmapLoaderData> loader;
};

// The table keeps the record without its type, so the lambda, which still knows it, does the
// deleting. Whoever reads the structure back must cast it to the same Record that was registered
// for this plug-in type.
template<class Record> Bool AddFilter(Int32 type, Int32 id, String const& name, Int32 info, Record* record) {
  auto const destroy = [record] { delete record; };
  return PluginTable::Add(
             {.id = id, .type = type, .info = info, .name = name, .structure = record, .destroy = destroy}) != nullptr;
}

// The host's own formats as saver plug-ins.
class HostImageSaver final : public BitmapSaverData {
 public:
  explicit HostImageSaver(ImageFormat const& format) : mFormat(format) {}
  Int32 Save(Filename const& name, BaseBitmap* bitmap, BaseContainer* settings, SAVEBIT flags) override {
    return bitmap ? SaveBitmap(*bitmap, name, mFormat.id, settings, flags) : 0;
  }
  Int32 GetAlphaCount() const override { return mFormat.alpha ? 1 : 0; }

 private:
  // Only a reference: the format has to outlive the saver, as entries of the GetImageFormats table
  // are expected to.
  ImageFormat const& mFormat;
};

SaverRecord const* FindSaver(Int32 format) {
  return static_cast<SaverRecord const*>(PluginTable::FindStructure(format, PluginType::BitmapSaver));
}

std::string SuffixOf(Int32 format) {
  if (ImageFormat const* own = FindImageFormat(format)) return own->suffix;
  SaverRecord const* plugin = FindSaver(format);
  return plugin ? plugin->suffix.ToUtf8() : std::string();
}

std::string LowerCase(String const& text) {
  std::string lower = text.ToUtf8();
  // The cast matters for UTF-8 bytes beyond ASCII: where char is signed they are negative, and
  // tolower is undefined for those.
  for (char& c : lower) c = char(std::tolower(UChar(c)));
  return lower;
}

// In any letters; JPEG and TIFF have two.
Bool HasSuffixOf(Filename const& name, Int32 format) {
  const std::string suffix = LowerCase(name.GetSuffix());
  // Without this, a saver registered with an empty suffix would match every name that has none.
  if (suffix.empty()) return false;
  ImageFormat const* own = FindImageFormat(format);
  // The second suffix is compared as it stands, so the format table must hold it in small letters.
  return suffix == LowerCase(SuffixOf(format).c_str()) || (own && suffix == own->otherSuffix);
}

Bool HasImageSuffix(Filename const& name) {
  // Image suffixes that count even when no saver is registered for them, so that "shot.tga" saved
  // as PNG becomes "shot.png" and not "shot.tga.png".
  constexpr std::array Others = {"tga", "psd", "psb", "dpx", "pict", "b3d"};
  const std::string suffix = LowerCase(name.GetSuffix());
  return FindFormatOf(name) != 0 ||
         std::any_of(Others.begin(), Others.end(), [&](auto* other) { return suffix == other; });
}

// Names of render passes are typed by the user; they must not lead into other folders.
std::string AsFilePart(String const& name) {
  std::string text = name.ToUtf8();
  std::replace_if(
      text.begin(), text.end(), [](char c) { return c == '/' || c == '\\'; }, '_');
  return text;
}
}

Bool BitmapSaverData::Edit(BaseContainer*) { return true; }
Int32 BitmapSaverData::GetAlphaCount() const { return 0; }

Bool RegisterBitmapSaverPlugin(Int32 id, String const& name, Int32 info, BitmapSaverData* object,
                               String const& suffix) {
  // From here on the record owns the object through its unique_ptr; the caller must not delete it.
  if (!object) return false;
  return AddFilter(PluginType::BitmapSaver, id, name, info,
                   new SaverRecord{std::unique_ptr<BitmapSaverData>(object), suffix});
}

Bool RegisterBitmapLoaderPlugin(Int32 id, String const& name, Int32 info, BitmapLoaderData* object) {
  if (!object) return false;
  return AddFilter(PluginType::BitmapLoader, id, name, info,
                   new LoaderRecord{std::unique_ptr<BitmapLoaderData>(object)});
}

void RegisterHostBitmapFilters() {
  RegisterColorProfileType();
  Int32 count = 0;
  ImageFormat const* formats = GetImageFormats(count);
  for (ImageFormat const* format = formats; format < formats + count; format++) {
    RegisterBitmapSaverPlugin(format->id, format->name, format->info, new HostImageSaver(*format), format->suffix);
  }
}

void BitmapSaverPlugin::BmGetDetails(Int32* alphaCount, String* suffix) {
  auto const* record = static_cast<SaverRecord const*>(GetPluginStructure());
  if (alphaCount) *alphaCount = record ? record->saver->GetAlphaCount() : 0;
  if (suffix) *suffix = record ? record->suffix : String();
}

Bool BitmapSaverPlugin::BmEdit(BaseContainer* settings) {
  auto const* record = static_cast<SaverRecord const*>(GetPluginStructure());
  return record && settings && record->saver->Edit(settings);
}

Int32 BitmapSaverPlugin::BmSave(Filename const& name, BaseBitmap* bitmap, BaseContainer* settings, SAVEBIT flags) {
  auto const* record = static_cast<SaverRecord const*>(GetPluginStructure());
  return record && bitmap ? record->saver->Save(name, bitmap, settings, flags) : 0;
}

// The list is taken once, here; plug-ins registered later do not show up in it.
FilterPluginList::FilterPluginList(Int32 type) : mPlugins(PluginTable::OfType(type)) {}
Int32 FilterPluginList::GetCount() const { return Int32(mPlugins.size()); }
BasePlugin* FilterPluginList::At(Int32 index) const {
  return index >= 0 && index < GetCount() ? mPlugins[index] : nullptr;
}

Int32 SaveBitmap(BaseBitmap const& bitmap, Filename const& file, Int32 format, BaseContainer const* settings,
                 SAVEBIT flags) {
  String error = "no saver for this format";
  if (ImageFormat const* own = FindImageFormat(format)) {
    if (WriteImageFile(file, *own, bitmap, settings, flags, error)) return 1;
  } else if (SaverRecord const* plugin = FindSaver(format)) {
    // A plug-in may change its settings, so it gets a copy. The caller's container stays as it
    // was, and the saver gets a container even when settings is null.
    BaseContainer own = settings ? *settings : BaseContainer();
    if (plugin->saver->Save(file, const_cast<BaseBitmap*>(&bitmap), &own, flags) == 1) return 1;
    error = "the saver failed";
  }
  GePrintError("Could not save the image " + file.GetString() + ": " + error);
  return 0;
}

Int32 LoadBitmap(Filename const& file, BaseBitmap& bitmap, Int32 frame) {
  // A pipe keeps its readers waiting, and a device may never end.
  std::error_code failure;
  const std::filesystem::file_status place = std::filesystem::status(file.GetString().ToUtf8(), failure);
  // Folders are turned away here too. A path that does not exist passes on, and the readers below
  // deal with it.
  if (std::filesystem::exists(place) && !std::filesystem::is_regular_file(place)) {
    GePrintWarning("Could not read the image " + file.GetString() + ": it is not a file");
    return 0;
  }
  for (BasePlugin* plugin : PluginTable::OfType(PluginType::BitmapLoader)) {
    auto const* record = static_cast<LoaderRecord const*>(plugin->GetPluginStructure());
    // The first loader that recognises the file decides: if its Load fails, neither another loader
    // nor the host's reader is tried.
    if (record && record->loader->Identify(file)) return record->loader->Load(file, &bitmap, frame);
  }
  String error;
  if (ReadImageFile(file, bitmap, error)) return 1;
  GePrintWarning("Could not read the image " + file.GetString() + ": " + error);
  return 0;
}

Int32 FindFormatOf(Filename const& name) {
  for (BasePlugin const* saver : PluginTable::OfType(PluginType::BitmapSaver))
    if (HasSuffixOf(name, saver->GetID())) return saver->GetID();
  return 0;
}

String GetKnownSuffixes() {
  std::vector<std::string> known;
  std::string list;
  for (BasePlugin const* saver : PluginTable::OfType(PluginType::BitmapSaver)) {
    const std::string suffix = SuffixOf(saver->GetID());
    // Several savers may share a suffix; it is listed once, at its first place in table order.
    if (suffix.empty() || std::find(known.begin(), known.end(), suffix) != known.end()) continue;
    known.push_back(suffix);
    list += (list.empty() ? "." : ", .") + suffix;
  }
  return list.c_str();
}

Bool GeFilterSetSuffix(Filename& name, Int32 format) {
  const std::string suffix = SuffixOf(format);
  if (suffix.empty()) return false;
  if (HasSuffixOf(name, format)) return true;  // "shot.PNG" is another file than "shot.png"
  // "shot.v2" and "frame.0001" keep their last part: only the suffix of an image is replaced.
  if (HasImageSuffix(name)) {
    name.SetSuffix(suffix.c_str());
  } else {
    // The dot is added here because suffixes are kept without one: "shot.v2" becomes
    // "shot.v2.png".
    name = Filename(name.GetString() + "." + suffix.c_str());
  }
  return true;
}

Filename FilenameConvertTokens(Filename const& name, RenderPathData const& data) {
  const std::string text = name.GetString().ToUtf8();
  std::string result;
  for (std::size_t at = 0; at < text.size();) {
    if (text[at] != '$') {
      result += text[at++];
      continue;
    }
    // A token is the dollar sign and all letters after it, so "$pass_01" holds $pass, but
    // "$passes" is another, unknown token. As end starts behind the sign, a lone "$" is copied and
    // the loop still moves on.
    std::size_t end = at + 1;
    while (end < text.size() && std::isalpha(UChar(text[end]))) end++;
    const std::string token = text.substr(at, end - at);
    if (token == "$pass") {
      // Inserted text is not scanned again: a pass named "$frame" keeps that name in the result.
      result += AsFilePart(data.passName);
    } else if (token == "$userpass") {
      result += AsFilePart(data.userPassName);
    } else if (token == "$frame" && data.frame >= 0) {
      char digits[16];
      // At least four digits: 7 becomes "0007" and 12345 stays whole. The largest Int32 has ten
      // digits, so the buffer suffices.
      std::snprintf(digits, sizeof digits, "%04d", data.frame);
      result += digits;
    } else {
      result += token;
    }
    at = end;
  }
  return Filename(result.c_str());
}
