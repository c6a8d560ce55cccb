#pragma once

#include "cinema/BaseList2D.h"

namespace PluginType {
constexpr Int32 Module = 0;                                // skipped by walkers that test the type
constexpr Int32 Material = 2, Command = 3, VideoPost = 8;  // structure of a command: the replaceable CommandRecord
constexpr Int32 BitmapSaver = 14;                          // node class BitmapSaverPlugin
constexpr Int32 SceneSaver = 16;  // Message(23, …) hands out the settings node, whose container the next save uses
constexpr Int32 Object = 20, Tag = 21, Node = 22, Shader = 23, SceneHook = 24, Message = 25, SceneLoader = 26,
                BitmapLoader = 27, CustomGui = 28;
constexpr Int32 Manager = 29, Help = 30;  // windows that commands are filed under; help delegates
constexpr Int32 PrefsPage = 32;           // structure: the host's record of the page
constexpr Int32 CustomData = 31;          // e.g. 1011131; structure: CustomDataTypeClass*
}

struct PluginRecord;

// One registered plug-in. They form a tree: one top node per module, the host's own first, its plug-ins below.
class BasePlugin : public BaseList2D {
 public:
  CINEMA_NODE(BasePlugin)
  ~BasePlugin() override;
  Int32 GetID() const;
  Int32 GetPluginType() const;
  Int32 GetInfo() const;         // as registered
  Filename GetFilename() const;  // module file; empty for the host's own
  void* GetPluginStructure();    // live record, or null

  // of a scene saver: hands out the node whose container its next save uses
  Bool ClassMessage(Int32 type, void* data) override;

 private:
  friend struct PluginTable;
  PluginRecord const* mRecord = nullptr;
  BaseList2D* mSaverSettings = nullptr;
};
BasePlugin* FindPlugin(Int32 id, Int32 type);  // type 0 = any; null when unknown; any thread
BasePlugin* GetFirstPlugin();
Int32 FindSaverOf(Filename const&);  // the scene saver that has the name's suffix; 0: none
