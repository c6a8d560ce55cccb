#pragma once

#include <concepts>

#include "api/CinemaUtils.h"
#include "cinema/BaseList2D.h"
#include "cinema/BitmapFilters.h"
#include "cinema/GeResource.h"
#include "cinema/PrefsDialogObject.h"
#include "cinema/Registration.h"

// Registration of host plug-ins in three layers: the host call per kind (NubrixPluginRegistration::Register), the
// templates that a plug-in class derives from, and PluginRegister::registerNubrixPlugin, which notes failures and
// queues the unregistration.

namespace NubrixPluginRegistration {
// In BasePlugin.cpp for ObjectData, NodeData, BaseNubrixMaterial, BaseNubrixShader, MaterialData, ShaderData, TagData,
// VideoPostData, SceneHookData, PrefsDialogObject, SceneLoaderData, BitmapLoaderData and MessageData; for commands,
// whose base depends on the host version, in the folder menu.
template<class Base>
Bool Register(Int32 id, String const& name, Int32 info, Base* (*alloc)(), String const& description, BaseBitmap* icon,
              Int32 diskLevel);
template<class Base>
Bool Register(Int32 id, String const& name, Int32 info, Base* (*alloc)(), String const& description,
              char const* suffix);
}

// A node says in one place which entries of its panel can be edited.
template<class Base> class PanelNode : public Base {
 public:
  // Asked with the node's parameters.
  virtual bool isEnabled(Int32, BaseContainer const&) const { return true; }

  Bool GetDEnabling(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_ENABLE flags,
                    BaseContainer const* entry) final {
    BaseContainer const* const parameters = node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
    return (!parameters || isEnabled(id[0].id, *parameters)) && Base::GetDEnabling(node, id, value, flags, entry);
  }
};
template<class Base>
concept NodeWithoutPanel = std::derived_from<Base, NodeData> && !requires {
  &Base::isEnabled;
};

template<class Base> class BaseNubrixPlugin : public std::conditional_t<NodeWithoutPanel<Base>, PanelNode<Base>, Base> {
 public:
  static void unregisterPlugin() {}  // classes with process-wide resources have their own
};

template<class T, class Base, Int32 id> class NubrixNodePlugin : public BaseNubrixPlugin<Base> {
 public:
  static constexpr Int32 PLUGIN_ID = id;

  static Bool registerPlugin(char const* description = nullptr, Int32 diskLevel = 0, Int32 info = 0,
                             char const* iconFile = nullptr) {
    BaseBitmap* icon = iconFile ? c4dLoadIcon(iconFile) : nullptr;
    Bool accepted = NubrixPluginRegistration::Register<Base>(
        id, GeLoadString(id), info, &alloc, description ? String(description) : String(), icon, diskLevel);
    BaseBitmap::Free(icon);
    return accepted;
  }
  static Base* alloc() { return new T; }
};

template<class T, class Base, Int32 id> class NubrixExporterPlugin : public BaseNubrixPlugin<Base> {
 public:
  static constexpr Int32 PLUGIN_ID = id;
  static Bool registerPlugin(char const* description, char const* suffix, Int32 info = 0) {
    return NubrixPluginRegistration::Register<Base>(id, GeLoadString(id), info, &alloc, String(description), suffix);
  }
  static Base* alloc() { return new T; }
};

// Base of registered services that are no host nodes; their failure is noted under 999999.
class CustomNubrixPlugin {
 public:
  static constexpr Int32 PLUGIN_ID = 999999;
  static void unregisterPlugin() {}
};

namespace Kestal::Nubrix::Detail {
template<class T> struct PluginIdGetter { static constexpr Int32 value = T::PLUGIN_ID; };
}
