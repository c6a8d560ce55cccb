/*
 * Defines the value behind a material's preview parameter and offers two calls that render a
 * preview at once. The value is a change count and holds no picture: GetDParameterPreview wraps
 * the count it is given, SetDParameterPreview stores a value in the container, and GetShownChange
 * takes the count out of a value again.
 */
#include "cinema/MaterialPreview.h"

#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"
#include "cinema/src/render/PreviewScene.h"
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
  // The casts here and below are unchecked; they rely on getting only data that AllocData made.
  Bool CopyData(CustomDataType const* source, CustomDataType* target, AliasTrans*) override {
    static_cast<MaterialPreviewData*>(target)->dirty = static_cast<MaterialPreviewData const*>(source)->dirty;
    return true;
  }
  // The difference serves as the order: 7 against 5 gives 2, equal counts give 0.
  Int32 Compare(CustomDataType const* a, CustomDataType const* b) override {
    return static_cast<MaterialPreviewData const*>(a)->dirty - static_cast<MaterialPreviewData const*>(b)->dirty;
  }
  Bool WriteData(CustomDataType const* data, HyperFile* file) override {
    return file->WriteInt32(static_cast<MaterialPreviewData const*>(data)->dirty);
  }
  // Must read just what WriteData wrote, in the same order, so a new field has to go into both.
  Bool ReadData(CustomDataType* data, HyperFile* file, Int32) override {
    return file->ReadInt32(&static_cast<MaterialPreviewData*>(data)->dirty);
  }
};
}

void RegisterPreviewType() { AddCustomDataType(new MaterialPreviewType, "Material Preview", 0, 1); }

Bool GetDParameterPreview(BaseContainer const&, GeData* value, DESCFLAGS_GET& flags, Int32, Int32 dirty,
                          BaseMaterial*) {
  if (!value) return false;
  MaterialPreviewData data;
  data.dirty = dirty;
  *value = GeData(PreviewDataType, data);
  flags |= DESCFLAGS_GET::Got;
  return true;
}

Bool SetDParameterPreview(BaseContainer& container, GeData const& value, DESCFLAGS_SET& flags, Int32 id) {
  container.SetData(id, value);
  flags |= DESCFLAGS_SET::Set;
  return true;
}

// A value of another type counts as 0, the same as data whose count was never set.
Int32 GetShownChange(GeData const& preview) {
  auto const* data = static_cast<MaterialPreviewData const*>(preview.GetCustomData(PreviewDataType));
  return data ? data->dirty : 0;
}

BaseBitmap* RenderMaterialPreview(BaseMaterial* material, Int32 size) {
  return material ? PreviewScene(*material).RenderThumbnail(size, nullptr) : nullptr;
}
BaseBitmap* GetViewportTexture(BaseMaterial* material) {
  return material ? PreviewScene(*material).DrawViewTexture(nullptr) : nullptr;
}
