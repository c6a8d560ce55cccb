#pragma once

#include "cinema/BaseBitmap.h"

// One image format that the host writes itself. Several ids stand for the same kind of file.
struct ImageFormat {
  Int32 id;
  const char* name;    // as shown to the user
  const char* suffix;  // also what the library calls it
  const char* otherSuffix;
  Int32 info;  // PluginInfo::BitmapSaver
  Bool alpha, layers;
  Bool light;  // readers take the numbers as linear
};
const ImageFormat* GetImageFormats(Int32& count);
const ImageFormat* FindImageFormat(Int32 id);  // null when unknown

// Fills the bitmap with the file's pixels in the depth of the file, its alpha and its colour profile. False leaves the
// bitmap as it was and says why.
Bool ReadImageFile(const Filename& file, BaseBitmap& bitmap, String& error);

String GetReadableSuffixes();  // of all pictures that the above can read: ".png, .jpg, …"

// Looks at the beginning of the file only.
Bool ReadImageSize(const Filename& file, Int32& width, Int32& height);

// A failure leaves the former file as it was and says why. Formats for light receive light, whatever profile the
// picture and its layers have; data (one component, or floats without a profile) stays as it is.
Bool WriteImageFile(const Filename& file, const ImageFormat& format, const BaseBitmap& bitmap,
                    const BaseContainer* settings, SAVEBIT flags, String& error);  // settings: SaverSetting, or null

// Before a render: can its picture be saved in this format at all? A reason is printed on the console.
Bool CanWriteImages(Int32 format, Int32 width, Int32 height);

// Any registered saver; a failure is printed on the console.
Int32 SaveBitmap(const BaseBitmap& bitmap, const Filename& file, Int32 format, const BaseContainer* settings,
                 SAVEBIT flags);
// Loader plug-ins first, then the host's own reader; likewise.
Int32 LoadBitmap(const Filename& file, BaseBitmap& bitmap, Int32 frame);
