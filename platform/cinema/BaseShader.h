#pragma once

#include "cinema/BaseList2D.h"

// a tree; top-level shaders are listed at their owner
class BaseShader : public BaseList2D {
 public:
  CINEMA_NODE(BaseShader)
  static BaseShader* Alloc(Int32 type);
  Int32 InitRender(InitRenderStruct const&);
  void FreeRender();            // 0 = ready; FreeRender always, also after a failure
  Vector Sample(ChannelData*);  // many threads, between InitRender and FreeRender; volume data may be null
  Vector SampleBump(ChannelData*, Int32 flags);
  Int32 GetRenderInfo();
  Bool GetGLImageSize(BaseDocument*, Int32 exponent, Bool exact, Int32* width, Int32* height);
};
// lives in the shader's layer list
class LayerShaderLayer {
 public:
  Int32 GetType() const;
  LayerShaderLayer* GetNext() const;
  String GetName(BaseDocument const*) const;
  Bool GetParameter(Int32 id, GeData&) const;
  Bool SetParameter(Int32 id, GeData const&);  // false: this kind has no such parameter
};
// 1011123
class LayerShader : public BaseShader {
 public:
  LayerShaderLayer* GetFirstLayer() const;
};
