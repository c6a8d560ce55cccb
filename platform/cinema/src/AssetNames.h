#pragma once

#include <vector>

#include "cinema/Animation.h"
#include "cinema/BaseLink.h"
#include "cinema/Filename.h"

// While a document is saved to another folder, the files that it names by their way from its own are named by their way
// from the new one, and so they are found again. Main thread.
class AssetNames {
 public:
  AssetNames(BaseDocument&, Filename const& newFolder);
  ~AssetNames();  // names them as before
  AssetNames(AssetNames const&) = delete;
  // The document itself stands there now.
  void Keep() {
    mFormer.clear();
    mFormerKeys.clear();
  }
  // The same for nodes that came into the document from one in another folder.
  static void Adopt(BaseDocument&, std::vector<BaseList2D*> const& nodes, Filename const& formerFolder);

 private:
  AssetNames(BaseDocument&, std::vector<BaseList2D*> const& nodes, Filename const& newFolder);
  struct Former {
    BaseList2D* node;
    Int32 id;
    Filename name;
    Filename hidden;  // the new name, where only the node itself can change it
  };
  std::vector<Former> mFormer;
  std::vector<std::pair<BaseList2D*, std::vector<AnimationCurve>>> mFormerKeys;
};
