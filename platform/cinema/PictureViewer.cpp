/*
 * Keeps rendered pictures in a tree: a head, below it the renderings, below each of these its
 * frames. A render calls OpenRendering, then BeginRendering and EndRendering for each picture, and
 * CloseRendering last. Until a frame ends, its node shows the caller's live bitmap; then it keeps
 * a clone, and older pixels go to disk once a memory limit is passed. One lock guards the tree and
 * the request count.
 */
#include "cinema/PictureViewer.h"

#include <algorithm>
#include <set>

#include "cinema/C4DThread.h"
#include "cinema/HostInfo.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/desk/Desk.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/PictureNodes.h"

namespace {
// Node types of the tree.
constexpr Int32 HeadNode = 9000110, RenderingType = 9000111, FrameNode = 9000112;

// Recursive because functions that hold it call others that take it again, as LimitMemory does
// with ListPictures.
std::recursive_mutex gTreeLock;
BaseList2D* gHead = nullptr;
// Only rises, so a reader notices a new request by comparing with the count it saw last.
Int32 gRequests = 0;
// The viewers differ in their open state only; both work on the one tree.
PictureViewer gRenderViewer, gIdleViewer;

BaseList2D* GetHead() {
  if (!gHead) gHead = BaseList2D::Alloc(HeadNode);
  return gHead;
}

// Callers may hold nodes that the user has deleted meanwhile, so a pointer is looked up before it is followed.
BaseList2D* FindRendering(BaseList2D const* wanted) {
  BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr;
  while (rendering && rendering != wanted) rendering = rendering->GetNext();
  return rendering;
}
PictureNode* FindFrame(BaseList2D const* wanted) {
  for (BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr; rendering; rendering = rendering->GetNext()) {
    for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) {
      if (frame == wanted) return static_cast<PictureNode*>(frame);
    }
  }
  return nullptr;
}
}

// Clones because the live bitmap belongs to the caller. A second call changes nothing, as mLive is
// null by then, so CloseRendering may run over frames that have already ended.
void PictureNode::Keep() {
  if (mLive) mKept.reset(mLive->GetClone());
  mLive = nullptr;
}

namespace {
// A bitmap and its image layer may share one.
void CollectPixels(BaseBitmap const* bitmap, std::set<PixelBuffer*>& pixels) {
  if (!bitmap) return;
  BitmapContent const& content = ContentOf(*bitmap);
  if (content.pixels) pixels.insert(content.pixels.get());
  CollectPixels(content.alphaCopy.get(), pixels);
  for (auto const& channel : content.channels) CollectPixels(channel.get(), pixels);
  for (auto const& layer : content.layers) CollectPixels(layer.get(), pixels);
}

// A film has hundreds of pictures, and each of them may have many layers: the oldest go to disk.
void LimitMemory() {
  // One gibibyte. With pictures of 400 MiB each, the newest two stay in memory (800); the third
  // brings the sum to 1200, over 1024, and moves to disk. The sum never falls, so whatever is
  // older follows.
  constexpr Int64 Most = Int64(1) << 30;
  Int64 used = 0;
  std::vector<BaseList2D*> const pictures = ListPictures();
  // ListPictures gives the oldest first, so walking backwards lets the newest pictures use up the
  // limit first.
  for (auto picture = pictures.rbegin(); picture != pictures.rend(); ++picture) {
    auto const& node = static_cast<PictureNode const&>(**picture);
    std::set<PixelBuffer*> pixels;
    // A picture still being rendered is neither counted nor moved, since its pixels are in use by
    // the render.
    if (node.IsKept()) CollectPixels(node.Get(), pixels);
    for (PixelBuffer* each : pixels) {
      if (!each->IsOnDisk()) used += each->GetBytes();
      if (used > Most || each->IsOnDisk()) each->MoveToDisk(GeGetStartupWritePath());
    }
  }
}
}

void RegisterPictureNodes() {
  NodeTypeInfo info;
  info.base = NodeType::ListNode;
  info.type = HeadNode;
  RegisterNodeType(info);
  info.type = RenderingType;
  // Set only after the head is registered, so the head keeps the class of its base. The static
  // casts to RenderingNode and PictureNode in this code rely on these two functions.
  info.create = []() -> BaseList2D* { return new RenderingNode; };
  RegisterNodeType(info);
  info.type = FrameNode;
  info.create = []() -> BaseList2D* { return new PictureNode; };
  RegisterNodeType(info);
}

void ForgetPictures() {
  std::lock_guard lock(gTreeLock);
  BaseList2D::Free(gHead);
}

BaseList2D* PictureViewer::OpenRendering(String const& name, Float, Int32 first, Int32 last,
                                         BaseContainer const& settings) {
  std::lock_guard lock(gTreeLock);
  auto* rendering = GetHead() ? static_cast<RenderingNode*>(BaseList2D::Alloc(RenderingType)) : nullptr;
  if (!rendering) return nullptr;
  // Counted in 64 bits so that extreme ranges cannot overflow. Frames 0 to 0 give 1; a reversed
  // range such as 10 to 5 gives -4 and is raised to 1.
  rendering->pictureCount = Int32(std::clamp<Int64>(Int64(last) - first + 1, 1, INT32_MAX));
  rendering->SetName(name);
  rendering->SetData(settings);
  rendering->InsertAsLastChild(gHead);
  return rendering;
}

BaseList2D* PictureViewer::BeginRendering(BaseList2D* rendering, BaseBitmap* bitmap, String const& name,
                                          BaseTime const&, Int32 number, BaseContainer const&, BaseContainer const*) {
  std::lock_guard lock(gTreeLock);
  // If the user has deleted the rendering, no frame is made. The null result may go straight to
  // EndRendering, which finds no frame for it.
  auto* frame = FindRendering(rendering) ? static_cast<PictureNode*>(BaseList2D::Alloc(FrameNode)) : nullptr;
  if (!frame) return nullptr;
  // Tested before the frame is inserted: a rendering without children is getting its first
  // picture, so later ones raise no further request.
  if (!rendering->GetDown() && !GeIsMainThread()) ++gRequests;  // renders have threads of their own
  frame->SetName(name);
  // The bitmap has to stay alive until EndRendering or CloseRendering has cloned it.
  frame->Show(bitmap);
  frame->frame = number;
  frame->InsertAsLastChild(rendering);
  return frame;
}

void PictureViewer::EndRendering(BaseList2D* frameNode, Int32) {
  std::lock_guard lock(gTreeLock);
  if (PictureNode* frame = FindFrame(frameNode)) frame->Keep();
  LimitMemory();
}

void PictureViewer::CloseRendering(BaseList2D* rendering) {
  std::lock_guard lock(gTreeLock);
  if (!FindRendering(rendering)) return;
  // Also catches frames whose EndRendering never came, as when a render stops early, before their
  // bitmaps go away.
  for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) {
    static_cast<PictureNode*>(frame)->Keep();
  }
  LimitMemory();
}

// Renders open it from their threads.
void PictureViewer::Open() {
  mIsOpen = true;
  if (IsInterfaceRunning()) PostToMainThread([] { Desk::ShowPictureViewer(); });
}
Bool PictureViewer::IsOpen() const { return mIsOpen; }

// The viewers are static, so the caller must not delete them. An index other than -2 or -1 gives
// null.
PictureViewer* CreatePictureViewer(Int32 index) {
  return index == -2 ? &gRenderViewer : index == -1 ? &gIdleViewer : nullptr;
}

// Runs the whole sequence for a rendering of one picture, so the viewer ends up with a clone and
// the caller keeps its bitmap.
void ShowBitmap(BaseBitmap* bitmap) {
  if (!bitmap) return;
  PictureViewer& viewer = *CreatePictureViewer(-1);
  BaseList2D* rendering = viewer.OpenRendering("", 1, 0, 0, {});
  viewer.EndRendering(viewer.BeginRendering(rendering, bitmap, "", {}, 0, {}), 1);
  viewer.CloseRendering(rendering);
  {
    // BeginRendering counts no request on the main thread, so one is counted here. The block
    // releases the lock before Open.
    std::lock_guard lock(gTreeLock);
    ++gRequests;
  }
  viewer.Open();
}

// Nodes and bitmaps from ListPictures or GetPicture can be freed by another thread once the lock
// is gone, so hold this for as long as they are used.
std::unique_lock<std::recursive_mutex> HoldPictures() { return std::unique_lock(gTreeLock); }

Int32 CountRequests() {
  std::lock_guard lock(gTreeLock);
  return gRequests;
}

std::vector<BaseList2D*> ListPictures() {
  std::lock_guard lock(gTreeLock);
  std::vector<BaseList2D*> pictures;
  for (BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr; rendering; rendering = rendering->GetNext())
    for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) pictures.push_back(frame);
  return pictures;
}

Bool HasPicture(BaseBitmap const& bitmap) {
  // Four values a pixel, so a width of 1920 needs 7680.
  std::vector<Float32> row(std::size_t(bitmap.GetWidth()) * 4);
  for (Int32 y = 0; y < bitmap.GetHeight(); ++y) {
    bitmap.ReadRow(0, y, bitmap.GetWidth(), row.data());
    if (std::ranges::any_of(row, [](Float32 value) { return value != 0; })) return true;
  }
  return false;
}

std::vector<BaseList2D*> ListUnsavedPictures() {
  constexpr Int32 SecondsLabel = 1015, Long = 60;
  std::lock_guard lock(gTreeLock);
  std::vector<BaseList2D*> pictures;
  for (BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr; rendering; rendering = rendering->GetNext()) {
    std::vector<BaseList2D*> unsaved;
    Int32 seconds = 0;  // since the rendering began
    for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) {
      auto const& node = static_cast<PictureNode const&>(*frame);
      if (!node.IsKept()) continue;
      // Read before the saved test, so a saved frame still counts towards the rendering's time.
      // The labels count from its start, hence the largest and not the sum.
      seconds = std::max(seconds, node.Get()->GetData(SecondsLabel).GetInt32());
      if (!node.isSaved && HasPicture(*node.Get())) unsaved.push_back(frame);
    }
    // Labels of 20, 45 and 70 seconds give 70, so the unsaved frames are listed; with 59 as the
    // largest, none are.
    if (seconds >= Long) pictures.insert(pictures.end(), unsaved.begin(), unsaved.end());
  }
  return pictures;
}

void MarkSaved(BaseBitmap const& picture, Filename const& namedByUser) {
  std::lock_guard lock(gTreeLock);
  // Compares addresses, so the picture has to be the node's own bitmap, as GetPicture returns it;
  // a copy marks nothing.
  for (BaseList2D* each : ListPictures())
    if (auto& node = static_cast<PictureNode&>(*each); node.Get() == &picture) {
      node.isSaved = true;
      node.savedAs = namedByUser;
    }
}

// The bitmap remains the node's property. Null means that the frame has been deleted or has no
// picture.
BaseBitmap* GetPicture(BaseList2D* frameNode) {
  std::lock_guard lock(gTreeLock);
  PictureNode const* frame = FindFrame(frameNode);
  return frame ? frame->Get() : nullptr;
}
