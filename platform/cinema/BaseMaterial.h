#pragma once

#include <memory>
#include <vector>

#include "cinema/BaseList2D.h"

// of the standard material
class ReflectionLayer {
 public:
  Int32 GetDataID() const;  // base id; layer parameters are material parameters at base + offset
  static constexpr Int32 Active = 2;
  Int32 GetFlags() const;
  void SetFlags(Int32);

 private:
  friend class BaseMaterial;
  BaseMaterial* mMaterial = nullptr;
  Int32 mDataId = 0, mFlags = Active;
};
class BaseMaterial : public BaseList2D {
 public:
  CINEMA_NODE(BaseMaterial)
  static BaseMaterial* Alloc(Int32 type);
  // As managers and views show it: the host's last picture, null before the first. When the material has changed since,
  // a new one is made in the background.
  BaseBitmap* GetPreview(Int32 flags);
  BaseBitmap* GetViewTexture();
  // asks for a new preview; when it is there, core message -1008 goes out, key FourCC("Mci1") = the material
  Bool Update(Bool preview, Bool render);
  Int32 GetRenderInfo();
  Bool HasEditorTransparency();
  // forwarded to the node data
  Bool InitGLImage(BaseDocument*, BaseThread*, BaseBitmap*, Int32 colourSpace, Bool linear);
  Bool GetChannelState(Int32 channel) const;
  // standard material: 0 colour, 1 luminance, 2 transparency, 3 reflectance …
  void SetChannelState(Int32 channel, Bool);
  Int32 GetReflectionLayerCount() const;
  ReflectionLayer* GetReflectionLayer(Int32) const;
  ReflectionLayer* AddReflectionLayer();

  Bool GetClassParameter(DescID const&, GeData&) const override;
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;

 private:
  ReflectionLayer& AppendLayer();
  std::vector<std::unique_ptr<ReflectionLayer>> mLayers;
};
