#include "cinema/PictureViewer.h"

#include "cinema/MainLoop.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/desk/Desk.h"
#include "cinema/src/render/PictureNodes.h"

namespace {
// Node types of the tree.
constexpr Int32 HeadNode = 9000110, RenderingNode = 9000111, FrameNode = 9000112;

std::recursive_mutex gTreeLock;
BaseList2D* gHead = nullptr;
PictureViewer gRenderViewer, gIdleViewer;

BaseList2D* GetHead() {
  if (!gHead) gHead = BaseList2D::Alloc(HeadNode);
  return gHead;
}

// Callers may hold nodes that the user has deleted meanwhile, so a pointer is looked up before it is followed.
BaseList2D* FindRendering(const BaseList2D* wanted) {
  BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr;
  while (rendering && rendering != wanted) rendering = rendering->GetNext();
  return rendering;
}
PictureNode* FindFrame(const BaseList2D* wanted) {
  for (BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr; rendering; rendering = rendering->GetNext()) {
    for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) {
      if (frame == wanted) return static_cast<PictureNode*>(frame);
    }
  }
  return nullptr;
}
}

void PictureNode::Keep() {
  if (mLive) mKept.reset(mLive->GetClone());
  mLive = nullptr;
}

void RegisterPictureNodes() {
  NodeTypeInfo info;
  info.base = NodeType::ListNode;
  for (Int32 type : {HeadNode, RenderingNode}) {
    info.type = type;
    RegisterNodeType(info);
  }
  info.type = FrameNode;
  info.create = []() -> BaseList2D* { return new PictureNode; };
  RegisterNodeType(info);
}

void ForgetPictures() {
  std::lock_guard lock(gTreeLock);
  BaseList2D::Free(gHead);
}

BaseList2D* PictureViewer::OpenRendering(const String& name, Float, Int32, Int32, const BaseContainer& settings) {
  std::lock_guard lock(gTreeLock);
  BaseList2D* rendering = GetHead() ? BaseList2D::Alloc(RenderingNode) : nullptr;
  if (!rendering) return nullptr;
  rendering->SetName(name);
  rendering->SetData(settings);
  rendering->InsertAsLastChild(gHead);
  return rendering;
}

BaseList2D* PictureViewer::BeginRendering(BaseList2D* rendering, BaseBitmap* bitmap, const String& name,
                                          const BaseTime&, Int32, const BaseContainer&, const BaseContainer*) {
  std::lock_guard lock(gTreeLock);
  auto* frame = FindRendering(rendering) ? static_cast<PictureNode*>(BaseList2D::Alloc(FrameNode)) : nullptr;
  if (!frame) return nullptr;
  frame->SetName(name);
  frame->Show(bitmap);
  frame->InsertAsLastChild(rendering);
  return frame;
}

void PictureViewer::EndRendering(BaseList2D* frameNode, Int32) {
  std::lock_guard lock(gTreeLock);
  if (PictureNode* frame = FindFrame(frameNode)) frame->Keep();
}

void PictureViewer::CloseRendering(BaseList2D* rendering) {
  std::lock_guard lock(gTreeLock);
  if (!FindRendering(rendering)) return;
  for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) {
    static_cast<PictureNode*>(frame)->Keep();
  }
}

// Renders open it from their threads.
void PictureViewer::Open() {
  mIsOpen = true;
  if (IsInterfaceRunning()) PostToMainThread([] { Desk::ShowPictureViewer(); });
}
Bool PictureViewer::IsOpen() const { return mIsOpen; }

PictureViewer* CreatePictureViewer(Int32 index) {
  return index == -2 ? &gRenderViewer : index == -1 ? &gIdleViewer : nullptr;
}

void ShowBitmap(BaseBitmap* bitmap) {
  if (!bitmap) return;
  PictureViewer& viewer = *CreatePictureViewer(-1);
  BaseList2D* rendering = viewer.OpenRendering("", 1, 0, 0, {});
  viewer.EndRendering(viewer.BeginRendering(rendering, bitmap, "", {}, 0, {}), 1);
  viewer.CloseRendering(rendering);
  viewer.Open();
}

std::unique_lock<std::recursive_mutex> HoldPictures() { return std::unique_lock(gTreeLock); }

std::vector<BaseList2D*> ListPictures() {
  std::lock_guard lock(gTreeLock);
  std::vector<BaseList2D*> pictures;
  for (BaseList2D* rendering = gHead ? gHead->GetDown() : nullptr; rendering; rendering = rendering->GetNext())
    for (BaseList2D* frame = rendering->GetDown(); frame; frame = frame->GetNext()) pictures.push_back(frame);
  return pictures;
}

BaseBitmap* GetPicture(BaseList2D* frameNode) {
  std::lock_guard lock(gTreeLock);
  const PictureNode* frame = FindFrame(frameNode);
  return frame ? frame->Get() : nullptr;
}
