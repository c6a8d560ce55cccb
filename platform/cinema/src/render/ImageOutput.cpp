/*
 * Puts together the names of the files that the render settings ask for, and writes the finished
 * picture, its alpha and its render passes under them. An Output joins settings, document and
 * frame. Its Saves tells whether the regular picture or the passes are wanted at all, MakeName
 * builds the path and Save writes it, trying other folders after a failure. Names that are listed
 * or tried before a render come from the same MakeName as those written after it, so a change
 * there reaches both sides.
 */
#include "cinema/src/render/ImageOutput.h"

#include <cstdio>
#include <filesystem>

#include "cinema/BaseDocument.h"
#include "cinema/BitmapFilters.h"
#include "cinema/Console.h"
#include "cinema/Files.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/RenderData.h"
#include "cinema/src/FreeName.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/ImageFile.h"

namespace fs = std::filesystem;

namespace {
// Parameters of the render settings.
struct OutputIds {
  Int32 enabled, path, format, depth;
};
// Saves tells the two sets apart by their path id alone, so these ids must differ.
constexpr OutputIds Regular{5076, 5041, 5033, 5077}, Passes{5200, 5206, 5203, 5207};
constexpr Int32 Multipass = 5202, AllLayersInOne = 5201, NameAsSuffix = 5210;
constexpr Int32 Width = 5008, Height = 5009;
constexpr Int32 Alpha = 5036, StraightAlpha = 5038, AlphaInOwnFile = 5039;

SAVEBIT DepthFlag(Int32 depth) { return depth == 2 ? SAVEBIT::Bits32 : depth == 1 ? SAVEBIT::Bits16 : SAVEBIT(0); }

// Saving makes a missing folder: then the first one that exists must take it.
Bool CanSave(Filename const& file) {
  // Climbs to the outermost folder that is still missing. With /a/b/c.png, where only /a exists,
  // place goes to /a/b and stops there, because its parent exists; the trial is then made under
  // the name /a/b.
  Filename place = file;
  while (place.GetDirectory().IsSet() && !FileExists(place.GetDirectory(), true)) place = place.GetDirectory();
  // After a climb, place stands for a folder yet to be made, and an ordinary file of that name
  // would be in its way.
  if (!(place == file) && FileExists(place)) return false;
  FileReplacement trial;
  // A place that is written directly passes without a trial. Otherwise one byte shows whether data
  // can be put there; no call here completes the replacement.
  return IsWrittenInPlace(place) || (trial.Open(place) && trial.Write("", 1));
}

// Keeps a reference to the settings and a bare pointer to the document, so both must outlive it. A
// negative frame means a single picture without a number in its name.
class Output {
 public:
  Output(BaseContainer const& settings, BaseDocument* document, Int32 frame)
      : mSettings(settings), mDocument(document), mFrame(frame) {}

  // Wanted by the settings, and with a name?
  Bool Saves(OutputIds const& ids) const {
    // The passes need the multipass switch besides their own; the regular picture needs only its
    // own.
    return mSettings.GetBool(ids.enabled) && (ids.path != Passes.path || mSettings.GetBool(Multipass)) &&
           mSettings.GetFilename(ids.path).IsSet();
  }

  // `alpha`: the picture's alpha is saved, with the colours or apart.
  Bool Save(BaseBitmap const& bitmap, OutputIds const& ids, SAVEBIT flags, Bool alpha, String const& prefix,
            String const& pass, String const& suffix) {
    const Filename file = MakeName(ids, prefix, pass, suffix);
    const Int32 format = mSettings.GetInt32(ids.format);
    flags = flags | DepthFlag(mSettings.GetInt32(ids.depth));
    BaseContainer saverSettings;
    // Straight alpha concerns the colours, so it is asked for only where an alpha is saved with
    // them or beside them.
    saverSettings.SetBool(SaverSetting::StraightAlpha, alpha && mSettings.GetBool(StraightAlpha));
    GeFCreateDirRec(file.GetDirectory());
    if (bitmap.Save(file, format, &saverSettings, flags) == 1) return true;

    // It may have taken hours: it must not end with the process.
    for (Filename const& folder : {mDocument->GetDocumentPath(), GeGetStartupWritePath()}) {
      // A document that was never saved has no folder, and the folder that has just failed is not
      // tried again.
      if (!folder.IsSet() || folder == file.GetDirectory()) continue;
      const Filename place = GetFreeName(folder + file.GetFile());
      if (bitmap.Save(place, format, &saverSettings, flags) != 1) continue;
      GePrint("The image was saved as " + place.GetString() + " instead");
      break;
    }
    // Stays false even if a substitute was written, since the picture is not where the settings
    // want it.
    return false;
  }

  // folder/PREFIX name SUFFIX _0001 .png; prefix and suffix belong to the file's own name, not to its folder
  Filename MakeName(OutputIds const& ids, String const& prefix, String const& pass, String const& suffix) const {
    Filename typed = mSettings.GetFilename(ids.path);
    RenderPathData data;
    data.document = mDocument;
    data.settings = &mSettings;
    data.passName = data.userPassName = pass;
    // Without a frame of its own, a frame token gets the document's current time: 2 seconds at 25
    // frames per second give 50.
    data.frame = mFrame >= 0 ? mFrame : mDocument->GetTime().GetFrame(mDocument->GetFps());
    typed = FilenameConvertTokens(typed, data);

    // Relative names start at the document.
    const std::string text = typed.GetString().ToUtf8();
    // Comes after the tokens, because one of them may supply the beginning of the path. In a
    // document in /work/scene, "out/shot" becomes /work/scene/out/shot; while the document has no
    // folder, the name stays relative.
    if (!text.empty() && text[0] != '/' && mDocument->GetDocumentPath().IsSet()) {
      typed = mDocument->GetDocumentPath() + typed;
    }

    Filename withSuffix = typed;
    // The suffix has to be there before the name is split, as its length is cut off again below.
    // From "shot.png" 3 letters and the dot go, "shot" remains, and prefix "A_" with frame 7 makes
    // "A_shot_0007.png".
    GeFilterSetSuffix(withSuffix, mSettings.GetInt32(ids.format));
    const String ending = withSuffix.GetSuffix();
    String name = withSuffix.GetFileString();
    name = prefix + name.SubStr(0, name.GetLength() - ending.GetLength() - 1) + suffix;
    if (mFrame >= 0) {
      char number[16];
      // Four digits are the least, not the most: 12345 becomes "_12345". The 16 characters have
      // room for the underscore, ten digits and the closing zero.
      std::snprintf(number, sizeof number, "_%04d", mFrame);
      name += number;
    }
    withSuffix.SetFile(name + "." + ending);
    // What leads back out of a missing folder leads to the same file before that is made and after it.
    std::string const folder = withSuffix.GetDirectory().GetString().ToUtf8();
    if (folder.find("..") == folder.npos) return withSuffix;
    std::error_code error;
    // Resolves the part that exists on disk and shortens the rest by its text, so /a/new/../b
    // becomes /a/b while "new" is missing. On an error the path stays as typed.
    if (fs::path const real = fs::weakly_canonical(folder, error); !error)
      withSuffix.SetDirectory(Filename(real.c_str()));
    return withSuffix;
  }

 private:
  BaseContainer const& mSettings;
  BaseDocument* mDocument;
  Int32 mFrame;
};

// What a render pass of its own file has around the file's name, unless a token places the pass.
struct PassParts {
  PassParts(BaseContainer const& settings, String const& pass) {
    const String typed = settings.GetFilename(Passes.path).GetString();
    // The token already puts the pass into the path, so both parts stay empty and the pass is not
    // named twice.
    if (typed.Find("$pass", nullptr) || typed.Find("$userpass", nullptr)) return;
    // The layer's name goes through the tokens, which keep it inside the folder.
    RenderPathData data;
    data.passName = pass;
    const String part = FilenameConvertTokens(Filename("$pass"), data).GetString();
    // Without this, a pass whose name comes out empty would leave a lone underscore.
    if (part.IsEmpty()) return;
    // Layer "diffuse" and file "shot" give "shot_diffuse" as a suffix and "diffuse_shot" as a
    // prefix.
    if (settings.GetBool(NameAsSuffix)) {
      behind = "_" + part;
    } else {
      before = part + "_";
    }
  }
  String before, behind;
};

Bool SavePasses(Output& output, MultipassBitmap const& image, BaseContainer const& settings) {
  if (settings.GetBool(AllLayersInOne)) {
    return output.Save(image, Passes, SAVEBIT::MultiLayer | SAVEBIT::Alpha, true, "", "", "");
  }
  Bool done = true;
  for (auto const& [layer, layerName] : GetSavedLayers(image)) {
    const String name(layerName.c_str());
    const PassParts parts(settings, name);
    // The &= has no short cut: after one layer has failed, the remaining ones are still written.
    // The name goes along for a token in the path, the parts for a path without one.
    done &= output.Save(*layer, Passes, SAVEBIT::Alpha, true, parts.before, name, parts.behind);
  }
  return done;
}
}

Bool SaveRenderedImages(MultipassBitmap const& image, BaseContainer const& settings, BaseDocument* document,
                        Int32 frame) {
  Output output(settings, document, frame);
  Bool done = true;
  if (output.Saves(Regular)) {
    const Bool alpha = settings.GetBool(Alpha), apart = settings.GetBool(AlphaInOwnFile);
    // With the alpha in its own file the alpha flag is left out, yet `alpha` is still passed on,
    // so that the colours follow the setting for straight alpha.
    done &= output.Save(image, Regular, alpha && !apart ? SAVEBIT::Alpha : SAVEBIT(0), alpha, "", "", "");
    // A picture without an alpha channel gets no second file, which does not count as a failure.
    if (BaseBitmap const* channel = alpha && apart ? image.GetAlphaChannel(0) : nullptr) {
      done &= output.Save(*channel, Regular, SAVEBIT(0), false, "A_", "", "");
    }
  }
  if (output.Saves(Passes)) done &= SavePasses(output, image, settings);
  return done;
}

std::vector<Filename> GetImageNames(BaseContainer const& settings, BaseDocument* document, Int32 frame,
                                    String const& pass) {
  const Output output(settings, document, frame);
  std::vector<Filename> names;
  if (output.Saves(Regular)) {
    names.push_back(output.MakeName(Regular, "", "", ""));
    ImageFormat const* const format = FindImageFormat(settings.GetInt32(Regular.format));
    // A known format that holds no alpha adds the "A_" name too. For an unknown one, where format
    // is null, only the setting decides.
    const Bool apart = settings.GetBool(AlphaInOwnFile) || (format && !format->alpha);
    if (settings.GetBool(Alpha) && apart) names.push_back(output.MakeName(Regular, "A_", "", ""));
  }
  if (!output.Saves(Passes)) return names;
  // A Team Render writes render passes apart where the format holds no layers.
  ImageFormat const* const format = FindImageFormat(settings.GetInt32(Passes.format));
  const Bool together = settings.GetBool(AllLayersInOne);
  // The common file comes first. The list ends with it only if the format is known to hold layers;
  // otherwise the file of the single pass is named as well.
  if (together) names.push_back(output.MakeName(Passes, "", "", ""));
  if (together && format && format->layers) return names;
  const PassParts parts(settings, pass);
  names.push_back(output.MakeName(Passes, parts.before, pass, parts.behind));
  return names;
}

Filename FindUnwritableImage(BaseContainer const& settings, BaseDocument* document) {
  const Output output(settings, document, -1);
  for (OutputIds const& ids : {Regular, Passes}) {
    if (!output.Saves(ids)) continue;
    // One name stands for each group, without a frame number or a pass. The first that fails is
    // returned, be it for its place, its format or the picture's size.
    const Filename file = output.MakeName(ids, "", "", "");
    const Int32 format = settings.GetInt32(ids.format);
    if (!CanSave(file) || !CanWriteImages(format, settings.GetInt32(Width), settings.GetInt32(Height))) return file;
  }
  return {};
}

// Does not ask Saves, so there is a name even while saving is switched off.
Filename GetImageName(BaseContainer const& settings, BaseDocument* document) {
  return Output(settings, document, -1).MakeName(Regular, "", "", "");
}
