#pragma once

#include "cinema/Filename.h"
#include "cinema/NodeMessages.h"
#include "cinema/Render.h"
#include "kestal/Path.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// The files that a node names in its parameters: answers to the host's asset messages, and where to find them while
// rendering. Made on the stack for one node.
class AssetHelper {
 public:
  explicit AssetHelper(GeListNode& node) : mNode(node) {}
  void getAllAssets(AssetData&, ContainerWrapper, ArrayView<int const> ids) const;
  void renameAssets(RenameTextureMessage&, ContainerWrapper, ArrayView<int const> ids) const;
  void clearSuggestedFolder(ContainerWrapper, ArrayView<int const> ids) const;
  // Answers `message` when it is one of the three; false: another message.
  bool handleMessage(Int32 message, void* data, ContainerWrapper, ArrayView<int const> ids) const;

  static Filename getSearchFolder(BaseDocument&);  // the document's, or that of its assets
  static bool isPathAbsolute(Filename const&);
  static Filename resolveAsset(Filename const&, VideoPostStruct const&);  // from the job's server, when there is one
  // Empty when nothing is found and no call is given.
  static Io::Path generateTexturePath(Filename const& documentPath, Io::Path const& texture, VideoPostStruct const*);

 private:
  Filename locate(Filename const&) const;

  GeListNode& mNode;
};

}
