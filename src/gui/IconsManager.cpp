/*
 * Cuts one strip image into square icons and registers each under the id of the command whose
 * column it fills.
 */
#include "gui/IconsManager.h"

#include "cinema/BaseBitmap.h"
#include "cinema/Icons.h"
#include "menu/CommandIds.h"

namespace {

constexpr char IMAGE[] = "materials.png";
constexpr Int32 SIZE = 32;
// A column each, from the left; 0: of no command.
using namespace Kestal::Nubrix::CommandId;
constexpr Int32 ICONS[] = {PhysicalMaterial, LightMaterial,     LayeredMaterial,       0,
                           VolumeMaterial,   RaySwitchMaterial, ShadowCatcherMaterial, SkinMaterial,
                           HairMaterial,     SelectMaterial,    GeneralMaterial};

BaseBitmap* gImage = nullptr;  // the host's icons point into it

}

Bool IconsManager::registerPlugin() {
  gImage = c4dLoadIcon(IMAGE);
  // The column number gives the offset: VolumeMaterial, entry 4, starts at x = 128. An entry of 0
  // registers nothing but keeps its column, so later icons stay aligned.
  for (Int32 column = 0; gImage && column < Int32(std::size(ICONS)); ++column)
    if (ICONS[column] != 0) RegisterIcon(ICONS[column], gImage, column * SIZE, 0, SIZE, -1);
  return true;
}

void IconsManager::unregisterPlugin() { BaseBitmap::Free(gImage); }
