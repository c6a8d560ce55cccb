#pragma once

#include <vector>

#include "cinema/Filename.h"

class SDKBrowserContentNode;

// Address in the content browser.
class SDKBrowserURL {
 public:
  Bool IsFilename() const;
  Bool GetFilename(Filename& file) const;
  String GetText() const;

 private:
  friend class SDKBrowserContentNode;
  friend SDKBrowserContentNode* AddBrowserNode(String const&, Int32, Filename const&, BaseList2D*, String const&);
  String mText;
  Filename mFile;
};
// fixed: the three members; presets are new nodes, the caller's, or null
class SDKBrowserPlugin {
 public:
  Int32 GetPluginID() const;
  BaseMaterial* GetMaterialPreset();
  BaseShader* GetShaderPreset();

 private:
  friend SDKBrowserContentNode* AddBrowserNode(String const&, Int32, Filename const&, BaseList2D*, String const&);
  Int32 mKind = 0;
  BaseList2D* mPreset = nullptr;
};
class SDKBrowserContentNode {
 public:
  Int32 GetType() const;  // 2 = content, others folders
  Bool IsLink() const;
  SDKBrowserURL GetNodeURL(Int32 flags) const;  // 0 own address; 0x80000000 of a link: where it points
  SDKBrowserPlugin* GetPlugin(Int32 index);     // 0; null = none

 private:
  friend SDKBrowserContentNode* AddBrowserNode(String const&, Int32, Filename const&, BaseList2D*, String const&);
  SDKBrowserURL mUrl, mTarget;
  SDKBrowserPlugin mPlugin;
  Bool mLink = false;
};
// 1; null = not found
namespace SDKBrowser {
SDKBrowserContentNode* FindNode(SDKBrowserURL const& url, Int32 flags, BaseThread* thread = nullptr);
}
// drag type 1017705
struct SDKBrowserDragInfo {
  std::vector<SDKBrowserContentNode*> items;
};
// fixtures
SDKBrowserContentNode* AddBrowserNode(String const& url, Int32 kind, Filename const& file, BaseList2D* preset,
                                      String const& linkTo = {});

namespace maxon {
class AssetUrl {
 public:
  AssetUrl();
  explicit AssetUrl(String const& text);
  String Text() const;
  Bool IsSet() const;

 private:
  String mText;
};
struct ASSETMETADATA {
  static Int32 const SubType = 1, SubType_ENUM_Material = 1, SubType_ENUM_MediaImage = 2;
};
// empty ones are skipped by callers
class AssetInfo {
 public:
  AssetInfo() = default;
  AssetInfo(Int32 subType, AssetUrl url) : mSubType(subType), mUrl(std::move(url)) {}
  Bool IsEmpty() const;
  Int32 GetMetadata(Int32 key) const;

 private:
  friend AssetUrl GetAssetUrl(AssetInfo const& asset);
  Int32 mSubType = 0;
  AssetUrl mUrl;
};
struct DraggedAsset {
  AssetInfo asset;
  AssetUrl url;
  String text;
};
// drag type 200001016
class DragAndDropDataAssetArray {
 public:
  Int32 GetCount() const;
  DraggedAsset const& operator[](Int32) const;
  void Append(DraggedAsset);

 private:
  std::vector<DraggedAsset> mAssets;
};
class AssetManagerInterface {
 public:
  static Bool IsAvailable(DraggedAsset const& asset, Bool& error);
};
AssetUrl GetAssetUrl(AssetInfo const& asset);
}
Filename MaxonConvert(maxon::AssetUrl const& url);  // plain path; empty when there is none
