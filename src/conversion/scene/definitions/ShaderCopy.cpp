/*
 * Clones a shader together with the shaders that it links to, directly or through others, and puts
 * those clones below the first one. `mSources` is the queue of originals whose links are still to
 * be searched, `mCopied` holds what has been cloned, and `mLinks` gathers the links that are to
 * point to the clones in the end. A copier serves for one copy, as none of the three is ever
 * emptied.
 */
#include "conversion/scene/definitions/ShaderCopy.h"

#include <unordered_set>

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "foundation/Stack.h"

namespace Conversion {

namespace {

class ShaderCopier {
 public:
  BaseShader* copy(BaseShader const& source) {
    BaseShader* const result = copyOne(source);
    if (!result) return nullptr;
    // By index, because copyInputs appends to the stack while it is read. If A links to B and B to
    // C, the stack grows from A to A, B, C, and the loop ends after C.
    for (int i = 0; i < mSources.size(); ++i) copyInputs(*mSources[i], *result);
    // Only now do all clones exist, so links between them can be turned from the originals to the
    // clones.
    mLinks.Translate(true);
    return result;
  }

 private:
  BaseShader* copyOne(BaseShader const& source) {
    mSources.push_back(&source);
    // Noted before its inputs are searched, so shaders that link to each other in a circle are
    // cloned once and the search ends.
    mCopied.insert(&source);
    return source.GetClone(COPYFLAGS::None, &mLinks);
  }

  // Of the shader and all below it.
  void copyInputs(BaseShader const& shader, BaseShader& owner) {
    BrowseContainer parameters(const_cast<BaseShader&>(shader).GetDataInstance());
    Int32 id = 0;
    for (GeData* value = nullptr; parameters.GetNext(&id, &value);) copyInput(*value, owner);
    // Layers hold their shaders as parameters of their own, which the walk through the container
    // does not meet.
    if (shader.IsInstanceOf(NodeType::LayerShader))
      copyLayerInputs(static_cast<LayerShader const&>(shader).GetFirstLayer(), owner);
    for (BaseShader* each = shader.GetFirstShader(); each; each = each->GetNext()) copyInputs(*each, owner);
    for (BaseShader* each = shader.GetDown(); each; each = each->GetNext()) copyInputs(*each, owner);
  }

  void copyLayerInputs(LayerShaderLayer* first, BaseShader& owner) {
    constexpr Int32 SHADER = 2002;
    for (LayerShaderLayer* layer = first; layer; layer = layer->GetNext()) {
      GeData value;
      if (layer->GetParameter(SHADER, value)) copyInput(value, owner);
      copyLayerInputs(layer->GetFirstChild(), owner);
    }
  }

  void copyInput(GeData const& value, BaseShader& owner) {
    BaseList2D* const linked = value.GetLink(nullptr, NodeType::Shader);
    if (!linked || isCopied(linked)) return;
    // Every input goes directly below the first copy, however deep the link was. One that could
    // not be cloned is left out.
    if (BaseShader* const input = copyOne(static_cast<BaseShader&>(*linked))) owner.InsertShader(input);
  }

  // What lies below a shader is copied with it.
  bool isCopied(GeListNode const* node) const {
    // At the top of a branch there is no parent, so the way goes on to the node that owns the
    // branch.
    for (; node; node = node->GetUp() ? node->GetUp() : node->GetMain())
      if (mCopied.contains(node)) return true;
    return false;
  }

  AliasTrans mLinks;
  Kestal::Stack<BaseShader const*> mSources;
  std::unordered_set<GeListNode const*> mCopied;
};

}

BaseShader* copyWithInputs(BaseShader const& source) { return ShaderCopier().copy(source); }

}
