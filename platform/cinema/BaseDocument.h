#pragma once

#include <atomic>
#include <memory>
#include <utility>

#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"
#include "cinema/BaseTime.h"
#include "cinema/Execution.h"

// how much of a node an undo step keeps
namespace UNDOTYPE {
constexpr Int32 Tree = 40, Node = 41, CHANGE_SMALL = 42, Data = 43, NEWOBJ = 44, DELETEOBJ = 45, Bits = 48,
                HIERARCHY_PSR = 49;
}
class UndoHistory;
class BaseDocument : public BaseList2D {
 public:
  CINEMA_NODE(BaseDocument)
  static BaseDocument* Alloc();  // with one render data, one view, every registered hook
  Filename GetDocumentPath() const;
  void SetDocumentPath(Filename const&);  // folder, empty while unsaved
  Filename GetDocumentName() const;
  void SetDocumentName(Filename const&);
  BaseContainer* GetSettingsInstance(Int32 id);  // id 2; others null
  void SetChanged();
  Bool IsChanged() const;
  void Clear();  // Clear: remove and free all content
  // content
  BaseObject* GetFirstObject() const;
  BaseObject* GetLastObject() const;
  BaseObject* FindObject(String const& name) const;
  BaseMaterial* GetFirstMaterial() const;
  RenderData* GetFirstRenderData() const;
  BaseList2D* GetFirstLayer() const;
  // null, null = first top-level object
  void InsertObject(BaseObject*, BaseObject* parent, BaseObject* pred, Bool checkNames = false);
  void InsertMaterial(BaseMaterial*, BaseMaterial* pred = nullptr, Bool checkNames = false);
  void InsertRenderData(RenderData*, RenderData* parent = nullptr, RenderData* pred = nullptr);
  RenderData* GetActiveRenderData() const;
  void SetActiveRenderData(RenderData*);      // may be null
  BaseList2D* FindSceneHook(Int32 id) const;  // hook node with container and shader list
  // selection; mode 0 only this one (null clears), 1 add, 2 remove
  void SetSelection(BaseObject*, Int32 mode);
  void SetActiveMaterial(BaseMaterial*, Int32 mode = 0);
  void SetActiveTag(BaseTag*, Int32 mode = 0);
  BaseObject* GetActiveObject() const;
  BaseMaterial* GetActiveMaterial() const;
  BaseTag* GetActiveTag() const;
  void GetActiveObjects(AtomArray&, Int32 flags = 0) const;
  void GetActiveObjectsFilter(Bool children, Int32 type, Int32 instance, AtomArray&) const;  // -1 = any type
  // views
  BaseDraw* GetActiveView() const;
  BaseDraw* GetRenderBaseDraw() const;
  Int32 GetViewCount() const;
  BaseDraw* GetView(Int32) const;                // may be null
  BaseDraw* AddView(Int32 width, Int32 height);  // open
  void StartPickSession(PickSessionDataStruct*);
  void StopPickSession(Bool cancel);  // PickSession.h
  Bool Pick(BaseObject*);             // the user clicked an object, or null: beside all; false: no session runs
  // time
  BaseTime GetTime() const;
  void SetTime(BaseTime const&);
  Int32 GetFps() const;
  void SetFps(Int32);
  BaseTime GetMinTime() const;
  BaseTime GetMaxTime() const;
  BaseTime GetLoopMinTime() const;
  BaseTime GetLoopMaxTime() const;
  void SetRange(BaseTime const& min, BaseTime const& max);
  BaseTime GetUsedMinTime(BaseList2D* node) const;  // time of the earliest key; null = whole document
  Bool ExecutePasses(BaseThread*, Bool animation, Bool expressions, Bool caches, BUILDFLAGS);  // false = break
  void SetInteraction(EXECUTIONFLAGS);  // what hooks see as flags while the user drags
  // undo
  Bool StartUndo();
  Bool EndUndo();
  Bool AddUndo(Int32 type, void* node, Bool flag = false);  // flag has no effect
  Bool Undo();
  Bool Redo();
  void EnableUndo(Bool);  // on when new; off: StartUndo is false
  Bool IsInEdit() const;  // between StartUndo and EndUndo
  Bool UserSetParameter(BaseList2D* node, DescID const&, GeData const&);
  Bool UserPressButton(BaseList2D* node, Int32 id);

  BaseDocument();
  ~BaseDocument() override;
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;
  Int32 GetClassBranches(BranchEntry out[], Int32 max) const override;
  GeListHead& GetList(Int32 branch) { return const_cast<GeListHead&>(std::as_const(*this).GetList(branch)); }
  GeListHead const& GetList(Int32 branch) const;  // by the branch's id: objects, materials, render data, hooks, layers
  EXECUTIONFLAGS GetInteraction() const { return mInteraction; }
  void AddMissingHooks();  // one node for every registered scene hook
  void AddMissingView();
  void ClearChanged() { mChanged = false; }
  UInt32 GetEdits() const { return mEdits; }  // grows with every SetChanged, whatever is saved meanwhile

 private:
  GeListHead mObjects, mMaterials, mRenderData, mSceneHooks, mLayers, mViews;
  Filename mPath, mName;
  BaseTime mTime, mMinTime, mMaxTime, mLoopMinTime, mLoopMaxTime;
  Int32 mFps = 30;
  BaseLink mActiveRenderData, mActiveObject, mActiveMaterial, mActiveTag;
  friend class BaseDraw;              // views take and hand on their roles
  BaseLink mActiveView, mRenderView;  // empty: the first one
  EXECUTIONFLAGS mInteraction{};
  std::atomic<Bool> mChanged{false};
  std::atomic<UInt32> mEdits{0};
  std::unique_ptr<UndoHistory> mUndo;
  PickSessionDataStruct* mPickSession = nullptr;  // the caller's
};

BaseDocument* GetActiveDocument();
void SetActiveDocument(BaseDocument*);  // null while none is open
BaseDocument* GetFirstDocument();
void InsertDocument(BaseDocument*);  // open documents, by GetNext
void KillDocument(BaseDocument*&);   // closes (1008) and frees
void CopyNodes(BaseDocument*, AtomArray const&);
Bool PasteNodes(BaseDocument*);                           // the host's clipboard
void EventAdd(Int32 flags = 0);                           // any thread; 0, 4 and 16 occur and act alike
void UpdateDocument(BaseDocument*, EXECUTIONFLAGS = {});  // what the host does after an event
