#include "cinema/Icons.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <mutex>

#include "cinema/BaseBitmap.h"
#include "cinema/NodeRegistry.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/ButtonIcons.h"

namespace {

struct IconEntry {
  NodeIcon icon;
  BaseBitmap* copy = nullptr;  // the host's own; null when the registrant keeps the bitmap
};

std::mutex gIconLock;
std::map<Int32, IconEntry> gIcons;

// Icons of the host's own buttons; every node type has one under its id as well.
constexpr Int32 HostIcons[] = {200000270, 200000271, 5105,      12100,     1019739,   1019740,   1019911,
                               13563,     13564,     465001731, 465001732, 300000126, 300000127, 300000128};

Bool HasPlainIcon(Int32 id) {
  return std::find(std::begin(HostIcons), std::end(HostIcons), id) != std::end(HostIcons) || FindNodeType(id);
}

// A square in a colour of its own, so that no two look the same.
BaseBitmap* DrawPlainIcon(Int32 id) {
  constexpr Int32 Size = 32, Frame = 2;
  BaseBitmap* bitmap = BaseBitmap::Alloc();
  if (!bitmap || bitmap->Init(Size, Size, 24) != 1) {
    BaseBitmap::Free(bitmap);
    return nullptr;
  }
  UInt32 const color = UInt32(id) * 2654435761u;
  for (Int32 y = Frame; y < Size - Frame; ++y)
    for (Int32 x = Frame; x < Size - Frame; ++x)
      bitmap->SetPixel(x, y, 64 + (color >> 24) / 2, 64 + (color >> 16 & 255) / 2, 64 + (color >> 8 & 255) / 2);
  return bitmap;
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
  BaseBitmap* plain = DrawButtonIcon(id);
  if (!plain && HasPlainIcon(id)) plain = DrawPlainIcon(id);
  if (!plain) return false;
  icon = {plain, 0, 0, plain->GetWidth(), plain->GetHeight(), 0};
  gIcons[id] = {icon, plain};
  return true;
}

void ForgetIcons() {
  std::lock_guard guard(gIconLock);
  for (auto& [id, entry] : gIcons) BaseBitmap::Free(entry.copy);
  gIcons.clear();
}
