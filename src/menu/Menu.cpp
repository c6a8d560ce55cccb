// All commands of the plug-in, in the order of their registration, and their places in the host's menus.
#include "app/Plugin.h"
#include "exchange/proxy/ProxyExporter.h"
#include "exchange/proxy/ProxyObject.h"
#include "exchange/standalone/NbdoExporter.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "menu/MenuFactory.h"
#include "menu/MenuItem.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginInitialization.h"

namespace Kestal::Nubrix {
void registerMaterialCommands();
}

using namespace Kestal::Nubrix;

void PluginInitialization::registerMenu() {
  registerCommand<CommandId::Camera>();
  registerCommand<CommandId::Hair>();
  registerCommand<CommandId::ColorMapping>();
  registerCommand<CommandId::Interactive>();
  registerCommand<CommandId::InteractiveInView>();
  registerCommand<CommandId::RenderPasses>();
  registerCommand<CommandId::FrameBuffer>();
  registerCommand<CommandId::MaterialLibrary>();
  registerCommand<CommandId::Preferences>();
  registerCommand<CommandId::Converter>();
  registerCommand<CommandId::SaveRenderState>();
  registerCommand<CommandId::ResumeFromFile>();
  registerCommand<CommandId::ResumeLastRender>();
  registerCommand<CommandId::WholePicture>();
  registerCommand<CommandId::NodeEditor>();
  registerCommand<CommandId::Help>();
  registerCommand<CommandId::UsageData>();
  registerMaterialCommands();
}

void PluginInitialization::RegisterExchangePlugins() {
  getPluginRegister().registerNubrixPlugin<NbdoExporter>();
  getPluginRegister().registerNubrixPlugin<ProxyExporter>();
  getPluginRegister().registerNubrixPlugin<ProxyObject>();
  ExchangeRegister::registerExchange<NubrixProxyExchange>(ObjectType::Proxy);
  getPluginRegister().registerNubrixPlugin<VolumeGridObject>();
  ExchangeRegister::registerExchange<VolumeGridExchange>(ObjectType::VolumeGrid);
}

void PluginInitialization::enhanceMenu() {
  if (!getNubrixPlugin()->isUiAllowed()) return;
  for (C4DMainMenuEntry const& entry : MenuFactory::getMenuEntries()) entry.createEntry();
}
