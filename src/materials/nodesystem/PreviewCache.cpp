/*
 * Keeps a slot for each node asked about, with the picture as rendered and a copy in the size last
 * drawn. A request clones a shader into a document of its own and queues it; one low-priority
 * thread renders the queue, and a later call for a preview moves what is finished into the slots.
 * Until then the older picture or the node's icon is shown. Slots and the waiting count are for
 * the main thread alone; tasks change threads through two queues under a lock.
 */
#include "materials/nodesystem/PreviewCache.h"

#include <algorithm>
#include <cmath>
#include <deque>
#include <mutex>
#include <unordered_map>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/Icons.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "kestal/Locks.h"
#include "utils/ConditionVariable.h"
#include "utils/NodePtr.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

struct FreeBitmap {
  void operator()(BaseBitmap* bitmap) const { BaseBitmap::Free(bitmap); }
};
using BitmapPtr = std::unique_ptr<BaseBitmap, FreeBitmap>;

// A copy of a shader in a document of its own. Both are made and freed on the main thread.
struct Task {
  BaseList2D const* node = nullptr;  // only compared
  // Version at the time of the copy: if the shader changes during rendering, the finished picture
  // is already outdated and is asked for again.
  UInt32 dirty = 0;
  int side = 0;
  NodePtr<BaseDocument> document;
  BaseShader* shader = nullptr;
  BitmapPtr picture;
};

class RenderThread final : public C4DThread {
 public:
  RenderThread() { Start(1, LOW_PRIORITY); }
  ~RenderThread() override {
    // The first call only asks the thread to stop, the wake gets it out of its wait, the last call
    // waits for its end. This must happen before the members that Main() uses are destroyed.
    End(false);
    mWake.set();
    End(true);
  }
  char const* GetThreadName() override { return "PreviewCacheRenderThread"; }

  void add(Task task) {
    std::lock_guard const lock(mLock);
    mWaiting.push_back(std::move(task));
    mWake.set();
  }
  std::deque<Task> takeFinished() {
    std::lock_guard const lock(mLock);
    return std::exchange(mFinished, {});
  }

 private:
  static constexpr Int32 LOW_PRIORITY = 1002, LONGEST_WAIT_MS = 10000;

  void Main() override {
    while (!TestBreak()) {
      // Cleared before the look into the queue: a task added after that look sets it again, and
      // the wait below returns at once. Clearing it after the look could lose that wake.
      mWake.clear();
      Task task;
      {
        std::lock_guard const lock(mLock);
        if (!mWaiting.empty()) {
          task = std::move(mWaiting.front());
          mWaiting.pop_front();
        }
      }
      if (!task.shader) {
        mWake.wait(LONGEST_WAIT_MS);
        continue;
      }
      task.picture.reset(BaseBitmap::Alloc());
      // Rendered without holding the lock, so that the main thread can add and take tasks
      // meanwhile.
      if (!task.picture || !renderShaderPreview(*task.shader, *task.picture, task.side, task.side))
        task.picture.reset();
      std::lock_guard const lock(mLock);
      // Failed tasks go back too, without a picture: the main thread has to count them off and
      // free their documents.
      mFinished.push_back(std::move(task));
    }
  }

  ConditionVariable mWake;
  SimpleLock mLock;
  std::deque<Task> mWaiting, mFinished;
};

struct Slot {
  BaseLink node;      // another one may get the same address
  BitmapPtr picture;  // as rendered; null: the shader has none
  UInt32 dirty = 0;   // of the shader at that time
  int side = 0;       // 0: not rendered yet
  bool isWaiting = false;
  BitmapPtr shown;      // in the size in which it was drawn last
  bool isIcon = false;  // because there was no picture
};

constexpr int MOST_WAITING = 64;  // each costs a moment now: the others are asked for again
std::unique_ptr<RenderThread> gThread;
std::unordered_map<BaseList2D const*, Slot> gSlots;
int gWaitingCount = 0;

void takeFinished() {
  std::deque<Task> finished;
  if (gThread && gWaitingCount) finished = gThread->takeFinished();
  if (finished.empty()) return;
  std::erase_if(gSlots, [](auto const& entry) { return entry.second.node.ForceGetLink() != entry.first; });
  for (Task& task : finished) {
    // Counts tasks, not slots, so it also goes down for a result whose slot is gone.
    --gWaitingCount;
    auto const found = gSlots.find(task.node);
    if (found == gSlots.end() || !found->second.isWaiting) continue;
    Slot& slot = found->second;
    slot.picture = std::move(task.picture);
    slot.dirty = task.dirty;
    // Set even without a picture: the shader then counts as rendered and shows its icon, until it
    // changes or a larger picture is wanted.
    slot.side = task.side;
    slot.isWaiting = false;
    // show() compares only size and kind, so it would take the copy of the former picture for the
    // new one.
    slot.shown.reset();
  }
}

// Grows also when a texture below it changes.
UInt32 getVersion(BaseList2D const& shader) { return shader.GetDirty(Dirty::Data) + shader.GetHDirty(HDirty::Shaders); }

void request(BaseList2D& shader, Slot& slot, int side) {
  BaseDocument* const original = shader.GetDocument();
  if (slot.isWaiting || gWaitingCount >= MOST_WAITING || !original) return;
  StopAllThreads();
  Task task{.node = &shader, .dirty = getVersion(shader), .side = side};
  task.document.reset(BaseDocument::Alloc());
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  task.shader = static_cast<BaseShader*>(shader.GetClone(COPYFLAGS::None));
  if (!task.document || !material || !task.shader) {
    // Nothing owns these two yet; the document is freed with the task.
    BaseList2D::FreeNode(material);
    BaseList2D::FreeNode(task.shader);
    return;
  }
  *task.document->GetDataInstance() = *original->GetDataInstance();
  task.document->SetDocumentPath(original->GetDocumentPath());
  task.document->InsertMaterial(material);
  // From here on the document owns the material and this one the shader, so the task frees all of
  // them with its document.
  material->InsertShader(task.shader);
  if (!gThread) gThread = std::make_unique<RenderThread>();
  gThread->add(std::move(task));
  slot.isWaiting = true;
  ++gWaitingCount;
}

// In the middle of the square, no larger than it is.
void drawIcon(BaseList2D& node, BaseBitmap& square) {
  constexpr float FACE = 46 / 255.f;
  NodeIcon icon;
  node.GetIcon(&icon);
  // A 32 x 32 icon in a 40 x 40 square keeps its size and starts at 4, 4. In a 20 x 20 square it
  // shrinks to 20, and row 10 shows row 10 * 32 / 20 = 16 of the icon.
  Int32 const side = std::min({square.GetWidth(), square.GetHeight(), std::max(icon.w, icon.h)});
  Int32 const left = (square.GetWidth() - side) / 2, top = (square.GetHeight() - side) / 2;
  std::vector<Float32> row(std::size_t(std::max(icon.w, 1)) * 4);
  for (Int32 y = 0; y < square.GetHeight(); ++y) {
    bool const isCrossed = icon.bmp && y >= top && y < top + side;
    if (isCrossed) icon.bmp->ReadRow(icon.x, icon.y + (y - top) * icon.h / side, icon.w, row.data());
    for (Int32 x = 0; x < square.GetWidth(); ++x) {
      bool const isInside = isCrossed && x >= left && x < left + side;
      Float32 const* const pixel = &row[std::size_t(isInside ? (x - left) * icon.w / side : 0) * 4];
      auto const mix = [&](int k) {
        // The fourth value is the opacity: at 0 the background stays, at 1 the icon covers it.
        float const value = isInside ? std::lerp(FACE, pixel[k], pixel[3]) : FACE;
        return Int32(std::clamp(value, 0.f, 1.f) * 255 + 0.5f);
      };
      square.SetPixel(x, y, mix(0), mix(1), mix(2));
    }
  }
}

BaseBitmap* show(Slot& slot, BaseList2D& node, BaseBitmap const* picture, Pixel size) {
  bool const isKind = slot.shown && slot.isIcon == !picture;
  if (isKind && slot.shown->GetWidth() == size.x && slot.shown->GetHeight() == size.y) return slot.shown.get();
  constexpr Int32 DEPTH = 24, FULL = 256;
  slot.shown.reset(BaseBitmap::Alloc());
  if (!slot.shown || slot.shown->Init(size.x, size.y, DEPTH) != 1) return nullptr;
  slot.isIcon = !picture;
  picture ? picture->ScaleIt(slot.shown.get(), FULL, true, false) : drawIcon(node, *slot.shown);
  return slot.shown.get();
}

}

PreviewCache::Preview PreviewCache::getOrRequestPreview(BaseList2D& node, Pixel size, Pixel rendered) {
  takeFinished();
  Slot& slot = gSlots[&node];
  // Another node may stand at the address of one that is gone: the pictures held for the former
  // are dropped.
  if (slot.node.ForceGetLink() != &node) {
    slot = {};
    slot.node.SetLink(&node);
  }
  if (node.IsInstanceOf(NodeType::Material)) {  // the host makes those
    BaseBitmap const* const picture = static_cast<BaseMaterial&>(node).GetPreview(0);
    return {show(slot, node, picture, size), picture ? State::UpToDate : State::Missing};
  }

  if (!node.IsInstanceOf(NodeType::Shader)) return {nullptr, State::UpToDate};  // an object, in a damaged document

  // Rendered as a square of the longer side: 120 x 80 asks for 120 x 120.
  int const side = std::max(rendered.x, rendered.y);
  State state = State::UpToDate;
  // The first reason that fits counts: a picture of 64 where 128 is wanted is TooSmall, but
  // Outdated if the shader has changed as well.
  if (!slot.side)
    state = State::Missing;
  else if (slot.dirty != getVersion(node))
    state = State::Outdated;
  else if (slot.side < side)
    state = State::TooSmall;
  if (state != State::UpToDate) request(node, slot, side);
  return {show(slot, node, slot.picture.get(), size), state};
}

void PreviewCache::materialPreviewFinished(BaseMaterial& material) {
  if (auto const slot = gSlots.find(&material); slot != gSlots.end()) slot->second.shown.reset();
}

void PreviewCache::cleanup() {
  // The thread goes first: this waits for the picture in work and frees the remaining documents
  // here, on the main thread.
  gThread.reset();
  gSlots.clear();
  gWaitingCount = 0;
}

}
