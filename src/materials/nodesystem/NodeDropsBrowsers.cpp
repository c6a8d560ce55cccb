// What the host's browsers hold: images, and materials and shaders ready for use.
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Browser.h"
#include "cinema/DocumentFile.h"
#include "cinema/GuiTypes.h"
#include "materials/nodesystem/NodeDrops.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 IMAGES = 1018031, MATERIALS = 1018108, SHADERS = 1018111;  // kinds of the content browser

// What a link leads to; null: nothing.
SDKBrowserContentNode* follow(SDKBrowserContentNode* item) {
  constexpr Int32 TARGET = Int32(0x80000000), EXACTLY = 1;
  return item && item->IsLink() ? SDKBrowser::FindNode(item->GetNodeURL(TARGET), EXACTLY) : item;
}
// Null goes in and comes out, as it does for an item of another type, so the result of follow can
// be handed over unchecked.
SDKBrowserPlugin* getContent(SDKBrowserContentNode* item) {
  constexpr Int32 CONTENT = 2;
  return item && item->GetType() == CONTENT ? item->GetPlugin(0) : nullptr;
}

Int32 getAssetKind(maxon::DraggedAsset const& asset) {
  return asset.asset.IsEmpty() ? 0 : asset.asset.GetMetadata(maxon::ASSETMETADATA::SubType);
}

}

// One usable item is enough: something else dragged along with a material doesn't forbid the drop,
// as takeContent passes over it. Links are followed here as they are there, so both judge the same
// item.
Int32 NodeDrops::checkContent(SDKBrowserDragInfo const& info) {
  for (SDKBrowserContentNode* const item : info.items) {
    SDKBrowserPlugin const* const content = getContent(follow(item));
    Int32 const kind = content ? content->GetPluginID() : 0;
    if (kind == IMAGES || kind == MATERIALS || kind == SHADERS) return Cursor::DropAccepted;
  }
  return Cursor::Forbidden;
}

// Whether an asset is available is asked in takeAssets, not here, so an accepted drop may still
// give no node.
Int32 NodeDrops::checkAssets(maxon::DragAndDropDataAssetArray const& assets) {
  using Kind = maxon::ASSETMETADATA;
  for (Int32 i = 0; i < assets.GetCount(); ++i) {
    Int32 const kind = getAssetKind(assets[i]);
    if (kind == Kind::SubType_ENUM_Material || kind == Kind::SubType_ENUM_MediaImage) return Cursor::DropAccepted;
  }
  return Cursor::Forbidden;
}

NodeDrops::Nodes NodeDrops::takeContent(SDKBrowserDragInfo const& info) {
  Nodes dropped;
  for (SDKBrowserContentNode* const dragged : info.items) {
    SDKBrowserContentNode* const item = follow(dragged);
    SDKBrowserPlugin* const content = getContent(item);
    Int32 const kind = content ? content->GetPluginID() : 0;
    if (kind == IMAGES) {
      SDKBrowserURL const url = item->GetNodeURL(0);
      Filename file(url.GetText());
      // The text of the URL serves as the name unless the URL is a file name. If that name can't
      // be had, the nodes made from earlier items are still returned.
      if (url.IsFilename() && !url.GetFilename(file)) return dropped;
      for (NodeSystemUiNode* const node : takeTexture(file)) dropped.push_back(node);
      return dropped;  // one image at a time
    }
    BaseList2D* preset = nullptr;
    if (kind == MATERIALS) preset = content->GetMaterialPreset();
    if (kind == SHADERS) preset = content->GetShaderPreset();
    // adoptPreset takes the preset over even when it returns null, so there is nothing to free
    // here.
    if (NodeSystemUiNode* const node = preset ? adoptPreset(*preset, nullptr) : nullptr) dropped.push_back(node);
  }
  return dropped;
}

NodeDrops::Nodes NodeDrops::takeAssets(maxon::DragAndDropDataAssetArray const& assets) {
  using Kind = maxon::ASSETMETADATA;
  Nodes dropped;
  for (Int32 i = 0; i < assets.GetCount(); ++i) {
    Bool hasFailed = false;
    Int32 const kind = getAssetKind(assets[i]);
    // An asset without a kind, or one that isn't available, is passed over, and the rest still get
    // their turn.
    if (!kind || !maxon::AssetManagerInterface::IsAvailable(assets[i], hasFailed) || hasFailed) continue;
    Filename const file = MaxonConvert(maxon::GetAssetUrl(assets[i].asset));
    if (kind == Kind::SubType_ENUM_MediaImage)
      for (NodeSystemUiNode* const node : takeTexture(file)) dropped.push_back(node);
    if (kind != Kind::SubType_ENUM_Material) continue;

    BaseDocument* source = LoadDocument(file, SCENEFILTER::Materials);
    BaseMaterial* last = nullptr;
    // Taking the first material out is what moves the loop on; it must also leave its source
    // before adoptPreset inserts it elsewhere. One that finds no place is freed there, so `last`
    // stays at the one before: of A, B and C with B refused, C goes behind A.
    while (BaseMaterial* const material = source ? source->GetFirstMaterial() : nullptr) {
      material->Remove();
      NodeSystemUiNode* const node = adoptPreset(*material, last);
      if (!node) continue;
      last = material;
      dropped.push_back(node);
    }
    // The materials taken out above no longer belong to the source, so they outlive it.
    if (source) KillDocument(source);
  }
  return dropped;
}

// A material or shader that lies nowhere yet, and is freed when it finds no place. Materials come behind `last`.
NodeSystemUiNode* NodeDrops::adoptPreset(BaseList2D& preset, BaseMaterial* last) {
  // Until release() hands the preset to the document or the hook, an early return frees it through
  // `owned`.
  NodePtr<BaseList2D> owned(&preset);
  NodeSystemUiNode* const node = mGraph.createEmptyNode();
  if (!node) return nullptr;
  auto* const hook = static_cast<BaseList2D*>(node->getNode().GetMain());
  BaseDocument* const document = node->getNode().GetDocument();
  if (!hook || !document) return NodeGraph::removeNode(*node), nullptr;
  if (preset.IsInstanceOf(NodeType::Shader)) {
    hook->InsertShader(static_cast<BaseShader*>(owned.release()));
  } else {
    document->InsertMaterial(static_cast<BaseMaterial*>(owned.release()), last);
    ensureUniqueMaterialName(static_cast<BaseMaterial&>(preset), nullptr);
  }
  // Must come after the insertion: attachNode looks for the owner, and reads its new link back
  // through the document.
  node->attachNode(&preset);
  if (mUndo) {
    // The host expects NEWOBJ once the object has been inserted.
    mUndo->addUndo(UNDOTYPE::NEWOBJ, &preset);
    mUndo->addUndo(UNDOTYPE::NEWOBJ, &node->getNode());
  }
  return node;
}

}
