/*
 * Makes square-bounded pictures of nodes: materials and icons are scaled from images that exist,
 * shaders are sampled pixel by pixel. As sampling is slow, shader pictures are kept per node and
 * size until the node's change number differs.
 */
#include "cinema/src/gui/NodePictures.h"

#include <QPixmap>
#include <map>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Colour.h"
#include "cinema/Icons.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/render/Previews.h"

namespace {

QPixmap Fit(QImage const& image, int size) {
  if (image.isNull()) return {};
  return QPixmap::fromImage(image.scaled(size, size, Qt::KeepAspectRatio, Qt::SmoothTransformation));
}

// Of shaders, as long as nothing in them changes: sampling some takes longer than a window has time for.
struct Shown {
  UInt32 change = 0;
  QPixmap picture;
};
// The size belongs to the key, so that a small picture in a list and a large one elsewhere don't
// replace each other.
struct PictureKey {
  BaseList2D* node;
  int size;
  auto operator<=>(PictureKey const&) const = default;
};
std::map<PictureKey, Shown> gShaders;

// The unit square of its texture.
QImage Sample(BaseShader& shader, int size) {
  QImage image(size, size, QImage::Format_RGB32);
  InitRenderStruct const scene(shader.GetDocument());
  // After a failure the image is empty, so the loops do nothing and FreeRender still runs.
  if (shader.InitRender(scene) != InitRenderResult::Ok) image = {};
  Int32 const toView = scene.linearWorkflow ? LinearToView : SrgbToView;
  for (int y = 0; y < image.height(); ++y)
    for (int x = 0; x < image.width(); ++x) {
      ChannelData place{};
      // The middle of the pixel: with a size of 100 the first one samples at 0.005, the last at
      // 0.995.
      place.position = Vector((x + 0.5) / size, (y + 0.5) / size, 0);
      place.normal = Vector(0, 0, 1);
      image.setPixelColor(x, y, ToQt(TransformColor(shader.Sample(&place), toView)));
    }
  shader.FreeRender();
  return image;
}

}

QPixmap PictureOf(BaseList2D& node, int size) {
  if (node.IsInstanceOf(NodeType::Material)) {
    BaseBitmap const* const preview = LookAtThumbnail(static_cast<BaseMaterial*>(&node));
    return preview ? Fit(ToQt(*preview), size) : QPixmap();
  }
  if (node.IsInstanceOf(NodeType::Shader)) {
    constexpr std::size_t Most = 500;
    // Entries of deleted nodes are not removed one by one; the whole cache goes once it has grown
    // past the limit.
    if (gShaders.size() > Most) gShaders.clear();
    // The row says which node it is, should another one lie in the same place later.
    UInt32 const change = 1 + node.GetDirty(Dirty::Data) + node.GetHDirty(HDirty::Shaders) + UInt32(node.GetRowId());
    Shown& shown = gShaders[{&node, size}];
    // The sum begins with 1, so that a node with all counters at zero still differs from the 0 of
    // a fresh entry and gets sampled.
    if (shown.change != change) shown = {change, QPixmap::fromImage(Sample(static_cast<BaseShader&>(node), size))};
    return shown.picture;
  }
  NodeIcon icon;
  node.GetIcon(&icon);
  return Fit(ToQt(icon), size);
}

// The map is global and would outlive the application object, which a QPixmap needs.
void ForgetNodePictures() { gShaders.clear(); }
