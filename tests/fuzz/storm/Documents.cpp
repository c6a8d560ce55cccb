/*
 * Builds random scenes from a Dice, changes how they use files, and caps what would make them slow
 * to render. makeDocument hands the work to a Builder, which adds materials first, then objects
 * with their tags, then render settings and passes. On the way it gathers in mNodes the nodes
 * whose parameters are changed at the end. The limits follow after that, since a random parameter
 * could undo them. All choices come from the one Dice, so the order of the steps is part of what a
 * seed repeats.
 */
#include "Documents.h"

#include <algorithm>
#include <span>

#include "Geometry.h"
#include "Parameters.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/NodeCore.h"
#include "exchange/proxy/ProxyParameters.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"

using namespace Kestal::Nubrix;

namespace {

// These come more often than others: without meshes, instances and lights there is little to go wrong.
constexpr Int32 FREQUENT_OBJECTS[] = {Opolygon,
                                      Opolygon,
                                      Ocube,
                                      Oinstance,
                                      NodeType::Cloner,
                                      ObjectType::Light,
                                      ObjectType::Sun,
                                      ObjectType::Sky,
                                      ObjectType::Proxy,
                                      ObjectType::VolumeGrid,
                                      Osky,
                                      NodeType::Hair};
// A type that stands twice is picked twice as often: here General has two chances in three.
constexpr Int32 FREQUENT_MATERIALS[] = {MaterialType::General, MaterialType::General, NodeType::HairMaterial};
constexpr Int32 FREQUENT_TAGS[] = {NodeType::TextureTag, NodeType::TextureTag, TagType::Compositing};

// Those of documents made for other renderers
constexpr Int32 FOREIGN_OBJECTS[] = {Ocube, Olight, Olight, Ocamera, Osky};
constexpr Int32 FOREIGN_MATERIALS[] = {NodeType::StandardMaterial,     NodeType::HairMaterial,
                                       NodeType::TarvStandardMaterial, NodeType::TarvAdvancedMaterial,
                                       NodeType::TarvTwoSidedMaterial, NodeType::TarvDisplacementMaterial};

// Tags that mean something only on these objects.
constexpr struct {
  // addSpecialTags tries each row by itself, so an object that stands in several rows can get
  // several of these tags.
  Int32 object, tag;
} SPECIAL_TAGS[] = {{Ocamera, TagType::Camera},
                    {Osky, TagType::Sky},
                    {Olight, NodeType::SunTag},
                    {Olight, NodeType::TarvLightTag},
                    {Olight, NodeType::TarvCompositingTag},
                    {Ocamera, NodeType::TarvCameraTag},
                    {ObjectType::Sun, NodeType::SunTag},
                    {NodeType::Hair, NodeType::HairMaterialTag}};

// Half of the nodes are of a frequent type, the others of any type of the family.
using Types = std::span<Int32 const>;
// This holds for foreign documents too: their second half comes from the whole family, not from
// the foreign lists. The callers check the result for null before they use it.
BaseList2D* allocate(Dice& dice, Types frequent, Int32 family) {
  return BaseList2D::Alloc(dice.chance(0.5) ? dice.pick(frequent) : dice.pick(NodeCore::TypesOf(family)));
}

// Fills one document, which it neither owns nor frees: build hands it to the caller. It serves for
// a single build, as the document is made along with the Builder and a second call would add to
// the same one.
class Builder {
 public:
  Builder(Dice& dice, std::vector<Filename> const& files, bool isForeign)
      : mDice(dice), mFiles(files), mIsForeign(isForeign) {}

  BaseDocument* build() {
    // Many nodes are converted in parallel.
    for (Int32 count = 1 + mDice.roll(mIsForeign ? 20 : 5); count > 0; --count) addMaterial();
    for (Int32 count = 1 + mDice.roll(mIsForeign ? 20 : 12); count > 0; --count) addObject();
    // These objects do not enter mNodes, so they keep the files and the scale they get here,
    // whatever the parameters do to others.
    if (mDice.chance(0.1)) insertFromFiles(mDice, *mDocument, mFiles);
    if (mDice.chance(0.9)) addFixed(ObjectType::Light, {-100, 300, -300});
    if (mDice.chance(0.7)) mDocument->GetRenderBaseDraw()->UseCamera(addFixed(Ocamera, {0, 0, -600}));
    addRenderSettings();
    addPasses();

    // Parameters come last, when all nodes are there to be linked. Shaders that they get are given theirs in turn.
    Parameters parameters(mDice, mNodes, mFiles);
    // The size is read anew in each round and nodes are reached by index, so a node appended to
    // mNodes during the loop gets its turn, and the vector may move its storage meanwhile.
    for (std::size_t i = 0; i < mNodes.size(); ++i) parameters.change(*mNodes[i]);
    // Both limits must stay behind the loop above, which may have raised the very values they cap.
    limitHair(*mDocument);
    limitRender(*mDocument);
    return mDocument;
  }

 private:
  // Lists the node for the change of parameters and passes null through. The cast is unchecked:
  // the caller must name a class that fits the family it allocated from. A node listed here has to
  // live until build is done.
  template<class Node> Node* keep(BaseList2D* node) {
    if (node) mNodes.push_back(node);
    return static_cast<Node*>(node);
  }

  void addMaterial() {
    auto* const material = keep<BaseMaterial>(
        allocate(mDice, mIsForeign ? Types(FOREIGN_MATERIALS) : Types(FREQUENT_MATERIALS), NodeType::Material));
    if (!material) return;
    mDocument->InsertMaterial(material);
    mMaterials.push_back(material);
  }

  void addObject() {
    auto* const object = keep<BaseObject>(
        allocate(mDice, mIsForeign ? Types(FOREIGN_OBJECTS) : Types(FREQUENT_OBJECTS), NodeType::Object));
    if (!object) return;
    // The parent is one of the objects added before, and this one joins mObjects only afterwards,
    // so no object can end up below itself. The first always stands at the top.
    mDocument->InsertObject(object, !mObjects.empty() && mDice.chance(0.4) ? mDice.pick(mObjects) : nullptr, nullptr);
    mObjects.push_back(object);
    // Geometry comes before the tags, because fillTag is handed the object and should find it
    // filled. place comes after giveFiles and may replace the scale set there.
    fillGeometry(mDice, *object);
    giveFiles(mDice, *object, mFiles);
    place(*object);
    if (mDice.chance(0.4)) move(*object);
    for (Int32 count = mDice.roll(4); count > 0; --count)
      addTag(*object, allocate(mDice, FREQUENT_TAGS, NodeType::Tag));
    addSpecialTags(*object);
  }

  void addSpecialTags(BaseObject& object) {
    for (auto const& [owner, tag] : SPECIAL_TAGS)
      if (object.GetType() == owner && mDice.chance(0.6)) addTag(object, BaseList2D::Alloc(tag));
  }

  void addTag(BaseObject& object, BaseList2D* node) {
    // Proxies take their tags away when they have no material any more.
    bool const mayGo = object.GetType() == ObjectType::Proxy;
    // mNodes holds plain pointers that are followed only at the end of build. A tag that its proxy
    // has removed by then would leave a dangling one, so tags of proxies are not listed.
    auto* const tag = mayGo ? static_cast<BaseTag*>(node) : keep<BaseTag>(node);
    if (!tag) return;
    object.InsertTag(tag);
    fillTag(mDice, *tag, object);
    if (auto* texture = dynamic_cast<TextureTag*>(tag); texture && !mMaterials.empty())
      texture->SetMaterial(mDice.pick(mMaterials));
    constexpr Int32 KIND = 1095, KINDS = 6, SHAPE = 1009, SHAPES = 4;
    if (tag->GetType() != NodeType::TarvLightTag) return;
    // roll leaves out its count, so KIND becomes 0 to 5 and SHAPE 0 to 3.
    tag->GetDataInstance()->SetInt32(KIND, mDice.roll(KINDS));
    tag->GetDataInstance()->SetInt32(SHAPE, mDice.roll(SHAPES));
  }

  void place(BaseObject& object) {
    // Even in a wild document only one object in ten is placed wildly, or hardly anything would be
    // left in view.
    bool const isWild = mDice.isWild() && mDice.chance(0.1);
    object.SetRelPos(isWild ? mDice.vector() : mDice.within(200));
    if (mDice.chance(0.4)) object.SetRelRot(isWild ? mDice.vector() : mDice.within(4));
    // All five are made before one is chosen, so the random ones use up draws even when no scale
    // is set. The last may hold any number, infinities included, and only wild documents can roll
    // it.
    Vector const scales[] = {{-1, 1, 1}, {0, 1, 1}, {}, mDice.within(2), mDice.vector()};
    if (mDice.chance(0.3)) object.SetRelScale(scales[mDice.roll(mDice.isWild() ? 5 : 4)]);
  }

  // Around the frame that is rendered, so that the shutter sees it.
  void move(BaseObject& object) {
    constexpr Int32 POSITION = 903, ROTATION = 904, SCALE = 905;
    for (Int32 const id : {POSITION, ROTATION, SCALE}) {
      // Four tracks in ten are left out. The others get up to four keys, from frame -1 to frame 2,
      // each with a chance of 0.7, so a track may also have gaps or no key at all.
      if (mDice.chance(0.4)) continue;
      for (Int32 frame = -1; frame <= 2; ++frame) {
        // Scales stay between 0.5 and 1.5 on each axis. Only the one key in ten that takes a free
        // vector below can leave these ranges.
        Vector const value = id == SCALE ? Vector(1, 1, 1) + mDice.within(0.5) : mDice.within(id == POSITION ? 200 : 2);
        if (mDice.chance(0.7))
          object.SetKey(DescID(id), BaseTime(frame, 30), mDice.chance(0.9) ? value : mDice.vector());
      }
    }
  }

  // Gives a document something to see or to see by, at a known place. Four times in five the
  // object stays out of mNodes and keeps its other parameters as allocated.
  BaseObject* addFixed(Int32 type, Vector const& position) {
    BaseObject* const object = BaseObject::Alloc(type);
    mDocument->InsertObject(object, nullptr, nullptr);
    object->SetRelPos(position);
    addSpecialTags(*object);
    if (mDice.chance(0.3)) move(*object);
    if (mDice.chance(0.2)) mNodes.push_back(object);
    return object;
  }

  void addRenderSettings() {
    RenderData* const data = mDocument->GetFirstRenderData();
    // limitRender works on the active settings, so these must be made active before build reaches
    // it.
    mDocument->SetActiveRenderData(data);
    if (mDice.chance(0.3)) mNodes.push_back(data);
    BaseVideoPost* const renderer = BaseVideoPost::Alloc(VideoPostType::Renderer);
    data->InsertVideoPost(renderer);
    if (mDice.chance(0.4)) mNodes.push_back(renderer);
    // Set before the parameters change, which may still override them when the renderer is in
    // mNodes.
    for (Int32 const blur : {RenderParameters::CameraBlur, RenderParameters::ObjectBlur})
      renderer->GetDataInstance()->SetBool(blur, mDice.chance(0.5));
    renderer->GetDataInstance()->SetBool(RenderParameters::ConvertForeignNodes, mDice.chance(0.5));
    for (Int32 count = mDice.roll(3); count > 0; --count)
      if (auto* post = keep<BaseVideoPost>(BaseList2D::Alloc(mDice.pick(NodeCore::TypesOf(NodeType::VideoPost)))))
        data->InsertVideoPost(post);

    // The renderer's passes reach the picture by these two entries, and by no others.
    constexpr Int32 TYPE = 1000, ENTRIES[] = {1, 12};
    bool const showsPasses = mDice.chance(0.6);
    for (Int32 const type : ENTRIES) {
      // These entries are not put in mNodes, so the change of parameters does not reach their
      // type. The random entries further down are, and come only when these two are absent.
      MultipassEntry* const entry = showsPasses ? MultipassEntry::Alloc() : nullptr;
      if (!entry) break;
      entry->GetDataInstance()->SetInt32(TYPE, type);
      data->InsertMultipass(entry);
    }
    for (Int32 count = showsPasses ? 0 : mDice.roll(3); count > 0; --count)
      data->InsertMultipass(keep<MultipassEntry>(MultipassEntry::Alloc()));
  }

  // The renderer's own list, some of it in folders.
  void addPasses() {
    constexpr Int32 ENABLED = 10000, TYPE = 10101, TYPES = 34, FOLDER = 999;
    BaseList2D* const hook = mDocument->FindSceneHook(HiddenType::PassesHook);
    RetrievePrivateData list;
    // The hook answers the message by filling in its list. Without a hook, an answer or a list
    // there is nowhere to put passes.
    if (!hook || !hook->Message(NodeMessage::PrivateData, &list) || !list.data) return;
    hook->GetDataInstance()->SetBool(ENABLED, mDice.chance(0.8));
    BaseList2D* folder = nullptr;
    for (Int32 count = mDice.roll(10); count > 0; --count) {
      auto* const pass = keep<BaseList2D>(BaseList2D::Alloc(HiddenType::Pass));
      if (!pass) return;
      // A folder may itself land in the one before it, so folders can nest. `folder` moves on only
      // after the new pass has its place, so none is inserted into itself.
      if (folder && mDice.chance(0.5))
        pass->InsertAsLastChild(folder);
      else
        static_cast<GeListHead*>(list.data)->InsertLast(pass);
      bool const isFolder = mDice.chance(0.15);
      pass->SetParameter(DescID(TYPE), isFolder ? FOLDER : mDice.roll(TYPES));
      if (isFolder) folder = pass;
    }
  }

  Dice& mDice;
  std::vector<Filename> const& mFiles;
  bool const mIsForeign;
  BaseDocument* const mDocument = BaseDocument::Alloc();
  // Plain pointers, here and in the two lists below; inserting a node is what gives it to the
  // document.
  std::vector<BaseList2D*> mNodes;
  std::vector<BaseMaterial*> mMaterials;
  std::vector<BaseObject*> mObjects;
};

}

BaseDocument* makeDocument(Dice& dice, std::vector<Filename> const& files, bool isForeign) {
  return Builder(dice, files, isForeign).build();
}

// A volume gets a few files in any order. Some are none of theirs.
void giveFiles(Dice& dice, BaseObject& object, std::vector<Filename> const& files) {
  bool const isProxy = object.GetType() == ObjectType::Proxy;
  if (!isProxy && object.GetType() != ObjectType::VolumeGrid) return;
  std::vector<Filename> choices;
  if (isProxy) choices.push_back(STORM_MESH);
  for (Filename const& file : files) {
    bool const isMesh = file.GetString().ToUtf8().find("/MeshFile/") != std::string::npos;
    // The dice are asked only about files of the wrong kind, so a seed repeats its document only
    // with the same files in the same order.
    if ((isProxy ? isMesh : file.GetSuffix() == "vdb") || dice.chance(0.01)) choices.push_back(file);
  }
  // Happens to volumes only, as a proxy always has STORM_MESH to choose.
  if (choices.empty()) return;
  if (dice.chance(0.8)) object.SetRelScale({80, 80, 80});  // the files' contents are small
  if (isProxy) {
    object.SetParameter(DescID(ProxyParameter::File), GeData(dice.pick(choices)));
    return;
  }
  BaseContainer sequence;
  Int32 const count = dice.roll(5);
  // Entry 0 holds the count, then each file takes two: a number at 2i + 1 and its name at 2i + 2.
  // Two files thus fill 1 to 4. A count of 0 leaves an empty sequence.
  sequence.SetInt32(0, count);
  for (Int32 i = 0; i < count; ++i) {
    // Numbers may repeat or run backwards: the first is 0 to 2 and the second 1 to 3, so 2 can be
    // followed by 1.
    sequence.SetInt32(2 * i + 1, i + dice.roll(3));
    sequence.SetFilename(2 * i + 2, dice.pick(choices));
  }
  object.SetParameter(DescID(VolumeGridParameter::Sequence), GeData(sequence));
}

void insertFromFiles(Dice& dice, BaseDocument& document, std::vector<Filename> const& files) {
  constexpr Int32 MOST = 100;
  for (Int32 count = 1 + dice.roll(MOST); count > 0; --count) {
    BaseObject* const object = BaseObject::Alloc(dice.chance(0.5) ? ObjectType::Proxy : ObjectType::VolumeGrid);
    document.InsertObject(object, nullptr, nullptr);
    object->SetRelPos(dice.within(300));
    giveFiles(dice, *object, files);
  }
}

void useFiles(Dice& dice, BaseDocument& document) {
  // Decided once for the whole document, then again for each object: where reloads holds, about
  // half of the objects reload.
  bool const reloads = dice.chance(0.5), switches = dice.chance(0.5);
  std::vector<BaseObject*> objects;
  // Gathers the objects first and changes them afterwards, so that nothing a reload does to the
  // tree can disturb the walk.
  NodeCore::Walk(&document.GetList(NodeType::Object), [&](BaseList2D& node) {
    if (node.GetType() == ObjectType::Proxy || node.GetType() == ObjectType::VolumeGrid)
      objects.push_back(static_cast<BaseObject*>(&node));
    return true;
  });
  for (BaseObject* const object : objects) {
    bool const isProxy = object->GetType() == ObjectType::Proxy;
    DescriptionCommand reload{DescID(isProxy ? ProxyParameter::Reload : VolumeGridParameter::Reload)};
    if (reloads && dice.chance(0.5)) object->Message(NodeMessage::Command, &reload);
    if (switches && dice.chance(0.5)) object->SetDeformMode(!object->GetDeformMode());
  }
  if (dice.chance(0.7)) document.SetTime(BaseTime(dice.roll(10), 30));
}

void limitHair(BaseDocument& document) {
  // static, because std::min takes MOST by reference, and the lambda, which captures nothing,
  // could not otherwise use it so.
  static constexpr Int32 COUNT = 990001, SEGMENTS = 990002, MOST = 1000;
  NodeCore::Walk(&document.GetList(NodeType::Object), [](BaseList2D& node) {
    if (node.GetType() != NodeType::Hair) return true;
    BaseContainer& hair = *node.GetDataInstance();
    // Caps from above only: 65536 becomes 1000, while 12 or -1 stays.
    for (Int32 const id : {COUNT, SEGMENTS}) hair.SetInt32(id, std::min(hair.GetInt32(id), MOST));
    return true;
  });
}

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
  // Goes on after the first match, since a randomly added video post may be a renderer as well.
  for (BaseVideoPost* post = data->GetFirstVideoPost(); post; post = post->GetNext()) {
    if (post->GetType() != VideoPostType::Renderer) continue;
    post->GetDataInstance()->SetInt32(RenderParameters::PassLimit, 1);
    post->GetDataInstance()->SetInt32(RenderParameters::SamplesPerPass, 1);
  }
}
