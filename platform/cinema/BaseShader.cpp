#include "cinema/BaseShader.h"

#include "cinema/NodeTypes.h"
#include "cinema/ShaderData.h"
#include "cinema/ShaderSampling.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/nodes/NoiseShader.h"

BaseShader* BaseShader::Alloc(Int32 type) { return NodeCore::AllocAs<BaseShader>(type, NodeType::Shader); }

BaseShader::~BaseShader() = default;

namespace {
// Shaders being prepared inside each other: a chain of them may be longer than the stack.
class Nesting {
 public:
  Nesting() { ++sLevels; }
  ~Nesting() { --sLevels; }
  Bool IsTooDeep() const { return sLevels > 300; }

 private:
  static inline thread_local Int32 sLevels = 0;
};
}

Int32 BaseShader::InitRender(InitRenderStruct const& render) {
  ShaderData* data = GetNodeData<ShaderData>();
  if (!data) return InitRenderResult::Ok;  // parameters only: samples black
  std::lock_guard const lock(mPreparing);
  Nesting const nesting;
  if (mBusy || nesting.IsTooDeep()) return InitRenderResult::NotReady;

  // A further user of a shader that is ready, and as it was, leaves it alone: others may be sampling it.
  UInt32 const state = GetDirty(Dirty::Data) + GetHDirty(HDirty::Shaders);
  if (mUsers > 0 && state == mPreparedState) {
    ++mUsers;
    return InitRenderResult::Ok;
  }
  Int32 const users = mUsers.exchange(0);
  if (users > 0) data->FreeRender(this);

  mBusy = true;
  Int32 const result = data->InitRender(this, render);
  if (result != InitRenderResult::Ok) data->FreeRender(this);  // what was ready before the failure, as other shaders
  mBusy = false;
  if (result != InitRenderResult::Ok) return result;
  mPreparedState = state;
  mUsers = users + 1;
  return result;
}

void BaseShader::FreeRender() {
  ShaderData* data = GetNodeData<ShaderData>();
  if (!data) return;
  std::lock_guard const lock(mPreparing);
  if (mBusy || (mUsers > 0 && --mUsers > 0)) return;
  mBusy = true;
  data->FreeRender(this);
  mBusy = false;
}

Vector BaseShader::Sample(ChannelData* channel) {
  if (!channel || mUsers.load(std::memory_order_relaxed) == 0) return {};
  return GetNodeData<ShaderData>()->Output(this, channel);
}

Vector BaseShader::SampleBump(ChannelData* channel, Int32) {
  if (!channel || GetType() != NodeType::NoiseShader || mUsers.load(std::memory_order_relaxed) == 0) return {};
  return SampleNoiseBump(*this, *channel);
}

Int32 BaseShader::GetRenderInfo() {
  ShaderData* data = GetNodeData<ShaderData>();
  return data ? data->GetRenderInfo(this) : 0;
}

Bool BaseShader::GetGLImageSize(BaseDocument* document, Int32 exponent, Bool exact, Int32* width, Int32* height) {
  ShaderData* data = GetNodeData<ShaderData>();
  return data && data->GetGLImageSize(this, document, exponent, exact, width, height);
}
