#include "cinema/src/net/MachinesPage.h"

#include "cinema/BaseContainer.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "cinema/PrefsDialogObject.h"
#include "cinema/WorldContainer.h"

namespace {

constexpr Int32 Page = 990110, Lines = 12;  // the lines are the parameters 1 to 12

class MachinesPage final : public PrefsDialogObject {
  Bool GetDDescription(GeListNode*, Description* description, DESCFLAGS_DESC& flags) override {
    for (Int32 line = 1; line <= Lines; ++line) {
      BaseContainer entry = Description::GetDefaults(DataType::String);
      entry.SetString(DescKey::Name, line == 1 ? "Machines, as \"ssh node1\"" : "");
      entry.SetBool(DescKey::Animate, false);
      description->AddParameter(DescID({line, DataType::String, NodeType::ListNode}), entry, {});
    }
    flags |= DESCFLAGS_DESC::Loaded;
    return true;
  }
  Bool GetDParameter(GeListNode*, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    BaseContainer const* const stored = WorldPreferences(Page);
    value = stored ? stored->GetString(id[0].id) : String();
    flags |= DESCFLAGS_GET::Got;
    return true;
  }
  Bool SetDParameter(GeListNode*, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    if (BaseContainer* const stored = WorldPreferences(Page)) stored->SetString(id[0].id, value.GetString());
    flags |= DESCFLAGS_SET::Set;
    return true;
  }
};

}  // namespace

void RegisterMachinesPage() {
  constexpr Int32 NoParent = 0, AfterOthers = 1000;
  PrefsDialogObject::Register(
      Page, []() -> NodeData* { return new MachinesPage; }, "Team Render", "", NoParent, AfterOthers);
}

std::vector<String> GetListedMachines() {
  std::vector<String> commands;
  BaseContainer const* const stored = WorldPreferences(Page);
  for (Int32 line = 1; stored && line <= Lines; ++line)
    if (String const command = stored->GetString(line); !command.IsEmpty()) commands.push_back(command);
  return commands;
}
