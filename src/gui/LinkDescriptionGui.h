#pragma once

#include <memory>

#include "gui/NubrixGUIPlugin.h"

namespace Kestal::Nubrix {

// Shows the parameters of the node that a link leads to, in place of the link. Edits are that node's.
class LinkDescriptionGui : public iCustomGui {
 public:
  LinkDescriptionGui(BaseContainer const& settings, CustomGuiPlugin*);
  ~LinkDescriptionGui() override;
  Bool CreateLayout() override;
  Bool InitValues() override;
  void DestroyWindow() override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override { return mValue; }
  Bool SupportLayoutSwitch() override { return false; }

 private:
  void showLinkedObject();

  TriState<GeData> mValue;
  std::unique_ptr<class DescriptionSubDialog> mDialog;  // while there is a layout
};

class LinkDescriptionGuiData : public NubrixGUIPlugin<LinkDescriptionGuiData, LinkDescriptionGui, 1035209> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("LinkDescription", 0, 1000); }
  char const* GetResourceSym() override { return "NUBRIXLINKDESCRIPTION"; }
  Int32 GetResourceDataType(Int32 const*& types) override;
};

}
