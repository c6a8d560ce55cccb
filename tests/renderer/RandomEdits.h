#pragma once

#include <random>

#include "InteractiveTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseTag.h"
#include "renderer/RenderParameters.h"
#include "renderer/newir/InteractiveDumps.h"
#include "utils/NodeUtils.h"

// Edits a document at random, as the user does; the same ones for the same seed (NUBRIX_SEED=2). NUBRIX_EDIT="paint"
// makes only these.
class RandomEdits : public InteractiveTest {
 protected:
  // Every edit has a place there.
  static constexpr char OBJECTS[] = R"(
      { "type": 5103, "id": "cam", "name": "camera", "pos": [0, 100, -700], "rot": [0, -0.15, 0] },
      { "type": 1032104, "pos": [0, 400, -600], "rot": [0, -0.6, 0], "params": { "6125": 100 } },
      { "type": 5140, "children": [
        { "type": 5159, "pos": [-120, 0, 0], "tags": [{ "type": 5616, "material": "red" }] },
        { "type": 5160, "pos": [120, 0, 0], "keys": { "903": [[0, [120, 0, 0]], [30, [120, 90, 0]]] } }] },
      { "type": 5140 }, { "type": 5168, "pos": [0, -100, 0], "tags": [{ "type": 5616, "material": "grey" }] })";
  static constexpr char MATERIALS[] = R"({ "type": 1032100, "id": "red", "params": { "4300": [0.8, 0.1, 0.1] } },
                                  { "type": 1032100, "id": "grey", "params": { "4300": [0.4, 0.4, 0.4] } })";

  void SetUp() override {
    InteractiveTest::SetUp();
    if (char const* const seed = std::getenv("NUBRIX_SEED")) mRandom.seed(unsigned(std::atoi(seed)));
  }

  // One undo step of one to three edits; says which.
  std::string makeEdits() {
    struct Edit {
      char const* name;
      void (RandomEdits::*make)();
    };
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
        {"insert material", &RandomEdits::insertMaterial},
        {"remove material", &RandomEdits::removeMaterial},
        {"instantiate", &RandomEdits::instantiate},
        {"generate", &RandomEdits::generate},
        {"change time", &RandomEdits::changeTime},
        {"change settings", &RandomEdits::changeSettings},
    };
    char const* const wanted = std::getenv("NUBRIX_EDIT");
    std::vector<Edit> edits;
    for (Edit const& edit : EDITS)
      if (!wanted || std::string(wanted) == edit.name) edits.push_back(edit);
    if (edits.empty()) throw std::runtime_error("There is no such edit.");
    std::string made;
    document->StartUndo();
    for (int count = 1 + pick(3); count > 0; --count) {
      Edit const& edit = edits[size_t(pick(int(edits.size())))];
      made += std::string(made.empty() ? "" : ", ") + edit.name;
      (this->*edit.make)();
    }
    document->EndUndo();
    return made;
  }

  int pick(int count) { return int(mRandom() % unsigned(count)); }
  double pick(double low, double high) { return std::uniform_real_distribution<double>(low, high)(mRandom); }
  Vector pickVector(double size) { return {pick(-size, size), pick(-size, size), pick(-size, size)}; }

  // Any object but the camera, which stands first.
  BaseObject* pickObject() {
    std::vector<BaseObject*> objects;
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> object(document->GetFirstObject()->GetNext()); object;
         ++object)
      objects.push_back(*object);
    return objects.empty() ? nullptr : objects[size_t(pick(int(objects.size())))];
  }
  BaseMaterial* pickMaterial() {
    BaseMaterial* material = document->GetFirstMaterial();
    for (int i = pick(3); material && i > 0; --i) material = material->GetNext();
    return material;
  }
  template<class Change> void changeObject(Int32 undoType, Change change) {
    BaseObject* const object = pickObject();
    if (!object) return;
    document->AddUndo(undoType, object);
    change(*object);
  }

  // The objects of a document, each after its depth.
  static std::vector<std::pair<int, Kestal::Nubrix::C4DNodeUuid>> listObjects(BaseDocument const& shown) {
    std::vector<std::pair<int, Kestal::Nubrix::C4DNodeUuid>> objects;
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> object(shown.GetFirstObject()); object; ++object) {
      int depth = 0;
      for (BaseObject const* above = (*object)->GetUp(); above; above = above->GetUp()) ++depth;
      objects.emplace_back(depth, *object);
    }
    return objects;
  }
  void expectSameTree() {
    ASSERT_TRUE(waitForPicture());
    auto const session = Interface::getSession();
    auto const copy = session->interactiveHandler.accessCopy();
    EXPECT_TRUE(listObjects(*copy->document) == listObjects(*document));
    EXPECT_TRUE(Kestal::Nubrix::InteractiveDumps::isConsistent(*copy, session->frameData));
  }

 private:
  void move() {
    changeObject(UNDOTYPE::HIERARCHY_PSR, [&](BaseObject& object) { object.SetAbsPos(pickVector(200)); });
  }
  void turn() {
    changeObject(UNDOTYPE::HIERARCHY_PSR, [&](BaseObject& object) { object.SetAbsRot(pickVector(1)); });
  }
  void moveCamera() {
    BaseObject& camera = *document->GetFirstObject();
    document->AddUndo(UNDOTYPE::HIERARCHY_PSR, &camera);
    camera.SetAbsPos(camera.GetAbsPos() + pickVector(50));
  }
  void resize() {
    constexpr Int32 CUBE_SIZE = 1100;
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) {
      if (object.GetType() == Ocube) object.GetDataInstance()->SetVector(CUBE_SIZE, Vector(pick(50, 300), 100, 100));
    });
  }
  void hide() {
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) { object.SetRenderMode(pick(3)); });
  }
  void insert() {
    constexpr Int32 TYPES[] = {Ocube, Osphere, Onull, Olight};
    BaseObject* const object = BaseObject::Alloc(TYPES[pick(int(std::size(TYPES)))]);
    object->SetAbsPos(pickVector(200));
    document->InsertObject(object, pick(2) ? pickObject() : nullptr, document->GetFirstObject());
    document->AddUndo(UNDOTYPE::NEWOBJ, object);
  }
  void remove() {
    BaseObject* object = pickObject();
    if (!object) return;
    document->AddUndo(UNDOTYPE::DELETEOBJ, object);
    BaseObject::Free(object);
  }
  void regroup() {
    BaseObject *const object = pickObject(), *const parent = pick(2) ? pickObject() : nullptr;
    for (BaseObject* above = parent; above; above = above->GetUp())
      if (above == object) return;
    if (!object) return;
    document->AddUndo(UNDOTYPE::HIERARCHY_PSR, object);
    object->Remove();
    BaseObject* predecessor = parent ? parent->GetDown() : document->GetFirstObject();
    for (int i = pick(4); predecessor && i > 0; --i) predecessor = predecessor->GetNext();
    document->InsertObject(object, parent, predecessor ? predecessor : parent ? nullptr : document->GetFirstObject());
  }
  void paint() {
    constexpr Int32 COLOUR = 4300;
    BaseMaterial* const material = pickMaterial();
    if (!material) return;
    document->AddUndo(UNDOTYPE::CHANGE_SMALL, material);
    material->SetParameter(DescID(COLOUR), GeData(Vector(pick(0, 1), pick(0, 1), pick(0, 1))));
  }
  void assign() {
    changeObject(UNDOTYPE::CHANGE_SMALL, [&](BaseObject& object) {
      if (auto* const tag = static_cast<TextureTag*>(object.MakeTag(NodeType::TextureTag)))
        tag->SetMaterial(pickMaterial());
    });
  }
  void insertMaterial() {
    BaseMaterial* const material = BaseMaterial::Alloc(Kestal::Nubrix::MaterialType::General);
    document->InsertMaterial(material);
    document->AddUndo(UNDOTYPE::NEWOBJ, material);
  }
  void removeMaterial() {
    BaseMaterial* material = pickMaterial();
    if (!material) return;
    document->AddUndo(UNDOTYPE::DELETEOBJ, material);
    BaseMaterial::Free(material);
  }
  void instantiate() {
    constexpr Int32 LINKED_OBJECT = 1001, MODE = 1002, RENDER_INSTANCE = 1;
    BaseObject* const instance = BaseObject::Alloc(Oinstance);
    instance->GetDataInstance()->SetLink(LINKED_OBJECT, pickObject());
    instance->GetDataInstance()->SetInt32(MODE, RENDER_INSTANCE);
    instance->SetAbsPos(pickVector(200));
    document->InsertObject(instance, nullptr, document->GetFirstObject());
    document->AddUndo(UNDOTYPE::NEWOBJ, instance);
  }
  void generate() {
    BaseObject* const array = BaseObject::Alloc(Oarray);
    array->SetAbsPos(pickVector(200));
    BaseObject::Alloc(pick(2) ? Ocube : Osphere)->InsertUnder(array);
    document->InsertObject(array, nullptr, document->GetFirstObject());
    document->AddUndo(UNDOTYPE::NEWOBJ, array);
  }
  void changeTime() { document->SetTime(BaseTime(pick(30), document->GetFps())); }
  void changeSettings() {
    namespace Id = Kestal::Nubrix::RenderParameters;
    BaseVideoPost* const renderer = RenderVP::find(document);
    document->AddUndo(UNDOTYPE::CHANGE_SMALL, renderer);
    renderer->SetParameter(DescID(Id::OverrideOn), GeData(pick(2)));
    renderer->SetParameter(DescID(Id::OverrideMaterial), GeData(pickMaterial()));
    renderer->SetParameter(DescID(Id::MaxRayDepth), GeData(pick(1, 5)));
  }

  std::mt19937 mRandom{1};
};
