/*
 * Offers a page of twelve text lines in the preferences and keeps them in the world preferences
 * under the page's own number. The parameter number of a line is also its key in that container,
 * so GetListedMachines reads just what the page has stored. A change takes effect at once for a
 * machine that is no longer listed: it is dismissed.
 */
#include "cinema/src/net/MachinesPage.h"

#include <algorithm>

#include "cinema/BaseContainer.h"
#include "cinema/Description.h"
#include "cinema/NetLoopback.h"
#include "cinema/NodeTypes.h"
#include "cinema/PrefsDialogObject.h"
#include "cinema/WorldContainer.h"

namespace {

// With fewer lines, the higher keys would stay stored but no longer be read.
constexpr Int32 Page = 990110, Lines = 12, Help = 100;  // the lines are the parameters 1 to 12

class MachinesPage final : public PrefsDialogObject {
  Bool GetDDescription(GeListNode*, Description* description, DESCFLAGS_DESC& flags) override {
    auto const add = [&](Int32 id, Int32 type, String const& name) {
      BaseContainer entry = Description::GetDefaults(type);
      entry.SetString(DescKey::Name, name);
      entry.SetBool(DescKey::Animate, false);
      description->AddParameter(DescID({id, type, NodeType::ListNode}), entry, {});
    };
    for (Int32 line = 1; line <= Lines; ++line) add(line, DataType::String, "Machine " + IntToString(line));
    add(Help, DataType::StaticText,
        "Commands that run another one there, as \"ssh node1\". Team Render to Picture Viewer calls these machines; "
        "the "
        "console says who takes part.");
    flags |= DESCFLAGS_DESC::Loaded;
    return true;
  }
  Bool GetDParameter(GeListNode*, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    // The help text has no stored value; its number would otherwise be looked up like that of a
    // line.
    if (id[0].id == Help) return false;
    BaseContainer const* const stored = WorldPreferences(Page);
    value = stored ? stored->GetString(id[0].id) : String();
    flags |= DESCFLAGS_GET::Got;
    return true;
  }
  Bool SetDParameter(GeListNode*, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    if (BaseContainer* const stored = WorldPreferences(Page)) {
      String const former = stored->GetString(id[0].id);
      stored->SetString(id[0].id, value.GetString());
      if (!former.IsEmpty() && !std::ranges::count(GetListedMachines(), former))
        NetLoopback::Get().DismissMachine(former);
    }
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
