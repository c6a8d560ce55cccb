// Proxies made by their own button, rendered like the mesh that they stand for.
#include <fstream>

#include "../../renderer/InteractiveTest.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/HostScript.h"
#include "cinema/NodeMessages.h"
#include "exchange/proxy/ProxyParameters.h"
#include "plugin/PluginIds.h"

using namespace Kestal::Nubrix;

namespace {

// Whatever a mesh may be covered with.
constexpr char MATERIALS[] = R"(
  { "id": "red", "name": "red", "type": 1032100, "params": { "4300": [0.8, 0.3, 0.2] } },
  { "id": "blue", "name": "blue", "type": 1032100, "params": { "4300": [0.1, 0.2, 0.9] } },
  { "id": "checker", "name": "checker", "type": 1032100, "params": { "4301": {"link": "checks"} },
    "shaders": [ { "id": "checks", "type": 5800, "params": {"1000": [1, 0, 0]} } ] },
  { "id": "image", "name": "image", "type": 1032100, "params": { "4301": {"link": "file"} },
    "shaders": [ { "id": "file", "type": 1036473, "params": {"11520": {"file": "tests/pictures/fixtures/quarters.png"}} } ] },
  { "id": "bumpy", "name": "bumpy", "type": 1032100, "params": { "4106": true, "4800": 0.0, "4801": 10.0, "4802": {"link": "bumps"} },
    "shaders": [ { "id": "bumps", "type": 1036473, "params": {"11520": {"file": "tests/pictures/fixtures/ramp.png"}} } ] },
  { "id": "rough", "name": "rough", "type": 1032100,
    "params": { "4301": {"link": "projector"}, "4108": true, "4850": 5.0, "4851": {"link": "noise"} },
    "shaders": [ { "id": "noise", "type": 1011116 }, { "id": "checks2", "type": 5800, "params": {"1000": [0, 0.8, 0]} },
                 { "id": "projector", "type": 1011115, "params": {"1001": {"link": "checks2"}, "1002": 6, "1005": 0.5} } ] },
  { "id": "near", "name": "near", "type": 1032100, "params": { "4301": {"link": "distance"} },
    "shaders": [ { "id": "distance", "type": 1055348,
                   "params": {"26012": 60.0, "26021": [0.9, 0.2, 0.1], "26031": [0.1, 0.3, 0.9], "26051": {"custom": 1009290, "data": [["mesh", 0], ["proxy", 0]]}} } ] })";

// Five quadrangles beside each other, like a folded screen, with two sets of coordinates.
constexpr char SCREEN[] = R"("type": 5100,
  "points": [[-50,-30,0],[-50,30,0],[-30,-30,-20],[-30,30,-20],[-10,-30,0],[-10,30,0],[10,-30,-20],[10,30,-35],[30,-30,0],
             [30,30,0],[50,-30,-20],[50,30,-20]],
  "polygons": [[0,1,3,2],[2,3,5,4],[4,5,7,6],[6,7,9,8],[8,9,11,10]],
  "tags": [ {"type": 5673, "name": "a", "selection": [[0, 0]]}, {"type": 5673, "name": "b", "selection": [[1, 1]]},
            {"type": 5673, "name": "c", "selection": [[2, 2]]}, {"type": 5673, "name": "d", "selection": [[3, 3]]},
            {"type": 5616, "material": "red", "params": {"1004": 6, "1006": "a"}},
            {"type": 5616, "material": "checker", "params": {"1004": 6, "1006": "b"}},
            {"type": 5616, "material": "image", "params": {"1004": 6, "1006": "c"}},
            {"type": 5671, "uvw": [[[0,1,0],[0,0,0],[1,0,0],[1,1,0]],[[0,1,0],[0,0,0],[1,0,0],[1,1,0]],[[0,1,0],[0,0,0],[1,0,0],[1,1,0]],
                                   [[0,1,0],[0,0,0],[1,0,0],[1,1,0]],[[0,1,0],[0,0,0],[1,0,0],[1,1,0]]]},
            {"type": 5616, "material": "image", "params": {"1004": 6, "1006": "d"}},
            {"type": 5671, "uvw": [[[0,0,0],[1,0,0],[1,1,0],[0,1,0]],[[0,0,0],[1,0,0],[1,1,0],[0,1,0]],[[0,0,0],[1,0,0],[1,1,0],[0,1,0]],
                                   [[0,0,0],[0.5,0,0],[0.5,0.5,0],[0,0.5,0]],[[0,0,0],[1,0,0],[1,1,0],[0,1,0]]]} ])";

// A case runs in a fixed order: open() builds a scene, renderImage() takes the mesh, exportMesh()
// fills the proxy, and after the mesh is gone a second renderImage() takes the proxy. Both
// pictures come from one document, so camera, light and floor are the same in both.
class ProxyPictures : public InteractiveTest {
 protected:
  // The threshold of the comparison at the end is derived from this size, so a larger picture also
  // tolerates more differing pixels.
  static constexpr int WIDTH = 160, HEIGHT = 90;
  using Image = std::vector<float>;

  // With a mesh, a proxy without a file, a floor that measures the distance to both, and a light.
  void open(std::string const& mesh, std::string const& place, std::string const& settings = "") {
    // One test opens several scenes in a row. Freeing the old document leaves source and proxy
    // pointing at dead objects until the last two lines of this method look them up again.
    BaseDocument::Free(document);
    String error;
    // The arguments are pasted into the JSON as they are. Settings must be empty or begin with a
    // comma, since they follow the entry "2101"; place and mesh are bare lists of members without
    // braces, and the comma between them is added here.
    std::string const json = R"({ "cinema": 1, "fps": 25, "camera": "cam", "settings": {"2101": 1)" + settings +
                             R"(}, "materials": [)" + MATERIALS + R"(], "objects": [
      { "id": "cam", "type": 5103, "pos": [0, 40, -200], "rot": [0, -0.15, 0] },
      { "type": 1032104, "pos": [-100, 200, -200], "rot": [-0.5, -0.7, 0] },
      { "type": 5168, "pos": [0, -40, 0], "tags": [ {"type": 5616, "material": "near"} ] },
      { "id": "mesh", "name": "mesh", )" +
                             place + ", " + mesh + R"( },
      { "id": "proxy", "name": "proxy", "type": 1035544 } ],
      "render": [{ "active": true, "params": { "5300": 1030480 },
                   "videoPosts": [{ "type": 1030480, "params": { "2501": 16 } }] }] })";
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    document->SetDocumentPath(Filename(folder.c_str()));
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    source = document->FindObject("mesh");
    proxy = document->FindObject("proxy");
  }

  void press(Int32 button) {
    DescriptionCommand command{DescID(button)};
    proxy->Message(NodeMessage::Command, &command);
  }
  void exportMesh() {
    // The answer to the dialog is laid down before the button is pressed, because the dialog may
    // open while either of the two later calls is still running.
    HostScript::Get().OnDialog("Nubrix Proxy Mesh", [](DialogDriver& user) { user.Press(1); });  // OK
    press(ProxyParameter::ExportObject);
    AtomArray picked;
    picked.Append(source);
    // The button by itself doesn't know what to export. This call hands over the mesh as if the
    // user had clicked it in the scene.
    HostScript::Get().Pick(document, picked);
  }

  // Returns four floats for a pixel, row after row from the top: 4 * 160 * 90 = 57600 values. A
  // failed render is reported but doesn't stop the method, so the caller still gets a picture of
  // the full size.
  Image renderImage(char const* name) {
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
    EXPECT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                             RENDERFLAGS::ExternalRender, nullptr),
              RenderResult::Ok);
    Image image(4 * WIDTH * HEIGHT);
    for (int y = 0; y < HEIGHT; ++y) bitmap->GetLine(0, y, WIDTH, &image[size_t(4 * WIDTH * y)]);
    // For looking at the pictures by eye. The folder has to exist already, since the stream
    // creates the file but no directories.
    if (char const* const where = std::getenv("PICTURE_FOLDER")) {
      std::ofstream file(std::string(where) + "/" + name + ".ppm", std::ios::binary);
      file << "P6 " << WIDTH << " " << HEIGHT << " 255\n";
      // Every fourth value is alpha, which the format has no place for. The others are clamped
      // first, since bright pixels may exceed 1: 1.7 is written as 255, and 0.5 as 128.
      for (size_t i = 0; i < image.size(); ++i)
        if (i % 4 != 3) file << char(std::lround(255 * std::clamp(image[i], 0.f, 1.f)));
    }
    return image;
  }
  // Counts pixels, not channels: a pixel that differs in red and in blue adds one. Alpha is
  // ignored. Both pictures must have the same size, as the length of the first also bounds the
  // reads from the second.
  static int countDifferent(Image const& a, Image const& b) {
    int count = 0;
    for (size_t i = 0; i < a.size(); i += 4) {
      bool isOther = false;
      // The limit is two steps of an 8 bit picture, about 0.0078, so a difference of 0.005 passes
      // as noise and one of 0.01 counts.
      for (size_t c = i; c < i + 3; ++c) isOther |= std::abs(a[c] - b[c]) > 2.f / 255;
      count += isOther;
    }
    return count;
  }

  // Both objects belong to the document while they are in it. The test frees source halfway
  // through a case, after which it may not be used until open() has run again.
  BaseObject *source = nullptr, *proxy = nullptr;
};

}

TEST_F(ProxyPictures, LookLikeTheMeshThatTheyWereMadeOf) {
  constexpr char AT_ORIGIN[] = R"("pos": [0, 0, 0])";
  // The order of the materials matters: the first goes to the first slot of the proxy, and so on.
  // The screen wears "image" on two of its selections but names it once here, and its fifth
  // quadrangle has no material. The torus is mirrored by a scale of -1, which would show if the
  // sides of its faces were mixed up.
  struct {
    char const* name;
    std::string mesh, place, settings;
    std::vector<char const*> materials;
  } const CASES[] = {
      {"screen", SCREEN, AT_ORIGIN, "", {"red", "checker", "image"}},
      {"torus",
       R"("type": 9000012, "params": {"990001": 40.0, "990002": 15.0}, "tags": [{"type": 5616, "material": "checker", "params": {"1004": 6}}])",
       R"("pos": [20, 10, 30], "rot": [0.5, 0.4, 0.3], "scale": [-1, 1.5, 0.7])",
       "",
       {"checker"}},
      {"rough",
       R"("type": 9000012, "params": {"990001": 40.0, "990002": 15.0}, "tags": [{"type": 5616, "material": "rough", "params": {"1004": 6}}])",
       R"("pos": [0, 10, 0], "rot": [0, 0.8, 0])",
       "",
       {"rough"}},
      {"cube",
       R"("type": 5159, "params": {"1100": [60, 60, 60]}, "tags": [{"type": 5616, "material": "bumpy", "params": {"1004": 6}}])",
       R"("pos": [0, 10, 0], "rot": [0.5, 0, 0])",
       R"(, "2117": {"custom": 200000275, "data": [1, 10]})",
       {"bumpy"}},
  };
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    // An ASSERT inside open() merely leaves open(). Without this wrapper the case would go on with
    // a document that could not be parsed.
    ASSERT_NO_FATAL_FAILURE(open(test.mesh, test.place, test.settings));
    // Has to come before the export, while the proxy has no file yet and so the mesh stands alone.
    Image const expected = renderImage((std::string(test.name) + "-mesh").c_str());
    exportMesh();
    // Without a file the proxy would stay empty, and the comparison of pictures would then fail
    // without telling why.
    ASSERT_TRUE(proxy->GetDataInstance()->GetFilename(ProxyParameter::File).IsSet());
    // Materials are found by name and linked to consecutive ids, so "image" of the screen ends up
    // at FirstMaterial + 2.
    for (size_t i = 0; i < test.materials.size(); ++i)
      for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
        if (material->GetName() == test.materials[i]) {
          BaseLink link;
          link.SetLink(material);
          proxy->SetParameter(DescID(ProxyParameter::FirstMaterial + Int32(i)), GeData(link));
        }
    // Remove() takes the mesh out of the document and leaves it without an owner, so it must be
    // freed as well. From here on the proxy alone can fill the picture and colour the floor, whose
    // shader measures the distance to either object. The scene gives the proxy no position of its
    // own, so the pictures agree only if the export has carried over where the mesh stood.
    source->Remove();
    BaseList2D::FreeNode(source);
    Image const shown = renderImage((std::string(test.name) + "-proxy").c_str());
    // 160 * 90 / 200 = 72 pixels, half a percent of the picture, may differ, which leaves room for
    // noise and for edges.
    EXPECT_LE(countDifferent(shown, expected), WIDTH * HEIGHT / 200);
  }
}
