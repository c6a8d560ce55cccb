#pragma once

#include <atomic>

#include "cinema/GeDialog.h"
#include "cinema/TreeView.h"
#include "foundation/Stack.h"
#include "kestal/Locks.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// One object of a render, as the developers' list shows it.
struct RayObjectRow {
  bool manual = false;  // made by the plug-in, not by the host
  Int32 id = 0;
  UInt64 hash = 0;
  ::String name;
  Int32 instance = 0;  // of those with the same host object
  ::Vector position;
};

// Root: a Stack of rows.
class RayObjectTreeViewFunctions final : public TreeViewFunctions {
 public:
  void* GetFirst(void* root, void* user) override;
  void* GetNext(void* root, void* user, void* item) override;
  Int32 GetColumnWidth(void* root, void* user, void* item, Int32 column, GeUserArea* area) override;
  Int32 GetHeaderColumnWidth(void* root, void* user, Int32 column, GeUserArea* area) override;
  Int32 GetLineHeight(void* root, void* user, void* item, Int32 column, GeUserArea* area) override;
  void DrawCell(void* root, void* user, void* item, TreeCell const& cell) override;
  void DrawHeaderCell(void* root, void* user, TreeCell const& cell) override;
  ::String GetName(void* root, void* user, void* item) override;
  Int64 GetId(void* root, void* user, void* item) override;
  void CreateContextMenu(void* root, void* user, void* item, Int32 column, BaseContainer& menu) override;
};

// The developers' list of a render's ray objects. A window of the main thread; renders fill it from theirs.
class RayObjectLister final : public GeDialog {
 public:
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool CoreMessage(Int32 id, BaseContainer const& msg) override;
  void Timer(BaseContainer const& msg) override;
  void DestroyWindow() override;

  void UpdateRayObjectData(RenderFrameData*);  // null: the render has ended. Any thread; costs nothing while closed

 private:
  TreeViewGui* mTree = nullptr;
  RayObjectTreeViewFunctions mFunctions;
  Stack<RayObjectRow> mShown;
  std::atomic<bool> mIsOpen{false}, mIsRendering{false}, mHasNews{false};
  SimpleLock mLock;
  Stack<RayObjectRow> mNext;  // to be shown; under the lock
};

}
