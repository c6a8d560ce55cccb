/*
 * Maps one registration interface to the host's separate calls for each kind of plug-in. The
 * templates NubrixNodePlugin and NubrixExporterPlugin call Register with their base class, and the
 * specialisation for exactly that class picks the host function. A base without one compiles but
 * fails to link, since the header only declares the template. Parameters left unnamed here are
 * dropped: an icon given for a material has no effect. Most kinds hand over alloc itself, so that
 * the host can make instances when it needs them.
 */
#include "plugin/BasePlugin.h"

#include "cinema/MessageData.h"
#include "cinema/ObjectData.h"
#include "cinema/SceneHookData.h"
#include "cinema/SceneSaverData.h"
#include "cinema/TagData.h"
#include "cinema/VideoPostData.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/ShaderPlugin.h"

namespace NubrixPluginRegistration {

namespace {
constexpr Int32 SMALL_NODE = PluginInfo::Object::SmallNode, NOT_IN_MENUS = PluginInfo::Hidden;
constexpr Int32 VIDEO_POST_PRIORITY = 100, SCENE_HOOK_PRIORITY = 1000;
}

template<>
Bool Register<ObjectData>(Int32 id, String const& name, Int32 info, ObjectData* (*alloc)(), String const& description,
                          BaseBitmap* icon, Int32 diskLevel) {
  // The flag is added to what the caller passes, so object classes need not ask for it.
  return RegisterObjectPlugin(id, name, info | SMALL_NODE, alloc, description, icon, diskLevel);
}
template<>
Bool Register<NodeData>(Int32 id, String const& name, Int32 info, NodeData* (*alloc)(), String const&, BaseBitmap* icon,
                        Int32 diskLevel) {
  return RegisterNodePlugin(id, name, info, alloc, icon, diskLevel);
}
template<>
Bool Register<MaterialData>(Int32 id, String const& name, Int32 info, MaterialData* (*alloc)(),
                            String const& description, BaseBitmap*, Int32 diskLevel) {
  // Materials are kept out of the menus whatever the caller passes in info.
  return RegisterMaterialPlugin(id, name, info | NOT_IN_MENUS, alloc, description, diskLevel);
}
template<>
Bool Register<BaseNubrixMaterial>(Int32 id, String const& name, Int32 info, BaseNubrixMaterial* (*alloc)(),
                                  String const& description, BaseBitmap*, Int32 diskLevel) {
  // Repeats the call for MaterialData, because a specialisation is not chosen for classes derived
  // from its base. A change to one belongs in the other.
  return RegisterMaterialPlugin(id, name, info | NOT_IN_MENUS, alloc, description, diskLevel);
}
template<>
Bool Register<ShaderData>(Int32 id, String const& name, Int32 info, ShaderData* (*alloc)(), String const& description,
                          BaseBitmap*, Int32 diskLevel) {
  return RegisterShaderPlugin(id, name, info, alloc, description, diskLevel);
}
template<>
Bool Register<BaseNubrixShader>(Int32 id, String const& name, Int32 info, BaseNubrixShader* (*alloc)(),
                                String const& description, BaseBitmap*, Int32 diskLevel) {
  return RegisterShaderPlugin(id, name, info, alloc, description, diskLevel);
}
template<>
Bool Register<VideoPostData>(Int32 id, String const& name, Int32 info, VideoPostData* (*alloc)(),
                             String const& description, BaseBitmap*, Int32 diskLevel) {
  // The priority comes last here but before the disk level for scene hooks. Both are Int32, so the
  // compiler would accept them swapped.
  return RegisterVideoPostPlugin(id, name, info, alloc, description, diskLevel, VIDEO_POST_PRIORITY);
}
template<>
Bool Register<TagData>(Int32 id, String const& name, Int32 info, TagData* (*alloc)(), String const& description,
                       BaseBitmap* icon, Int32 diskLevel) {
  return RegisterTagPlugin(id, name, info, alloc, description, icon, diskLevel);
}
template<>
Bool Register<SceneHookData>(Int32 id, String const& name, Int32 info, SceneHookData* (*alloc)(), String const&,
                             BaseBitmap*, Int32 diskLevel) {
  return RegisterSceneHookPlugin(id, name, info, alloc, SCENE_HOOK_PRIORITY, diskLevel);
}
// info: the parent page from bit 3 up, the position on it below
template<>
Bool Register<PrefsDialogObject>(Int32 id, String const& name, Int32 info, PrefsDialogObject* (*alloc)(),
                                 String const& description, BaseBitmap*, Int32) {
  // An info of 43 is 5 * 8 + 3: page 5, position 3. Positions reach from 0 to 7; an 8 would
  // already count as the next page. The host answers with a pointer, and null means failure.
  return PrefsDialogObject::Register(id, alloc, name, description, info >> 3, info & 7) != nullptr;
}
template<>
Bool Register<SceneLoaderData>(Int32 id, String const& name, Int32 info, SceneLoaderData* (*alloc)(),
                               String const& description, BaseBitmap*, Int32) {
  return RegisterSceneLoaderPlugin(id, name, info, alloc, description);
}
template<>
Bool Register<BitmapLoaderData>(Int32 id, String const& name, Int32 info, BitmapLoaderData* (*alloc)(), String const&,
                                BaseBitmap*, Int32) {
  // The host gets a finished object instead of the allocator, so one instance is made at
  // registration.
  return RegisterBitmapLoaderPlugin(id, name, info, alloc());
}
template<>
Bool Register<MessageData>(Int32 id, String const& name, Int32 info, MessageData* (*alloc)(), String const&,
                           BaseBitmap*, Int32) {
  // As with bitmap loaders, a single object made now receives the messages.
  return RegisterMessagePlugin(id, name, info, alloc());
}
template<>
Bool Register<SceneSaverData>(Int32 id, String const& name, Int32 info, SceneSaverData* (*alloc)(),
                              String const& description, char const* suffix) {
  // The suffix in place of icon and disk level selects the exporter overload of Register.
  return RegisterSceneSaverPlugin(id, name, info, alloc, description, suffix);
}
template<>
Bool Register<BitmapSaverData>(Int32 id, String const& name, Int32 info, BitmapSaverData* (*alloc)(), String const&,
                               char const* suffix) {
  // Unlike scene savers, which pass the allocator, this hands over one object.
  return RegisterBitmapSaverPlugin(id, name, info, alloc(), suffix);
}

}
