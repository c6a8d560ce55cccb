// Render passes used to be one value of a video post. Both types are there only to read it.
#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/Description.h"
#include "cinema/HyperFile.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeMessages.h"
#include "cinema/RenderData.h"
#include "cinema/VideoPostData.h"
#include "gui/NubrixDataTypePlugin.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "legacy/Legacy.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix::Legacy {

namespace {

using Multipass::PassNode;
using Multipass::RenderPassType;

constexpr Int32 DISK_LEVEL = 2;
constexpr Int32 PASS_LIST = 10001;  // parameter of the video post

// Entries of the value in files.
constexpr Int32 STORED_STATE = 0, STORED_VERSION = 1, STORED_PASSES = 2;
constexpr Int32 STATE_FILLED = 0, STATE_EMPTY = 2;

// A list of items: containers under the ids from FIRST_ITEM on.
constexpr Int32 FIRST_ITEM = 42;
// The content of a pass is a container with its settings. That of a group is its name, and its
// members lie in the group's own container from FIRST_ITEM on.
constexpr Int32 ITEM_KIND = 0, ITEM_CONTENT = 1, GROUP_ENABLED = 2;
constexpr Int32 KIND_PASS = 0, KIND_GROUP = 1;
// Of a pass, before its parameters.
constexpr Int32 PASS_TYPE = 0, PASS_NAME = 1, PASS_ENABLED = 2;
constexpr Int32 LAST_TYPE = Int32(RenderPassType::Texmap);

// The flag tells a value made by default from an empty one out of a file: only the latter may
// replace the document's list.
struct FormerPasses : CustomDataType {
  bool isLoaded = false;  // read from a file
  BaseContainer passes;
};

class FormerPassesClass final : public NubrixDataTypePlugin<FormerPassesClass, FormerPasses, 1033702> {
 public:
  static Bool registerPlugin() {
    return NubrixDataTypePlugin::registerPlugin("NubrixMultipassDataType", 0, DISK_LEVEL);
  }

  Bool CopyData(CustomDataType const* src, CustomDataType* dst, AliasTrans* links) override {
    if (!src || !dst) return false;
    auto const& source = static_cast<FormerPasses const&>(*src);
    auto& copy = static_cast<FormerPasses&>(*dst);
    copy.isLoaded = source.isLoaded;
    return source.passes.CopyTo(&copy.passes, {}, links);
  }
  // Contents do not count: any two existing values are equal, and only a null one differs from
  // them.
  Int32 Compare(CustomDataType const* a, CustomDataType const* b) override {
    return a == b || (a && b) ? 0 : std::less<>()(a, b) ? -1 : 1;
  }
  Bool WriteData(CustomDataType const* data, HyperFile* file) override {
    if (!data || !file) return false;
    auto const& value = static_cast<FormerPasses const&>(*data);
    BaseContainer c;
    c.SetInt32(STORED_STATE, value.isLoaded ? STATE_FILLED : STATE_EMPTY);
    if (value.isLoaded) {
      c.SetInt32(STORED_VERSION, 1);
      c.SetContainer(STORED_PASSES, value.passes);
    }
    return file->WriteContainer(c);
  }
  Bool ReadData(CustomDataType* data, HyperFile* file, Int32 level) override {
    BaseContainer c;
    if (!data || !file || !file->ReadContainer(&c)) return false;
    // Level 0 is taken as filled whatever its state. Later levels need the filled state; a missing
    // one reads as 1 and gives an empty list.
    bool const isFilled = level == 0 || c.GetInt32(STORED_STATE, 1) == STATE_FILLED;
    auto& value = static_cast<FormerPasses&>(*data);
    value.passes = isFilled ? c.GetContainer(STORED_PASSES) : BaseContainer();
    // Set for an empty list, too: moveIntoList then clears the document's list instead of leaving
    // it.
    value.isLoaded = true;
    return true;
  }
  char const* GetResourceSym() override { return "NUBRIXMULTIPASS"; }
  void GetDefaultProperties(BaseContainer& entry) override {
    constexpr Int32 GUI = 1033703;
    entry.SetBool(DescKey::Animate, true);
    entry.SetInt32(DescKey::Gui, GUI);
  }
};

// Lets nodes of this type load, so that convertLegacyMultipass can find them, take their value and
// free them. They do nothing in a rendering.
class FormerVideoPost final : public NubrixNodePlugin<FormerVideoPost, VideoPostData, VideoPostType::OldPasses> {
 public:
  static Bool registerPlugin() {
    return NubrixNodePlugin::registerPlugin("vpnubrixmultipass", DISK_LEVEL, PluginInfo::Hidden);
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    flags |= DESCFLAGS_DESC::Loaded;  // shows nothing
    return VideoPostData::GetDDescription(node, description, flags);
  }
  Int32 GetRenderInfo(BaseVideoPost*) override { return 0; }
  Int32 Execute(BaseVideoPost*, VideoPostStruct*) override { return 0; }
  Bool RenderEngineCheck(BaseVideoPost*, Int32 id) override { return id == VideoPostType::Renderer; }
};

// --- conversion ---

void warn(BaseDocument const& document, ::String const& text) {
  reportWarning(Converter::convertString("Document \"" + document.GetDocumentName().GetString() + "\": " + text));
}

// Takes the passes of a list over into nodes, and counts what it does not know.
class PassListReader {
 public:
  // Ids must be consecutive. With containers under 42, 43 and 45, the first two are read, the loop
  // ends at 44, and 45 counts as dropped. An unreadable item is counted but does not end the loop.
  // The callback takes ownership of the node it gets. Groups come back here through readItem and
  // add to the same count.
  template<class F> void read(BaseContainer const& list, F const& insert) {
    Int32 end = FIRST_ITEM;
    for (; BaseContainer const* const item = list.FindContainer(end); ++end)
      if (PassNode node = readItem(*item))
        insert(node.release());
      else
        ++mDroppedCount;
    // Nothing comes after a gap, unless the list is damaged.
    for (Int32 i = 0; GeData const* const value = list.DataAt(i); ++i)
      mDroppedCount += list.IdAt(i) > end && value->GetType() == DataType::Container;
  }
  int getDroppedCount() const { return mDroppedCount; }

 private:
  PassNode readItem(BaseContainer const& item) {
    switch (item.GetInt32(ITEM_KIND, -1)) {
      case KIND_PASS: {
        // A copy, so the removals below leave the loaded value intact.
        BaseContainer settings = item.GetContainer(ITEM_CONTENT);
        Int32 const type = settings.GetInt32(PASS_TYPE, -1);
        // Checked before the cast, since a damaged file can hold any number. A missing type reads
        // as -1 and is refused.
        if (type < 0 || type > LAST_TYPE) return nullptr;
        PassNode node =
            makeNode(RenderPassType(type), settings.GetString(PASS_NAME), settings.GetBool(PASS_ENABLED, true));
        // Otherwise Merge would write them into the node as if they were its own parameters.
        for (Int32 const id : {PASS_TYPE, PASS_NAME, PASS_ENABLED}) settings.Remove(id);
        if (node) node->GetDataInstance()->Merge(settings);
        return node;
      }
      case KIND_GROUP: {
        PassNode node =
            makeNode(RenderPassType::Folder, item.GetString(ITEM_CONTENT), item.GetBool(GROUP_ENABLED, true));
        // The group's name and switch have ids below FIRST_ITEM, so they do not count as dropped.
        // If the group cannot be made, its members are not read and the whole counts as one.
        if (node) read(item, [&](BaseObject* child) { child->InsertAsLastChild(node.get()); });
        return node;
      }
      default:
        return nullptr;
    }
  }

  static PassNode makeNode(RenderPassType type, ::String const& name, bool isOn) {
    PassNode node = Multipass::BasePassInterface::createPassNode(type);
    if (!node) return node;
    node->SetName(name);
    if (!isOn) node->SetBits(NodeBit::Disabled);
    return node;
  }

  int mDroppedCount = 0;
};

// Null if the post has no such value. The result lies in the post's container and must not be used
// after the post is freed.
FormerPasses const* findPasses(BaseVideoPost& post) {
  return static_cast<FormerPasses const*>(
      post.GetDataInstance()->FindCustomData(PASS_LIST, FormerPassesClass::PLUGIN_ID));
}

// The former passes take the place of those in the document's list.
void moveIntoList(BaseVideoPost& post, BaseDocument& document) {
  BaseList2D* const hook = document.FindSceneHook(HiddenType::PassesHook);
  if (!hook) return;
  // Taken over even if the post brings no passes.
  hook->GetDataInstance()->SetBool(Multipass::PassListParameter::Enabled, !post.HasBits(NodeBit::Disabled));

  FormerPasses const* const former = findPasses(post);
  RetrievePrivateData answer;
  // The hook hands out its list through this message. These checks come before FlushAll, so a
  // failure leaves the present passes in place.
  if (!former || !former->isLoaded || !hook->Message(NodeMessage::PrivateData, &answer) || !answer.data) return;
  auto& passes = *static_cast<GeListHead*>(answer.data);
  passes.FlushAll();
  PassListReader reader;
  reader.read(former->passes, [&](BaseObject* node) { passes.InsertLast(node); });
  if (int const count = reader.getDroppedCount())
    warn(document, "render passes that are damaged or of an unknown kind are missing now: " + IntToString(count) + ".");
}

}

void convertLegacyMultipass(BaseDocument& document) {
  // Collected first, because removing posts during the walk would break the step from one to the
  // next.
  Stack<std::pair<RenderData*, BaseVideoPost*>> former;
  for (Detail::C4DNodeIterator settings(document.GetFirstRenderData()); settings; ++settings)
    for (BaseVideoPost* post = (*settings)->GetFirstVideoPost(); post; post = post->GetNext())
      if (post->GetType() == VideoPostType::OldPasses) former.push_back({*settings, post});
  if (former.empty()) return;
  // Threads that may still read the document must end before its nodes are freed.
  if (GeIsMainThread()) StopAllThreads();

  // The document has one list now: that of its active settings.
  bool isMoved = false;
  for (auto& [settings, post] : former) {
    // Moving a second post of the active settings would flush what the first brought. It gets the
    // warning instead, like posts of other settings, unless its list is empty.
    if (settings == document.GetActiveRenderData() && !isMoved) {
      moveIntoList(*post, document);
      isMoved = true;
    } else if (FormerPasses const* const passes = findPasses(*post);
               passes && passes->passes.FindContainer(FIRST_ITEM)) {
      warn(document, "the render passes of its settings \"" + settings->GetName() +
                         "\" are missing now: only those of the active settings are kept.");
    }
    // Comes last, as the passes read above live inside the post. Moved or not, each collected post
    // goes, so another conversion finds none of them.
    post->Remove();
    BaseList2D::Free(post);
  }
}

}

void PluginInitialization::registerLegacyPlugins() {
  using namespace Kestal::Nubrix;
  // One registers the post's node type, the other the type of its value: reading the former passes
  // needs both.
  getPluginRegister().registerNubrixPlugin<Legacy::FormerVideoPost>();
  getPluginRegister().registerNubrixPlugin<Legacy::FormerPassesClass>();
}
