#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "foundation/Optional.h"
#include "utils/C4DUniqueId.h"

// What a document keeps beside its materials: the views of the node editor, and the textures that it shared when older
// versions saved it. The shared shaders that need those take them over.
namespace Kestal::Nubrix::MaterialNodesHook {

GeListHead* getNodeSystemHead(BaseDocument*);  // the list of the node editor's views; null without a document

// A texture by its id, or the id of a texture that a link names; the caller owns the texture from then on. Empty when
// the document has none.
BaseShader* takeOldTexture(BaseDocument&, C4DUniqueID const&);
Optional<C4DUniqueID> takeOldTexture(BaseDocument&, BaseShader&);

}
