/*
 * Makes the image that stands for a material in the viewport and decides how large it is. For the
 * image, renderGlPreviewImage sets up a baker, bakeGlPreview hands it colour and opacity, and the
 * baker renders into the host's bitmap. For the size, updateGlPreviewSize turns the user's choice
 * into an exponent, asking the material and, through it, linked textures and materials. The depth
 * drops by one with each material asked through getWantedSize, which ends circles of links.
 */
#include <algorithm>
#include <bit>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/ChannelBaker.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/OpenGLPlugin.h"

// What stands for a material in the host's viewport: an OpenGL program in the oldest hosts, or a texture.

BaseNubrixMaterial::BaseNubrixMaterial() = default;
// Defined here, where OpenGLPlugin is a complete type; the unique_ptr in the header cannot delete
// it otherwise.
BaseNubrixMaterial::~BaseNubrixMaterial() = default;

Int32 BaseNubrixMaterial::GlMessage(BaseMaterial* material, Int32 type, void* data) {
  using Kestal::Nubrix::OpenGL::OpenGLPlugin;
  constexpr Int32 ERROR = 2;
  if (!material || !OpenGLPlugin::isWanted(*material)) return ERROR;
  // Made at the first message that wants it, then kept as long as the node.
  if (!mOpenGL) mOpenGL = std::make_unique<OpenGLPlugin>();
  return mOpenGL->GlMessage(*material, type, data);
}

int BaseNubrixMaterial::bakeGlPreview(BaseMaterial& material, BaseDocument* document, ChannelBaker& baker,
                                      double weight) const {
  NubrixChannelProperties color, alpha{.color = NubrixChannelProperties::WHITE};
  if (!getGlPreviewColorAndAlpha(&material, document, color, alpha)) return ChannelBaker::Failed;
  int const result = baker.AddShader(color, alpha, weight);
  // Only a missing asset earns a second try. Opacity keeps its shader in that try, so the result
  // may again be AssetMissing.
  if (result != ChannelBaker::AssetMissing) return result;
  color.shader = nullptr;  // the plain colour says more than a hole
  return baker.AddShader(color, alpha, weight);
}

int BaseNubrixMaterial::renderGlPreviewImage(BaseMaterial* material, BaseDocument* document, BaseThread* thread,
                                             BaseBitmap* bitmap, int colourSpace, bool linear) {
  if (!material || !bitmap) return ChannelBaker::Failed;
  // Opacity needs a channel to go to, so one is added before rendering if the bitmap has none.
  if (!bitmap->GetInternalAlpha()) bitmap->AddChannel(true, true);
  ChannelBaker baker(document, thread);
  baker.colourProfile = colourSpace;
  baker.linearWorkflow = linear;
  // A nonzero result of either step goes straight back to the caller, and the bitmap is not marked
  // as changed.
  if (int const result = bakeGlPreview(*material, document, baker, 1)) return result;
  if (int const result = baker.Render(*bitmap)) return result;
  ChannelBaker::MarkDirty(bitmap);
  return ChannelBaker::Done;
}

// --- How large the viewport's texture is

namespace {

constexpr int LARGEST = 1 << CommonMaterial::LargestExponent;

// The exponent of the next power of two: 1000 and 1024 give 10, 1025 gives 11. Sizes below 1 count
// as 1, and those above 16384 give 14.
int log2roundedUp(int size) { return std::bit_width(unsigned(std::clamp(size, 1, LARGEST) - 1)); }

// Caps the size, and tells whether it may still grow.
bool canGrow(int& size, int& maxSize, bool isDeepEnough) {
  // The caller's limit is replaced too, since a 0 left in it would press later results down to 0.
  // The size is capped even when the answer is false: 512 with a limit of 256 becomes 256 and may
  // not grow.
  if (maxSize == 0) maxSize = LARGEST;
  bool const grows = isDeepEnough && size < maxSize;
  size = std::min(size, maxSize);
  return grows;
}

int getWantedSize(BaseMaterial* material, int maxSize, int depth) {
  constexpr int OF_OTHERS = 256;
  BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(material);
  // The limit must not be 0 here; callers pass it through canGrow first.
  return std::min(own ? own->getGlPreviewSize(material, maxSize, depth - 1) : OF_OTHERS, maxSize);
}

}

void BaseNubrixMaterial::shaderGlPreviewSize(BaseMaterial* material, int id, int& size, int maxSize, int depth) const {
  // Textures still count at depth 0, whereas submaterialGlPreviewSize needs at least 1 to follow
  // its link.
  if (!canGrow(size, maxSize, depth >= 0)) return;
  BaseContainer const* const container = getParameters(material);
  BaseDocument* const document = material ? material->GetDocument() : nullptr;
  auto* const shader =
      container ? static_cast<BaseShader*>(container->GetLink(id, document, NodeType::Shader)) : nullptr;
  if (!shader) return;
  constexpr int WITHOUT_IMAGE = 256;
  int wanted = WITHOUT_IMAGE;
  Int32 width = 0, height = 0;
  // An image of 1500 by 700 asks for 2048, then the limit applies. A shader that reports no usable
  // size keeps 256.
  if (shader->GetGLImageSize(document, log2roundedUp(maxSize), true, &width, &height) && width > 0 && height > 0)
    wanted = 1 << log2roundedUp(std::max(width, height));
  size = std::max(size, std::min(wanted, maxSize));
}

void BaseNubrixMaterial::submaterialGlPreviewSize(BaseMaterial* material, int id, int& size, int maxSize,
                                                  int depth) const {
  if (!canGrow(size, maxSize, depth > 0)) return;
  BaseContainer const* const container = getParameters(material);
  // A null material also has no container, so it is not dereferenced.
  BaseList2D* const linked = container ? container->GetLink(id, material->GetDocument(), NodeType::Material) : nullptr;
  if (linked) size = std::max(size, getWantedSize(static_cast<BaseMaterial*>(linked), maxSize, depth));
}

void BaseNubrixMaterial::submaterialsGlPreviewSize(int& size, int maxSize, int depth) const {
  if (!canGrow(size, maxSize, depth >= 0)) return;
  Kestal::Nubrix::SubmaterialList list;
  getSubmaterials(list, true);
  for (auto const& entry : list) {
    size = std::max(size, getWantedSize(entry.material, maxSize, depth));
    // Both sizes are capped at the limit, so once it is reached no further material can raise it.
    if (size == maxSize) return;
  }
}

int BaseNubrixMaterial::getTexturedPreviewSize(BaseMaterial* material, std::initializer_list<int> textureIds,
                                               int maxSize, int depth) const {
  // Starts at 64 pixels, which is also the answer when no texture is linked.
  int size = 1 << CommonMaterial::SmallestExponent;
  for (int const id : textureIds) shaderGlPreviewSize(material, id, size, maxSize, depth);
  return size;
}

void BaseNubrixMaterial::updateGlPreviewSize(ContainerWrapper const& container, int choice) {
  if (!container) return;
  using namespace CommonMaterial;
  enum { AsStored = -1, AutomaticSmall = 0, AutomaticLarge = 1 };
  if (choice == AsStored) choice = container->GetInt32(ViewportTexture);
  Int32 exponent = choice;
  // 0 and 1 are no exponents but let the links decide, up to 256 or 16384 pixels. If a texture
  // asks for 2048, the first gives exponent 8 and the second 11.
  if (choice == AutomaticSmall || choice == AutomaticLarge) {
    constexpr int DEPTH = 4;
    constexpr int SMALL = 256;
    exponent = log2roundedUp(getGlPreviewSize(getMaterial(), choice == AutomaticSmall ? SMALL : LARGEST, DEPTH));
  }
  // Choices 2 to 5 end up as 6 here, while the stored choice itself stays unchanged.
  container->SetInt32(TextureExponent, std::clamp(exponent, SmallestExponent, LargestExponent));
}
