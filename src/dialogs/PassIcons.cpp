#include "dialogs/PassIcons.h"

#include "cinema/GeClipMap.h"

namespace Kestal::Nubrix {

using namespace Multipass;

namespace {

constexpr int SIZE = 16, FOLDER = -2;

void drawFolder(GeClipMap& map) {
  map.UseColor(176, 148, 92);
  map.FillBox(1, 3, 6, 5);
  map.FillBox(1, 4, 14, 12);
  map.UseColor(208, 180, 120);
  map.FillBox(1, 6, 14, 12);
}

}

bool PassIcons::get(RenderPassType type, NodeIcon& icon) {
  if (type != RenderPassType::Folder) return false;
  std::unique_ptr<BaseBitmap>& picture = mPictures[FOLDER];
  if (!picture) {
    GeClipMap* map = GeClipMap::Alloc();
    if (map->Create(SIZE, SIZE, 32)) {
      drawFolder(*map);
      picture.reset(map->Bitmap()->GetClone());
    }
    GeClipMap::Free(map);
  }
  icon = {picture.get(), 0, 0, SIZE, SIZE};
  return picture != nullptr;
}

}
