#pragma once

#include "cinema/BaseLink.h"
#include "cinema/ShaderSampling.h"
#include "plugin/ShaderPlugin.h"

namespace Kestal::Nubrix {

// A host shader that is ready to be sampled from render threads; frees the render state that it made.
class C4DShaderHolder : public Noncopyable {
 public:
  C4DShaderHolder(BaseShader&, VolumeData*, BaseNubrixShader::BuildShaderData&);
  C4DShaderHolder(C4DShaderHolder&&) noexcept;
  C4DShaderHolder& operator=(C4DShaderHolder&&) noexcept;
  ~C4DShaderHolder();
  void removeShaderReference();
  static bool requiresVolumeData(BaseShader&);

  BaseShader* getShader() const { return mShader; }
  Int32 getInitResult() const { return mInitResult; }  // 0: ready
  Int32 getRenderInfo() const { return mRenderInfo; }
  bool requiresVolumeData() const { return mRequiresVolumeData; }

 private:
  BaseShader* mShader = nullptr;
  BaseLink mAlive;  // generators free what they made, with its shaders, while an interactive render goes on
  Int32 mInitResult = InitRenderResult::NotReady;
  Int32 mRenderInfo = 0;
  bool mRequiresVolumeData = false;
  bool mInitialised = false;  // by this holder
};

}
