/*
 * Plays one random user action per public method on the active document. The methods collect the
 * present nodes with findNodes or findObjects, change them inside an undo bracket or through the
 * document's own calls, and end in finishEdit, which caps costly settings, lets the host work and
 * draws the view. A method with nothing to act on may return before that, and copyNodes skips it
 * since it leaves the document as it is. Node pointers are good for a short while only: whatever
 * spans several changes holds a BaseLink or collects the nodes again.
 */
#include "Edits.h"

#include <algorithm>

#include "Documents.h"
#include "Geometry.h"
#include "Parameters.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/NodeCore.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "tags/CameraParameters.h"

using namespace Kestal::Nubrix;

namespace {

// Motion blur evaluates every frame until the shutter closes: thousands when that lasts minutes.
void limitExposure(BaseContainer& data, Int32 shutter) {
  // Written as a negation so that NaN is caught too: 0.01 and NaN both become 1, while 50 stays.
  if (!(data.GetFloat(shutter) >= 1)) data.SetFloat(shutter, 1);
}

// An object counts as lying in itself. The walk upwards ends in null when the parent is not met,
// so a null object gives false.
bool liesIn(BaseObject const* object, BaseObject const* parent) {
  while (object && object != parent) object = object->GetUp();
  return object;
}

}

// Each entry is copied out of the description, which is local and gone when the caller reads the
// list. A node without a description gives an empty list, which callers must expect.
std::vector<Edits::Parameter> Edits::getParameters(BaseList2D& node) {
  std::vector<Parameter> parameters;
  Description description;
  BaseContainer* entry = nullptr;
  DescID id, group;
  if (!node.GetDescription(&description) || !description.BrowseInit()) return parameters;
  while (description.GetNext(&entry, id, group)) parameters.push_back({id, *entry});
  description.BrowseEnd();
  return parameters;
}

std::vector<BaseList2D*> Edits::findNodes() const {
  constexpr std::size_t MOST = 3000;
  std::vector<BaseList2D*> nodes;
  // The node is appended before the count is tested, so MOST is a brake on each walk and not an
  // exact size: a walk that begins with a full list can still add a node.
  auto const add = [&](BaseList2D& node) {
    nodes.push_back(&node);
    return nodes.size() < MOST;
  };
  for (Int32 const list : {NodeType::Object, NodeType::Material, NodeType::RenderData})
    NodeCore::Walk(&document().GetList(list), add);
  if (BaseList2D* const passes = document().FindSceneHook(HiddenType::PassesHook)) NodeCore::Walk(passes, add);
  return nodes;
}

// Keeps the order and the bound of findNodes. The cast holds because IsInstanceOf has just
// confirmed the kind.
std::vector<BaseObject*> Edits::findObjects() const {
  std::vector<BaseObject*> objects;
  for (BaseList2D* const node : findNodes())
    if (node->IsInstanceOf(NodeType::Object)) objects.push_back(static_cast<BaseObject*>(node));
  return objects;
}

// Copies of copies and large view textures fill the memory, and say no more than a few small ones.
void Edits::limit(BaseDocument& document) {
  // Runs after each edit and not once at the start, since pasting, undoing or a dealt parameter
  // can bring large values back. The lambda returns true throughout, so the walk does not stop
  // early as the one in findNodes does.
  constexpr Int32 COPIES = 990001, MOST_COPIES = 20, VIEW_TEXTURE = 7;
  limitHair(document);
  // An edit may leave the document without active render data, and then there is nothing to limit
  // here.
  if (document.GetActiveRenderData()) limitRender(document);
  NodeCore::Walk(&document, [](BaseList2D& node) {
    BaseContainer& data = *node.GetDataInstance();
    // Only values above the bound are lowered: 500 copies become 20, and 3 stay 3. Hair objects
    // are passed over here, as limitHair has already run.
    if (node.GetKind() == NodeType::Object && node.GetType() != NodeType::Hair && data.GetInt32(COPIES) > MOST_COPIES)
      data.SetInt32(COPIES, MOST_COPIES);
    // Set whatever the material held before, unlike the copies above, which keep small values.
    if (node.GetKind() == NodeType::Material)
      for (Int32 const id : {CommonMaterial::TextureExponent, CommonMaterial::ViewportTexture})
        data.SetInt32(id, VIEW_TEXTURE);
    if (node.GetType() == VideoPostType::Renderer) {
      data.SetInt32(RenderParameters::InteractivePassLimit, 2);
      limitExposure(data, RenderParameters::Shutter);
      // An offset of 500 frames becomes 9 and one of -40 becomes -9; the range keeps the frames to
      // evaluate close to the current one.
      data.SetFloat(RenderParameters::FrameOffset, std::clamp(data.GetFloat(RenderParameters::FrameOffset), -9., 9.));
    }
    if (node.GetType() == TagType::Camera) limitExposure(data, CameraTagParameter::Shutter);
    return true;
  });
}

// The order matters: the caps come first, so that neither the host's work in Pump nor the drawing
// meets the uncapped values. The image itself is not looked at; asking for it makes the view draw.
void Edits::finishEdit() {
  limit(document());
  EventAdd();
  mHost.Pump();
  document().GetActiveView()->GetImage();
}

// One to four changes share one undo step. The same node may be picked twice, and shaders made by
// one change join the list, so that a later round can pick them.
void Edits::changeParameters() {
  std::vector<BaseList2D*> nodes = findNodes();
  if (nodes.empty()) return;
  document().StartUndo();
  Parameters parameters(mDice, nodes, mFiles);
  for (Int32 count = 1 + mDice.roll(4); count > 0; --count) {
    BaseList2D* const node = mDice.pick(nodes);
    // Recorded before the change, because undo has to return to the state from before it. The
    // change may also hang new shaders on the node.
    document().AddUndo(UNDOTYPE::Tree, node);
    parameters.change(*node);
    node->Message(NodeMessage::Changed);
  }
  document().EndUndo();
  finishEdit();
}

// Stays with one node for up to six single changes. The node is held by a link and looked up in
// each round, since a value just set may have removed it. Its parameters are read again too, as a
// description can differ after a change.
void Edits::useParameters() {
  std::vector<BaseList2D*> nodes = findNodes();
  if (nodes.empty()) return;
  BaseLink used;
  used.SetLink(mDice.pick(nodes));
  for (Int32 count = 1 + mDice.roll(6); count > 0; --count) {
    BaseList2D* const node = used.GetLink(&document());
    std::vector<Parameter> const all = node ? getParameters(*node) : std::vector<Parameter>();
    if (all.empty()) break;
    auto const& [id, entry] = mDice.pick(all);
    nodes = findNodes();  // a parameter may bring nodes and take them away
    GeData const value = Parameters(mDice, nodes, mFiles).deal(*node, id, entry);
    if (value.GetType() != DataType::None) document().UserSetParameter(node, id, value);
  }
  finishEdit();
}

// Six steps on one generator: steps 0, 2 and 4 move it, steps 1, 3 and 5 change one of its
// parameters. finishEdit runs within the loop, so the host evaluates and draws every state in
// between. That may also remove the object, hence the link and the early return.
void Edits::shapeObject() {
  constexpr Int32 POSITION = 903, FIRST_OWN = 1000, STEPS = 6;
  std::vector<BaseObject*> objects = findObjects();
  std::erase_if(objects, [](BaseObject* object) { return !object->IsGenerator(); });
  if (objects.empty()) return;
  BaseLink shaped;
  shaped.SetLink(mDice.pick(objects));
  for (Int32 step = 0; step < STEPS; ++step) {
    BaseList2D* const object = shaped.GetLink(&document());
    if (!object) return;
    std::vector<Parameter> own = getParameters(*object);
    // Leaves the parameters from id 1000 upwards; the position, 903, falls out and is set by the
    // other branch.
    std::erase_if(own, [](Parameter const& each) { return each.id[0].id < FIRST_OWN; });
    // An object with no parameters left after the filter is moved in all six steps.
    if (step % 2 == 0 || own.empty()) {
      document().UserSetParameter(object, DescID(POSITION), mDice.within(200));
    } else {
      auto const& [id, entry] = mDice.pick(own);
      std::vector<BaseList2D*> nodes = findNodes();
      GeData const value = Parameters(mDice, nodes, mFiles).deal(*object, id, entry);
      if (value.GetType() != DataType::None) document().UserSetParameter(object, id, value);
    }
    finishEdit();
  }
}

// Tries up to 20 random nodes and stops at the first that has buttons, so the list holds the
// buttons of a single node. If none turns up, nothing is pressed.
void Edits::pressButton() {
  std::vector<std::pair<BaseList2D*, Int32>> buttons;
  std::vector<BaseList2D*> const nodes = findNodes();
  for (Int32 tries = 0; tries < 20 && buttons.empty() && !nodes.empty(); ++tries) {
    BaseList2D* const node = mDice.pick(nodes);
    for (Parameter const& parameter : getParameters(*node))
      if (parameter.id[0].dataType == DataType::Button) buttons.emplace_back(node, parameter.id[0].id);
  }
  if (buttons.empty()) return;
  auto const [node, button] = mDice.pick(buttons);
  document().UserPressButton(node, button);
  finishEdit();
}

// Adds an object and a material in one undo step. Either is left out when its type cannot be
// allocated, and the other still comes.
void Edits::insertNodes() {
  document().StartUndo();
  if (BaseObject* const object = BaseObject::Alloc(mDice.pick(NodeCore::TypesOf(NodeType::Object)))) {
    fillGeometry(mDice, *object);
    giveFiles(mDice, *object, mFiles);
    object->SetAbsPos(mDice.within(200));
    // Collected before the object is inserted, so it cannot become its own parent. The null added
    // at the end stands for the top level and gives pick something to choose in an empty document.
    std::vector<BaseObject*> parents = findObjects();
    parents.push_back(nullptr);
    document().InsertObject(object, mDice.pick(parents), nullptr);
    // A new node is recorded after its insertion, whereas a removal is recorded before it.
    document().AddUndo(UNDOTYPE::NEWOBJ, object);
  }
  if (BaseMaterial* const material = BaseMaterial::Alloc(mDice.pick(NodeCore::TypesOf(NodeType::Material)))) {
    document().InsertMaterial(material);
    document().AddUndo(UNDOTYPE::NEWOBJ, material);
  }
  document().EndUndo();
  finishEdit();
}

// Starts only below 300 nodes, so repeated calls do not pile up without end. The bound is tested
// once: a document of 299 nodes still takes a whole batch.
void Edits::insertFromFiles() {
  constexpr std::size_t MOST_NODES = 300;
  if (findNodes().size() >= MOST_NODES) return;
  BaseObject* const former = document().GetFirstObject();
  ::insertFromFiles(mDice, document(), mFiles);
  document().StartUndo();
  // The new objects are those in front of the former first one, so this counts on insertion at the
  // front of the top level. In a document that was empty, former is null and the loop runs to the
  // end of the list.
  for (BaseObject* object = document().GetFirstObject(); object != former; object = object->GetNext())
    document().AddUndo(UNDOTYPE::NEWOBJ, object);
  document().EndUndo();
  finishEdit();
}

void Edits::useFiles() {
  ::useFiles(mDice, document());
  finishEdit();
}

// Takes away one or two nodes. The list is built again in each round, because freeing a node takes
// what hangs below it along and would leave stale pointers. Render data is filtered out, so this
// edit does not remove it.
void Edits::removeNodes() {
  static constexpr Int32 REMOVABLE[] = {NodeType::Object, NodeType::Tag, NodeType::Material, NodeType::Shader};
  document().StartUndo();
  for (Int32 count = 1 + mDice.roll(2); count > 0; --count) {
    std::vector<BaseList2D*> nodes = findNodes();
    std::erase_if(nodes, [](BaseList2D* node) {
      return std::ranges::none_of(REMOVABLE, [&](Int32 kind) { return node->IsInstanceOf(kind); });
    });
    if (nodes.empty()) break;
    BaseList2D* node = mDice.pick(nodes);
    // Must come before Free, as undo needs the node while it still exists.
    document().AddUndo(UNDOTYPE::DELETEOBJ, node);
    BaseList2D::Free(node);
  }
  document().EndUndo();
  finishEdit();
}

void Edits::moveObject() {
  std::vector<BaseObject*> const objects = findObjects();
  if (objects.empty()) return;
  BaseObject *const object = mDice.pick(objects), *const parent = mDice.chance(0.5) ? mDice.pick(objects) : nullptr;
  document().StartUndo();
  document().AddUndo(UNDOTYPE::HIERARCHY_PSR, object);
  object->Remove();
  // An object put below itself or its own descendant would close a ring, so it goes to the top
  // level then. The test still works after Remove, because the children stay attached to the
  // object and the walk up from the parent reaches it.
  document().InsertObject(object, liesIn(parent, object) ? nullptr : parent, nullptr);
  document().EndUndo();
  finishEdit();
}

// Picks up to four nodes and passes over those that are neither objects nor materials, so fewer,
// or none at all, may reach the clipboard.
void Edits::copyNodes() {
  AtomArray copied;
  std::vector<BaseList2D*> const nodes = findNodes();
  for (Int32 count = nodes.empty() ? 0 : 1 + mDice.roll(4); count > 0; --count) {
    BaseList2D* const node = mDice.pick(nodes);
    if (node->IsInstanceOf(NodeType::Object) || node->IsInstanceOf(NodeType::Material)) copied.Append(node);
  }
  CopyNodes(&document(), copied);
}

void Edits::pasteNodes() {
  PasteNodes(&document());
  finishEdit();
}

void Edits::changeTime() {
  bool const isWild = mDice.isWild() && mDice.chance(0.2);
  // Usually one of the frames 0 to 29 at 30 per second: frame 15 is half a second. In wild
  // documents one time in five is an arbitrary number.
  document().SetTime(BaseTime(isWild ? mDice.number() : mDice.roll(30), 30));
  finishEdit();
}

// May ask for more steps than there are. finishEdit then applies the caps again, since a restored
// state need not keep them.
void Edits::undo() {
  for (Int32 count = 1 + mDice.roll(8); count > 0; --count) document().Undo();
  finishEdit();
}

void Edits::redo() {
  for (Int32 count = 1 + mDice.roll(8); count > 0; --count) document().Redo();
  finishEdit();
}
