/*
 * Creates render settings and keeps their two child lists, video posts and multipass entries. Both
 * lists are filled through InsertInto, which moves a node out of its old place first, and both are
 * reported as branches so that general node code can reach them.
 */
#include "cinema/RenderData.h"

#include "cinema/NodeTypes.h"
#include "cinema/VideoPostData.h"
#include "cinema/src/NodeCore.h"

BaseVideoPost* BaseVideoPost::Alloc(Int32 type) { return NodeCore::AllocAs<BaseVideoPost>(type, NodeType::VideoPost); }
Bool BaseVideoPost::RenderEngineCheck(Int32 id) {
  VideoPostData* data = GetNodeData<VideoPostData>();
  // A video post without plug-in data accepts any engine id.
  return !data || data->RenderEngineCheck(this, id);
}

MultipassEntry* MultipassEntry::Alloc() {
  return static_cast<MultipassEntry*>(BaseList2D::Alloc(NodeType::MultipassEntry));
}

RenderData::RenderData() {
  mVideoPosts.SetParent(this);
  mMultipass.SetParent(this);
}

RenderData* RenderData::Alloc() {
  auto* data = static_cast<RenderData*>(BaseList2D::Alloc(NodeType::RenderData));
  // New settings start with this video post. Should its allocation give null, InsertInto ignores
  // it and the settings are still returned.
  if (data) data->InsertVideoPost(BaseVideoPost::Alloc(NodeType::HairVideoPost));
  return data;
}

static void InsertInto(GeListHead& list, BaseList2D* node, BaseList2D* pred) {
  // A node cannot follow itself: once removed, it would no longer be in the list to insert after.
  if (!node || node == pred) return;
  node->Remove();
  // A predecessor from another list is not used; the node then becomes the first of this list.
  if (pred && pred->GetListHead() == &list)
    node->InsertAfter(pred);
  else
    list.InsertFirst(node);
}
BaseVideoPost* RenderData::GetFirstVideoPost() const { return static_cast<BaseVideoPost*>(mVideoPosts.GetFirst()); }
void RenderData::InsertVideoPost(BaseVideoPost* post, BaseVideoPost* pred) { InsertInto(mVideoPosts, post, pred); }
MultipassEntry* RenderData::GetFirstMultipass() const { return static_cast<MultipassEntry*>(mMultipass.GetFirst()); }
void RenderData::InsertMultipass(MultipassEntry* entry, MultipassEntry* pred) { InsertInto(mMultipass, entry, pred); }

Int32 RenderData::GetClassBranches(BranchEntry out[], Int32 max) const {
  // The entries hold pointers to these names, so the strings must outlive the call.
  static String const videoPosts("Video posts"), multipass("Multipass");
  auto* self = const_cast<RenderData*>(this);
  BranchEntry const all[] = {{&self->mVideoPosts, &videoPosts, NodeType::VideoPost, 0},
                             {&self->mMultipass, &multipass, NodeType::MultipassEntry, 0}};
  // A caller with room for one entry gets the video posts only, and the result is the number
  // written.
  Int32 const count = std::min(max, 2);
  std::copy_n(all, count, out);
  return count;
}
