/*
 * Saves small bitmaps through the functions under test and checks what arrives on disk, by listing
 * the folder or loading the picture back. The fixture's document has the temporary folder as its
 * path, so the relative names given to the save functions end up where list() looks. Token
 * replacement in texts and shader previews are tested beside this, the former without a running
 * host.
 */
#include <fstream>
#include <set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "foundation/StringUtils.h"
#include "support/RunningHost.h"
#include "utils/RenderSettingsParameters.h"
#include "utils/Utils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

class SavedImages : public RunningHost {
 protected:
  static constexpr int PNG = 9001, HDR = 1104, LAYER_NAME = 1006, LAYER_TYPE = 1008;
  void SetUp() override {
    RunningHost::SetUp();
    document = BaseDocument::Alloc();
    document->SetDocumentPath(Filename(folder.c_str()));
    image = MultipassBitmap::Alloc(4, 4, ColourMode::RgbFloat);
  }
  // The bitmap and the document are freed while the host still runs, so the base class comes last.
  void TearDown() override {
    MultipassBitmap::Free(image);
    BaseList2D::Free(document);
    RunningHost::TearDown();
  }
  // the files below a folder, sorted
  std::string list(std::string const& below) const {
    // Directory iteration has no fixed order; the set sorts the names so that they can be compared
    // with one text.
    std::set<std::string> names;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(folder / below))
      if (entry.is_regular_file()) names.insert(entry.path().lexically_relative(folder / below).string());
    std::string all;
    for (std::string const& name : names) all += name + " ";
    return all;
  }

  BaseDocument* document = nullptr;
  MultipassBitmap* image = nullptr;
};

TEST(Tokens, ReplacedInTexts) {
  struct Case {
    char const *text, *result;
  };
  // A doubled percent sign shields what follows and stays doubled, and an unfinished token such as
  // "%bp" at the end is left as it is.
  for (auto const& [text, result] : {Case{"a%bpnb%%c%bp", "aXb%%c%bp"},
                                     {"%bpn", "X"},
                                     {"100%", "100%"},
                                     {"%%bpn", "%%bpn"},
                                     {"", ""},
                                     {"%bpn%bpn", "XX"}})
    EXPECT_EQ(replaceNubrixToken(Kestal::String::fromAscii(text), "bpn", "X").toUtf8(), result) << text;
}

TEST_F(SavedImages, GoToFoldersThatAreMade) {
  ColorProfile const& profile = *ColorProfile::GetDefaultSRGB();
  // The dot in the folder's name must not be taken for the start of an extension: ".png" is added
  // to "picture".
  saveBitmap(*image, *document, profile, "new.folder/deep/picture", PNG, {}, false, -1);
  EXPECT_EQ(list("new.folder"), "deep/picture.png ");
  EXPECT_EQ(image->GetTempProfile(), nullptr) << "as before";

  // A format without alpha gets a file of its own for it.
  image->AddAlphaLayer(ColourMode::AlphaFloat);
  saveBitmap(*image, *document, profile, "alpha/picture", HDR, SAVEBIT::Alpha, false, -1);
  EXPECT_EQ(list("alpha"), "A_picture.hdr picture.hdr ");
}

TEST_F(SavedImages, EveryLayerHasItsFile) {
  MultipassBitmap* layer = nullptr;
  // Two layers share the name "Lamp" so that their files would collide; the second has to become
  // "Lamp 2".
  for (auto [name, type] : {std::pair("Image", 1), {"Depth", 111}, {"Lamp", 112}, {"Lamp", 112}}) {
    layer = image->AddLayer(layer, ColourMode::RgbFloat);
    layer->SetParameter(LAYER_NAME, name);
    layer->SetParameter(LAYER_TYPE, type);
  }
  ColorProfile const& profile = *ColorProfile::GetDefaultSRGB();
  saveBitmapLayers(*image, *document, profile, "out.v1/shot", PNG, {}, false);
  // With the last argument true the layer's name goes behind the file name instead of before it,
  // and the extension already given is not doubled. Four layers in two calls make the eight files
  // expected below.
  saveBitmapLayers(*image, *document, profile, "out.v1/shot.png", PNG, {}, true);
  EXPECT_EQ(list("out.v1"),
            "Depth_shot.png Image_shot.png Lamp 2_shot.png Lamp_shot.png "
            "shot_Depth.png shot_Image.png shot_Lamp 2.png shot_Lamp.png ");
}

// A white thing that covers a quarter of each pixel. So does the render network save its pictures.
TEST_F(SavedImages, HaveStraightAlphaWhenTheDocumentAsksForIt) {
  // Bitmap and file use the same linear profile, so no curve changes the numbers: 0.25 * 255 =
  // 63.75 is stored as 64.
  ColorProfile const& profile = *ColorProfile::GetDefaultLinearRGB();
  AutoAlloc<MultipassBitmap> const edge(1, 1, ColourMode::RgbaFloat);
  // White times a coverage of 0.25, so colour and alpha are equal. Straight alpha divides the
  // coverage out again, 0.25 / 0.25 = 1, which is 255 in the file; otherwise the colour stays 64.
  // Alpha is 64 in both rounds.
  float const pixel[] = {0.25f, 0.25f, 0.25f, 0.25f};
  edge->SetLine(0, 0, 1, pixel, 32, false);
  edge->SetProfile(&profile);
  for (bool const isStraight : {false, true}) {
    document->GetActiveRenderData()->GetDataInstance()->SetBool(RenderSettingsParameter::StraightAlpha, isStraight);
    saveBitmap(*edge, *document, profile, "edge", PNG, SAVEBIT::Alpha, false, -1);
    AutoAlloc<BaseBitmap> const loaded;
    ASSERT_EQ(loaded->Init(Filename((folder / "edge.png").c_str())), 1);
    Int32 r, g, b;
    loaded->GetPixel(0, 0, r, g, b);
    EXPECT_EQ(r, isStraight ? 255 : 64);
    EXPECT_EQ(loaded->GetAlpha(loaded->GetInternalAlpha(), 0, 0), 64);
  }
}

TEST_F(SavedImages, AFailureIsSaid) {
  // A plain file stands where the folder of the picture would have to be made, so saving must
  // fail. The call is expected to name the path on the console and not to throw.
  std::ofstream(folder / "file") << "in the way";
  ClearConsole();
  saveBitmap(*image, *document, *ColorProfile::GetDefaultSRGB(), "file/picture", PNG, {}, false, -1);
  std::string all;
  for (::String const& line : GetConsole()) all += line.ToUtf8();
  EXPECT_NE(all.find("file/picture.png"), std::string::npos) << all;
}

TEST_F(SavedImages, ShaderPreviews) {
  BaseShader* shader = BaseShader::Alloc(NodeType::ColourShader);
  BaseBitmap* bitmap = BaseBitmap::Alloc();
  ASSERT_TRUE(renderShaderPreview(*shader, *bitmap, 3, 2));
  EXPECT_EQ(std::tuple(bitmap->GetWidth(), bitmap->GetHeight()), std::tuple(3, 2));
  Int32 r, g, b, right;
  bitmap->GetPixel(0, 0, r, g, b);
  // Opposite corners are compared because a colour shader gives one colour everywhere; green and
  // blue are read into the same variables again and ignored.
  bitmap->GetPixel(2, 1, right, g, b);
  EXPECT_GT(r, 0);
  EXPECT_EQ(r, right);
  BaseBitmap::Free(bitmap);
  BaseList2D::Free(shader);
}
