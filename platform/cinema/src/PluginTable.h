#pragma once

#include <functional>
#include <vector>

#include "cinema/BasePlugin.h"

// What one registration call said. The structure and what `destroy` ends stay valid until the host stops.
struct PluginRecord {
  Int32 id = 0, type = 0, info = 0;
  String name;
  void* structure = nullptr;      // answer of BasePlugin::GetPluginStructure
  std::function<void()> destroy;  // ends the registered object; empty: nothing to end
  Filename file;                  // module file; filled in by the table
  String suffix;                  // of the documents that a scene saver writes
};

// Every registered plug-in, in the order of registration. Written on the main thread, read on any.
struct PluginTable {
  // False when the id is taken within the kind or a test asked for a failure; `destroy` has then run.
  static BasePlugin* Add(PluginRecord record);
  static Bool IsFree(Int32 id, Int32 type);  // the same test beforehand; uses up a failure that a test asked for
  static std::vector<BasePlugin*> OfType(Int32 type);
  static void* FindStructure(Int32 id, Int32 type);  // null when unknown

 private:
  static BasePlugin* Insert(PluginRecord record, struct ModuleRecord* module);  // under the lock
};

void AddHostPlugins();  // at start: the host's own types, as a module without a file
void RemovePlugins();   // at the end: destroys the registered objects, newest first
