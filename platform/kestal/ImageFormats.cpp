/*
 * Holds the table of known image formats and answers questions about it: format by file extension,
 * description by number, and filters for file dialogs. The constant rows are turned once into
 * descriptors with owned strings, and the public lookups work on those. A format's number is its
 * position in the table, which ties both forms together.
 */
#include "kestal/ImageFormats.h"

#include "kestal/Str.h"

namespace Kestal {

using Detail::ImageFormatRow;

namespace {

using namespace std::string_view_literals;

constexpr int Load = int(ImageFeature::Load), Save = int(ImageFeature::Save), Alpha = int(ImageFeature::Alpha),
              Float = int(ImageFeature::Float);

// The order matters, as inserting or moving a row renumbers the formats after it. Extensions are
// in lower case because the lookup lowers only the file's own. The sv suffix keeps a zero byte
// inside a signature, where a plain C string would end.
constexpr ImageFormatRow formatRows[] = {
    {L"PNG", L"image/png", L"png", Load | Save | Alpha, 16, "png", "\x89PNG"sv, "zip"},
    {L"JPEG", L"image/jpeg", L"jpg jpeg", Load | Save, 8, "jpeg", "\xff\xd8\xff"sv, "jpeg:95"},
    {L"TIFF", L"image/tiff", L"tif tiff", Load | Save | Alpha | Float, 32, "tiff", "II*\0"sv, "zip"},
    {L"OpenEXR", L"image/x-exr", L"exr nbxr", Load | Save | Alpha | Float, 32, "openexr", "\x76\x2f\x31\x01"sv, "zip"},
    {L"BMP", L"image/bmp", L"bmp", Load | Save, 8, "bmp", "BM"sv, "none"},
    {L"TGA", L"image/x-tga", L"tga", Load | Save | Alpha, 8, "targa", ""sv, "rle"},
    {L"Radiance HDR", L"image/vnd.radiance", L"hdr", Load | Save | Float, 32, "hdr", "#?"sv, "rle"},
    {L"PSD", L"image/vnd.adobe.photoshop", L"psd", Load | Alpha, 16, "psd", "8BPS"sv, "none"},
};

Stack<String> splitExtensions(StringView extensions) {
  Stack<String> result;
  for (StringView extension : extensions.explode(L" ")) result.push_back(String(extension));
  return result;
}

Stack<ImageFormatDescriptor> makeDescriptors() {
  Stack<ImageFormatDescriptor> descriptors;
  // The size before each push is the index of the row, so PNG gets 0 and JPEG 1.
  for (ImageFormatRow const& row : formatRows)
    descriptors.push_back({descriptors.size(), String(row.name), row.name + StringView(L" image"), String(row.mimeType),
                           splitExtensions(row.extensions), row.features, row.maxDepth});
  return descriptors;
}

Stack<ImageFormatDescriptor> const& getDescriptors() {
  // Built on the first call and never deleted, so references to descriptors stay valid even while
  // the process exits.
  static auto* descriptors = new Stack<ImageFormatDescriptor>(makeDescriptors());
  return *descriptors;
}

Io::FileFilter makeFilter(StringView label, Stack<String> const& extensions) { return {String(label), extensions}; }

}

ArrayView<ImageFormatRow const> Detail::getImageFormatRows() { return formatRows; }

Optional<int> getImageFormatFromFileName(Io::Path const& path) {
  String extension = Str::toLower(path.getExtension());
  for (ImageFormatDescriptor const& descriptor : getDescriptors())
    for (String const& known : descriptor.extensions)
      if (known == extension) return descriptor.format;
  return {};
}

ImageFormatDescriptor const& getImageFormatDescriptor(int format) {
  // Numbers may come from outside the table, so both ends are checked before indexing.
  if (format < 0 || format >= getDescriptors().size()) throw Exception("Unknown image format");
  return getDescriptors()[format];
}

Optional<String> getImageMimeTypeFromFileName(Io::Path const& path) {
  Optional<int> format = getImageFormatFromFileName(path);
  return format ? Optional<String>(getImageFormatDescriptor(*format).mimeType) : Optional<String>();
}

Stack<Io::FileFilter> getImageFormatsFileDialogFilter(Flags<ImageFeature> features, int filterFlags) {
  enum { ALL_IMAGES = 1, ALL_FILES = 2, EACH_FORMAT = 8 };
  Stack<String> allExtensions;
  Stack<Io::FileFilter> filters;
  for (ImageFormatDescriptor const& descriptor : getDescriptors()) {
    // A format needs all requested bits, not just one: Load | Save is 3, PSD has 1 | 4 = 5, and 5
    // & 3 = 1 leaves it out. No requested bits admit every format.
    if ((descriptor.features & features.getBits()) != features.getBits()) continue;
    for (String const& extension : descriptor.extensions) allExtensions.push_back(extension);
    if (filterFlags & EACH_FORMAT) filters.push_back(makeFilter(descriptor.name, descriptor.extensions));
  }
  // Inserted after the loop, since only then the list of extensions is complete. With flags 2 | 8
  // and no required features, the result is eight formats followed by "All files".
  if (filterFlags & ALL_IMAGES) filters.insert(0, makeFilter(L"All images", allExtensions));
  if (filterFlags & ALL_FILES) filters.push_back(makeFilter(L"All files", {String("*")}));
  return filters;
}

Stack<Io::FileFilter> getNubrixExrFileDialogFilter() {
  return {makeFilter(L"Nubrix EXR", {String("exr"), String("nbxr")})};
}

}
