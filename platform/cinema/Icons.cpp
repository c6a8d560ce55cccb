#include "cinema/Icons.h"

#include <map>
#include <mutex>

#include "cinema/BaseBitmap.h"
#include "cinema/src/HostState.h"

namespace {

struct IconEntry {
  NodeIcon icon;
  BaseBitmap* copy = nullptr;  // the host's own; null when the registrant keeps the bitmap
};

std::mutex gIconLock;
std::map<Int32, IconEntry> gIcons;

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
  if (found == gIcons.end()) return false;
  icon = found->second.icon;
  return true;
}

void ForgetIcons() {
  std::lock_guard guard(gIconLock);
  for (auto& [id, entry] : gIcons) BaseBitmap::Free(entry.copy);
  gIcons.clear();
}
