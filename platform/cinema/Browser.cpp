/*
 * Holds the browser's nodes in one list and answers questions about dragged assets. AddBrowserNode
 * fills the list, FindNode searches it by the text of the URL, and a node's plug-in part hands out
 * clones of its preset. For assets, the URL is turned into a file name, and that file's existence
 * decides whether the asset is available.
 */
#include "cinema/Browser.h"

#include <memory>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Files.h"

namespace {

constexpr Int32 ContentNode = 2, FolderNode = 1;
constexpr Int32 FollowLink = Int32(0x80000000);

// Nodes are held by pointer so that their addresses stay valid while the vector grows;
// AddBrowserNode and FindNode hand those addresses out.
std::vector<std::unique_ptr<SDKBrowserContentNode>> gBrowserNodes;  // main thread

template<class T> T* ClonePreset(BaseList2D* preset) {
  // A preset of another class, or none, gives null, so asking a material node for a shader does no
  // harm.
  auto* const node = dynamic_cast<T*>(preset);
  return node ? node->GetClone(COPYFLAGS::None) : nullptr;
}

}  // namespace

Bool SDKBrowserURL::IsFilename() const { return mFile.IsSet(); }
String SDKBrowserURL::GetText() const { return mText; }

Bool SDKBrowserURL::GetFilename(Filename& file) const {
  if (!IsFilename()) return false;
  file = mFile;
  return true;
}

Int32 SDKBrowserPlugin::GetPluginID() const { return mKind; }
BaseMaterial* SDKBrowserPlugin::GetMaterialPreset() { return ClonePreset<BaseMaterial>(mPreset); }
BaseShader* SDKBrowserPlugin::GetShaderPreset() { return ClonePreset<BaseShader>(mPreset); }

// A link counts as content even when its kind is 0.
Int32 SDKBrowserContentNode::GetType() const { return mPlugin.GetPluginID() != 0 || mLink ? ContentNode : FolderNode; }
Bool SDKBrowserContentNode::IsLink() const { return mLink; }
SDKBrowserURL SDKBrowserContentNode::GetNodeURL(Int32 flags) const {
  return mLink && (flags & FollowLink) ? mTarget : mUrl;
}
SDKBrowserPlugin* SDKBrowserContentNode::GetPlugin(Int32 index) {
  return index == 0 && mPlugin.GetPluginID() != 0 ? &mPlugin : nullptr;
}

SDKBrowserContentNode* SDKBrowser::FindNode(SDKBrowserURL const& url, Int32, BaseThread*) {
  for (auto const& node : gBrowserNodes)
    if (node->GetNodeURL(0).GetText() == url.GetText()) return node.get();
  return nullptr;
}

SDKBrowserContentNode* AddBrowserNode(String const& url, Int32 kind, Filename const& file, BaseList2D* preset,
                                      String const& linkTo) {
  auto node = std::make_unique<SDKBrowserContentNode>();
  node->mUrl.mText = url;
  node->mUrl.mFile = file;
  node->mTarget.mText = linkTo;
  node->mLink = !linkTo.IsEmpty();
  node->mPlugin.mKind = kind;
  node->mPlugin.mPreset = preset;
  return gBrowserNodes.emplace_back(std::move(node)).get();
}

namespace maxon {

AssetUrl::AssetUrl() = default;
AssetUrl::AssetUrl(String const& text) : mText(text) {}
String AssetUrl::Text() const { return mText; }
Bool AssetUrl::IsSet() const { return !mText.IsEmpty(); }

Bool AssetInfo::IsEmpty() const { return !mUrl.IsSet(); }
Int32 AssetInfo::GetMetadata(Int32 key) const { return key == ASSETMETADATA::SubType ? mSubType : 0; }

Int32 DragAndDropDataAssetArray::GetCount() const { return Int32(mAssets.size()); }
// The index is not checked; it must lie between 0 and GetCount() - 1.
DraggedAsset const& DragAndDropDataAssetArray::operator[](Int32 index) const { return mAssets[std::size_t(index)]; }
void DragAndDropDataAssetArray::Append(DraggedAsset asset) { mAssets.push_back(std::move(asset)); }

Bool AssetManagerInterface::IsAvailable(DraggedAsset const& asset, Bool& error) {
  // Tells the two kinds of false apart: error is set for an empty asset, but not for one whose
  // file is absent.
  error = asset.asset.IsEmpty();
  return !error && FileExists(MaxonConvert(GetAssetUrl(asset.asset)));
}

AssetUrl GetAssetUrl(AssetInfo const& asset) { return asset.mUrl; }

}  // namespace maxon

Filename MaxonConvert(maxon::AssetUrl const& url) {
  std::string const text = url.Text().ToUtf8();
  constexpr std::string_view Scheme = "file://";
  if (text.starts_with(Scheme)) return Filename(text.substr(Scheme.size()).c_str());
  return text.starts_with('/') ? Filename(text.c_str()) : Filename();
}
