#include "Documents.h"

#include "Geometry.h"
#include "Parameters.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/NodeCore.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"

using namespace Kestal::Nubrix;

namespace {

// These come more often than others: without meshes, instances and lights there is little to go wrong.
constexpr Int32 FREQUENT_OBJECTS[] = {Opolygon,         Opolygon,          Ocube,           Oinstance,
                                      NodeType::Cloner, ObjectType::Light, ObjectType::Sun, ObjectType::Sky};

// Half of the nodes are of the given type, the others of any type of its family.
BaseList2D* allocate(Dice& dice, Int32 type, Int32 family) {
  return BaseList2D::Alloc(dice.chance(0.5) ? type : dice.pick(NodeCore::TypesOf(family)));
}

class Builder {
 public:
  Builder(Dice& dice, std::vector<Filename> const& files) : mDice(dice), mFiles(files) {}

  BaseDocument* build() {
    for (Int32 count = 1 + mDice.roll(5); count > 0; --count) addMaterial();
    for (Int32 count = 1 + mDice.roll(12); count > 0; --count) addObject();
    if (mDice.chance(0.9)) addFixed(ObjectType::Light, {-100, 300, -300});
    if (mDice.chance(0.7)) addFixed(Ocamera, {0, 0, -600});
    addRenderSettings();

    // Parameters come last, when all nodes are there to be linked. Shaders that they get are given theirs in turn.
    Parameters parameters(mDice, mNodes, mFiles);
    for (std::size_t i = 0; i < mNodes.size(); ++i) parameters.change(*mNodes[i]);
    limitRender(*mDocument);
    return mDocument;
  }

 private:
  template<class Node> Node* keep(BaseList2D* node) {
    if (node) mNodes.push_back(node);
    return static_cast<Node*>(node);
  }

  void addMaterial() {
    auto* const material = keep<BaseMaterial>(allocate(mDice, MaterialType::General, NodeType::Material));
    if (!material) return;
    mDocument->InsertMaterial(material);
    mMaterials.push_back(material);
  }

  void addObject() {
    Int32 const type =
        mDice.chance(0.6) ? mDice.pick(FREQUENT_OBJECTS) : mDice.pick(NodeCore::TypesOf(NodeType::Object));
    auto* const object = keep<BaseObject>(BaseList2D::Alloc(type));
    if (!object) return;
    mDocument->InsertObject(object, !mObjects.empty() && mDice.chance(0.4) ? mDice.pick(mObjects) : nullptr, nullptr);
    mObjects.push_back(object);
    fillGeometry(mDice, *object);
    place(*object);
    for (Int32 count = mDice.roll(4); count > 0; --count) addTag(*object);
  }

  void addTag(BaseObject& object) {
    auto* const tag = keep<BaseTag>(allocate(mDice, NodeType::TextureTag, NodeType::Tag));
    if (!tag) return;
    object.InsertTag(tag);
    fillTag(mDice, *tag, object);
    if (auto* texture = dynamic_cast<TextureTag*>(tag); texture && !mMaterials.empty())
      texture->SetMaterial(mDice.pick(mMaterials));
  }

  void place(BaseObject& object) {
    bool const isWild = mDice.isWild() && mDice.chance(0.1);
    object.SetRelPos(isWild ? mDice.vector() : mDice.within(200));
    if (mDice.chance(0.4)) object.SetRelRot(isWild ? mDice.vector() : mDice.within(4));
    Vector const scales[] = {{-1, 1, 1}, {0, 1, 1}, {}, mDice.within(2), mDice.vector()};
    if (mDice.chance(0.3)) object.SetRelScale(scales[mDice.roll(mDice.isWild() ? 5 : 4)]);
  }

  void addFixed(Int32 type, Vector const& position) {
    BaseObject* const object = BaseObject::Alloc(type);
    mDocument->InsertObject(object, nullptr, nullptr);
    object->SetRelPos(position);
    if (mDice.chance(0.2)) mNodes.push_back(object);
  }

  void addRenderSettings() {
    RenderData* const data = mDocument->GetFirstRenderData();
    mDocument->SetActiveRenderData(data);
    if (mDice.chance(0.3)) mNodes.push_back(data);
    BaseVideoPost* const renderer = BaseVideoPost::Alloc(VideoPostType::Renderer);
    data->InsertVideoPost(renderer);
    if (mDice.chance(0.4)) mNodes.push_back(renderer);
    for (Int32 count = mDice.roll(3); count > 0; --count)
      if (auto* post = keep<BaseVideoPost>(BaseList2D::Alloc(mDice.pick(NodeCore::TypesOf(NodeType::VideoPost)))))
        data->InsertVideoPost(post);
    for (Int32 count = mDice.roll(3); count > 0; --count)
      data->InsertMultipass(keep<MultipassEntry>(MultipassEntry::Alloc()));
  }

  Dice& mDice;
  std::vector<Filename> const& mFiles;
  BaseDocument* const mDocument = BaseDocument::Alloc();
  std::vector<BaseList2D*> mNodes;
  std::vector<BaseMaterial*> mMaterials;
  std::vector<BaseObject*> mObjects;
};

}

BaseDocument* makeDocument(Dice& dice, std::vector<Filename> const& files) { return Builder(dice, files).build(); }

void limitRender(BaseDocument& document) {
  constexpr Int32 WIDTH = 5008, HEIGHT = 5009, FRAMES = 5016, FRAME_STEP = 5081, SAVE_IMAGE = 5076, SAVE_PASSES = 5200;
  RenderData* const data = document.GetActiveRenderData();
  BaseContainer& settings = *data->GetDataInstance();
  settings.SetInt32(RDATA_RENDERENGINE, VideoPostType::Renderer);
  settings.SetInt32(WIDTH, STORM_WIDTH);
  settings.SetInt32(HEIGHT, STORM_HEIGHT);
  settings.SetInt32(FRAMES, 1);
  settings.SetInt32(FRAME_STEP, 1);
  settings.SetBool(SAVE_IMAGE, false);
  settings.SetBool(SAVE_PASSES, false);
  for (BaseVideoPost* post = data->GetFirstVideoPost(); post; post = post->GetNext()) {
    if (post->GetType() != VideoPostType::Renderer) continue;
    post->GetDataInstance()->SetInt32(RenderParameters::PassLimit, 1);
    post->GetDataInstance()->SetInt32(RenderParameters::SamplesPerPass, 1);
  }
}
