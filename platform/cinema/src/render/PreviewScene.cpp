/*
 * Builds a small document around a copy of a material and paints square pictures of that copy. The
 * constructor sets up the stage, takes path, frame rate and time from the source's document, and
 * lets the material prepare the scene itself or has it cloned onto the ball. The answer kept in
 * mRendersItself later decides whether RenderThumbnail asks the material for its image or
 * PaintBall shades one pixel by pixel. Both painting methods answer null while mMaterial is null,
 * so a failed construction needs no check by the caller.
 */
#include "cinema/src/render/PreviewScene.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "cinema/BaseDraw.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/Colour.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RayScene.h"
#include "cinema/ShaderSampling.h"

namespace {
// The light object and the softened normal in PaintBall both start from this place; moving one
// without the other would shift the shading off the light.
constexpr Vector LightPlace(-300, 400, -300);
constexpr Float BallRadius = 100;

// Polished things mirror them, and glass shows what lies behind it.
void AddFloorAndSky(BaseDocument& document) {
  constexpr Int32 ColourOn = 2000, Colour = 2100, LuminanceOn = 2002, Luminance = 2300;
  for (Int32 const type : {NodeType::Floor, Osky}) {
    BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
    if (!material) return;
    document.InsertMaterial(material);
    BaseContainer& look = *material->GetDataInstance();
    look.SetBool(ColourOn, type != Osky);
    look.SetVector(Colour, Vector(0.3, 0.3, 0.3));
    look.SetBool(LuminanceOn, type == Osky);
    look.SetVector(Luminance, Vector(0.55, 0.55, 0.55));

    BaseObject* const object = BaseObject::Alloc(type);
    if (!object) return;
    document.InsertObject(object, nullptr, nullptr);
    // At -100 the floor touches the underside of a ball of that radius round the origin.
    object->SetAbsPos(Vector(0, -BallRadius, 0));
    if (auto* const tag = static_cast<TextureTag*>(object->MakeTag(NodeType::TextureTag))) tag->SetMaterial(material);
  }
}

// A sphere before the camera, lit from above; it carries the material.
void FillStandardScene(BaseDocument* document) {
  AddFloorAndSky(*document);
  BaseObject* sphere = BaseObject::Alloc(Osphere);
  BaseObject* light = BaseObject::Alloc(Olight);
  BaseObject* camera = BaseObject::Alloc(Ocamera);
  if (sphere) {
    sphere->SetName("Object");
    // The tag stays empty here; DressObject finds the sphere by its name and puts the copy into
    // this tag.
    sphere->MakeTag(NodeType::TextureTag);
    document->InsertObject(sphere, nullptr, nullptr);
  }
  if (light) {
    light->SetAbsPos(LightPlace);
    document->InsertObject(light, nullptr, nullptr);
  }
  if (!camera) return;
  camera->SetAbsPos(Vector(0, 0, -260));
  document->InsertObject(camera, nullptr, nullptr);
  if (BaseDraw* view = document->GetRenderBaseDraw()) view->UseCamera(camera);
}

// The material did not bring a scene of its own: the standard object gets a copy of it. What it links to outside of
// itself stays out: the user goes on editing that.
BaseMaterial* DressObject(BaseDocument* document, BaseMaterial const& material) {
  AliasTrans links;
  BaseMaterial* copy = material.GetClone(COPYFLAGS::NoPreview, &links);
  links.Translate(false);
  // The document owns the copy, the caller merely points to it. It is returned even when the
  // sphere or its tag is missing, as PaintBall shades the material without them.
  if (!copy) return nullptr;
  document->InsertMaterial(copy);
  BaseObject* object = document->FindObject("Object");
  auto* tag = object ? static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag)) : nullptr;
  if (tag) tag->SetMaterial(copy);
  return copy;
}

// A ball before grey in the light of the scene, as the host itself shades it. Materials that transmit light stay
// opaque.
void PaintBall(BaseBitmap& bitmap, BaseDocument* document, BaseMaterial const& material, BaseThread* thread) {
  if (!document->ExecutePasses(thread, true, true, true, BUILDFLAGS(0))) return;
  const std::unique_ptr<RayScene> scene(RayScene::Build(document, {}, 1));
  if (!scene) return;
  constexpr Float Pi = std::numbers::pi, PictureWidth = 2.4;  // in radii of the ball
  const Vector grey(0.08, 0.08, 0.08), towardsLight = LightPlace.GetNormalized();
  const Int32 size = bitmap.GetWidth();
  // Rounds to the nearest step: 0.5 gives 127.5 + 0.5 = 128, and 1 gives 255.
  auto const toByte = [](Float value) { return Int32(std::clamp(value, 0.0, 1.0) * 255 + 0.5); };
  VolumeData& point = *scene->GetVolumeData(0);
  for (Int32 y = 0; y < size && !(thread && thread->TestBreak()); y++) {
    for (Int32 x = 0; x < size; x++) {
      // Pixel centres in radii of the ball, up counted against y. With 90 pixels, x = 0 gives (0.5
      // / 90 - 0.5) * 2.4 = -1.187, which lies beside the ball.
      const Float right = ((x + 0.5) / size - 0.5) * PictureWidth, up = (0.5 - (y + 0.5) / size) * PictureWidth;
      // Depth of the ball's front at this pixel: right 0.6 and up 0 give 0.8. Outside the outline
      // it is 0 and the pixel stays grey.
      const Float near = std::sqrt(std::max(0.0, 1 - right * right - up * up));
      Vector colour = grey;
      if (near > 0) {
        point.normal = Vector(right, up, -near);
        // Against towardsLight a cosine d becomes (d + 1) / 2: a point at right angles gets 0.5
        // instead of 0, and just the one opposite gets 0.
        point.bumpNormal = (point.normal + towardsLight) * 0.5;  // soft light reaches round the ball
        point.position = point.normal * BallRadius;
        // The middle of the picture has u = 0.5. As near is positive, u stays between 0.25 and
        // 0.75, and v runs from 0 at the top to 1 at the bottom.
        point.uvw = Vector(0.5 + std::atan2(right, near) / (2 * Pi), std::acos(up) / Pi, 0);
        Vector transparency;
        point.ShadeMaterial(&material, colour, transparency);
        colour = grey + (colour - grey) * point.alpha;
      }
      colour = TransformColor(colour, LinearToSrgb);
      bitmap.SetPixel(x, y, toByte(colour.x), toByte(colour.y), toByte(colour.z));
    }
  }
}
}

PreviewScene::PreviewScene(BaseMaterial& source) {
  AutoAlloc<BaseLink> shown;
  if (!mDocument || !shown) return;
  FillStandardScene(mDocument);
  if (BaseDocument const* home = source.GetDocument()) {  // textures lie beside it, and may move
    mDocument->SetDocumentPath(home->GetDocumentPath());
    mDocument->SetFps(home->GetFps());
    mDocument->SetTime(home->GetTime());
  }

  // Zeroed, so a material that answers without filling it in counts as one that does not render
  // itself.
  MatPreviewObjectInfo info{};
  mRendersItself = source.Message(NodeMessage::PreviewObject, &info) && info.handlePreview;
  MatPreviewPrepareScene scene{mDocument, shown, false, source.GetDocument()};
  if (mRendersItself && !source.Message(NodeMessage::PreviewPrepare, &scene)) return;
  // A material may agree to the message and still leave prepared false; then it is dressed like
  // the others, but goes on rendering its own image.
  mMaterial = scene.prepared ? static_cast<BaseMaterial*>(shown->GetLink(mDocument, NodeType::Material))
                             : DressObject(mDocument, source);
}

BaseBitmap* PreviewScene::RenderThumbnail(Int32 size, BaseThread* thread) const {
  AutoAlloc<BaseBitmap> bitmap;
  if (!mMaterial || !bitmap || bitmap->Init(size, size) != 1) return nullptr;
  if (!mRendersItself) {
    PaintBall(*bitmap, mDocument, *mMaterial, thread);
    return bitmap.Release();
  }
  MatPreviewGenerateImage image{mDocument, bitmap, thread, 1, false, 1};
  return mMaterial->Message(NodeMessage::PreviewImage, &image) && image.result == 0 ? bitmap.Release() : nullptr;
}

BaseBitmap* PreviewScene::DrawViewTexture(BaseThread* thread) const {
  AutoAlloc<BaseBitmap> bitmap;
  if (!mMaterial || !bitmap) return nullptr;
  mMaterial->Message(NodeMessage::Changed);  // the size follows its textures
  // The parameter is an exponent: 6, also taken when it is unset, gives 64 pixels, and the upper
  // limit 14 gives 16384.
  const Int32 side = 1 << std::clamp(mMaterial->GetDataInstance()->GetInt32(500, 6), 0, 14);
  const InitRenderStruct colours(mDocument);
  const Bool isDrawn = bitmap->Init(side, side, 32) == 1 &&
                       mMaterial->InitGLImage(mDocument, thread, bitmap, colours.colourProfile, colours.linearWorkflow);
  return isDrawn ? bitmap.Release() : nullptr;
}
