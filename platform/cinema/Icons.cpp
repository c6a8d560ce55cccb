/*
 * Maps ids to icons behind one lock. A bitmap given to RegisterIcon stays the registrant's and is
 * only pointed at, while copies and drawn icons belong to the table and are freed when replaced or
 * forgotten. A lookup that finds no entry draws the host's icon and stores it for the next time.
 */
#include "cinema/Icons.h"

#include <QImage>
#include <map>
#include <mutex>

#include "cinema/BaseBitmap.h"
#include "cinema/NodeRegistry.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/IconDrawing.h"
#include "cinema/src/gui/ToQt.h"

namespace {

struct IconEntry {
  NodeIcon icon;
  BaseBitmap* copy = nullptr;  // the host's own; null when the registrant keeps the bitmap
};

std::mutex gIconLock;
std::map<Int32, IconEntry> gIcons;

// Of the host's own nodes, commands and buttons. What has none shows that of its family.
std::string_view FindShapes(Int32 id) {
  // Climbs from type to base until one has shapes; a type that names itself as base ends the
  // climb.
  std::string_view const own = GetHostIcon(id);
  NodeTypeInfo const* const type = own.empty() ? FindNodeType(id) : nullptr;
  return type && type->base != id ? FindShapes(type->base) : own;
}

BaseBitmap* DrawOwnIcon(Int32 id) {
  constexpr std::string_view Anything = "#DDD R 6 6 20 20 3";
  std::string_view const shapes = FindShapes(id);
  if (shapes.empty() && !FindNodeType(id)) return nullptr;
  return FromQt(DrawIcon(shapes.empty() ? Anything : shapes));
}

Bool KeepIcon(Int32 id, NodeIcon const& icon, BaseBitmap* copy) {
  std::lock_guard guard(gIconLock);
  IconEntry& entry = gIcons[id];
  BaseBitmap::Free(entry.copy);
  entry = {icon, copy};
  return true;
}

}  // namespace

Bool RegisterIcon(Int32 id, BaseBitmap* bmp, Int32 x, Int32 y, Int32 w, Int32 h, Int32 flags) {
  if (!bmp) return false;
  // A negative size means the rest of the bitmap: 64 wide from x 16 gives 48.
  if (w < 0) w = bmp->GetWidth() - x;
  if (h < 0) h = bmp->GetHeight() - y;
  return KeepIcon(id, {bmp, x, y, w, h, flags}, nullptr);
}

Bool RegisterIconCopy(Int32 id, BaseBitmap const& bmp) {
  BaseBitmap* const copy = bmp.GetClone();
  return copy && KeepIcon(id, {copy, 0, 0, copy->GetWidth(), copy->GetHeight(), 0}, copy);
}

Bool FindIcon(Int32 id, NodeIcon& icon) {
  std::lock_guard guard(gIconLock);
  auto const found = gIcons.find(id);
  if (found != gIcons.end()) {
    icon = found->second.icon;
    return true;
  }
  BaseBitmap* const drawn = DrawOwnIcon(id);
  if (!drawn) return false;
  icon = {drawn, 0, 0, drawn->GetWidth(), drawn->GetHeight(), 0};
  // Stored directly, since KeepIcon would lock gIconLock a second time.
  gIcons[id] = {icon, drawn};
  return true;
}

void ForgetIcons() {
  std::lock_guard guard(gIconLock);
  for (auto& [id, entry] : gIcons) BaseBitmap::Free(entry.copy);
  gIcons.clear();
}
