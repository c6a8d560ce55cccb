// Whole documents as one mesh each, shown by a proxy: every pixel lies where it lay.
#include <filesystem>
#include <map>

#include "../../renderer/RenderTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeMessages.h"
#include "cinema/PolygonObject.h"
#include "exchange/SaverTypes.h"
#include "exchange/proxy/MeshCollector.h"
#include "exchange/proxy/ProxyParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"
#include "renderer/RenderParameters.h"
#include "utils/TextureTagParameters.h"

using namespace Kestal::Nubrix;

namespace {

// Pictures hold positions here instead of colours. openScene() loads a document and leaves a
// position pass as its only one, renderPositions() reads that pass, and exchangeForProxy() saves
// the document as a mesh, hides the originals and puts a proxy in their place. countDifferent()
// then compares two such pictures, and move() helps to find the pixels that are undecided anyway.
class ExportedScenes : public RenderTest {
 protected:
  static constexpr int WIDTH = 160, HEIGHT = 100;
  static constexpr Int32 HIDDEN = 1;
  using Positions = std::vector<Vector>;

  // Goes depth first, a parent before its children. The next and the first child are asked for
  // after work has run, so work may change an object but must not remove or free it.
  static void visit(BaseObject* first, auto const& work) {
    for (BaseObject* object = first; object; object = object->GetNext()) {
      work(*object);
      visit(object->GetDown(), work);
    }
  }
  // The list belongs to the scene hook and is reached by a message; the result is null if the hook
  // does not answer.
  static GeListHead* getPasses(BaseDocument const& from) {
    RetrievePrivateData answer;
    BaseList2D* const hook = from.FindSceneHook(Multipass::NubrixMultipassHook::PLUGIN_ID);
    return hook->Message(NodeMessage::PrivateData, &answer) ? static_cast<GeListHead*>(answer.data) : nullptr;
  }

  // With the positions of what it shows, and without what a mesh cannot hold.
  void openScene(std::filesystem::path const& file) {
    BaseDocument::Free(document);
    String error;
    document = LoadDocument(Filename(file.c_str()), {}, nullptr, &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    // These objects are hidden, not removed, so the hierarchy stays as it was loaded.
    visit(document->GetFirstObject(), [](BaseObject& object) {
      for (Int32 const type : {ObjectType::Light, ObjectType::Sun, ObjectType::VolumeGrid, Olight, NodeType::Hair})
        if (object.GetType() == type) object.SetRenderMode(HIDDEN);
    });

    // The pass is parsed in a small document of its own and then handed over to the loaded one.
    BaseDocument* other = ParseDocument(R"({ "cinema": 1, "hooks": [{ "type": 1037467, "lists": { "CMultipass": [
        { "type": 1033780, "params": { "10101": 11 } } ] } }] })");
    // All former passes go, so that the one inserted below is the first, which renderPositions()
    // reads as number 0.
    GeListHead* const passes = getPasses(*document);
    while (passes->GetFirst()) BaseList2D::FreeNode(static_cast<BaseList2D*>(passes->GetFirst()));
    GeListNode* const positions = getPasses(*other)->GetFirst();
    // A node can be in one list only, and freeing the other document would free the pass if it
    // were still in there.
    positions->Remove();
    passes->InsertLast(positions);
    BaseDocument::Free(other);
    BaseList2D* const hook = document->FindSceneHook(Multipass::NubrixMultipassHook::PLUGIN_ID);
    hook->GetDataInstance()->SetBool(Multipass::PassListParameter::Enabled, true);
    // One ray for each pixel, the same in both pictures
    BaseContainer& settings = *getVideoPost()->GetDataInstance();
    // Averaging would spoil positions: a pixel half on a surface at depth 0 and half on one at 100
    // would report 50, where nothing lies.
    settings.SetInt32(RenderParameters::PassLimit, 1);
    settings.SetInt32(RenderParameters::PixelFilter, 0);
    settings.SetBool(RenderParameters::AdaptiveSampling, false);
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }

  // The result is ordered row by row, so pixel (x, y) is entry y * 160 + x. The fourth float of a
  // pixel is dropped. Without pixels the loops do not run and the result stays empty.
  Positions renderPositions() {
    Positions positions;
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
    renderWatched(bitmap, Phase::FrameDone, [&](RenderSession& session) {
      constexpr int AS_RENDERED = ReadFlag::Weighted | ReadFlag::Denoised | ReadFlag::Alpha;
      auto const block = session.core->getFrameBuffer().readRegion(0, AS_RENDERED, {{0, 0}, {WIDTH, HEIGHT}});
      for (int y = 0; block.pixels && y < HEIGHT; ++y)
        for (int x = 0; x < WIDTH; ++x) {
          float const* const pixel = block.pixels + 4 * (y * block.rowLength + x);
          positions.push_back({pixel[0], pixel[1], pixel[2]});
        }
      Kestal::kestalFree(block.pixels);
    });
    return positions;
  }

  // Only the top level is moved, since children follow their parents and would otherwise go twice
  // as far. The camera goes along, so the view stays the same.
  void move(Vector const& way) {
    for (BaseObject* object = document->GetFirstObject(); object; object = object->GetNext()) {
      Matrix place = object->GetMg();
      place.offset = place.offset + way;
      object->SetMg(place);
    }
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }

  // Counts the pixels where shown is not expected shifted by way. expected must be at least as
  // long as shown.
  static int countDifferent(Positions const& shown, Positions const& expected, Vector const& way = {}) {
    int different = 0;
    for (size_t i = 0; i < shown.size(); ++i) {
      // A pixel that no surface covers holds exact zeros, and keeps them however far the scene
      // moves. So way is added only to the others: (10, 0, 0) becomes (27.7, 12.4, -5.3) for the
      // way used below.
      bool const isSky = expected[i] == Vector();
      Vector const distance = shown[i] - (isSky ? Vector() : expected[i] + way);
      // The tolerance grows with the distance from the origin, from 0.001 there to 1 at a length
      // of 999. The negated comparison also counts a NaN as different.
      different += !(distance.GetLength() <= 1e-3 * (1 + expected[i].GetLength()));
    }
    return different;
  }

  // In the place of all that it was made of, with its materials in their order.
  void exchangeForProxy(std::string const& file) {
    ASSERT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, SaverType::Proxy));
    // Builds the caches as for a render, so that the collector does not meet those of the view.
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS::ExternalRenderer);
    MeshCollector collector(*document, int64_t(1) << 40);
    // In the order of the file: one generation after the other
    std::vector<BaseObject*> objects;
    auto const addAll = [&](BaseObject* first) {
      for (BaseObject* object = first; object; object = object->GetNext()) objects.push_back(object);
    };
    addAll(document->GetFirstObject());
    // The vector grows while the loop runs, which gives breadth first order where visit() would go
    // depth first. An index stays valid when push_back() moves the elements; an iterator would
    // not.
    for (size_t i = 0; i < objects.size(); ++i) {
      collector.add(*objects[i], false);
      addAll(objects[i]->GetDown());
    }
    // The first mesh gives the proxy its place further down.
    ASSERT_FALSE(collector.meshes.empty());
    struct Texture {
      TextureTag* tag = nullptr;
      Matrix place;  // in the world
    };
    std::map<int, Texture> textures;
    // Lives across all meshes, so that the numbers it hands out hold for the whole file and not
    // for one mesh.
    TextureTagRemapping remapping;
    for (PlacedMesh const& mesh : collector.meshes) {
      MaterialIdConverter const materials(*mesh.mesh, mesh.shownBy);
      auto const ids = remapping.remapObject(materials);
      // Leads from where the mesh itself stands to where it is shown, which differs for instances:
      // with the mesh at x = 10 and shown at x = 50 it shifts by 40, and with equal places it does
      // nothing.
      Matrix const toPlace = mesh.place * ~mesh.mesh->GetMg();
      for (size_t i = 0; i < materials.entries.size(); ++i) {
        TextureTag* const tag = materials.entries[i].tag;
        textures[ids[int(i)]] = {tag, toPlace * tag->GetObject()->GetMg() * tag->GetMl()};
      }
    }

    BaseObject* const proxy = BaseObject::Alloc(ObjectType::Proxy);
    proxy->SetParameter(DescID(ProxyParameter::File), GeData(Filename(file.c_str())));
    Matrix place;
    place.offset = collector.meshes[0].place.offset;
    BaseTag* last = nullptr;
    // The position of a tag is its material number, so numbers without a texture need a tag as
    // well: with 0 and 2 in use, three tags are made and the middle one stays empty. Each is made
    // behind the last one to keep the order.
    for (int id = 0; !textures.empty() && id <= textures.rbegin()->first; ++id) {
      auto* const tag = static_cast<TextureTag*>(proxy->MakeTag(NodeType::TextureTag, last));
      if (Texture const source = textures[id]; source.tag) {
        *tag->GetDataInstance() = *source.tag->GetDataInstance();
        // The restriction names a selection of the original object, which the proxy does not have;
        // the mesh already knows the material of each triangle.
        tag->GetDataInstance()->Remove(TextureParameter::Restriction);
        // From the world into the space of the proxy, so that a projected texture stays where it
        // was.
        tag->SetMl(~place * source.place);
        tag->SetMaterial(source.tag->GetMaterial());
      }
      last = tag;
    }
    // Runs before the proxy is inserted, or it would be hidden too. Skies stay, as they are no
    // part of the mesh.
    visit(document->GetFirstObject(), [](BaseObject& object) {
      if (object.GetType() != Osky && object.GetType() != ObjectType::Sky) object.SetRenderMode(HIDDEN);
    });
    document->InsertObject(proxy, nullptr, nullptr);
    proxy->SetMg(place);
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }
};

}

// The environment variable SCENES names other documents.
TEST_F(ExportedScenes, LieWhereTheyLay) {
  char const* const wanted = std::getenv("SCENES");
  // Names are split at white space, so a path with a space in it cannot be given.
  std::istringstream names(wanted ? wanted : "examples/first.json examples/instances.json examples/house.json");
  for (std::string name; names >> name;) {
    SCOPED_TRACE(name);
    // An assertion inside a helper leaves only the helper; this wrapper ends the test as well.
    ASSERT_NO_FATAL_FAILURE(openScene(name));
    Positions const expected = renderPositions();

    // Where a ray just grazes an edge, or surfaces touch, rounding decides: there the document differs from itself when
    // all of it stands a little further on.
    Vector const way{17.7, 12.4, -5.3};
    move(way);
    int const undecided = countDifferent(renderPositions(), expected, way);
    // Back again before the exchange, because expected was rendered at the old place.
    move(-way);

    ASSERT_NO_FATAL_FAILURE(exchangeForProxy((folder / "scene.nbgeo").string()));
    Positions const shown = renderPositions();
    ASSERT_EQ(shown.size(), expected.size());
    int const different = countDifferent(shown, expected);
    // Nothing undecided allows one pixel, ten allow 21 of the 16000.
    EXPECT_LE(different, 1 + 2 * undecided);
    if (wanted) std::cout << name << ": " << different << " pixels differ, " << undecided << " when moved\n";
  }
}
