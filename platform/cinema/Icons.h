#pragma once

#include "cinema/Types.h"

// part of a bitmap
struct NodeIcon {
  BaseBitmap* bmp = nullptr;
  Int32 x = 0, y = 0, w = 0, h = 0;
  Int32 flags = 0;
};
Bool RegisterIcon(Int32 id, BaseBitmap* bmp, Int32 x = 0, Int32 y = 0, Int32 w = -1, Int32 h = -1, Int32 flags = 0);
Bool FindIcon(Int32 id, NodeIcon& icon);                 // false when nothing is registered under the id
Bool RegisterIconCopy(Int32 id, BaseBitmap const& bmp);  // a copy of the whole bitmap, the host's own
