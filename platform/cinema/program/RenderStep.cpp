#include "cinema/program/RenderStep.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdio>
#include <filesystem>
#include <utility>
#include <vector>

#include "cinema/BitmapFilters.h"
#include "cinema/C4DThread.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NetLoopback.h"
#include "cinema/Problems.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/program/EndRequest.h"
#include "cinema/program/NodePath.h"
#include "cinema/src/FileStamp.h"
#include "cinema/src/render/ImageOutput.h"
#include "cinema/src/render/PictureNodes.h"

namespace fs = std::filesystem;

namespace {

// Parameters of render settings.
constexpr Int32 Width = 5008, Height = 5009, Frames = 5016, FirstTime = 5017, LastTime = 5018, Format = 5033,
                ImagePath = 5041, SaveImage = 5076, SavePasses = 5200, PassesInOneFile = 5201, PassPath = 5206;
constexpr Int32 CurrentFrame = 1;
constexpr char EndedEarly[] = "the render was ended before it was done";

class RenderThread : public C4DThread {
 public:
  RenderThread(BaseDocument* document, BaseContainer const& settings, MultipassBitmap* bitmap, RENDERFLAGS flags)
      : mDocument(document), mSettings(settings), mBitmap(bitmap), mFlags(flags) {}
  ~RenderThread() override { End(true); }

  void Main() override {
    auto const report = [](Float progress, void* user) { static_cast<RenderThread*>(user)->progress = progress; };
    result = RenderDocument(mDocument, mSettings, report, this, mBitmap, mFlags, this);
  }
  char const* GetThreadName() override { return "Render"; }

  std::atomic<Float> progress{-1};  // unknown
  Int32 result = -1;                // read after the end

 private:
  BaseDocument* const mDocument;
  BaseContainer const mSettings;
  MultipassBitmap* const mBitmap;
  RENDERFLAGS const mFlags;
};

// Whatever the document names, the picture and its render passes go where the command line says.
void SetOutput(BaseContainer& settings, Filename const& image, Int32 format) {
  settings.SetBool(SaveImage, true);
  settings.SetFilename(ImagePath, image);
  settings.SetInt32(Format, format);
  Filename passes = image;
  passes.SetSuffix("");
  settings.SetFilename(PassPath, passes.GetString() + (settings.GetBool(PassesInOneFile) ? "_passes" : "_$pass"));
}

// A line for every tenth, and a sign of life in between; so few that warnings stay in view above them. Nobody knows how
// far a render is while it is prepared, or when it has no limit.
class ProgressLines {
 public:
  explicit ProgressLines(std::string subject) : mSubject(std::move(subject)) {}
  void Show(Float progress, Float seconds) {
    constexpr Float Pause = 5, Silence = 30;
    Int32 const tenth = std::max(mTenth, progress < 0 ? Unknown : Int32(std::min(progress, 1.0) * 10));
    if (mTenth != Nothing && seconds - mSeconds < (tenth == mTenth ? Silence : Pause)) return;
    if (tenth == Unknown)
      std::printf("%s: %.1f s; Ctrl+C ends it and keeps the picture\n", mSubject.c_str(), seconds);
    else
      std::printf("%s: %d %%, %.1f s\n", mSubject.c_str(), tenth * 10, seconds);
    std::fflush(stdout);
    mTenth = tenth;
    mSeconds = seconds;
  }

 private:
  static constexpr Int32 Nothing = -2, Unknown = -1;
  std::string const mSubject;
  Int32 mTenth = Nothing;
  Float mSeconds = 0;
};

// "Rendering", or of a film "Frame 12 (3 of 24)".
std::string DescribeFrame(Arguments const& arguments, int firstFrame) {
  if (!arguments.lastFrame) return "Rendering";
  return "Frame " + std::to_string(*arguments.frame) + " (" + std::to_string(*arguments.frame - firstFrame + 1) +
         " of " + std::to_string(*arguments.lastFrame - firstFrame + 1) + ")";
}

// ", 1 error, 2 warnings": those since the last picture.
std::string DescribeProblems() {
  static ProblemCounts former;
  ProblemCounts const now = CountProblems(), last = std::exchange(former, now);
  std::string text;
  auto const add = [&](Int32 count, char const* name) {
    if (count > 0) text += ", " + std::to_string(count) + name + (count > 1 ? "s" : "");
  };
  add(now.errors - last.errors, " error");
  add(now.warnings - last.warnings, " warning");
  return text;
}

// film0012.png → film0012_unfinished.png
fs::path MarkUnfinished(fs::path file, std::string const& stem) {
  std::string const rest = file.filename().string().substr(stem.size());
  return file.replace_filename(stem + "_unfinished" + rest);
}

// What has been written of a frame that is not whole, its render passes too, must not pass for the frame.
void SetAside(fs::path const& picture, fs::file_time_type start) {
  std::string const stem = picture.stem().string();
  std::error_code error;
  std::vector<fs::path> written;
  for (fs::directory_entry const& entry : fs::directory_iterator(picture.parent_path(), error)) {
    std::string const name = entry.path().filename().string();
    bool const isOfFrame = name.starts_with(stem + ".") || name.starts_with(stem + "_");
    if (isOfFrame && !name.starts_with(stem + "_unfinished") && entry.last_write_time(error) >= start)
      written.push_back(entry.path());
  }
  for (fs::path const& file : written) fs::rename(file, MarkUnfinished(file, stem), error);
}

// How the picture goes into its file: with the arguments in place of what the document says.
BaseContainer MakeSettings(BaseContainer settings, Arguments const& arguments, BaseDocument const& document) {
  if (arguments.width > 0) {
    settings.SetInt32(Width, arguments.width);
    settings.SetInt32(Height, arguments.height);
  }
  if (arguments.engine) settings.SetInt32(RDATA_RENDERENGINE, *arguments.engine);
  settings.SetInt32(Frames, CurrentFrame);
  settings.SetTime(FirstTime, document.GetTime());
  settings.SetTime(LastTime, document.GetTime());
  return settings;
}

// `firstFrame`: of the film that the picture belongs to.
ExitCode RenderToFile(BaseDocument* document, std::string const& image, Arguments const& arguments, int firstFrame,
                      Watchdog& watchdog, std::string& error) {
  auto const refuse = [&](std::string const& reason, ExitCode code = RenderFailed) {
    error = reason;
    return code;
  };
  RenderData* const active = document ? document->GetActiveRenderData() : nullptr;
  if (!active) return refuse("there is nothing to render");
  Filename const asked(fs::absolute(image).c_str());
  Int32 const format = FindFormatOf(asked);
  if (format == 0)
    return refuse("no image format has the suffix of " + image + "; there are " + GetKnownSuffixes().ToUtf8());

  if (arguments.frame) document->SetTime(BaseTime(Float(*arguments.frame), Float(document->GetFps())));
  BaseContainer settings = MakeSettings(active->GetData(), arguments, *document);
  if (Int32 const engine = settings.GetInt32(RDATA_RENDERENGINE); engine != 0 && !FindRenderer(active, engine))
    return refuse("no plug-in has the render engine " + std::to_string(engine));
  SetOutput(settings, asked, format);
  if (Filename const refused = FindUnwritableImage(settings, document); refused.IsSet())
    return refuse(refused.GetString().ToUtf8() + " cannot be written");
  std::string file = GetImageName(settings, document).GetString().ToUtf8();

  AutoAlloc<MultipassBitmap> bitmap(settings.GetInt32(Width), settings.GetInt32(Height), ColourMode::RgbaFloat);
  if (!bitmap) return refuse("no memory for an image of this size");

  using Clock = std::chrono::steady_clock;
  auto const start = Clock::now();
  auto const startOfFiles = fs::file_time_type::clock::now();
  auto const seconds = [&] { return std::chrono::duration<Float>(Clock::now() - start).count(); };
  // Saved here, after the render or its interruption. A renderer that gathers the picture from clients saves it itself.
  bool const hasClients = NetLoopback::Get().HasMachines();
  FileStamp const former{Filename(file.c_str())};
  BaseContainer ofRender = settings;
  ofRender.SetBool(SaveImage, hasClients);
  ofRender.SetBool(SavePasses, hasClients && settings.GetBool(SavePasses));
  RenderThread thread(
      document, ofRender, bitmap,
      hasClients ? RENDERFLAGS::ExternalRender | RENDERFLAGS::NetworkRender : RENDERFLAGS::ExternalRender);
  if (!thread.Start()) return refuse("no thread to be had");
  ProgressLines lines(DescribeFrame(arguments, firstFrame));
  while (thread.IsRunning() && !watchdog.IsTimeOver() && !EndRequest::IsThere()) {
    Host::Get()->Pump(5);
    lines.Show(thread.progress, seconds());
  }

  // The renderer may still need the main loop to come to its end, and large pictures need time. One that hangs has at
  // least shown a picture.
  bool const isEnded = thread.IsRunning();
  thread.End(false);
  Int32 const patience = 10000 + Int32(Int64(bitmap->GetWidth()) * bitmap->GetHeight() / 1000);  // milliseconds
  auto const isOver = [&] { return !thread.IsRunning(); };
  bool const hangs =
      !watchdog.WhileSaving([&] { return Host::Get()->PumpUntil(isOver, patience); }) && watchdog.IsTimeOver();
  if (hangs) settings.SetBool(SavePasses, false);
  while (!hangs && !isOver()) Host::Get()->Pump(5);

  bool const isStopped = hangs || (isEnded && thread.result == RenderResult::UserBreak),
             isOfFilm = bool(arguments.lastFrame);
  ExitCode const failure = isOfFilm ? Unfinished : RenderFailed;  // who renders the rest begins with this frame
  if (!isStopped && thread.result != RenderResult::Ok)
    return refuse("the render ended with result " + std::to_string(thread.result), failure);
  if (isStopped && !HasPicture(*bitmap)) return refuse("stopped before there was a picture", Unfinished);
  if (isStopped && isOfFilm && !hasClients) {
    SetOutput(settings, Filename(MarkUnfinished(file, fs::path(file).stem().string()).c_str()), format);
    file = GetImageName(settings, document).GetString().ToUtf8();
  }
  bool const isSaved = hasClients
                           ? !(FileStamp(Filename(file.c_str())) == former)
                           : watchdog.WhileSaving([&] { return SaveRenderedImages(*bitmap, settings, document, -1); });
  if (isOfFilm && (!isSaved || (isStopped && hasClients))) SetAside(file, startOfFiles);
  if (!isSaved) return refuse(file + " was not written as asked", failure);
  if (isOfFilm && isStopped && hasClients) file = MarkUnfinished(file, fs::path(file).stem().string()).string();
  std::string const problems = DescribeProblems();
  if (!isStopped) {
    std::printf("Rendered %s in %.1f s%s\n", file.c_str(), seconds(), problems.c_str());
    std::fflush(stdout);
    return Done;
  }
  std::printf("Stopped after %.1f s; %s is the picture so far%s\n", seconds(), file.c_str(), problems.c_str());
  return EndRequest::IsFromUser() && !isOfFilm ? Done : refuse(EndedEarly, Unfinished);
}

// Digits at the end of the name are those of frame 0: shot.1001.png has frame 8 in shot.1009.png. Else they are added.
std::string GetFrameName(fs::path file, int frame) {
  constexpr std::size_t Longest = 9;
  std::string stem = file.stem().string();
  std::size_t digits = 0;
  while (digits < stem.size() && std::isdigit(static_cast<unsigned char>(stem[stem.size() - 1 - digits]))) ++digits;
  if (digits > Longest) digits = 0;
  std::string const first = stem.substr(stem.size() - digits);
  stem.resize(stem.size() - digits);
  char number[16];
  std::snprintf(number, sizeof number, "%0*d", digits ? int(digits) : 4, (digits ? std::stoi(first) : 0) + frame);
  return file.replace_filename(stem + number + file.extension().string()).string();
}

}  // namespace

ExitCode RenderFrames(BaseDocument* document, std::string const& image, Arguments const& arguments, Watchdog& watchdog,
                      std::string& error) {
  EndRequest const request;
  if (!arguments.lastFrame) return RenderToFile(document, image, arguments, 0, watchdog, error);
  int const first = *arguments.frame, last = *arguments.lastFrame;
  for (int frame = first; frame <= last; ++frame) {
    Arguments one = arguments;
    one.frame = frame;
    ExitCode result = Unfinished;
    if (EndRequest::IsThere())
      error = EndedEarly;
    else
      result = RenderToFile(document, GetFrameName(image, frame), one, first, watchdog, error);
    if (result == Done) continue;
    // What is refused from the start would be refused again.
    if (frame == first && result != Unfinished) return result;
    // A range even for one frame: without it the picture would have no number in its name.
    std::string const missing = std::to_string(frame) + "-" + std::to_string(last);
    error += "; missing frames: " + (frame < last ? missing : std::to_string(frame)) + ", which --frame " + missing +
             " renders";
    return Unfinished;
  }
  return Done;
}
