#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/PolygonObject.h"
#include "kestal/Base.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

using C4DUndoType = int;

// Undo steps of one edit: opens the document's undo group before the first step and closes it at the end.
class UndoHandle : public Noncopyable {
 public:
  enum class Mode : int { OwnGroup = 0, CallerGroup = 1 };
  enum class Initialization : int { ActiveDocument = 0, NoDocument = 1 };

  UndoHandle(BaseDocument&, Mode);
  UndoHandle(GeListNode&, Mode);
  UndoHandle(Initialization, Mode);
  UndoHandle(UndoHandle&&) noexcept;
  UndoHandle& operator=(UndoHandle&&) noexcept;
  ~UndoHandle();
  void addUndo(C4DUndoType, void* node, bool flag = false);
  void touch();  // opens the group now
  void reset();
  bool hasDocument() const { return mDocument; }                   // false: nothing is recorded
  UndoHandle* getRef() { return hasDocument() ? this : nullptr; }  // as an UndoHandleRef

 private:
  BaseDocument* mDocument = nullptr;
  bool mStarted = false;
  Mode mMode;
};
using UndoHandleRef = UndoHandle*;  // null: no undo is recorded

// Frees a node of a document at the main thread's next turn, once no thread of the host reads it any more. Links to it
// should have another target by then.
void removeLater(BaseList2D&);
PolygonObject* allocDummyPolygon();
double getDocumentToMmUnitScale(BaseDocument*);
bool ensureUniqueMaterialName(BaseMaterial&, BaseDocument*);  // null: its own document; true: it was renamed
Filename replaceFilenameTokens(Filename const&, BaseDocument&);
bool isBranchTranslated(int branchId);
ArrayView<int const> getNontranslatedBranches();

}
