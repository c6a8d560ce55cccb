/*
 * Helpers around the host's bitmaps and files. Saving runs from saveBitmapLayers, which gives each
 * layer a file name of its own, through saveBitmap, which resolves path and tokens, splits off
 * alpha where needed and sets the colour profile, to saveImage, which writes the file and reports
 * a failure. The rest finds the host's main window, replaces the plug-in's own tokens in texts and
 * paints a preview of a shader.
 */
#include "utils/Utils.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/BitmapFilters.h"
#include "cinema/Colour.h"
#include "cinema/Files.h"
#include "cinema/GeDialog.h"
#include "cinema/RenderData.h"
#include "cinema/ShaderSampling.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal {

WindowHandle getMainC4DWindowHandle() {
  HostWindow* const window = GetEditorWindow();
  return {window && window->native ? window->native : window};  // hosts without a desk have no real one
}

namespace Nubrix {

namespace {

namespace BitmapParameter {
constexpr int LayerName = 1006, LayerType = 1008;
}
constexpr int IMAGE_LAYER = 1;

bool hasFlag(SAVEBIT flags, SAVEBIT flag) { return (Int32(flags) & Int32(flag)) != 0; }

// For these formats saveBitmap writes alpha to a second file, even when the caller did not ask for
// that.
bool keepsNoAlpha(int format) {
  constexpr int FORMATS[] = {1102, 1103, 1104, 1001379};
  return std::find(std::begin(FORMATS), std::end(FORMATS), format) != std::end(FORMATS);
}

// A failure is reported but not returned, so callers go on with their next file.
void saveImage(BaseBitmap const& bitmap, Filename const& file, int format, SAVEBIT flags, bool straightAlpha = false) {
  BaseContainer settings;
  settings.SetBool(SaverSetting::StraightAlpha, straightAlpha);
  GeFCreateDirRec(file.GetDirectory());  // a bare name has none; without a needed one, saving fails
  if (bitmap.Save(file, format, &settings, flags) == 1) return;
  constexpr int SAVE_FAILED = 1;
  reportError("The image could not be saved: " + Converter::convertString(file.GetString()), {.code = SAVE_FAILED});
}

// What the tokens in the name of one layer's file stand for.
void nameLayer(RenderPathData& data, MultipassBitmap const& bitmap, BaseDocument const& document, int layerIndex,
               bool alphaInside) {
  data.frame = document.GetTime().GetFrame(document.GetFps());
  data.passName = bitmap.GetParameter(BitmapParameter::LayerName).GetString();
  // The index keeps passes of one name apart: "Light" at index 2 becomes "Light_2".
  data.userPassName = data.passName + "_" + IntToString(layerIndex);
  GeData const layerType = bitmap.GetParameter(BitmapParameter::LayerType);
  data.layerType = layerType.GetType() == DataType::None ? IMAGE_LAYER : layerType.GetInt32();  // the whole image
  if (data.layerType != IMAGE_LAYER) return;
  // Index -1 stands for an image that is not saved as one of several layers: it is called "RGBA"
  // or "RGB", at other indices "Image".
  data.passName = layerIndex != -1 ? "Image" : alphaInside ? "RGBA" : "RGB";  // as the host names them
  data.userPassName = alphaInside ? "rgba" : "rgb";
}

}

// The token comes without its percent sign. With "name" as token and V as value, "a%name%%name"
// gives "aV%%name": a percent sign that starts no token is copied with the sign after it, so a
// doubled one stays whole and hides what follows.
String replaceNubrixToken(String const& text, String const& token, String const& value) {
  StringView const all = text;
  String result;
  int position = 0;
  while (position < all.size()) {
    int const percent = int(std::find(all.begin() + position, all.end(), L'%') - all.begin());
    result << all.substr(position, percent - position);
    if (percent == all.size()) break;
    if (all.substr(percent + 1).startsWith(token)) {
      result << value;
      position = percent + 1 + token.size();
    } else {
      // A percent sign at the very end has no successor; the minimum then copies it alone.
      result << all.substr(percent, std::min(2, all.size() - percent));
      position = percent + 2;
    }
  }
  return result;
}

void saveBitmap(MultipassBitmap& bitmap, BaseDocument& document, ColorProfile const& profile, Filename file, int format,
                SAVEBIT flags, bool separateAlpha, int layerIndex) {
  Io::Path path;
  Converter::convertPath(file, path);
  // A relative name is taken from the document's folder, provided that the document has one.
  if (file.IsSet() && !path.isAbsolute() && document.GetDocumentPath().IsSet())
    file = document.GetDocumentPath() + file;
  bool const hasAlpha = hasFlag(flags, SAVEBIT::Alpha);
  bool const alphaApart = hasAlpha && (separateAlpha || keepsNoAlpha(format));

  RenderPathData data;
  data.document = &document;
  data.renderData = document.GetActiveRenderData();
  data.settings = data.renderData ? data.renderData->GetDataInstance() : nullptr;
  data.multiLayer = hasFlag(flags, SAVEBIT::MultiLayer);
  // A file that holds all layers has no single pass to name.
  if (!data.multiLayer) nameLayer(data, bitmap, document, layerIndex, hasAlpha && !alphaApart);
  GeFilterSetSuffix(file, format);
  file = FilenameConvertTokens(file, data);

  if (alphaApart) {
    Filename alphaFile = file;
    // The prefix goes before the name, not the folders: "out/shot.jpg" gets its alpha in
    // "out/A_shot.jpg".
    alphaFile.SetFile(Filename(::String("A_") + file.GetFileString()));
    if (BaseBitmap const* alpha = bitmap.GetAlphaChannel(0)) saveImage(*alpha, alphaFile, format, flags);
    // The main file is then saved without alpha; hasAlpha keeps its value for the straight alpha
    // setting below.
    flags = SAVEBIT(Int32(flags) & ~Int32(SAVEBIT::Alpha));
  }

  // The caller's profile holds for this save alone. The former one is kept as a copy and put back,
  // or null if there was none.
  std::optional<ColorProfile> former;
  if (ColorProfile const* current = bitmap.GetTempProfile()) former = *current;
  bitmap.SetTempColorProfile(&profile);
  saveImage(bitmap, file, format, flags,
            hasAlpha && data.settings && data.settings->GetBool(RenderSettingsParameter::StraightAlpha));
  bitmap.SetTempColorProfile(former ? &*former : nullptr);
}

// Render passes of one name must not take each other's file. The host numbers them from the last one on, too.
static ::String numberPass(::String file, MultipassBitmap const& bitmap, int layer) {
  auto const getName = [&](int i) { return bitmap.GetLayer(i)->GetParameter(BitmapParameter::LayerName).GetString(); };
  ::String const token = "$pass";
  int number = 1;
  // Counts later layers of the same name. With Light, Depth, Light, the first gets 2 and the last
  // stays at 1, without a number: "$pass_shot" becomes "$pass 2_shot" for the first.
  for (int i = layer + 1; i < bitmap.GetLayerCount(); ++i) number += getName(i) == getName(layer);
  if (Int64 place = 0; number > 1 && file.Find(token, &place))
    file.Insert(place + token.GetLength(), " " + IntToString(number));
  return file;
}

void saveBitmapLayers(MultipassBitmap& bitmap, BaseDocument& document, ColorProfile const& profile, Filename file,
                      int format, SAVEBIT flags, bool passTokenAtEnd) {
  // The token belongs to the file's own name, whatever its folders are called; a name that has one keeps it there.
  ::String name = file.GetFileString();
  // Includes the dot, so that the token lands before it: "shot.png" becomes "shot_$pass.png", or
  // "$pass_shot.png" when the token goes first.
  Int64 const suffixLength = file.GetSuffix().IsEmpty() ? 0 : file.GetSuffix().GetLength() + 1;
  bool const hasToken = name.Find("$pass", nullptr) || name.Find("$userpass", nullptr);
  if (!hasToken && passTokenAtEnd)
    name.Insert(name.GetLength() - suffixLength, "_$pass");
  else if (!hasToken)
    name = ::String("$pass_") + name;

  int const count = bitmap.GetLayerCount();
  for (int i = 0; i < count; ++i) {
    MultipassBitmap* layer = bitmap.GetLayer(i);
    if (!layer) continue;
    file.SetFile(Filename(numberPass(name, bitmap, i)));
    bool const isImage = layer->GetParameter(BitmapParameter::LayerType).GetInt32() == IMAGE_LAYER;
    // The image layer stands for the whole bitmap, which is saved in its place. Indices count down
    // to 0 at the last layer, so -1 never occurs here and the image is named "Image".
    saveBitmap(isImage ? bitmap : *layer, document, profile, file, format, flags, false, count - 1 - i);
  }
}

// Samples the shader once per pixel over the unit square. If it cannot be initialised, the bitmap
// has its size but no picture, and the result is false.
bool renderShaderPreview(BaseShader& shader, BaseBitmap& bitmap, int width, int height) {
  constexpr int DEPTH = 24;
  if (bitmap.Init(width, height, DEPTH) != 1) return false;
  InitRenderStruct const scene(shader.GetDocument());
  bool const isReady = shader.InitRender(scene) == InitRenderResult::Ok;
  int const transformation = scene.linearWorkflow ? LinearToView : SrgbToView;
  // 0.5 gives 127 and 1.0 is capped at 255. The order of arguments matters: std::max returns its
  // first one when the comparison with NaN fails.
  auto toByte = [](double value) { return int(std::min(255.0, std::max(0.0, value * 255.5))); };  // no number: 0
  for (int y = 0; isReady && y < height; ++y)
    for (int x = 0; x < width; ++x) {
      ChannelData channel{};
      // Samples lie at the pixels' upper left corners and never reach 1: a width of 4 gives 0,
      // 0.25, 0.5 and 0.75.
      channel.position = {double(x) / width, double(y) / height, 0};
      channel.normal = {0, -1, 0};
      Vector const colour = TransformColor(shader.Sample(&channel), transformation);
      bitmap.SetPixel(x, y, toByte(colour.x), toByte(colour.y), toByte(colour.z));
    }
  shader.FreeRender();
  return isReady;
}

}
}
