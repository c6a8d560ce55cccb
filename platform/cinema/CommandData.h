#pragma once

#include "cinema/BaseContainer.h"

constexpr Int32 CommandEnabled = 0x40000000, CommandChecked = 0x7FFFFFFF;  // answers of GetState; 0 disabled

// R21 and later hosts hand the calling dialog as a last argument, R20 hosts do not. The host library instantiates both
// forms.
template<class... Parent> class CommandDataOf : public BaseData {
 public:
  virtual Bool Execute(BaseDocument* doc, Parent... parent);                                     // true
  virtual Bool ExecuteSubID(BaseDocument* doc, Int32 subid, Parent... parent);                   // false
  virtual Bool ExecuteOptionID(BaseDocument* doc, Int32 plugid, Int32 subid, Parent... parent);  // false
  virtual Int32 GetState(BaseDocument* doc, Parent... parent);                                   // 0x40000000
  virtual Bool GetSubContainer(BaseDocument* doc, BaseContainer& submenu, Parent... parent);     // false
  virtual Bool RestoreLayout(void* layout);                                                      // true
  virtual String GetScriptName();                                                                // empty
  virtual Bool Message(Int32 type, void* data);                                                  // false
};
// GetPluginStructure() of a command plug-in: live, replaceable
template<class... Parent> struct CommandRecordOf {
  BaseData* instance = nullptr;
  void (*destroy)(BaseData*) = nullptr;
  Bool (BaseData::*execute)(BaseDocument*, Parent...) = nullptr;
  Int32 (BaseData::*getState)(BaseDocument*, Parent...) = nullptr;
  Bool (BaseData::*restoreLayout)(void*) = nullptr;
  String (BaseData::*getScriptName)() = nullptr;
  Bool (BaseData::*getSubContainer)(BaseDocument*, BaseContainer&, Parent...) = nullptr;
  Bool (BaseData::*executeSubID)(BaseDocument*, Int32, Parent...) = nullptr;
  Bool (BaseData::*message)(Int32, void*) = nullptr;
  Bool (BaseData::*executeOptionID)(BaseDocument*, Int32, Int32, Parent...) = nullptr;
};
#if CINEMA_API >= 21000
using CommandData = CommandDataOf<GeDialog*>;
using CommandRecord = CommandRecordOf<GeDialog*>;
#else
using CommandData = CommandDataOf<>;
using CommandRecord = CommandRecordOf<>;
#endif
void DestroyPlainData(BaseData* data);  // the plain destructor entry: delete data

Bool CallCommand(Int32 id, Int32 subId = 0);  // with the active document; false: unknown or disabled
Bool CallOption(Int32 id);                    // the option button: ExecuteOptionID(doc, id, 0)
Int32 CommandState(Int32 id);
String CommandName(Int32 id);
// data of message 300001001
struct CommandInformation {
  Int32 command;
  Int32 manager = 0;
};
namespace HostCommand {
constexpr Int32 RenderToPictureViewer = 12099, RenderMarkedTakes = 431000067, RenderAllTakes = 431000068;
constexpr Int32 TeamRender = 300002144, TeamRenderMarkedTakes = 431000095, TeamRenderAllTakes = 431000096;
constexpr Int32 StopRendering = 430000731, RenderView = 12163, RenderRegion = 12165, InteractiveRegion = 430000021;
constexpr Int32 NewCamera = 5103, NewHair = 1018401, NewFigure = 5166, NewMaterial = 13015;
constexpr Int32 NewDocument = 1100201, OpenDocument = 1100202, SaveDocument = 1100203, SaveDocumentAs = 1100204,
                CloseDocument = 1100205, Quit = 1100206;
constexpr Int32 Undo = 1100211, Redo = 1100212, Copy = 1100213, Paste = 1100214, Delete = 1100215,
                AssignMaterial = 1100216, FrameSelected = 1100217;
constexpr Int32 RenderSettings = 1100221, PictureViewer = 1100222, SavePicture = 1100223;
}
