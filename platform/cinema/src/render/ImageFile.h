#pragma once

#include "cinema/BaseBitmap.h"

// One image format that the host writes itself. Several ids stand for the same kind of file.
struct ImageFormat {
  Int32 id;
  char const* name;    // as shown to the user
  char const* suffix;  // also what the library calls it
  char const* otherSuffix;
  Int32 info;  // PluginInfo::BitmapSaver
  Bool alpha, layers;
  Bool light;  // readers take the numbers as linear
};
ImageFormat const* GetImageFormats(Int32& count);
ImageFormat const* FindImageFormat(Int32 id);  // null when unknown

// Fills the bitmap with the file's pixels in the depth of the file, its alpha and its colour profile. False leaves the
// bitmap as it was and says why.
Bool ReadImageFile(Filename const& file, BaseBitmap& bitmap, String& error);

String GetReadableSuffixes();  // of all pictures that the above can read: ".png, .jpg, …"

// Looks at the beginning of the file only.
Bool ReadImageSize(Filename const& file, Int32& width, Int32& height);

// A failure leaves the former file as it was and says why. Formats for light receive light, whatever profile the
// picture and its layers have; data (one component, or floats without a profile) stays as it is.
Bool WriteImageFile(Filename const& file, ImageFormat const& format, BaseBitmap const& bitmap,
                    BaseContainer const* settings, SAVEBIT flags, String& error);  // settings: SaverSetting, or null

// Before a render: can its picture be saved in this format at all? A reason is printed on the console.
Bool CanWriteImages(Int32 format, Int32 width, Int32 height);

// Any registered saver; a failure is printed on the console.
Int32 SaveBitmap(BaseBitmap const& bitmap, Filename const& file, Int32 format, BaseContainer const* settings,
                 SAVEBIT flags);
// Loader plug-ins first, then the host's own reader; likewise.
Int32 LoadBitmap(Filename const& file, BaseBitmap& bitmap, Int32 frame);
