/*
 * Keeps two lists in a scene hook of the document: textures from older files, each below a holder
 * with its id, and the views of the node editor. The hook reads both lists, offers them to the
 * host as branches and writes only the views with content. The functions at the end find the hook
 * in a document and give out its list of views, or take one old texture out of its holder, which
 * is freed with that.
 */
#include "materials/nodesystem/MaterialNodesHook.h"

#include "cinema/HyperFile.h"
#include "cinema/SceneHookData.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix {

namespace {

// Holds one texture that was shared, as its first child.
class OldTextureHolder final : public NubrixNodePlugin<OldTextureHolder, NodeData, HiddenType::ShaderControl> {
 public:
  static Bool registerPlugin() { return NubrixNodePlugin::registerPlugin(nullptr, 2); }

  Bool Read(GeListNode*, HyperFile* file, Int32 level) override {
    // Level 0 has no id in the file. There, or when reading the id fails, the holder keeps its
    // default id and loading goes on.
    if (level > 0)
      if (auto const stored = C4DUniqueID::read(*file)) id = *stored;
    return true;
  }
  Bool Write(GeListNode*, HyperFile* file) override { return id.write(*file); }

  C4DUniqueID id;
};

class Hook final : public NubrixNodePlugin<Hook, SceneHookData, HiddenType::MaterialNodesHook> {
 public:
  static Bool registerPlugin() {
    constexpr Int32 INFO = 4;
    return NubrixNodePlugin::registerPlugin(nullptr, 2, INFO);
  }

  Bool Init(GeListNode* node) override {
    // The heads need the hook's node as their parent, so that what lies in them is connected with
    // the document.
    oldTextures.SetParent(node);
    views.SetParent(node);
    return true;
  }
  Bool Read(GeListNode*, HyperFile* file, Int32 level) override {
    // The order is that of Write: first the textures, then the views, which files of level 0 do
    // not have.
    return oldTextures.ReadObject(file, true) && (level < 1 || views.ReadObject(file, true));
  }
  // What no shared shader has taken over is not needed any more.
  Bool Write(GeListNode*, HyperFile* file) override {
    // An empty list takes the place of the textures, because Read expects one there before the
    // views.
    GeListHead nothing;
    return nothing.WriteObject(file) && views.WriteObject(file);
  }
  Int32 GetBranchInfo(GeListNode* node, BranchEntry info[], Int32 max, Int32 flags) override {
    constexpr Int32 ANIMATED = 1, NOT_IN_TIMELINE = 16, ONLY_FILLED = 2;
    // The entries keep pointers to these names, so the strings have to outlive the call; hence
    // static.
    static ::String const OLD_NAME = "CSharedShaders", VIEWS_NAME = "CNodeSystemViews";
    // The branches of the base class come first, and ours are added behind them as long as `max`
    // leaves room. If the host asks for filled branches only, an empty list is left out.
    Int32 count = SceneHookData::GetBranchInfo(node, info, max, flags);
    for (BranchEntry const& branch : {BranchEntry{&oldTextures, &OLD_NAME, HiddenType::ShaderControl, ANIMATED},
                                      BranchEntry{&views, &VIEWS_NAME, HiddenType::EditorView, NOT_IN_TIMELINE}})
      if (count < max && (!(flags & ONLY_FILLED) || branch.head->GetFirst())) info[count++] = branch;
    return count;
  }

  GeListHead oldTextures, views;
};

// Calls `matches` with each holder and its texture; frees the holder of the one that it accepts and gives the texture.
template<class F> BaseShader* takeTexture(BaseDocument& document, F const& matches) {
  BaseList2D* const node = document.FindSceneHook(HiddenType::MaterialNodesHook);
  if (!node) return nullptr;
  for (GeListNode* each = node->GetNodeData<Hook>()->oldTextures.GetFirst(); each; each = each->GetNext()) {
    auto* const texture = static_cast<BaseShader*>(each->GetDown());
    if (!texture || !matches(each->GetNodeData<OldTextureHolder>()->id, *texture)) continue;
    // The texture has to leave its holder before that is freed, or it would be freed along with it
    // as a child. The loop must not go on afterwards, since `each` is gone.
    texture->Remove();
    auto* holder = static_cast<BaseList2D*>(each);
    holder->Remove();
    BaseList2D::Free(holder);
    return texture;
  }
  return nullptr;
}

}

GeListHead* MaterialNodesHook::getNodeSystemHead(BaseDocument* document) {
  // A document that has no such hook gives null, too, so callers have to check even when they pass
  // a document.
  BaseList2D* const node = document ? document->FindSceneHook(HiddenType::MaterialNodesHook) : nullptr;
  return node ? &node->GetNodeData<Hook>()->views : nullptr;
}

BaseShader* MaterialNodesHook::takeOldTexture(BaseDocument& document, C4DUniqueID const& id) {
  return takeTexture(document, [&](C4DUniqueID const& held, BaseShader&) { return held == id; });
}

Optional<C4DUniqueID> MaterialNodesHook::takeOldTexture(BaseDocument& document, BaseShader& texture) {
  Optional<C4DUniqueID> id;
  takeTexture(document, [&](C4DUniqueID const& held, BaseShader& each) {
    // The id is copied while the holder still exists; after takeTexture has returned, there is
    // nothing left to read it from.
    if (&each == &texture) id = held;
    return &each == &texture;
  });
  return id;
}

template<> void registerNode<HiddenType::MaterialNodesHook>() { getPluginRegister().registerNubrixPlugin<Hook>(); }
template<> void registerNode<HiddenType::ShaderControl>() {
  getPluginRegister().registerNubrixPlugin<OldTextureHolder>();
}

}
