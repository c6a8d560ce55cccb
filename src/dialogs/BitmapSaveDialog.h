#pragma once

#include "cinema/GeDialog.h"
#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "kestal/Base.h"
#include "kestal/Bitmap.h"
#include "kestal/Path.h"

class BitmapSaverPlugin;

namespace Kestal::Nubrix {

// Saves an image of the render core in the way the user chooses: by one of the host's savers, or by the image library
// where the host has none for the format. Main thread.
class BitmapSaveDialog : public GeDialog {
 public:
  enum class OptionsFlag : int {
    ALWAYS_SHOW = 1,  // the options, also when there is nothing to choose
    OFFER_ALPHA = 2,
    LIBRARY_ONLY = 4  // 32 bits per channel
  };
  struct SaveInfo {
    Io::Path path;
    int depth = 2;  // 0: 8, 1: 16, 2: 32 bits per channel
    bool saveAlpha = false;
    bool straightAlpha = false;  // colours divided by alpha, as the document's render settings want them
    BaseContainer saverSettings;
    BitmapSaverPlugin* saver = nullptr;  // null: the image library
  };

  // Asks for what is not known yet: the file, then how to write it. Empty: the user cancelled.
  static Optional<SaveInfo> open(Flags<OptionsFlag>, Optional<Io::Path> path);
  // The fourth component of the pixels is their alpha. False: failed, and the user was told; a former file is whole.
  static bool saveImage(BitmapImpl<Rgb, false> const& image, SaveInfo const&);
  // The same in two steps, for any thread: a copy in the format of the file, and what writes it.
  static Function<bool()> prepareImage(BitmapImpl<Rgb, false> image, SaveInfo const&);

  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool Command(Int32 id, BaseContainer const&) override;

 private:
  BitmapSaveDialog(SaveInfo& info, bool alphaAvailable) : mInfo(info), mAlphaAvailable(alphaAvailable) {}

  SaveInfo& mInfo;
  bool const mAlphaAvailable;
  bool mAccepted = false;
};

}
