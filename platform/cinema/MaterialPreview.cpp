#include "cinema/MaterialPreview.h"

#include <algorithm>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/render/PreviewRun.h"
#include "cinema/src/render/Previews.h"

namespace {
constexpr Int32 PreviewDataType = 1011153;

// What a material's preview parameter holds: the count of changes that its last picture shows.
struct MaterialPreviewData final : CustomDataType {
  Int32 dirty = 0;
};

class MaterialPreviewType final : public CustomDataTypeClass {
 public:
  Int32 GetId() override { return PreviewDataType; }
  CustomDataType* AllocData() override { return new MaterialPreviewData; }
  void FreeData(CustomDataType* data) override { delete data; }
  Bool CopyData(const CustomDataType* source, CustomDataType* target, AliasTrans*) override {
    static_cast<MaterialPreviewData*>(target)->dirty = static_cast<const MaterialPreviewData*>(source)->dirty;
    return true;
  }
  Int32 Compare(const CustomDataType* a, const CustomDataType* b) override {
    return static_cast<const MaterialPreviewData*>(a)->dirty - static_cast<const MaterialPreviewData*>(b)->dirty;
  }
  Bool WriteData(const CustomDataType* data, HyperFile* file) override {
    return file->WriteInt32(static_cast<const MaterialPreviewData*>(data)->dirty);
  }
  Bool ReadData(CustomDataType* data, HyperFile* file, Int32) override {
    return file->ReadInt32(&static_cast<MaterialPreviewData*>(data)->dirty);
  }
};

// A sphere before the camera, lit from above; it carries the material.
void FillStandardScene(BaseDocument* document) {
  BaseObject* sphere = BaseObject::Alloc(Osphere);
  BaseObject* light = BaseObject::Alloc(Olight);
  BaseObject* camera = BaseObject::Alloc(Ocamera);
  if (sphere) {
    sphere->SetName("Object");
    sphere->MakeTag(NodeType::TextureTag);
    document->InsertObject(sphere, nullptr, nullptr);
  }
  if (light) {
    light->SetAbsPos(Vector(-300, 400, -300));
    document->InsertObject(light, nullptr, nullptr);
  }
  if (!camera) return;
  camera->SetAbsPos(Vector(0, 0, -260));
  document->InsertObject(camera, nullptr, nullptr);
  if (BaseDraw* view = document->GetRenderBaseDraw()) view->UseCamera(camera);
}

// The material did not bring a scene of its own: the standard object gets a copy of it.
void DressObject(BaseDocument* document, BaseMaterial* material) {
  BaseMaterial* copy = material->GetClone(COPYFLAGS::NoPreview);
  if (!copy) return;
  document->InsertMaterial(copy);
  BaseObject* object = document->FindObject("Object");
  auto* tag = object ? static_cast<TextureTag*>(object->GetTag(NodeType::TextureTag)) : nullptr;
  if (tag) tag->SetMaterial(copy);
}

void FillFlat(BaseBitmap& bitmap, const BaseMaterial& material) {
  const Vector colour = material.GetData().GetVector(2100, Vector(0.8, 0.8, 0.8));
  const auto byte = [](Float value) { return Int32(std::clamp(value, 0.0, 1.0) * 255 + 0.5); };
  for (Int32 y = 0; y < bitmap.GetHeight(); y++) {
    for (Int32 x = 0; x < bitmap.GetWidth(); x++) {
      bitmap.SetPixel(x, y, byte(colour.x), byte(colour.y), byte(colour.z));
    }
  }
}
}

void RegisterPreviewType() { AddCustomDataType(new MaterialPreviewType, "Material Preview", 0, 1); }

Bool GetDParameterPreview(const BaseContainer&, GeData* value, DESCFLAGS_GET& flags, Int32, Int32 dirty,
                          BaseMaterial*) {
  if (!value) return false;
  MaterialPreviewData data;
  data.dirty = dirty;
  *value = GeData(PreviewDataType, data);
  flags |= DESCFLAGS_GET::Got;
  return true;
}

Bool SetDParameterPreview(BaseContainer& container, const GeData& value, DESCFLAGS_SET& flags, Int32 id) {
  container.SetData(id, value);
  flags |= DESCFLAGS_SET::Set;
  return true;
}

Int32 RenderPreviewInto(BaseBitmap& bitmap, BaseMaterial* material, BaseThread* thread) {
  MatPreviewObjectInfo info{};
  if (!material->Message(NodeMessage::PreviewObject, &info) || !info.handlePreview) {
    FillFlat(bitmap, *material);
    return 0;
  }

  AutoAlloc<BaseDocument> document;
  AutoAlloc<BaseLink> shown;
  if (!document || !shown) return 1;
  FillStandardScene(document);
  MatPreviewPrepareScene scene{document, shown, false, material->GetDocument()};
  if (!material->Message(NodeMessage::PreviewPrepare, &scene)) return 1;
  if (!scene.prepared) DressObject(document, material);

  MatPreviewGenerateImage image{document, &bitmap, thread, Float(bitmap.GetWidth()), false, 1};
  return material->Message(NodeMessage::PreviewImage, &image) ? image.result : 1;
}

BaseBitmap* RenderMaterialPreview(BaseMaterial* material, Int32 size) {
  if (!material) return nullptr;
  BaseBitmap* bitmap = BaseBitmap::Alloc();
  if (bitmap->Init(size, size) != 1 || RenderPreviewInto(*bitmap, material, nullptr) != 0) BaseBitmap::Free(bitmap);
  return bitmap;
}

BaseBitmap* GetViewportTexture(BaseMaterial* material) {
  if (!material) return nullptr;
  const Int32 side = 1 << std::clamp(material->GetDataInstance()->GetInt32(500, 6), 0, 14);
  BaseBitmap* bitmap = BaseBitmap::Alloc();
  const Bool made =
      bitmap->Init(side, side, 32) == 1 && material->InitGLImage(material->GetDocument(), nullptr, bitmap, 0, false);
  if (!made) BaseBitmap::Free(bitmap);
  return bitmap;
}
