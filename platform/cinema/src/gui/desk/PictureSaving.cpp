// Pictures of the picture viewer: into files, and not lost when the desk closes.
#include <cstdio>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseList2D.h"
#include "cinema/BitmapFilters.h"
#include "cinema/Host.h"
#include "cinema/HostDialogs.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/FreeName.h"
#include "cinema/src/gui/desk/Desk.h"
#include "cinema/src/render/PictureNodes.h"

namespace {

constexpr Int32 Warning = 48;

// The constant false lets a caller report and fail in one return.
Bool Refuse(String const& reason) {
  GeOutString(reason, Warning);
  return false;
}

// Where a picture goes, and its format.
Bool AskForFile(Filename& file, Int32& format) {
  constexpr Int32 Image = 1, Save = 1;
  file = Filename("picture.png");
  if (!file.FileSelect(Image, Save, "Save Picture", "")) return false;
  // A bare "picture" becomes "picture.png". The suffix alone decides the format, and 0 means that
  // none was found.
  if (file.GetSuffix().IsEmpty()) file.SetSuffix("png");
  format = FindFormatOf(file);
  return format != 0 ||
         Refuse("No image format has the suffix of " + file.GetString() + "; there are " + GetKnownSuffixes());
}

// `find` answers the picture only then: it may have gone while the user chose a name.
template<class Find> Bool SaveOne(Filename const& file, Int32 format, Find const& find) {
  // Taken before the lookup and kept past MarkSaved, so finding, writing and marking happen under
  // one hold.
  auto const hold = HoldPictures();
  BaseBitmap const* const picture = find();
  if (!picture || picture->Save(file, format, nullptr, SAVEBIT(0)) != 1)
    return Refuse(file.GetString() + " could not be written.");
  MarkSaved(*picture, file);
  return true;
}

// Of several each gets a number behind the name.
Bool SaveAll(std::vector<BaseList2D*> const& pictures) {
  // The user is asked once, and name and format serve for all. The first failure ends the loop;
  // pictures written before it stay written and marked.
  Filename file;
  Int32 format = 0;
  if (!AskForFile(file, format)) return false;
  Filename stem = file;
  stem.SetSuffix("");
  for (std::size_t i = 0; i < pictures.size(); ++i) {
    if (pictures.size() > 1) {
      char number[16];
      // The format ends with the dot, so "shot" and "png" give "shot_0001.png" for index 0. A
      // single picture keeps exactly the chosen name.
      std::snprintf(number, sizeof number, "_%04d.", int(i + 1));
      file = GetFreeName(stem.GetString() + number + file.GetSuffix());
    }
    if (!SaveOne(file, format, [&] { return GetPicture(pictures[i]); })) return false;
  }
  return true;
}

// True if no render runs or it ended in time; false if the user declines or it still runs after
// 60000 ms.
Bool MayStopRender() {
  constexpr Int32 ToPictureViewer = 3, Patience = 60000;
  if (!CheckIsRunning(ToPictureViewer)) return true;
  String const stop = "Stop Rendering";
  if (!(AskWhich("A picture is still being rendered. Close all the same?", {stop}) == stop)) return false;
  // Checked again, as the render may have ended while the question stood open.
  if (CheckIsRunning(ToPictureViewer)) StopExternalRenderer();
  return Host::Get()->PumpUntil([] { return !CheckIsRunning(ToPictureViewer); }, Patience);
}

}  // namespace

Bool Desk::SavePicture() {
  Filename file;
  Int32 format = 0;
  return AskForFile(file, format) && SaveOne(file, format, [] { return GetShownPicture(); });
}

// The render is stopped first, so its picture can be in the list of unsaved ones. Only an empty
// list or "Don't Save" lets the desk close.
Bool Desk::MayLosePictures() {
  if (!MayStopRender()) return false;
  String const save = "Save", leave = "Don't Save";
  constexpr Int32 MostTimes = 20;  // a script may insist on what fails
  for (Int32 i = 0; i < MostTimes; ++i) {
    std::vector<BaseList2D*> const pictures = ListUnsavedPictures();
    if (pictures.empty()) return true;
    auto const count = Int32(pictures.size());
    String const answer = AskWhich(count == 1 ? "The picture of " + pictures.front()->GetLabel() +
                                                    " took more than a minute to render and was never saved. Save it?"
                                              : IntToString(count) +
                                                    " pictures took more than a minute to render and were never saved. "
                                                    "Save them?",
                                   {save, leave});
    if (answer == leave) return true;
    // Closing the question without an answer also keeps the desk open.
    if (!(answer == save)) return false;
    // The result is not needed: the next round lists what is still unsaved and asks again, after a
    // cancelled file dialog too.
    SaveAll(pictures);
  }
  return false;
}
