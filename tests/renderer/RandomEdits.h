/*
 * Makes random changes to an open document from one seeded generator, and checks that an
 * interactive render keeps up with them. makeEdits opens an undo step, draws edits from a table
 * and runs them. The edits find their targets with the pick functions, which return null when
 * nothing suits, and then do nothing. expectSameTree afterwards waits for the picture and compares
 * the render's copy with the document. The edits share the generator, so one more or one fewer
 * draw anywhere changes what a seed does from there on.
 */
#pragma once

#include <random>
#include <span>

#include "InteractiveTest.h"
#include "RandomParameters.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeMessages.h"
#include "exchange/proxy/MeshExporter.h"
#include "exchange/proxy/ProxyParameters.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "lights/LightParameters.h"
#include "materials/utils/ShaderTree.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/newir/InteractiveDumps.h"
#include "renderer/newir/InteractiveHandler.h"
#include "utils/NodeUtils.h"

// Edits a document at random, as the user does; the same ones for the same seed (NUBRIX_SEED=2). NUBRIX_EDIT="paint"
// makes only these.
class RandomEdits : public InteractiveTest {
 protected:
  // Every edit has a place there. The floor wears its texture by its own coordinates: other projections have an edge of
  // a checkerboard all over it, where rounding decides on the colour.
  static constexpr char OBJECTS[] = R"(
      { "type": 5103, "id": "cam", "name": "camera", "pos": [0, 100, -700], "rot": [0, -0.15, 0] },
      { "type": 1032104, "pos": [0, 400, -600], "rot": [0, -0.6, 0], "params": { "6125": 100 } },
      { "type": 5140, "children": [
        { "type": 5159, "pos": [-120, 0, 0], "tags": [{ "type": 5616, "material": "red" }] },
        { "type": 5160, "pos": [120, 0, 0], "keys": { "903": [[0, [120, 0, 0]], [30, [120, 90, 0]]] } }] },
      { "type": 5140 }, { "type": 5168, "pos": [0, -100, 0], "tags": [
        { "type": 5616, "material": "grey", "params": { "1004": 6 } }] })";
  // The ids are the names by which the texture tags in OBJECTS find their material.
  static constexpr char MATERIALS[] = R"({ "type": 1032100, "id": "red", "params": { "4300": [0.8, 0.1, 0.1] } },
                                  { "type": 1032100, "id": "grey", "params": { "4300": [0.4, 0.4, 0.4] } })";

  // The proxy file is written before an edit can refer to it. Without a seed from the environment
  // the generator keeps its initial 1, and text that isn't a number gives seed 0, as atoi does.
  void SetUp() override {
    InteractiveTest::SetUp();
    saveProxy();
    if (char const* const seed = std::getenv("NUBRIX_SEED")) mRandom.seed(unsigned(std::atoi(seed)));
  }

  // One undo step of one to three edits; says which.
  std::string makeEdits() {
    struct Edit {
      char const* name;
      void (RandomEdits::*make)();
    };
    // The order matters: makeEdits prefers the last five entries, so a new edit belongs before
    // "set object".
    static constexpr Edit EDITS[] = {
        {"move", &RandomEdits::move},
        {"turn", &RandomEdits::turn},
        {"move camera", &RandomEdits::moveCamera},
        {"resize", &RandomEdits::resize},
        {"hide", &RandomEdits::hide},
        {"insert", &RandomEdits::insert},
        {"remove", &RandomEdits::remove},
        {"regroup", &RandomEdits::regroup},
        {"paint", &RandomEdits::paint},
        {"assign", &RandomEdits::assign},
        {"change tag", &RandomEdits::changeTag},
        {"move tag", &RandomEdits::moveTag},
        {"remove tag", &RandomEdits::removeTag},
        {"insert material", &RandomEdits::insertMaterial},
        {"move material", &RandomEdits::moveMaterial},
        {"remove material", &RandomEdits::removeMaterial},
        {"insert shader", &RandomEdits::insertShader},
        {"change shader", &RandomEdits::changeShader},
        {"move shader", &RandomEdits::moveShader},
        {"remove shader", &RandomEdits::removeShader},
        {"change light", &RandomEdits::changeLight},
        {"change proxy", &RandomEdits::changeProxy},
        {"change volume", &RandomEdits::changeVolume},
        {"instantiate", &RandomEdits::instantiate},
        {"generate", &RandomEdits::generate},
        {"change time", &RandomEdits::changeTime},
        {"change settings", &RandomEdits::changeSettings},
        {"set object", &RandomEdits::setObject},
        {"set tag", &RandomEdits::setTag},
        {"set material", &RandomEdits::setMaterial},
        {"set shader", &RandomEdits::setShader},
        {"set setting", &RandomEdits::setSetting},
    };
    char const* const wanted = std::getenv("NUBRIX_EDIT");
    std::vector<Edit> edits;
    // Keeps the wanted edit alone, or the whole table if none is named. The name has to match
    // exactly.
    for (Edit const& edit : EDITS)
      if ((!wanted || std::string(wanted) == edit.name) && (withTimeAndFiles || edit.make != &RandomEdits::changeTime))
        edits.push_back(edit);
    // Reached by a misspelt name, or by asking for "change time" while withTimeAndFiles is off.
    // Going on would make pick divide by zero.
    if (edits.empty()) throw std::runtime_error("There is no such edit.");
    std::string made;
    // What follows up to EndUndo is a single step for the user, however many edits it holds.
    document->StartUndo();
    for (int count = 1 + pick(3); count > 0; --count) {
      // Half of them are of any parameter, the last ones.
      int const all = int(edits.size()), setters = std::min(5, all);
      // With the full table of 32 edits, one half of the draws gives 31 - pick(5), which is 27 to
      // 31, and the other half any index from 0 to 31. With a single edit both ways lead to 0.
      Edit const& edit = edits[size_t(pick(2) ? all - 1 - pick(setters) : pick(all))];
      // The name is noted even if the edit then finds no target and changes nothing.
      made += std::string(made.empty() ? "" : ", ") + edit.name;
      (this->*edit.make)();
    }
    document->EndUndo();
    return made;
  }

  // When off, changeTime leaves the table and insert leaves out proxies and volume grids, so
  // changeProxy and changeVolume find nothing unless the document brought such objects along.
  bool withTimeAndFiles = true;  // objects that read files take up what is in them some time later

  // Gives 0 to count - 1. The count must be above 0, as the remainder is undefined otherwise.
  int pick(int count) { return int(mRandom() % unsigned(count)); }
  // Includes low and leaves out high. The standard doesn't fix how the distribution uses the
  // generator, so the same seed may give other numbers with another standard library.
  double pick(double low, double high) { return std::uniform_real_distribution<double>(low, high)(mRandom); }
  // Braces evaluate their parts from left to right, which keeps the three draws in a fixed order.
  // Arguments in parentheses would leave that order to the compiler.
  Vector pickColour() { return {pick(0, 1), pick(0, 1), pick(0, 1)}; }
  Vector pickVector(double size) { return {pick(-size, size), pick(-size, size), pick(-size, size)}; }

  // An empty list gives null without drawing a number.
  template<class Node> Node* pick(std::vector<Node*> const& nodes) {
    return nodes.empty() ? nullptr : nodes[size_t(pick(int(nodes.size())))];
  }

  // Any object but the camera, which stands first.
  BaseObject* pickObject(Int32 type = NodeType::Object) {
    std::vector<BaseObject*> objects;
    // Skipping the camera works as long as it stays the first object. Edits that put something at
    // the top level therefore pass it, or an object after it, as the predecessor.
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> object(document->GetFirstObject()->GetNext()); object;
         ++object)
      if ((*object)->IsInstanceOf(type)) objects.push_back(*object);
    return pick(objects);
  }
  BaseTag* pickTag() {
    std::vector<BaseTag*> tags;
    // Starts at the camera, unlike pickObject, so its tags can be drawn too.
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> object(document->GetFirstObject()); object; ++object)
      for (BaseTag* tag = (*object)->GetFirstTag(); tag; tag = tag->GetNext()) tags.push_back(tag);
    return pick(tags);
  }
  BaseMaterial* pickMaterial() {
    BaseMaterial* material = document->GetFirstMaterial();
    // Takes up to two steps from the first material and may run off the end. With the two
    // materials of the start a third of the draws give null, which the link edits use as "no
    // material". Materials beyond the third are out of reach.
    for (int i = pick(3); material && i > 0; --i) material = material->GetNext();
    return material;
  }
  BaseShader* pickShader() {
    std::vector<BaseShader*> shaders;
    // Covers shaders that hang in materials, and those that visitShaders reaches from them.
    // Returning true keeps the visit going.
    for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
      for (BaseShader* first = material->GetFirstShader(); first; first = first->GetNext())
        Kestal::Nubrix::visitShaders(*first, [&](BaseShader& shader) {
          shaders.push_back(&shader);
          return true;
        });
    return pick(shaders);
  }
  // Records the undo before the change, since the host keeps the state it finds at that moment.
  // Insertions do it the other way round and record the node once it is in the document.
  template<class Change> void changeObject(Int32 undoType, Change change) {
    BaseObject* const object = pickObject();
    if (!object) return;
    document->AddUndo(undoType, object);
    change(*object);
  }
  // The usual way to change a single parameter. It records an undo entry per call, which is
  // harmless within the step that makeEdits has open.
  void set(BaseList2D& node, Int32 id, GeData const& value) {
    document->AddUndo(UNDOTYPE::CHANGE_SMALL, &node);
    node.SetParameter(DescID(id), value);
  }
  // The entry has to come first, while the node still exists in its place. Afterwards the caller's
  // pointer is dead.
  template<class Node> void remove(Node* node) {
    if (!node) return;
    document->AddUndo(UNDOTYPE::DELETEOBJ, node);
    BaseList2D::Free(node);
  }

  // The objects of a document, each after its depth.
  static std::vector<std::pair<int, Kestal::Nubrix::C4DNodeUuid>> listObjects(BaseDocument const& shown) {
    std::vector<std::pair<int, Kestal::Nubrix::C4DNodeUuid>> objects;
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> object(shown.GetFirstObject()); object; ++object) {
      // Order alone wouldn't tell a tree apart: A followed by B, and A with B as its child, both
      // list A, B. The depths are 0, 0 in one case and 0, 1 in the other.
      int depth = 0;
      for (BaseObject const* above = (*object)->GetUp(); above; above = above->GetUp()) ++depth;
      // Stores an id made from the node, because the pointers in the document and in its copy
      // differ.
      objects.emplace_back(depth, *object);
    }
    return objects;
  }
  void expectSameTree() {
    // Without the wait the copy could still lack the last edits. If no picture comes, the
    // comparisons are skipped.
    ASSERT_TRUE(waitForPicture());
    auto const session = Interface::getSession();
    // Held in a local until the end, as both checks read through it.
    auto const copy = session->interactiveHandler.accessCopy();
    EXPECT_TRUE(listObjects(*copy->document) == listObjects(*document));
    EXPECT_TRUE(Kestal::Nubrix::InteractiveDumps::isConsistent(*copy, session->frameData));
  }

 private:
  void move() {
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) { object.SetAbsPos(pickVector(200)); });
  }
  void turn() {
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) { object.SetAbsRot(pickVector(1)); });
  }
  void moveCamera() {
    BaseObject& camera = *document->GetFirstObject();
    document->AddUndo(UNDOTYPE::CHANGE_SMALL, &camera);
    // Adds to the present position where move replaces it, so repeated edits let the camera
    // wander.
    camera.SetAbsPos(camera.GetAbsPos() + pickVector(50));
  }
  void resize() {
    constexpr Int32 CUBE_SIZE = 1100;
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) {
      // Other objects get an undo entry and stay as they are. Just the first side varies, from 50
      // to 300, and the other two are set to 100.
      if (object.GetType() == Ocube) object.GetDataInstance()->SetVector(CUBE_SIZE, Vector(pick(50, 300), 100, 100));
    });
  }
  void hide() {
    // Draws from modes 0 to 2, so the edit can also undo an earlier hiding.
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) { object.SetRenderMode(pick(3)); });
  }
  void insert() {
    using namespace Kestal::Nubrix;
    constexpr Int32 TYPES[] = {Ocube,
                               Osphere,
                               Onull,
                               Olight,
                               Osky,
                               ObjectType::Light,
                               ObjectType::Sun,
                               ObjectType::Sky,
                               Ocamera,
                               NodeType::Hair,
                               ObjectType::Proxy,
                               ObjectType::VolumeGrid};
    // The types that read files must stay at the end of the list, and this number must follow
    // them. Without files the draw is from 12 - 2 = 10 types.
    constexpr int READERS = 2;  // the last ones
    int const count = int(std::size(TYPES)) - (withTimeAndFiles ? 0 : READERS);
    BaseObject* const object = BaseObject::Alloc(TYPES[pick(count)]);
    if (object->GetType() == ObjectType::VolumeGrid) showVolume(*object);
    if (object->GetType() == ObjectType::Proxy)
      object->GetDataInstance()->SetFilename(ProxyParameter::File, mProxyFile);
    // The link may come out empty if no object is left. The new hair can't grow on itself, as it
    // isn't in the document yet.
    if (object->GetType() == NodeType::Hair) object->GetDataInstance()->SetLink(HAIR_SURFACE, pickObject());
    object->SetAbsPos(pickVector(200));
    document->InsertObject(object, pick(2) ? pickObject() : nullptr, document->GetFirstObject());
    document->AddUndo(UNDOTYPE::NEWOBJ, object);
  }
  void remove() { remove(pickObject()); }
  void regroup() {
    BaseObject *const object = pickObject(), *const parent = pick(2) ? pickObject() : nullptr;
    // Walks up from the new parent. Meeting the object on the way means it would end up beneath
    // itself, and the tree would have a loop.
    for (BaseObject* above = parent; above; above = above->GetUp())
      if (above == object) return;
    if (!object) return;
    document->AddUndo(UNDOTYPE::HIERARCHY_PSR, object);
    // Taken out before the predecessor is searched, so that the object can't be found as its own
    // predecessor.
    object->Remove();
    BaseObject* predecessor = parent ? parent->GetDown() : document->GetFirstObject();
    for (int i = pick(4); predecessor && i > 0; --i) predecessor = predecessor->GetNext();
    // The search takes up to three steps and may run off the end. Under a parent that leaves no
    // predecessor; at the top level the camera steps in, so nothing gets in front of it.
    document->InsertObject(object, parent, predecessor ? predecessor : parent ? nullptr : document->GetFirstObject());
  }
  void paint() {
    if (BaseMaterial* const material = pickMaterial())
      set(*material, isHostMaterial(*material) ? HOST_COLOUR : COLOUR, GeData(pickColour()));
  }
  void assign() {
    BaseObject* const object = pickObject();
    auto* tag = object ? static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag)) : nullptr;
    // An existing tag is recorded before it changes, a new one after it is made. The material is
    // set after both, and may be null, which takes it off the object.
    if (tag)
      document->AddUndo(UNDOTYPE::CHANGE_SMALL, tag);
    else if (object && (tag = static_cast<TextureTag*>(object->MakeTag(NodeType::TextureTag))))
      document->AddUndo(UNDOTYPE::NEWOBJ, tag);
    if (tag) tag->SetMaterial(pickMaterial());
  }
  void changeTag() {
    constexpr Int32 TILE_WIDTH = 1002, PROJECTION = 1004;
    // May be any kind of tag, not just a texture tag. The ids are set on it regardless.
    BaseTag* const tag = pickTag();
    if (!tag) return;
    set(*tag, TextureTag::MaterialLink, GeData(pickMaterial()));
    set(*tag, TILE_WIDTH, GeData(pick(0.1, 2)));
    set(*tag, PROJECTION, GeData(pick(7)));
  }
  void moveTag() {
    BaseTag* const tag = pickTag();
    BaseObject* const object = pickObject();
    if (!tag || !object) return;
    document->AddUndo(UNDOTYPE::HIERARCHY_PSR, tag);
    // Out first, since the target may be the object that already holds the tag. GetFirstTag can
    // then no longer return the tag itself as the predecessor.
    tag->Remove();
    object->InsertTag(tag, pick(2) ? object->GetFirstTag() : nullptr);
  }
  void removeTag() { remove(pickTag()); }
  static bool isHostMaterial(BaseMaterial const& material) { return material.GetType() == NodeType::StandardMaterial; }
  void insertMaterial() {
    using namespace Kestal::Nubrix::MaterialType;
    // General stands there twice and so comes up in 2 of 11 draws.
    constexpr Int32 TYPES[] = {NodeType::StandardMaterial,
                               General,
                               General,
                               Physical,
                               Light,
                               Layered,
                               Volume,
                               RaySwitch,
                               ShadowCatcher,
                               Select,
                               Portal};
    BaseMaterial* const material = BaseMaterial::Alloc(TYPES[pick(int(std::size(TYPES)))]);
    document->InsertMaterial(material);
    document->AddUndo(UNDOTYPE::NEWOBJ, material);
  }
  void moveMaterial() {
    BaseMaterial* const material = pickMaterial();
    if (!material) return;
    document->AddUndo(UNDOTYPE::HIERARCHY_PSR, material);
    // The second pickMaterial below runs without this material in the list, so it can't be placed
    // after itself. A null from it means no predecessor.
    material->Remove();
    document->InsertMaterial(material, pickMaterial());
  }
  void removeMaterial() { remove(pickMaterial()); }
  void insertShader() {
    BaseMaterial* const material = pickMaterial();
    if (!material) return;
    BaseShader* const shader = BaseShader::Alloc(pick(2) ? NodeType::ColourShader : NodeType::CheckerboardShader);
    // Needs no undo entry, as the shader doesn't belong to the document yet.
    shader->SetParameter(DescID(SHADER_COLOUR), GeData(pickColour()));
    material->InsertShader(shader);
    document->AddUndo(UNDOTYPE::NEWOBJ, shader);
    // Links the shader once the material owns it. Shaders inserted earlier stay in the material,
    // even if no link leads to them now.
    setTexture(*material, *shader);
  }
  // Host materials keep their texture under another id than the renderer's own, as with the colour
  // in paint.
  void setTexture(BaseMaterial& material, BaseShader& shader) {
    set(material, isHostMaterial(material) ? HOST_TEXTURE : TEXTURE, GeData(&shader));
  }
  void changeShader() {
    if (BaseShader* const shader = pickShader()) set(*shader, SHADER_COLOUR, GeData(pickColour()));
  }
  void moveShader() {
    BaseShader* const shader = pickShader();
    BaseMaterial* const material = pickMaterial();
    if (!shader || !material) return;
    document->AddUndo(UNDOTYPE::HIERARCHY_PSR, shader);
    // As in moveTag, the shader leaves its place first so that it can't become its own predecessor
    // in the same material.
    shader->Remove();
    material->InsertShader(shader, pick(2) ? material->GetFirstShader() : nullptr);
    // In the other half of the cases links stay as they were, so one may lead to a shader that now
    // hangs in a different material.
    if (pick(2)) setTexture(*material, *shader);
  }
  void removeShader() { remove(pickShader()); }
  void changeLight() {
    namespace Own = Kestal::Nubrix::LightParameter;
    namespace Host = Kestal::Nubrix::HostLightParameter;
    BaseObject* const light = pickObject(Olight);
    if (!light) return;
    // Both kinds of light answer to Olight, but their parameters have different ids and scales.
    bool const isOwn = light->GetType() == Kestal::Nubrix::ObjectType::Light;
    switch (pick(4)) {
      case 0:
        // The renderer's light takes 50 to 150, the host's 0 to 2. The conditional operator
        // evaluates just one of the two draws.
        return set(*light, isOwn ? Own::Intensity : Host::Brightness, GeData(isOwn ? pick(50, 150) : pick(0, 2)));
      case 1:
        return set(*light, isOwn ? Own::Color : Host::Colour, GeData(pickColour()));
      case 2:
        // Gives 0 or 2 for the renderer's light, and 0 or 8 for the host's.
        return set(*light, isOwn ? Own::Kind : Host::Kind, GeData(isOwn ? 2 * pick(2) : 8 * pick(2)));
      case 3:
        return set(*light, ENABLED, GeData(pick(2)));
    }
  }
  // A cube that grows for a second.
  void saveProxy() {
    BaseDocument* source = ParseDocument(R"({ "cinema": 1, "fps": 25, "objects": [
      { "type": 5159, "keys": { "1100": [[0, [50, 50, 50]], [25, [150, 100, 100]]] } } ] })");
    AtomArray objects;
    objects.Append(source->GetFirstObject());
    Kestal::Nubrix::MeshExporter::ExportSettings settings;
    // At 25 frames per second this is the second in which the keys let the cube grow from 50 to
    // 150 units in width.
    settings.toFrame = 25;
    auto const file = Kestal::Nubrix::Io::IMeshFile::create(
        Kestal::Io::Path(Kestal::String::fromUtf8(mProxyFile.GetString().ToUtf8())));
    EXPECT_TRUE(file->write(Kestal::Nubrix::MeshExporter(*source, objects, settings, Matrix())));
    // The exporter works on the source by reference, so the document is freed after the file is
    // written.
    BaseDocument::Free(source);
  }
  void changeProxy() {
    namespace Id = Kestal::Nubrix::ProxyParameter;
    // Finds nothing until insert has added a proxy.
    BaseObject* const proxy = pickObject(Kestal::Nubrix::ObjectType::Proxy);
    if (!proxy) return;
    DescriptionCommand reload{DescID(Id::Reload)};
    switch (pick(5)) {
      case 0:
        return set(*proxy, Id::Display, GeData(pick(4)));
      case 1:
        // The range reaches below 0, so the animation may also run backwards.
        return set(*proxy, Id::AnimationSpeed, GeData(pick(-1, 2)));
      case 2:
        // Two of three draws name the file and one clears it, so a proxy can lose its mesh and get
        // it back later.
        return set(*proxy, Id::File, GeData(pick(3) ? mProxyFile : Filename()));
      case 3:
        return set(*proxy, ENABLED, GeData(pick(2)));
      case 4:
        // Sends the command of the reload button. Unlike the other cases it adds no undo entry
        // here.
        proxy->Message(NodeMessage::Command, &reload);
    }
  }
  // Three files of 2 units in size, which show nothing between the second and the last one.
  static void showVolume(BaseObject& volume) {
    constexpr char const* FILES[] = {"smoke", "ramp", "turned"};
    constexpr Int32 FRAMES[] = {0, 1, 20};
    BaseContainer files;
    // Id 0 holds the number of files. File i has its frame at 2 * i + 1 and its name at 2 * i + 2,
    // so the last one puts 20 at id 5 and its name at id 6.
    files.SetInt32(0, Int32(std::size(FILES)));
    for (int i = 0; i < int(std::size(FILES)); ++i) {
      // The path is relative to the working directory, so the tests have to be started from the
      // folder that holds "tests".
      std::string const name = std::string("tests/nubrixcore/fixtures/") + FILES[i] + ".vdb";
      files.SetInt32(2 * i + 1, FRAMES[i]);
      files.SetFilename(2 * i + 2, Filename(std::filesystem::absolute(name).c_str()));
    }
    volume.SetParameter(DescID(Kestal::Nubrix::VolumeGridParameter::Sequence), GeData(files));
    // Makes the 2 units of the files 160 in the scene, about as large as the objects around them.
    volume.SetRelScale({80, 80, 80});
  }
  void changeVolume() {
    namespace Id = Kestal::Nubrix::VolumeGridParameter;
    BaseObject* const volume = pickObject(Kestal::Nubrix::ObjectType::VolumeGrid);
    if (!volume) return;
    DescriptionCommand reload{DescID(Id::Reload)};
    switch (pick(7)) {
      case 0:
        return set(*volume, Id::Preview, GeData(pick(2)));
      case 1:
        return set(*volume, Id::AnimationSpeed, GeData(pick(0, 2)));
      case 2:
        return set(*volume, Id::UseNearestFile, GeData(pick(2)));
      case 3:
        return set(*volume, ENABLED, GeData(pick(2)));
      case 4:
        return set(*volume, Id::Scattering, GeData(pick(2)));
      case 5:
        return set(*volume, Id::AbsorptionGrid, GeData(pick(3)));
      case 6:
        volume->Message(NodeMessage::Command, &reload);
    }
  }
  void instantiate() {
    constexpr Int32 LINKED_OBJECT = 1001, MODE = 1002, RENDER_INSTANCE = 1;
    BaseObject* const instance = BaseObject::Alloc(Oinstance);
    // Half of the time it looks for another instance first, which builds chains of instances. If
    // there is none, any object will do.
    BaseObject* const other = pick(2) ? pickObject(Oinstance) : nullptr;
    // The link is set before the insertion, so the instance can't be drawn as its own source.
    instance->GetDataInstance()->SetLink(LINKED_OBJECT, other ? other : pickObject());
    instance->GetDataInstance()->SetInt32(MODE, RENDER_INSTANCE);
    instance->SetAbsPos(pickVector(200));
    document->InsertObject(instance, nullptr, document->GetFirstObject());
    document->AddUndo(UNDOTYPE::NEWOBJ, instance);
  }
  void generate() {
    constexpr Int32 TYPES[] = {Oarray, Osymmetry, Osubdivision, NodeType::Cloner};
    BaseObject* const generator = BaseObject::Alloc(TYPES[pick(int(std::size(TYPES)))]);
    generator->SetAbsPos(pickVector(200));
    BaseObject* const source = BaseObject::Alloc(pick(2) ? Ocube : Osphere);
    source->SetAbsPos(pickVector(100));
    // Turned: else faces of its copies lie in each other, and rounding chooses which one shows.
    source->SetAbsRot(pickVector(1));
    // The source goes in while the generator is still outside the document, so the one undo entry
    // for the generator covers both.
    source->InsertUnder(generator);
    document->InsertObject(generator, nullptr, document->GetFirstObject());
    document->AddUndo(UNDOTYPE::NEWOBJ, generator);
  }
  // Whatever a node offers
  void setAny(BaseList2D* node, std::span<Int32 const> leftOut = {}) {
    if (!node) return;
    auto const [id, value] = RandomParameters(mRandom, *document).choose(*node, leftOut);
    // No suitable parameter was found, and the node stays as it is.
    if (value.GetType() == DataType::None) return;
    // Prints the node's type and the first level of the parameter's id, which helps to narrow down
    // a failing seed.
    if (std::getenv("NUBRIX_SAY")) std::printf("%s %d\n", node->GetTypeName().ToUtf8().c_str(), int(id[0].id));
    document->UserSetParameter(node, id, value);
  }
  // One draw in five goes to the camera, which pickObject leaves out.
  void setObject() { setAny(pick(5) ? pickObject() : document->GetFirstObject()); }
  void setTag() { setAny(pickTag()); }
  void setMaterial() { setAny(pickMaterial()); }
  void setShader() { setAny(pickShader()); }
  void setSetting() {
    using namespace Kestal::Nubrix::RenderParameters;
    // A running render leaves these for the next one, or becomes another one on purpose.
    static constexpr Int32 LEFT_OUT[] = {
        // How long it goes on, and with which noise
        SamplesPerPass, PassLimit, TimeLimit, NoiseLimit, NoiseStopOff, LockSampling, Solver, AdaptiveSampling,
        PrepareOnAllProcessors, ClearFrameBuffer,
        // What only interactive renders do
        InteractivePassLimit, InteractivePathTracing, InteractiveMotionBlur, InteractiveNullObjects, InteractiveScale,
        InteractiveMotionCopy, InteractiveEveryPass,
        // All meshes, instances or materials would have to be made anew.
        DisplacementByScreenSize, DisplacementPixels, DisplacementInWorldSize, DisplacementWorldSize, AutoBump,
        GroupDisplacementMode, LightsInDisplayColour, UnsupportedAsDefault, DefaultsInWireColour, LegacyMedia,
        ShownComponent,
        // The camera is measured once.
        SensorFromCamera, SensorFromSettings, SensorWidth,
        // They belong to final pictures.
        DenoiseMode, DenoiseRadius, CachePrecompute, CausticPhotons, CausticIterations, CausticRadius, CausticSharpness,
        CausticTemporalBlend};
    setAny(RenderVP::find(document), LEFT_OUT);
  }
  // Frames 0 to 29 cover the sphere's keys nearly to their end, the growth of the proxy, and the
  // gap between the volume's second and third file. The time gets no undo entry.
  void changeTime() { document->SetTime(BaseTime(pick(30), document->GetFps())); }
  void changeSettings() {
    namespace Id = Kestal::Nubrix::RenderParameters;
    BaseVideoPost* const renderer = RenderVP::find(document);
    // One entry, taken before the first change, covers the three parameters.
    document->AddUndo(UNDOTYPE::CHANGE_SMALL, renderer);
    renderer->SetParameter(DescID(Id::OverrideOn), GeData(pick(2)));
    renderer->SetParameter(DescID(Id::OverrideMaterial), GeData(pickMaterial()));
    renderer->SetParameter(DescID(Id::MaxRayDepth), GeData(pick(1, 5)));
  }

  static constexpr Int32 ENABLED = 906, COLOUR = 4300, TEXTURE = 4301, HOST_COLOUR = 2100, HOST_TEXTURE = 8000,
                         SHADER_COLOUR = 1000, HAIR_SURFACE = 990004;
  // The standard fixes the numbers of this generator for a given seed, so whole-number draws
  // repeat everywhere.
  std::mt19937 mRandom{1};
  // The folder comes from a base class and is thus ready when this member is initialised.
  Filename const mProxyFile = Filename((folder / "grows.nbgeo").c_str());
};
