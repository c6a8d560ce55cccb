#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "cinema/BaseList2D.h"

// a tree; top-level shaders are listed at their owner
class BaseShader : public BaseList2D {
 public:
  CINEMA_NODE(BaseShader)
  static BaseShader* Alloc(Int32 type);
  // 0 = ready; FreeRender always, also after a failure. Users of one shader prepare and free it independently.
  Int32 InitRender(InitRenderStruct const&);
  void FreeRender();
  Vector Sample(ChannelData*);  // many threads, between InitRender and FreeRender; volume data may be null
  Vector SampleBump(ChannelData*, Int32 flags);
  Int32 GetRenderInfo();
  Bool GetGLImageSize(BaseDocument*, Int32 exponent, Bool exact, Int32* width, Int32* height);

  ~BaseShader() override;

 private:
  std::recursive_mutex mPreparing;
  std::atomic<Int32> mUsers{0};  // successful InitRender calls not yet undone
  UInt32 mPreparedState = 0;     // counters at that time
  Bool mBusy = false;            // inside InitRender: a circle of links comes back here
};
// lives in the shader's layer list
class LayerShaderLayer {
 public:
  Int32 GetType() const;
  LayerShaderLayer* GetNext() const;
  String GetName(BaseDocument const*) const;
  Bool GetParameter(Int32 id, GeData&) const;
  Bool SetParameter(Int32 id, GeData const&);  // false: this kind has no such parameter

  explicit LayerShaderLayer(Int32 kind);
  LayerShaderLayer* GetFirstChild() const { return mFirstChild.get(); }  // of a folder

 private:
  friend class LayerList;
  Int32 mKind;
  String mName;
  BaseContainer mParameters;  // all that this kind has
  std::unique_ptr<LayerShaderLayer> mFirstChild, mNext;
};
// 1011123
class LayerShader : public BaseShader {
 public:
  LayerShaderLayer* GetFirstLayer() const;
};
