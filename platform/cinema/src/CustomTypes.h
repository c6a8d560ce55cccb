#pragma once

#include "cinema/CustomData.h"

void RemoveCustomDataType(Int32 id);                          // with the plug-in that brought it
Int32 GetCustomDiskLevel(Int32 type);                         // written in front of the data; 0 for unknown types
CustomDataTypeClass* FindCustomDataType(char const* symbol);  // by its name in description files
