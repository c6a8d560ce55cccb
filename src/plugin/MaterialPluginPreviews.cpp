#include <algorithm>
#include <bit>

#include "cinema/MaterialPreview.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"

// Pictures of a material: in the host's managers and as a texture in its viewport.

// Not built yet: the host shows the material without a texture, in its plain colour, and asks for nothing else.
int BaseNubrixMaterial::renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) {
  constexpr int REFUSED = 1;
  return REFUSED;
}
Bool BaseNubrixMaterial::renderPreviewInfo(MatPreviewObjectInfo& info) {
  info = {};
  return true;
}
Bool BaseNubrixMaterial::preparePreviewDocument(MatPreviewPrepareScene& scene) {
  scene.prepared = false;
  return true;
}
Bool BaseNubrixMaterial::renderPreview(BaseMaterial&, MatPreviewGenerateImage& request) {
  constexpr Int32 NO_PICTURE = 1;
  request.result = NO_PICTURE;
  return true;
}

void BaseNubrixMaterial::updateGlPreviewSize(ContainerWrapper const& container, int choice) {
  if (!container) return;
  using namespace CommonMaterial;
  enum { AsStored = -1, AutomaticSmall = 0, AutomaticLarge = 1 };
  if (choice == AsStored) choice = container->GetInt32(ViewportTexture);
  Int32 exponent = choice;
  if (choice == AutomaticSmall || choice == AutomaticLarge) {
    constexpr int DEPTH = 4;
    int const largest = 1 << (choice == AutomaticSmall ? 8 : LargestExponent);
    int const size = std::clamp(getGlPreviewSize(getMaterial(), largest, DEPTH), 1, 1 << LargestExponent);
    exponent = std::bit_width(unsigned(size - 1));  // the next power of two
  }
  container->SetInt32(TextureExponent, std::clamp(exponent, SmallestExponent, LargestExponent));
}
