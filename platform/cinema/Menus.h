#pragma once

#include "cinema/Filename.h"

BaseContainer* GetMenuResource(String const& name);  // live, changed in place; null when unknown
void RebuildMenus();                                 // host builds its menus again: message 1001188
// chosen id; 0 = dismissed
Int32 ShowPopupMenu(GeDialog* parent, Int32 x, Int32 y, BaseContainer const& menu, Int32 flags = 8);
void FillShaderMenu(BaseContainer& menu, BaseShader* current, BaseList2D* parent, Int32 idOffset);
Bool HandleShaderMenu(BaseList2D* parent, BaseShader*& created, Int32 id, Filename const* file = nullptr,
                      BaseShader const* source = nullptr);
String DumpMenu(BaseContainer const& menu);  // indented text, with names, states and ids
