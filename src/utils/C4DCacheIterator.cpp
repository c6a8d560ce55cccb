/*
 * Walks through an object, its caches and, depending on the flags, its children and siblings, and
 * stops at objects of certain types. In operator++ moveToNextNode picks the next object, then
 * tryProcessNextLeafNode goes down its caches and decides whether to stop there. Both work on one
 * stack of visibilities: an object that sets a mode itself pushes an entry on the way down, and
 * leaving it pops that entry. The two must agree on which objects do so, or the stack no longer
 * fits the position.
 */
#include <algorithm>

#include "cinema/NodeTypes.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix::Detail {

namespace {

enum VisibilityMode : int { On = 0, Off = 1, AsParent = 2 };
constexpr uint8_t EDITOR = uint8_t(C4DNodeVisibilityFlag::Editor), RENDER = uint8_t(C4DNodeVisibilityFlag::Render);
constexpr uint32_t SETS_MODE = 1 << 16;

bool isSceneObject(BaseObject const& object) {
  constexpr int TYPES[] = {Opolygon,
                           Olight,
                           NodeType::Floor,
                           Osky,
                           NodeType::Environment,
                           NodeType::Foreground,
                           NodeType::Background,
                           Oinstance,
                           NodeType::Stage,
                           Osphere};
  return std::find(std::begin(TYPES), std::end(TYPES), object.GetType()) != std::end(TYPES);
}

}

int C4DCacheIterator::getNodeVisibilityMode(BaseObject& object, C4DNodeVisibilityFlag flag) {
  int const mode = flag == C4DNodeVisibilityFlag::Render ? object.GetRenderMode() : object.GetEditorMode();
  // Values above 2 count as AsParent too.
  return std::min<int>(mode, AsParent);
}

// Bits 0 to 7: the object's own; 8 to 15: what its children inherit, without the layer; 16: it sets a mode itself.
uint32_t C4DCacheIterator::getObjectVisibilityLevel(BaseObject& object, uint8_t inherited) {
  LayerData const* layer = object.GetLayerData(object.GetDocument(), false);
  uint8_t own = inherited, below = inherited;
  uint32_t setsMode = 0;
  for (uint8_t bit : {EDITOR, RENDER}) {
    auto put = [bit](uint8_t& word, bool on) { word = uint8_t(on ? word | bit : word & ~bit); };
    int const mode = getNodeVisibilityMode(object, C4DNodeVisibilityFlag(bit));
    // A mode of the object's own beats its layer. The layer is asked only when the mode is
    // AsParent, and it changes own but not below: an object hidden by its layer still hands the
    // inherited visibility to its children.
    if (mode != AsParent) {
      put(own, mode == On);
      put(below, mode == On);
      setsMode = SETS_MODE;
    } else if (layer) {
      put(own, bit == RENDER ? layer->render : layer->view);
    }
  }
  return own | uint32_t(below) << 8 | setsMode;
}

C4DCacheIterator::C4DCacheIterator(BaseObject* root, Flags<CacheIterationFlag> flags)
    : mRoot(root), mCurrent(root), mFlags(flags) {
  // Finds out what the root inherits. For each flag the nearest object above that sets a mode
  // decides, and the search ends once both are decided.
  uint8_t visibility = 0, decided = 0;
  for (BaseObject* above = root ? root->GetUp() : nullptr; above && decided != (EDITOR | RENDER);
       above = above->GetUp())
    for (uint8_t bit : {EDITOR, RENDER}) {
      int const mode = getNodeVisibilityMode(*above, C4DNodeVisibilityFlag(bit));
      if ((decided & bit) || mode == AsParent) continue;
      decided |= bit;
      if (mode == On) visibility |= bit;
    }
  // A flag that no object above decides counts as visible. This entry lies at the bottom of the
  // stack, under those that the walk pushes.
  mVisibilities.push_back(uint8_t(visibility | (~decided & (EDITOR | RENDER))));
}

// Goes down through the caches of the current object; true when what stands there is to be yielded.
bool C4DCacheIterator::tryProcessNextLeafNode() {
  while (true) {
    mParentVisibility = mVisibilities.back();
    uint32_t const level = getObjectVisibilityLevel(*mCurrent, mParentVisibility);
    mVisibility = uint8_t(level);
    // Pushed before the tests below, so that moveToNextNode can pop it even if the object is not
    // yielded.
    if (level & SETS_MODE) mVisibilities.push_back(uint8_t(level >> 8));
    // The deform cache goes first, as it holds the shape after the deformers.
    BaseObject* cache = mCurrent->GetDeformCache() ? mCurrent->GetDeformCache() : mCurrent->GetCache();
    if (!cache) break;
    mCurrent = cache;
  }
  if (!isSceneObject(*mCurrent) || mCurrent->HasBits(NodeBit::Control)) return false;
  if (mFlags.has(CacheIterationFlag::RenderVisible) && !(mVisibility & RENDER)) return false;
  return !mFlags.has(CacheIterationFlag::EditorVisible) || (mVisibility & EDITOR);
}

// The next object whose caches are to be looked at, null at the end.
void C4DCacheIterator::moveToNextNode() {
  bool const insideCaches = mFlags.has(CacheIterationFlag::CacheContents);
  BaseObject* current = mCurrent;
  mCurrent = insideCaches || mFlags.has(CacheIterationFlag::Children) ? current->GetDown() : nullptr;
  while (!mCurrent) {
    bool const setsMode = getNodeVisibilityMode(*current, C4DNodeVisibilityFlag::Render) != AsParent ||
                          getNodeVisibilityMode(*current, C4DNodeVisibilityFlag::Editor) != AsParent;
    // Children have been visited by now, so nobody needs what this object hands down.
    if (setsMode) mVisibilities.pop_back();
    if (current == mRoot) {
      // Moving the root along makes each sibling a root in turn. They have the same parent, so the
      // bottom entry of the stack holds for them too.
      if (mFlags.has(CacheIterationFlag::RootSiblings)) mCurrent = mRoot = mRoot->GetNext();
      return;
    }
    mCurrent = current->GetNext();
    if (mCurrent) return;
    if (current->GetUp()) {
      current = current->GetUp();
      continue;
    }
    // Out of a cache. What stands below its generator is in the picture only through the cache, but a look inside one
    // object misses nothing that lies there.
    current = current->GetCacheParent();
    if (!current) return;
    if (insideCaches && (current != mRoot || mFlags.has(CacheIterationFlag::RootSiblings)))
      mCurrent = current->GetDown();
  }
}

C4DCacheIterator& C4DCacheIterator::begin() {
  // The root itself can be the first result. mStarted guards against a second call, which would
  // test the same object again and could push its entry twice.
  if (!mStarted && mCurrent && !tryProcessNextLeafNode()) ++*this;
  mStarted = true;
  return *this;
}

C4DCacheIterator& C4DCacheIterator::operator++() {
  do moveToNextNode();
  while (mCurrent && !tryProcessNextLeafNode());
  return *this;
}

}
