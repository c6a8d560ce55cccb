/*
 * Answers video posts' questions about the running render from the scene, buffers and settings of
 * its RenderRun.
 */
#include "cinema/Render.h"

#include "cinema/RayScene.h"
#include "cinema/src/render/RenderRun.h"

VolumeData* Render::GetInitialVolumeData(Int32 thread) {
  return mRun.mScene ? mRun.mScene->GetVolumeData(thread) : nullptr;
}
VPBuffer* Render::GetBuffer(Int32 type, Int32 subId) { return mRun.mBuffers.Find(type, subId); }
// Type and bit depth have no effect; the buffer is added as a post effect.
Int32 Render::AllocateBufferFX(Int32, String const& name, Int32, Bool visible) {
  return mRun.mBuffers.AddPostEffect(name, visible);
}
BaseContainer Render::GetRenderData() { return mRun.mSettings; }
