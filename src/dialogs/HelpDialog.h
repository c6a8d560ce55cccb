#pragma once

#include "cinema/GeDialog.h"
#include "cinema/HostGuis.h"

// The manual in a window of its own. One for the process, made and freed by the help command; the host's own help leads
// here, too, when it is asked about a node of the renderer's.
class HelpDialog : public GeDialog {
 public:
  static char const HELP_URL[], DISPATCHER_URL[];  // the first page; the address that finds a page by its help id

  HelpDialog();
  ~HelpDialog() override;
  static Bool registerPlugin();  // the help that the host asks for with F1
  static void unregisterPlugin() {}
  static constexpr Int32 PLUGIN_ID = 1036237;  // of the delegate
  static Bool delegate(String const& opType, String const& baseType, String const& group, String const& property);
  Bool open();  // true: it is open, or was already
  void goToUrl(String const& url);
  void doAction(Int32 action);  // of the viewer

  Bool CreateLayout() override;
  Bool Command(Int32 id, BaseContainer const&) override;
  void DestroyWindow() override { viewer = nullptr; }

 private:
  HtmlViewerGui* viewer = nullptr;  // null while closed
};
