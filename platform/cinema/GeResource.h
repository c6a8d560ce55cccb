#pragma once

#include "cinema/Filename.h"

// reads strings and lists descriptions of the calling plug-in; false when its res folder is missing or broken
class GeResource {
 public:
  Bool Init();
};
extern GeResource g_resource;
// empty when unknown; a and b replace {0} and {1}
String GeLoadString(Int32 id, String const& a = {}, String const& b = {});
String LoadSymbolString(String const& symbol);      // string stored under a symbol
Bool FindSymbol(String const& symbol, Int32& id);   // parameter of any description; scripts name parameters this way
Bool AddResourceFolder(Filename const&);            // the plug-in loader calls it before start-up
Bool AddDescription(Int32 id, String const& name);  // behind the public register call; false when no such file exists
Bool AddDescription(Int32 id, Description const& ready);  // the host's own node types, described by their tables
