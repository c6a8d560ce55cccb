/*
 * Implements the scene node that stands for one render pass or a folder, and hands its parameters,
 * panel and storage to the interface of its kind. The kind is a number in the node's container and
 * is looked up again on each use, so changing that number changes the behaviour without replacing
 * the node. The lookup also fills in missing defaults. Name and on-off state belong to the node
 * itself, and other code can get the interface through a private-data message.
 */
#include "cinema/Description.h"
#include "cinema/GeResource.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/ObjectData.h"
#include "cinema/PanelKeys.h"
#include "gui/ExtendedDescription.h"
#include "gui/multipass/passes/BasePassInterface.h"
#include "plugin/PluginRegister.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix::Multipass {

namespace {

// One pass of a list, or a folder. What it does beyond holding parameters is asked of the interface of its kind.
class MultipassDescriptionNode final : public NubrixNodePlugin<MultipassDescriptionNode, ObjectData, HiddenType::Pass> {
 public:
  static Bool registerPlugin() {
    constexpr Int32 DISK_LEVEL = 1, INFO = 4;
    return NubrixNodePlugin::registerPlugin(nullptr, DISK_LEVEL, PluginInfo::Hidden | INFO);
  }

  Bool Init(GeListNode* node) override {
    // A new node has no type yet, so it starts with the shared defaults; those of its kind follow
    // at the first lookup after the type is set.
    BasePassInterface::getPassInfo(RenderPassType::Invalid).passInterface->loadDefaults(getContainer(node));
    return ObjectData::Init(node);
  }

  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    if (!ObjectData::Read(node, file, level)) return false;
    Int32 storedLevel = 0;
    // Nodes stored at level 0 have no such number, and migrate then gets 0. From level 1 on, it
    // follows the base data, in the order in which Write puts it.
    if (level > 0 && !file->ReadInt32(&storedLevel)) return false;
    // The lookup comes before the migration, so migrate finds defaults where the file had no
    // value, unless the node was completed for this kind before.
    getInterface(node).migrate(getContainer(node), storedLevel);
    return true;
  }
  Bool Write(GeListNode* node, HyperFile* file) override {
    return ObjectData::Write(node, file) && file->WriteInt32(getInterface(node).getDiskLevel());
  }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type != NodeMessage::PrivateData) return ObjectData::Message(node, type, data);
    // The receiver gets a pointer to a static object, which it must not free.
    if (data) static_cast<RetrievePrivateData*>(data)->data = &getInterface(node);
    return data != nullptr;
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    BasePassInterface& passInterface = getInterface(node);
    if (!description->LoadDescription(passInterface.getDescription().id)) return false;
    BasePassInfo const& info = BasePassInterface::getPassInfo(passInterface.getType());
    PanelEntries const entries(*description);
    // Kinds may share a description, so the switches that this one lacks are hidden after loading.
    // Type 12, for instance, keeps the main-value switch, loses the denoise switch and takes its
    // tip from the symbol NUBRIX_PASS_12.
    if (!info.flags.has(PassFlag::Denoise)) entries.hide(PassParameter::Denoise);
    if (!info.flags.has(PassFlag::MainValue)) entries.hide(PassParameter::MainValue);
    entries.set(PassParameter::TypeName, PanelKey::Tip,
                LoadSymbolString("NUBRIX_PASS_" + IntToString(Int32(info.type))));
    passInterface.descriptionHook(node, description);
    handleExtendedDescription(description);
    flags |= DESCFLAGS_DESC::Loaded;
    return ObjectData::GetDDescription(node, description, flags);
  }

  bool isEnabled(Int32 id, BaseContainer const&) const override { return id != PassParameter::TypeName; }

  // Name, kind and switch are the node's own; the rest stands in the container.
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    switch (id[0].id) {
      case PassParameter::Name:
        value = static_cast<BaseList2D*>(node)->GetName();
        break;
      case PassParameter::TypeName:
        value = BasePassInterface::getPassInfo(getPassType(node)).name;
        break;
      case PassParameter::Enabled:
        // The bit means the opposite of the parameter: a node without it is enabled.
        value = !node->HasBits(NodeBit::Disabled);
        break;
      default:
        return ObjectData::GetDParameter(node, id, value, flags);
    }
    flags |= DESCFLAGS_GET::Got;
    return true;
  }
  Bool SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    switch (id[0].id) {
      case PassParameter::Name:
        static_cast<BaseList2D*>(node)->SetName(value.GetString());
        break;
      case PassParameter::TypeName:
        // The type name is derived from the type, so a write is accepted and dropped.
        break;
      case PassParameter::Enabled:
        value.GetBool() ? node->ClearBits(NodeBit::Disabled) : node->SetBits(NodeBit::Disabled);
        break;
      default:
        // The kind is asked first and the host stores what it declines. A new type still passes
        // through the hook of the former kind; the next lookup finds the new one.
        if (!getInterface(node).setParameterHook(*node, id, value, flags))
          return ObjectData::SetDParameter(node, id, value, flags);
    }
    flags |= DESCFLAGS_SET::Set;
    return true;
  }

 private:
  static BaseContainer& getContainer(GeListNode* node) { return *static_cast<BaseList2D*>(node)->GetDataInstance(); }
  static RenderPassType getPassType(GeListNode* node) {
    // The default matters: without it a missing type would read as 0, which is Beauty.
    return RenderPassType(getContainer(node).GetInt32(PassParameter::Type, Int32(RenderPassType::Invalid)));
  }

  // Of a kind that it did not have before, the node first gets the parameters it lacks. So those of later versions
  // reach older documents, too.
  BasePassInterface& getInterface(GeListNode* node) {
    BasePassInterface& passInterface = *BasePassInterface::getPassInfo(getPassType(node)).passInterface;
    if (&passInterface == mCompletedFor) return passInterface;
    mCompletedFor = &passInterface;
    BaseContainer& c = getContainer(node);
    BaseContainer defaults;
    passInterface.loadDefaults(defaults);
    // Only ids without a value are filled. If a node whose filter is off becomes a light mix, the
    // filter stays off, while tone mapping and post effects are added as on. The loop ends at the
    // null past the last entry.
    for (Int32 i = 0; GeData const* const value = defaults.DataAt(i); ++i)
      if (Int32 const id = defaults.IdAt(i); c.GetType(id) == DataType::None) c.SetData(id, *value);
    return passInterface;
  }

  BasePassInterface* mCompletedFor = nullptr;
};

}

}

template<> void Kestal::Nubrix::registerNode<Kestal::Nubrix::HiddenType::Pass>() {
  getPluginRegister().registerNubrixPlugin<Multipass::MultipassDescriptionNode>();
}
