#pragma once

#include <unordered_map>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"
#include "kestal/Locks.h"
#include "utils/C4DUniqueId.h"

namespace Kestal::Nubrix {

// One share: the instances of a shared shader in one document. They hold it, and none of it is saved: they find it
// again by the id that each of them carries. An id names one share of one document. Any thread.
class SharedShaderControlBlock : public Noncopyable {
 public:
  // Made when missing. It has another id when a share of another document has the asked one, as after copying a
  // document; whoever asks for the same in this document then gets the same.
  static SharedPtr<SharedShaderControlBlock> get(C4DUniqueID const&, BaseDocument&);
  static SharedPtr<SharedShaderControlBlock> find(C4DUniqueID const&, BaseDocument&);  // null: there is none

  SharedShaderControlBlock(C4DUniqueID const& id, BaseDocument& document) : mId(id) { mDocument.SetLink(&document); }
  C4DUniqueID const& getId() const { return mId; }
  BaseDocument* getDocument() const { return static_cast<BaseDocument*>(mDocument.ForceGetLink()); }  // null: closed

  void link(BaseShader& instance);
  void unlink(BaseShader& instance);
  bool isLinked(BaseShader const* instance) const;  // also asked with one that may be gone
  Stack<BaseShader*> getInstances() const;          // those in the document, in the order in which they came

 private:
  struct Instance {
    BaseLink node;
    uint64_t order;
  };
  C4DUniqueID const mId;
  BaseLink mDocument;
  mutable SimpleLock mLock;
  std::unordered_map<BaseShader const*, Instance> mInstances;
  uint64_t mNextOrder = 0;
};

}
