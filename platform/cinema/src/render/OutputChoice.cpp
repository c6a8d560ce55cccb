/*
 * Settles before a render which files it may replace, and keeps a list of the pictures that
 * renders made here. Ask searches the disk for the names that the render would write, asks about
 * those that are not in the list, and holds the chosen names for Apply. After the render, Remember
 * compares the files with the stamps that Ask took and lists the new or changed ones, so all three
 * calls belong to the same object and to this order. The list consists of hashes under one lock;
 * Load and Store exchange it with the preferences.
 */
#include "cinema/src/render/OutputChoice.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <set>

#include "cinema/BaseDocument.h"
#include "cinema/BitmapFilters.h"
#include "cinema/Console.h"
#include "cinema/Files.h"
#include "cinema/HostDialogs.h"
#include "cinema/RenderData.h"
#include "cinema/WorldContainer.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/render/ImageOutput.h"
#include "cinema/src/render/RenderRun.h"

namespace fs = std::filesystem;

namespace {

// Parameters of the render settings.
constexpr Int32 FirstTime = 5017, LastTime = 5018, FrameRate = 5020, FrameStep = 5081;
// The same ids as those by which the image output finds its names and formats, so a name changed
// here is the one written there.
constexpr Int32 ImageFile = 5041, ImageFormat = 5033, PassesFile = 5206, PassesFormat = 5203;

// Nobody knows before the render which render passes there will be: this stands for any.
constexpr char AnyPass[] = "AnyPass0x7f3a";

// Reads each folder once and keeps its entries, because a long sequence asks for the same folder
// frame after frame. An object therefore serves one search: files made later do not show up in it.
class Folders {
 public:
  // Files on disk that have the name, with whatever stands where it says AnyPass.
  void Find(fs::path const& name, std::set<std::string>& found) {
    // Goes down the path part by part, with all candidates so far in places. For
    // /out/AnyPass0x7f3a_shot.png, a folder holding ao_shot.png and diffuse_shot.png turns one
    // candidate into two.
    std::vector<fs::path> places = {""};
    for (fs::path const& part : name) {
      std::vector<fs::path> next;
      for (fs::path const& place : places) Enter(place, part.string(), next);
      places = std::move(next);
    }
    for (fs::path const& place : places) {
      std::error_code error;
      // Parts without the mark were joined unseen, so only here does it show whether the file
      // exists. Folders drop out.
      if (fs::is_regular_file(place, error)) found.insert(place.string());
    }
  }

 private:
  void Enter(fs::path const& place, std::string const& part, std::vector<fs::path>& next) {
    std::size_t const mark = part.find(AnyPass);
    if (mark == part.npos) return next.push_back(place / part);
    // std::size counts the closing zero of the literal, hence the - 1.
    std::string_view const before = std::string_view(part).substr(0, mark),
                           behind = std::string_view(part).substr(mark + std::size(AnyPass) - 1);
    // The length is compared so that both ends cannot share letters: "abc" starts with "ab" and
    // ends with "bc", but is too short for the two together.
    for (std::string const& entry : List(place))
      if (entry.size() >= before.size() + behind.size() && entry.starts_with(before) && entry.ends_with(behind))
        next.push_back(place / entry);
  }

  std::vector<std::string> const& List(fs::path const& folder) {
    // A folder that cannot be read is kept as an empty list and not tried again. The map leaves
    // its nodes in place, so the returned reference stays valid when other folders are added.
    auto const [known, isNew] = mLists.try_emplace(folder);
    std::error_code error;
    if (isNew)
      for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        known->second.push_back(entry->path().filename().string());
    return known->second;
  }
  std::map<fs::path, std::vector<std::string>> mLists;
};

// Keeps the question short: of 11 files it names 8 and adds "and 3 more".
String Quote(std::vector<Filename> const& files) {
  constexpr std::size_t Most = 8;
  String text;
  for (std::size_t i = 0; i < std::min(files.size(), Most); ++i) text += "\n" + files[i].GetString();
  if (files.size() > Most) text += "\nand " + IntToString(Int32(files.size() - Most)) + " more";
  return text;
}

// "shot.png" becomes "shot_2.png".
void Number(BaseContainer& settings, Int32 name, Int32 format, Int32 number) {
  // Works on the name as typed, with its tokens, so these are still replaced for each frame and
  // pass later.
  Filename file = settings.GetFilename(name);
  // A name that is not set, or a format that gives no suffix, leaves the settings unchanged.
  if (!file.IsSet() || !GeFilterSetSuffix(file, settings.GetInt32(format))) return;
  String const suffix = file.GetSuffix();
  file.SetSuffix("");
  settings.SetFilename(name, file.GetString() + "_" + IntToString(number) + "." + suffix);
}

}  // namespace

std::vector<Filename> OutputChoice::Find(BaseContainer const& settings, BaseDocument& document) {
  std::set<std::string> found;
  Folders folders;
  auto const look = [&](Int32 frame) {
    for (Filename const& name : GetImageNames(settings, &document, frame, AnyPass))
      folders.Find(name.GetString().ToUtf8(), found);
  };
  BaseTime const first = settings.GetTime(FirstTime), last = settings.GetTime(LastTime);
  // A rate or step below 1 counts as 1; a step of 0 would never end the loop. From 0 to 2 seconds
  // at 25 frames per second, a step of 10 looks for frames 0, 10, 20, 30, 40 and 50.
  Float const rate = std::max(1.0, settings.GetFloat(FrameRate, 30));
  // Equal times mean a single picture, whose name has no number.
  if (first == last)
    look(-1);
  else
    for (Int32 frame = first.GetFrame(rate); frame <= last.GetFrame(rate);
         frame += std::max(1, settings.GetInt32(FrameStep, 1)))
      look(frame);
  std::vector<Filename> files;
  // The set has already sorted the names and dropped those found for several frames.
  for (std::string const& file : found) files.emplace_back(file.c_str());
  return files;
}

Bool OutputChoice::Ask(BaseDocument& document) {
  RenderData const* const renderData = document.GetActiveRenderData();
  // Nothing to decide: the names stay unset, and Apply then changes nothing.
  if (!renderData) return true;
  BaseContainer settings = renderData->GetData();
  // Has to come before Find, which reads the first and last time. The settings are a copy, so the
  // document keeps its own.
  RenderRun::CompleteTimes(settings, document);
  std::vector<Filename> foreign;
  for (Filename const& file : Find(settings, document)) {
    // The stamp must be taken before the render writes; Remember tells by it which files were
    // really replaced.
    mFormer.push_back({file, FileStamp(file)});
    if (!MadePictures::Contains(file)) foreign.push_back(file);
  }
  if (!foreign.empty()) {
    String const replace = "Replace", keep = "Keep Both";
    String const answer =
        AskWhich("The render would replace pictures that were not made here:" + Quote(foreign), {replace, keep});
    // No answer means cancelled only if somebody could have given one. Otherwise it falls through
    // to the free names, as does anything but "Replace".
    if (answer.IsEmpty() && IsSomebodyThere()) return false;
    if (!(answer == replace)) TakeFreeNames(settings, document);
  }
  mImages = settings.GetFilename(ImageFile);
  mPasses = settings.GetFilename(PassesFile);
  return true;
}

void OutputChoice::TakeFreeNames(BaseContainer& settings, BaseDocument& document) {
  constexpr Int32 MostTimes = 10000;
  BaseContainer const wanted = settings;
  // Each round starts again from the wanted names, so shot_1 is followed by shot_2 and not by
  // shot_1_2. Picture and passes share the number, and one file in the way of either moves both
  // on.
  for (Int32 number = 1; number < MostTimes && !Find(settings, document).empty(); ++number) {
    settings = wanted;
    Number(settings, ImageFile, ImageFormat, number);
    Number(settings, PassesFile, PassesFormat, number);
  }
  // These stamps belong to the former names. Without them, Remember counts whatever it finds under
  // the new names as made by this render.
  mFormer.clear();
  for (Filename const& name : GetImageNames(settings, &document, -1, "…"))
    GePrint("The render writes " + name.GetString() + " instead.");
}

void OutputChoice::Apply(BaseContainer& settings) const {
  if (mImages.IsSet()) settings.SetFilename(ImageFile, mImages);
  if (mPasses.IsSet()) settings.SetFilename(PassesFile, mPasses);
}

// Looks under the names in `settings`, so these must be the ones that Apply has set. They come by
// value because the times are completed in them.
void OutputChoice::Remember(BaseDocument& document, BaseContainer settings) const {
  RenderRun::CompleteTimes(settings, document);
  for (Filename const& file : Find(settings, document)) {
    auto const former = std::ranges::find(mFormer, file, &File::name);
    // New since Ask, or with another stamp. If a render stops after frame 5, an older frame 6
    // keeps its stamp and is not listed as made here.
    if (former == mFormer.end() || !(former->stamp == FileStamp(file))) MadePictures::Remember(file);
  }
}

// --- what was made here ---

namespace {

constexpr Int32 MadeList = 9000121;  // in the preferences
constexpr std::size_t MostMade = 20000;

std::mutex gMadeLock;
std::vector<Int64> gMade;  // oldest first

// Of the name and of the very file that has it: one that somebody else has put there since is another.
Int64 GetPrint(Filename const& file) {
  FileStamp const stamp(file);
  // The path is made absolute and normal, so that "a/../b.png" and "b.png" give the same print.
  std::string const text = fs::absolute(file.GetString().ToUtf8()).lexically_normal().string() + '\n' +
                           std::to_string(stamp.node) + ' ' + std::to_string(stamp.seconds) + ' ' +
                           std::to_string(stamp.nanoseconds);
  // This is 64-bit FNV-1a, which wraps around on purpose. The prints are kept in the preferences,
  // so they must come out alike in every run, which std::hash does not promise; another formula
  // would make the stored ones useless.
  UInt64 print = 0xcbf29ce484222325;
  for (char const letter : text) print = (print ^ UChar(letter)) * 0x100000001b3;
  return Int64(print);
}

}  // namespace

void MadePictures::Remember(Filename const& file) {
  // Taken before the lock, so that other threads do not wait for the disk. The file must be
  // complete by then, as a later write changes its stamp.
  Int64 const print = GetPrint(file);
  std::lock_guard const guard(gMadeLock);
  gMade.push_back(print);
  // Entry 20001 drops the oldest 10001 and leaves 10000. Cutting half at once saves moving the
  // whole list at each further picture.
  if (gMade.size() > MostMade) gMade.erase(gMade.begin(), gMade.end() - MostMade / 2);
}

Bool MadePictures::Contains(Filename const& file) {
  Int64 const print = GetPrint(file);
  std::lock_guard const guard(gMadeLock);
  return std::ranges::find(gMade, print) != gMade.end();
}

void MadePictures::Load() {
  BaseContainer const* const list = WorldPreferences(MadeList);
  std::lock_guard const guard(gMadeLock);
  gMade.clear();
  // Ends at the first number without an entry; Store counts from 0 without gaps. Without
  // preferences the list is simply empty.
  for (Int32 i = 0; list && list->DataAt(i); ++i) gMade.push_back(list->DataAt(i)->GetInt64());
}

void MadePictures::Store() {
  BaseContainer* const list = WorldPreferences(MadeList);
  if (!list) return;
  // The list may have shrunk since it was last stored, and old entries would otherwise remain
  // behind the new ones.
  list->Clear();
  std::lock_guard const guard(gMadeLock);
  for (std::size_t i = 0; i < gMade.size(); ++i) list->Append(Int32(i), GeData(gMade[i]));
}
