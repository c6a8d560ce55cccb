/*
 * Lets plug-ins announce themselves to the host, with an id, a display name, and flags in `info`.
 * Kinds that live as nodes hand over an allocator, so the host can make instances when it needs
 * them; messages, commands, custom GUIs and custom data types hand over one ready data object
 * instead. The Bool answer tells whether the registration was accepted, and FailRegistration
 * forces a refusal so that a plug-in's failure path can be tested. The trailing Int32 arguments
 * are not in one order: video posts take diskLevel before priority, scene hooks priority before
 * diskLevel, and a swap still compiles.
 */
#pragma once

#include "cinema/CommandData.h"
#include "cinema/DescID.h"
#include "cinema/NodeData.h"
#include "cinema/String.h"

Bool RegisterObjectPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                          BaseBitmap* icon, Int32 diskLevel);
Bool RegisterTagPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                       BaseBitmap* icon, Int32 diskLevel);
// every caller passes no fallback
Bool RegisterNodePlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, BaseBitmap* icon,
                        Int32 diskLevel, NodeAllocator fallback = nullptr);
Bool RegisterMaterialPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                            Int32 diskLevel);
Bool RegisterShaderPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                          Int32 diskLevel);
// 100
Bool RegisterVideoPostPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                             Int32 diskLevel, Int32 priority);
// 1000
Bool RegisterSceneHookPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, Int32 priority,
                             Int32 diskLevel);
Bool RegisterSceneLoaderPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc,
                               String const& description);
Bool RegisterSceneSaverPlugin(Int32 id, String const& name, Int32 info, NodeAllocator alloc, String const& description,
                              String const& suffix);
Bool RegisterMessagePlugin(Int32 id, String const& name, Int32 info, MessageData* data);
// The static type of `data` alone picks between this overload and the next one, as all other
// parameters are equal. A bare nullptr fits both and does not compile.
Bool RegisterCommandPlugin(Int32 id, String const& name, Int32 info, BaseBitmap* icon, String const& help,
                           CommandDataOf<GeDialog*>* data);
// R20 build
Bool RegisterCommandPlugin(Int32 id, String const& name, Int32 info, BaseBitmap* icon, String const& help,
                           CommandDataOf<>* data);
Bool RegisterCustomGuiPlugin(String const& name, Int32 info, CustomGuiData* data);  // id from data->GetId()
// likewise
Bool RegisterCustomDataTypePlugin(String const& name, Int32 info, CustomDataTypeClass* data, Int32 diskLevel);
Bool RegisterDescription(Int32 id, String const& resource, GeResource* local = nullptr);
Bool RegisterManagerInformation(Int32 id, String const& name, Int32 info);
using PluginHelpDelegate = Bool (*)(String const& opType, String const& baseType, String const& group,
                                    String const& property);
// The delegate is a plain function pointer, so a lambda with captures does not fit; state it needs
// must be reachable in some other way.
Bool RegisterPluginHelpDelegate(Int32 id, PluginHelpDelegate delegate);
Bool RequestHelp(BaseList2D* node, DescID const& id = {});  // what F1 does: asks the delegates until one answers true
void FailRegistration(Int32 id);                            // tests: the next registration under the id answers false
using BaseSceneSaver = BaseList2D;                          // settings node handed to SceneSaverData::Save

// bits of `info`; those marked "kept" have no effect
namespace PluginInfo {
// This bit lies outside the values of the groups below, so it can be combined with them. The
// groups themselves overlap: 4 is Generator for an object, Multiple for a tag and Bits16 for a
// bitmap saver. Take bits only from the group of the kind being registered.
constexpr Int32 Hidden = 0x20000000;  // not in menus
namespace Object {
constexpr Int32 Generator = 4, NumbersItsCache = 0x100, CacheColour = 0x400 /* kept */, Execution = 0x8000,
                SmallNode = 0x10000000 /* kept */;
}
// Transient: only when it is the whole value; clones leave such tags out
namespace Tag {
// Transient must stand alone: 16 works, while Visible | Transient = 17 is not treated as
// transient.
constexpr Int32 Visible = 1, Multiple = 4, Transient = 16;
}
namespace Command {
constexpr Int32 OptionButton = 0x4000000, HiddenInPluginMenu = 0x10000000;
}
namespace VideoPost {
constexpr Int32 RenderEngine = 8;
}
namespace BitmapSaver {
// The depth bits do not ascend with the depth. A saver for all three passes 1 | 2 | 4 = 7.
constexpr Int32 Bits32 = 1, Bits8 = 2, Bits16 = 4, NotOffered = 0x40, HasOptions = 0x8000000;
}
namespace CustomGui {
constexpr Int32 WholeRow = 1, Grows = 2;
}
}
