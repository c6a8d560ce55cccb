#pragma once

#include <vector>

#include "cinema/BaseList2D.h"
#include "cinema/Filename.h"

// Each comment: the record that `data` points to, then when the host sends the message. "Own": only the plug-in sends
// it.
namespace NodeMessage {
constexpr Int32 GeometryChanged = 5;  // own points were edited
// the node was changed: end of a user's edit; callers send it after edits of links and structure
constexpr Int32 Changed = 7;
// DescriptionCheck: a user edits a parameter; before the value is stored, for a link after it; the answer is ignored
constexpr Int32 CheckUpdate = 16;
// DescriptionCommand: a button parameter was pressed; followed by the next three, in this order
constexpr Int32 Command = 18;
constexpr Int32 ButtonDone = 17;  // ButtonPress
constexpr Int32 ButtonReleased = 31, ButtonEnd = 200000096;
constexpr Int32 PostSet = 19;            // DescriptionPostSet: after every SetParameter
constexpr Int32 CheckValues = 20;        // after a user's edit: re-check dependent values
constexpr Int32 Created = 22;            // BaseDocument: a menu or command created the node and put it in place
constexpr Int32 PrivateData = 23;        // RetrievePrivateData: own, except to savers (Registration.h); true = filled
constexpr Int32 LinkCheck = 26;          // LinkCheckData: may this link take this node? The result is in the record
constexpr Int32 Sun = 32;                // own, to itself
constexpr Int32 CollectAssets = 112004;  // AssetData; true
constexpr Int32 RenameAsset = 112010;    // RenameTextureMessage; true
constexpr Int32 ClearSuggestedFolders = 200000040;  // true
constexpr Int32 EnabledEdited = 200000125;          // the object's enabled switch 906 was edited by the user
constexpr Int32 SaverStarts = 200000288;     // SaverStart: to the settings node of a scene saver, before it saves
constexpr Int32 SceneNodesTree = 180420109;  // SceneNodesRoot: own, to the scene-nodes hook 1054188; true = filled
// RenderNotificationData: a render of the document starts or ends, to its video posts
constexpr Int32 RenderNotification = 1001071;
constexpr Int32 InitialChannel = 1001073;  // InitialChannelData: a new shader takes the place of another in a link
constexpr Int32 DocumentInfo = 1001078;    // DocumentInfoData: kinds below
constexpr Int32 Event = 1024639;           // EventNotification: a watched event happened
// null: mark every material you use; a MarkMaterials record: re-point links
constexpr Int32 MarkMaterials = 0x40000004;
// MaterialPreview.h
constexpr Int32 PreviewPrepare = 1011142, PreviewParameter = 1011143, PreviewObject = 1011147, PreviewImage = 1011148;
}

// DocumentInfoData::type; all go to the scene hooks
namespace DocumentEvent {
constexpr Int32 Activated = 1000;
constexpr Int32 Loaded = 1001, Merged = 1002;  // then to every node; fromLoad is true for the first
constexpr Int32 BeforeSave = 1004, Closing = 1008;
constexpr Int32 TagInserted = 1011, MaterialInserted = 1012;  // node
constexpr Int32 Undone = 1013, Redone = 1014;                 // then to every node
constexpr Int32 Pasted = 1015;                                // clip: the new nodes
constexpr Int32 Copied = 1016;                                // clip: the originals
constexpr Int32 Cloned = 1021;                                // doc: the copy that a host command will work on
}

struct DescriptionCheck {
  BaseDocument* doc = nullptr;
  DescID id;
};
struct DescriptionCommand {
  DescID id;
};
struct ButtonPress {
  BaseDocument* doc = nullptr;
  Int32 zero = 0;
  DescID id;
};
struct DescriptionPostSet {
  DescID const* id = nullptr;
};
struct RetrievePrivateData {
  Int32 flags = 0;
  void* data = nullptr;
};
struct LinkCheckData {
  DescID id;
  void* unused = nullptr;
  C4DAtom* element = nullptr;
  Bool result = true;
};
struct SaverStart {
  BaseDocument* doc = nullptr;
};
// of the classical object tree
struct SceneNodesRoot {
  BaseObject* first = nullptr;
};
struct RenderNotificationData {
  BaseDocument* doc = nullptr;
  Render* render = nullptr;
  Bool start = false, external = false;
};
struct InitialChannelData {
  BaseShader* former = nullptr;
};
struct EventNotification {
  BaseList2D* node = nullptr;
  Int32 event = 0;
  void* value = nullptr;
};
struct MarkMaterials {
  BaseMaterial* old = nullptr;
  BaseMaterial* replacement = nullptr;
};
struct DocumentInfoClipData {
  AtomArray* nodes = nullptr;
};
struct DocumentInfoData {
  Int32 type = 0;
  BaseDocument* doc = nullptr;
  BaseList2D* node = nullptr;
  DocumentInfoClipData* clip = nullptr;
  Bool fromLoad = false;
};
struct AssetEntry {
  Filename name;
  GeListNode* owner = nullptr;
  Int32 parameterId = 0;
  Bool netOnly = false;
  Int32 subId = -1;
  String channel, assetId;
};
class AssetData {
 public:
  BaseDocument* doc = nullptr;
  Int32 flags = 0;  // flag 4: resolve names against the document's folder
  void Add(Filename const&, GeListNode*, Int32 parameterId, Bool netOnly, Int32 subId, String const& channel,
           String const& assetId);
  std::vector<AssetEntry> entries;  // what was added, in order
};
// receivers raise changes
struct RenameTextureMessage {
  Filename oldName, newName;
  Int32 changes = 0;
};
