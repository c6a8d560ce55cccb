#pragma once

#include "cinema/Description.h"
#include "foundation/ExtendedEnum.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// The entries of a loaded description, as a node adapts them to its parameters. Missing ones are passed over: a
// description of one parameter has no others.
class PanelEntries {
 public:
  explicit PanelEntries(Description& description) : mDescription(description) {}
  BaseContainer* get(Int32 id) const { return mDescription.GetParameterI(id); }  // null: there is none
  BaseContainer* getChoices(Int32 id) const;                                     // of a menu; null: there are none
  void set(Int32 id, Int32 key, GeData const& value) const;
  void hide(Int32 id, bool isHidden = true) const { set(id, DESC_HIDE, isHidden); }
  void show(Int32 id, bool isShown = true) const { hide(id, !isShown); }
  void setName(Int32 id, ::String const& name) const;
  void setChoices(Int32 id, BaseContainer const& labels) const { set(id, DescKey::Choices, labels); }
  template<class Enum> void setChoices(Int32 id) const { setChoices(id, listLabels(enumItems<Enum>())); }

  struct Switch {
    Int32 id, group;  // the group that it opens
    BaseContainer* entry;
  };
  Stack<Switch> getSwitches() const;
  void followSwitches(BaseContainer const& parameters) const;  // hides the groups of those that are off

 private:
  static BaseContainer listLabels(ArrayView<GenericEnumItem const>);

  Description& mDescription;
};

}
