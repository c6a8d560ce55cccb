/*
 * Builds the pop-up menu for choosing a shader and carries out what was picked from it. Filling
 * lists the orders, the host's own shader types and a submenu of plug-in shaders; handling turns
 * an id into a new shader and inserts it at the parent. Types are listed with the offset added,
 * while handling expects the bare type.
 */
#include "cinema/BasePlugin.h"
#include "cinema/BaseShader.h"
#include "cinema/Menus.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/PluginTable.h"

namespace {

// Entries of a pop-up menu, and the orders that are no shader types.
constexpr Int32 PopupSeparator = 0, PopupTitle = 1, PluginShaders = 99993;
constexpr Int32 CopyShader = 99989, UseFile = 99990, LoadImage = 99991, ClearShader = 99992;
constexpr Int32 BitmapFile = 1000;  // parameter of the bitmap shader

void AppendSeparator(BaseContainer& menu) { menu.Append(PopupSeparator, String()); }

BaseShader* MakeBitmapShader(Filename const& file) {
  BaseShader* const shader = BaseShader::Alloc(NodeType::BitmapShader);
  if (shader) shader->SetParameter(DescID(BitmapFile), file);
  return shader;
}

BaseShader* MakeShader(Int32 id, Filename const* file, BaseShader const* source) {
  switch (id) {
    case LoadImage: {
      Filename chosen;
      // A dismissed file dialog gives null, so HandleShaderMenu answers false and inserts nothing.
      return chosen.FileSelect(1, 0, "Load image") ? MakeBitmapShader(chosen) : nullptr;
    }
    case UseFile:
      return file ? MakeBitmapShader(*file) : nullptr;
    case CopyShader:
      return source ? source->GetClone(COPYFLAGS::None) : nullptr;
    default:
      return BaseShader::Alloc(id);
  }
}

}  // namespace

void FillShaderMenu(BaseContainer& menu, BaseShader*, BaseList2D*, Int32 idOffset) {
  menu.Append(ClearShader, String("Clear"));
  AppendSeparator(menu);
  menu.Append(LoadImage, String("Load image..."));
  AppendSeparator(menu);

  for (Int32 const type : NodeCore::TypesOf(NodeType::Shader)) {
    NodeTypeInfo const& shader = *FindNodeType(type);
    // Shaders of plug-ins are passed over here, because they go into the submenu below.
    if (!FindPlugin(type, PluginType::Shader) && !(shader.info & PluginInfo::Hidden))
      menu.Append(type + idOffset, shader.name);
  }

  BaseContainer plugins;
  plugins.Append(PopupTitle, String("Plug-ins"));
  for (BasePlugin* plugin : PluginTable::OfType(PluginType::Shader))
    if (!(plugin->GetInfo() & PluginInfo::Hidden)) plugins.Append(plugin->GetID() + idOffset, plugin->GetName());
  // Entry 0 is the title, so an entry 1 proves that a visible plug-in was added; a submenu with
  // nothing but its title is left out.
  if (plugins.DataAt(1)) menu.Append(PluginShaders, plugins);
}

Bool HandleShaderMenu(BaseList2D* parent, BaseShader*& created, Int32 id, Filename const* file,
                      BaseShader const* source) {
  BaseShader* const shader = parent ? MakeShader(id, file, source) : nullptr;
  // On failure the caller's pointer in created keeps its old value.
  if (!shader) return false;
  parent->InsertShader(shader);
  created = shader;
  return true;
}
