#pragma once

#include <unordered_map>
#include <unordered_set>

#include "cinema/BaseLink.h"
#include "cinema/NodeMessages.h"
#include "foundation/AutoPtr.h"
#include "materials/utils/SubmaterialList.h"

namespace Kestal::Nubrix {

// The host pastes the materials that were copied, but not those that they use. These come along as copies of their own,
// and all copies use each other as their sources do; the host's undo step of the paste takes them out again. Told of
// the documents' events by their scene hook; main thread only.
class CopyPasteHandler : public Noncopyable {
 public:
  static CopyPasteHandler& getInstance();
  void documentChanged(DocumentInfoData const&);
  bool holdsMaterials() const { return mClipboard && mClipboard->holdsMaterials; }  // as such, not on objects
  int getCopyCount() const { return mCopyCount; }  // grows whenever the host copies something

 private:
  using Copies = std::unordered_map<BaseMaterial*, BaseMaterial*>;  // by their sources, which may be gone

  // What was copied, kept until the next time.
  struct Clipboard : Noncopyable {
    ~Clipboard();
    void addMaterialsOf(BaseObject&);

    BaseLink document;  // where it comes from
    bool holdsMaterials = false;
    std::unordered_set<BaseMaterial*> materials;  // on the host's clipboard, alone or on objects
    SubmaterialList links;
    Copies others;                                       // of all else that they use; owned, in no document
    std::unordered_map<BaseMaterial*, BaseLink> pasted;  // by source, what the host has inserted since
  };

  void copied(BaseDocument&, AtomArray const&);
  void pasted(BaseDocument&);
  void materialInserted(BaseMaterial&);

  AutoPtr<Clipboard> mClipboard;
  int mCopyCount = 0;
};

}
