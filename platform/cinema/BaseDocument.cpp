// Content, selection and views of documents, and the list of open ones. Evaluation and undo have their own sources.
#include "cinema/BaseDocument.h"

#include <unordered_set>

#include "cinema/AtomArray.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/HostInfo.h"
#include "cinema/NodeTypes.h"
#include "cinema/PickSession.h"
#include "cinema/RenderData.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/DocumentSource.h"
#include "cinema/src/NodeExtras.h"
#include "cinema/src/UndoHistory.h"
#include "cinema/src/nodes/ShaderImage.h"

// All six lists take the document as parent here; a list added to the class has to join this loop
// and the one in Clear. The undo history is built in the initialiser list, so it receives the
// document before the lists have their parent.
BaseDocument::BaseDocument() : mMaxTime(3.0), mLoopMaxTime(3.0), mUndo(std::make_unique<UndoHistory>(*this)) {
  for (GeListHead* list : {&mObjects, &mMaterials, &mRenderData, &mSceneHooks, &mLayers, &mViews})
    list->SetParent(this);
}

// The order matters: the session is cancelled first, while its callback still finds a whole
// document, and the undo history, which holds a reference to the document, goes before Clear frees
// the nodes.
BaseDocument::~BaseDocument() {
  StopPickSession(true);
  mUndo.reset();
  Clear();
}

// Null is returned only when the document itself can't be allocated. A hook, view or render data
// that fails is left out, so callers still have to expect null from GetView(0) or
// GetActiveRenderData.
BaseDocument* BaseDocument::Alloc() {
  auto* document = static_cast<BaseDocument*>(BaseList2D::Alloc(NodeType::Document));
  if (!document) return nullptr;
  document->AddMissingHooks();
  document->AddMissingView();
  if (RenderData* settings = RenderData::Alloc()) {
    document->InsertRenderData(settings);
    document->SetActiveRenderData(settings);
  }
  return document;
}

// Can be called again on a filled document: a type that already has a hook node is skipped, so
// existing hooks keep their data.
void BaseDocument::AddMissingHooks() {
  for (Int32 type : NodeCore::TypesOf(NodeType::SceneHook)) {
    constexpr Int32 firstWithSceneNodes = 23000;
    // This type can be registered and still get no node, when the host's API version is below
    // 23000.
    if (type == NodeType::SceneNodesHook && GetApiVersion() < firstWithSceneNodes) continue;
    if (FindSceneHook(type)) continue;
    if (BaseList2D* hook = BaseList2D::Alloc(type)) mSceneHooks.InsertLast(hook);
  }
}

void BaseDocument::AddMissingView() {
  if (mViews.GetFirst()) return;
  if (BaseDraw* view = BaseDraw::Alloc()) mViews.InsertLast(view);
}

// Hooks and views go too, not just user content. AddMissingHooks and AddMissingView bring those
// back; a render data has to be inserted anew.
void BaseDocument::Clear() {
  for (GeListHead* list : {&mObjects, &mMaterials, &mRenderData, &mSceneHooks, &mLayers, &mViews}) list->FlushAll();
}

Filename BaseDocument::GetDocumentPath() const { return mPath; }
void BaseDocument::SetDocumentPath(Filename const& path) { mPath = path; }
Filename BaseDocument::GetDocumentName() const { return mName; }
void BaseDocument::SetDocumentName(Filename const& name) { mName = name; }
BaseContainer* BaseDocument::GetSettingsInstance(Int32 id) { return id == 2 ? GetDataInstance() : nullptr; }
void BaseDocument::SetChanged() {
  mChanged = true;
  ++mEdits;
}
Bool BaseDocument::IsChanged() const { return mChanged; }

// The source is made on first use and kept in the node's extras, so later calls for the same
// document return the same object.
DocumentSource& SourceOf(BaseDocument& document) {
  auto& source = NodeCore::MakeExtras(document).source;
  if (!source) source = std::make_shared<DocumentSource>();
  return *source;
}

// Content
BaseObject* BaseDocument::GetFirstObject() const { return static_cast<BaseObject*>(mObjects.GetFirst()); }
BaseObject* BaseDocument::GetLastObject() const { return static_cast<BaseObject*>(mObjects.GetLast()); }
BaseMaterial* BaseDocument::GetFirstMaterial() const { return static_cast<BaseMaterial*>(mMaterials.GetFirst()); }
RenderData* BaseDocument::GetFirstRenderData() const { return static_cast<RenderData*>(mRenderData.GetFirst()); }
BaseList2D* BaseDocument::GetFirstLayer() const { return static_cast<BaseList2D*>(mLayers.GetFirst()); }

// Any id not named here, NodeType::Object included, gives the object list. Views have no branch id
// in this switch and are reached through GetView.
GeListHead const& BaseDocument::GetList(Int32 branch) const {
  switch (branch) {
    case NodeType::Material:
      return mMaterials;
    case NodeType::RenderData:
      return mRenderData;
    case NodeType::SceneHook:
      return mSceneHooks;
    case NodeType::Layer:
      return mLayers;
    default:
      return mObjects;
  }
}

// Objects depth first, in document order; false from the visitor ends the walk.
template<class F> static Bool VisitObjects(BaseObject* first, F const& visit) {
  // Siblings are looped and children recursed, so the call depth follows the depth of the
  // hierarchy. The next sibling is read after the visit, so a visitor must not remove or free the
  // object it is given.
  for (BaseObject* object = first; object; object = object->GetNext())
    if (!visit(object) || !VisitObjects(object->GetDown(), visit)) return false;
  return true;
}

// With duplicate names the first in document order wins: a "Cube" below the first top-level object
// is found before a top-level "Cube" that follows it.
BaseObject* BaseDocument::FindObject(String const& name) const {
  BaseObject* found = nullptr;
  VisitObjects(GetFirstObject(), [&](BaseObject* object) {
    if (object->GetName() == name) found = object;
    return !found;
  });
  return found;
}

// "Cube" becomes "Cube.1", "Cube.2" … when the name is taken.
static void MakeNameUnique(BaseList2D& node, std::unordered_set<std::string> const& taken) {
  // The whole name serves as base, an old number included: a second "Cube.1" becomes "Cube.1.1",
  // not "Cube.2".
  std::string const base = node.GetName().ToUtf8();
  if (!taken.contains(base)) return;
  // Takes the lowest free number: with Cube, Cube.1 and Cube.3 taken, the new name is Cube.2.
  Int32 number = 1;
  while (taken.contains(base + "." + std::to_string(number))) ++number;
  node.SetName((base + "." + std::to_string(number)).c_str());
}

// pred outranks parent: when both are given, the object becomes a sibling of pred and parent is
// ignored. Only the object itself is ruled out as parent or pred, so the caller must not pass a
// node from the object's own subtree.
void BaseDocument::InsertObject(BaseObject* object, BaseObject* parent, BaseObject* pred, Bool checkNames) {
  if (!object || object == parent || object == pred) return;
  // Taken out before the names are collected; otherwise an object moved within the document would
  // meet its own name and turn from Cube into Cube.1. Only this object is renamed, children it
  // brings along keep their names.
  object->Remove();
  if (checkNames) {
    std::unordered_set<std::string> taken;
    // The comma operator drops the result of insert and yields true, so the walk reaches all
    // objects even when names repeat.
    VisitObjects(GetFirstObject(), [&](BaseObject* other) { return taken.insert(other->GetName().ToUtf8()), true; });
    MakeNameUnique(*object, taken);
  }
  if (pred)
    object->InsertAfter(pred);
  else if (parent)
    object->InsertUnder(parent);
  else
    mObjects.InsertFirst(object);
}

// Works like InsertObject on a flat list: without pred the material becomes the first one, and
// names are compared among materials only.
void BaseDocument::InsertMaterial(BaseMaterial* material, BaseMaterial* pred, Bool checkNames) {
  if (!material || material == pred) return;
  material->Remove();
  if (checkNames) {
    std::unordered_set<std::string> taken;
    for (BaseMaterial* other = GetFirstMaterial(); other; other = other->GetNext())
      taken.insert(other->GetName().ToUtf8());
    MakeNameUnique(*material, taken);
  }
  if (pred)
    material->InsertAfter(pred);
  else
    mMaterials.InsertFirst(material);
  // Sent last, so hooks find the material in the list and under its final name.
  SendDocumentEvent(*this, DocumentEvent::MaterialInserted, material);
}

// Render data can be nested, and pred outranks parent as with objects. Inserting doesn't make the
// settings active, which is why Alloc calls SetActiveRenderData as well.
void BaseDocument::InsertRenderData(RenderData* settings, RenderData* parent, RenderData* pred) {
  if (!settings || settings == parent || settings == pred) return;
  settings->Remove();
  if (pred)
    settings->InsertAfter(pred);
  else if (parent)
    settings->InsertUnder(parent);
  else
    mRenderData.InsertFirst(settings);
}

// The type passed to GetLink is what makes the cast valid. There is no fallback to the first
// render data, so the result is null when nothing is linked.
RenderData* BaseDocument::GetActiveRenderData() const {
  return static_cast<RenderData*>(mActiveRenderData.GetLink(this, NodeType::RenderData));
}
void BaseDocument::SetActiveRenderData(RenderData* settings) { mActiveRenderData.SetLink(settings); }

// Compares the exact type and returns the first match. AddMissingHooks relies on this to avoid a
// second node of a type.
BaseList2D* BaseDocument::FindSceneHook(Int32 id) const {
  for (GeListNode* hook = mSceneHooks.GetFirst(); hook; hook = hook->GetNext())
    if (hook->GetType() == id) return static_cast<BaseList2D*>(hook);
  return nullptr;
}

// Selection: a bit on each node, and which of them is the active one.
namespace {
enum SelectionMode : Int32 { SelectOnly = 0, SelectAlso = 1, Deselect = 2 };

// Handles only the given node and the active link; for SelectOnly the caller must have cleared the
// bits of the others before. A mode other than 0 and 2 acts like SelectAlso.
void ChangeSelection(BaseList2D* node, Int32 mode, BaseLink& active) {
  // Stands before the null check so that SelectOnly with null empties the link. In the other modes
  // null changes nothing.
  if (mode == SelectOnly) active.SetLink(node);
  if (!node) return;
  if (mode == Deselect) {
    node->ClearBits(NodeBit::Selected);
    // Deselecting a node that isn't the active one leaves the active one in place.
    if (active.ForceGetLink() == node) active.SetLink(nullptr);
    return;
  }
  node->SetBits(NodeBit::Selected);
  active.SetLink(node);
}
}

void BaseDocument::SetSelection(BaseObject* object, Int32 mode) {
  if (mode == SelectOnly)
    VisitObjects(GetFirstObject(), [](BaseObject* other) { return other->ClearBits(NodeBit::Selected), true; });
  // Has to follow the walk, which clears the bit of this object too.
  ChangeSelection(object, mode, mActiveObject);
}
void BaseDocument::SetActiveMaterial(BaseMaterial* material, Int32 mode) {
  if (mode == SelectOnly)
    for (BaseMaterial* other = GetFirstMaterial(); other; other = other->GetNext()) other->ClearBits(NodeBit::Selected);
  ChangeSelection(material, mode, mActiveMaterial);
}
// Tags are reached through their objects. The bits are cleared on the tags alone, so the object
// selection stays as it is.
void BaseDocument::SetActiveTag(BaseTag* tag, Int32 mode) {
  if (mode == SelectOnly)
    VisitObjects(GetFirstObject(), [](BaseObject* object) {
      for (BaseTag* other = object->GetFirstTag(); other; other = other->GetNext()) other->ClearBits(NodeBit::Selected);
      return true;
    });
  ChangeSelection(tag, mode, mActiveTag);
}

// The bit decides, the link only says which selected object is preferred. With B and C selected
// and C active, deselecting C empties the link and the next call returns B, the first selected
// object in document order. The link itself isn't updated here.
BaseObject* BaseDocument::GetActiveObject() const {
  BaseList2D* active = mActiveObject.GetLink(this, NodeType::Object);
  if (active && active->HasBits(NodeBit::Selected)) return static_cast<BaseObject*>(active);
  BaseObject* first = nullptr;
  VisitObjects(GetFirstObject(), [&](BaseObject* object) {
    if (object->HasBits(NodeBit::Selected)) first = object;
    return !first;
  });
  return first;
}
// Unlike for objects, neither the bit is checked nor another selected material searched: once the
// active one is deselected this gives null. GetActiveTag behaves the same.
BaseMaterial* BaseDocument::GetActiveMaterial() const {
  return static_cast<BaseMaterial*>(mActiveMaterial.GetLink(this, NodeType::Material));
}
BaseTag* BaseDocument::GetActiveTag() const { return static_cast<BaseTag*>(mActiveTag.GetLink(this, NodeType::Tag)); }

// The flags have no effect: the result is in document order and includes selected objects below
// selected ones.
void BaseDocument::GetActiveObjects(AtomArray& out, Int32) const { GetActiveObjectsFilter(true, -1, -1, out); }

// Without `children` an object below a selected one is left out.
static void CollectSelected(BaseObject* first, Bool children, Int32 type, Int32 instance, AtomArray& out) {
  for (BaseObject* object = first; object; object = object->GetNext()) {
    Bool const selected = object->HasBits(NodeBit::Selected);
    if (selected && (type == -1 || object->GetType() == type) && (instance == -1 || object->IsInstanceOf(instance)))
      out.Append(object);
    // Depends on the selection, not on the filters: with `children` off, a selected object of the
    // wrong type isn't added itself but still hides the selected objects below it.
    if (children || !selected) CollectSelected(object->GetDown(), children, type, instance, out);
  }
}
// The array is emptied first, so results of several calls don't add up. An object must pass both
// filters; type compares exactly, instance also accepts derived types.
void BaseDocument::GetActiveObjectsFilter(Bool children, Int32 type, Int32 instance, AtomArray& out) const {
  out.Flush();
  CollectSelected(GetFirstObject(), children, type, instance, out);
}

// Views
BaseDraw* BaseDocument::GetView(Int32 index) const {
  // A negative index starts at null and one past the end runs off the list, so both return null.
  GeListNode* view = index < 0 ? nullptr : mViews.GetFirst();
  while (view && index-- > 0) view = view->GetNext();
  return static_cast<BaseDraw*>(view);
}
Int32 BaseDocument::GetViewCount() const {
  Int32 count = 0;
  for (GeListNode* view = mViews.GetFirst(); view; view = view->GetNext()) ++count;
  return count;
}
// Falls back to the first view when none is linked, so null means that the document has no view.
// GetRenderBaseDraw does the same with its own link, and the two roles can lie on different views.
BaseDraw* BaseDocument::GetActiveView() const {
  BaseList2D* const view = mActiveView.GetLink(this);
  return view ? static_cast<BaseDraw*>(view) : GetView(0);
}
BaseDraw* BaseDocument::GetRenderBaseDraw() const {
  BaseList2D* const view = mRenderView.GetLink(this);
  return view ? static_cast<BaseDraw*>(view) : GetView(0);
}
// The new view gets neither role by itself. It still acts in both when it is the only view and no
// links are set, through the fallback to GetView(0).
BaseDraw* BaseDocument::AddView(Int32 width, Int32 height) {
  BaseDraw* const view = BaseDraw::Alloc();
  if (!view) return nullptr;
  mViews.InsertLast(view);
  view->Resize(width, height);
  return view;
}

// A session still running is cancelled, and its callback called, before the new one is stored. The
// struct is only borrowed: it must live until its own callback has run.
void BaseDocument::StartPickSession(PickSessionDataStruct* session) {
  StopPickSession(true);
  mPickSession = session;
}
void BaseDocument::StopPickSession(Bool cancel) {
  // The member is emptied before the callback runs, so a callback may start another session or
  // call StopPickSession without ending this one twice.
  PickSessionDataStruct* session = std::exchange(mPickSession, nullptr);
  if (!session) return;
  // Emptied before the callback, so a cancelled session reports no objects along with its status
  // 1.
  if (cancel && session->picked) session->picked->Flush();
  if (session->callback) session->callback(cancel ? 1 : 0, session);
}
// A click beside all objects returns true and adds nothing; the session goes on. Without `multi`
// the first object ends it with status 0.
Bool BaseDocument::Pick(BaseObject* object) {
  if (!mPickSession) return false;
  if (!object) return true;
  if (mPickSession->picked) mPickSession->picked->Append(object);
  if (!mPickSession->multi) StopPickSession(false);
  return true;
}

// Time
BaseTime BaseDocument::GetTime() const { return mTime; }
void BaseDocument::SetTime(BaseTime const& time) { mTime = time; }
Int32 BaseDocument::GetFps() const { return mFps; }
// Zero and negative rates become 1, which keeps divisions by the rate defined.
void BaseDocument::SetFps(Int32 fps) { mFps = std::max(1, fps); }
BaseTime BaseDocument::GetMinTime() const { return mMinTime; }
BaseTime BaseDocument::GetMaxTime() const { return mMaxTime; }
BaseTime BaseDocument::GetLoopMinTime() const { return mLoopMinTime; }
BaseTime BaseDocument::GetLoopMaxTime() const { return mLoopMaxTime; }
// The loop range is reset along with the full one, so a narrower loop has to be set up again.
// Neither the order of min and max nor the current time is checked.
void BaseDocument::SetRange(BaseTime const& min, BaseTime const& max) {
  mMinTime = mLoopMinTime = min;
  mMaxTime = mLoopMaxTime = max;
}

BaseTime BaseDocument::GetUsedMinTime(BaseList2D* node) const {
  BaseTime earliest;
  Bool found = false;
  auto const look = [&](BaseList2D& one) {
    // Only the first key of each curve is read, which relies on keys being sorted by time. `found`
    // keeps the initial value of `earliest` out of the comparison: with keys at 2 and 5 seconds
    // the result must be 2.
    for (NodeCore::Curve const& curve : NodeCore::GetCurves(one))
      if (!curve.keys.empty() && (!found || curve.keys.front().time < earliest)) {
        earliest = curve.keys.front().time;
        found = true;
      }
    return true;
  };
  // For a given node only its own curves count, not those of its children.
  if (node)
    look(*node);
  else
    NodeCore::Walk(const_cast<BaseDocument*>(this), look);
  return found ? earliest : mMinTime;
}

// Copies
void BaseDocument::CopyClassState(BaseList2D& node, COPYFLAGS flags, AliasTrans* trans) const {
  // The changed flag, edit count, undo history, interaction flags and pick session aren't copied;
  // dest keeps its own.
  auto& dest = static_cast<BaseDocument&>(node);
  dest.mPath = mPath, dest.mName = mName;
  dest.mTime = mTime, dest.mFps = mFps;
  dest.mMinTime = mMinTime, dest.mMaxTime = mMaxTime;
  dest.mLoopMinTime = mLoopMinTime, dest.mLoopMaxTime = mLoopMaxTime;
  // The links get the translation table along with the flags, so that they can be led to the
  // copied nodes instead of the originals.
  mActiveRenderData.CopyTo(&dest.mActiveRenderData, flags, trans);
  mActiveObject.CopyTo(&dest.mActiveObject, flags, trans);
  mActiveMaterial.CopyTo(&dest.mActiveMaterial, flags, trans);
  mActiveTag.CopyTo(&dest.mActiveTag, flags, trans);
  mActiveView.CopyTo(&dest.mActiveView, flags, trans);
  mRenderView.CopyTo(&dest.mRenderView, flags, trans);
  // Views are missing from GetClassBranches, so they are copied here. CopyChildren needs the table
  // by reference; without one dest receives no views.
  if (trans) NodeCore::CopyChildren(mViews, dest.mViews, COPYFLAGS::None, *trans);
}

Int32 BaseDocument::GetClassBranches(BranchEntry out[], Int32 max) const {
  // Static because the entries handed out hold pointers to these names, which must outlast the
  // call.
  static String const objects("Objects"), materials("Materials"), renderData("Render data"), hooks("Scene hooks"),
      layers("Layers");
  constexpr Int32 layerBranch = 5349;
  auto* self = const_cast<BaseDocument*>(this);
  BranchEntry const all[] = {{&self->mObjects, &objects, NodeType::Object, 1},
                             {&self->mMaterials, &materials, NodeType::Material, 1},
                             {&self->mRenderData, &renderData, NodeType::RenderData, 1},
                             {&self->mSceneHooks, &hooks, NodeType::SceneHook, 0},
                             {&self->mLayers, &layers, layerBranch, 0}};
  // A short array gets the first entries only: with room for 2, objects and materials are written
  // and 2 is returned.
  Int32 const count = std::min<Int32>(max, std::size(all));
  std::copy_n(all, count, out);
  return count;
}

// Document events
void SendDocumentEvent(BaseDocument& document, Int32 type, BaseList2D* node, AtomArray* clip) {
  // Both structs live on the stack and are valid only during the Message calls, so a hook must
  // copy what it wants to keep.
  DocumentInfoClipData clipData{clip};
  DocumentInfoData info{type, &document, node, clip ? &clipData : nullptr, type == DocumentEvent::Loaded};
  GeListNode* next = nullptr;
  for (GeListNode* hook = document.GetList(NodeType::SceneHook).GetFirst(); hook; hook = next) {
    // Read before the message, so a hook may remove itself while handling it. It must not remove
    // the hook after it.
    next = hook->GetNext();
    hook->Message(NodeMessage::DocumentInfo, &info);
  }
}
void SendDocumentEventToAll(BaseDocument& document, Int32 type) {
  SendDocumentEvent(document, type);
  DocumentInfoData info{type, &document, nullptr, nullptr, type == DocumentEvent::Loaded};
  NodeCore::Walk(&document, [&](BaseList2D& node) {
    // Scene hooks were told by the call above; the check keeps them from getting the event twice.
    if (node.GetKind() != NodeType::SceneHook) node.Message(NodeMessage::DocumentInfo, &info);
    return true;
  });
}

// Open documents
namespace {
GeListHead& OpenDocuments() {
  static GeListHead* list = GeListHead::Alloc();  // never freed: libraries may ask while the process ends
  return *list;
}
// Atomic only for reading and writing the pointer; it doesn't keep the document alive.
std::atomic<BaseDocument*> activeDocument{nullptr};
}

BaseDocument* GetActiveDocument() { return activeDocument; }
BaseDocument* GetFirstDocument() { return static_cast<BaseDocument*>(OpenDocuments().GetFirst()); }

void SetActiveDocument(BaseDocument* document) {
  // Set before the event, so a hook that calls GetActiveDocument while handling it gets the new
  // document.
  activeDocument = document;
  if (document) SendDocumentEvent(*document, DocumentEvent::Activated);
}

void InsertDocument(BaseDocument* document) {
  if (!document) return;
  // A document already in the list moves to its end instead of being linked twice.
  document->Remove();
  OpenDocuments().InsertLast(document);
}

void KillDocument(BaseDocument*& document) {
  if (!document) return;
  // Hooks are told while the document is still listed and complete.
  SendDocumentEvent(*document, DocumentEvent::Closing);
  document->Remove();
  // The document has left the list by now, so it can't be chosen again. With A and B open and A
  // active, closing A activates B; closing the last one leaves the active document null.
  if (document == GetActiveDocument()) SetActiveDocument(GetFirstDocument());
  BaseList2D::Free(document);
  ShaderImage::ForgetAll();
}
