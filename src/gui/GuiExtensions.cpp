// Fields and kinds of values that the plug-in brings for the host's panels, in the order in which the host gets them.
#include "dialogs/HelpDialog.h"
#include "gui/DistanceDataType.h"
#include "gui/DistanceGui.h"
#include "gui/GroupHeaderGui.h"
#include "gui/HsvGradientGui.h"
#include "gui/IconsManager.h"
#include "gui/LinkDescriptionGui.h"
#include "gui/LinkedFieldGui.h"
#include "gui/LutSelectorUi.h"
#include "gui/MultilineStaticText.h"
#include "gui/RenderStampGui.h"
#include "gui/TimeLimitGui.h"
#include "plugin/PluginInitialization.h"
#include "plugin/PluginRegister.h"

// Every class goes to the same register, the one to which getHelpIconFromCache also gives its
// finalizer. The class is named as a template argument, so a new field or kind of value needs its
// header above and a line here, at the place in the order where the host should get it. No result
// is looked at here. Classes outside Kestal::Nubrix are named without a qualifier, because this
// function stands outside that namespace too.
void PluginInitialization::RegisterGuiExtensions() {
  Kestal::Nubrix::PluginRegister& plugin = Kestal::Nubrix::getPluginRegister();
  plugin.registerNubrixPlugin<IconsManager>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::GroupHeaderGuiData>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::RenderStampGuiData>();
  plugin.registerNubrixPlugin<DistanceDataTypeClass>();
  plugin.registerNubrixPlugin<DistanceGuiData>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::HsvGradientGuiData>();
  plugin.registerNubrixPlugin<LinkedFieldGuiData>();
  plugin.registerNubrixPlugin<LinkedLayoutFieldGuiData>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::LutSelectorUiData>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::LinkDescriptionGuiData>();
  plugin.registerNubrixPlugin<MultilineStaticTextData>();
  plugin.registerNubrixPlugin<Kestal::Nubrix::TimeLimitGuiData>();
  plugin.registerNubrixPlugin<HelpDialog>();
}
