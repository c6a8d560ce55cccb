/*
 * Defines the callbacks of a shader plug-in: preparing and ending a render, giving colours in
 * between, and supplying an image for the viewport.
 */
#pragma once

#include "cinema/NodeData.h"
#include "cinema/Vector.h"

class ShaderData : public NodeData {
 public:
  virtual Int32 Draw(BaseShader*, BaseDraw*, BaseDrawHelp*);
  virtual Int32 InitRender(BaseShader*, InitRenderStruct const&);
  virtual void FreeRender(BaseShader*);
  // Overrides must not change shared members without synchronisation; prepare such data in
  // InitRender instead.
  virtual Vector Output(BaseShader*, ChannelData*);  // many threads
  virtual Int32 GetRenderInfo(BaseShader*);
  virtual BaseShader* GetSubsurfaceShader(BaseShader*);               // null
  virtual Int32 GlMessageDummy(BaseShader*, Int32 type, void* data);  // never called
  virtual Bool InitGLImage(BaseShader*, BaseDocument*, BaseThread*, BaseBitmap*);
  virtual void DestroyGLImage(BaseShader*);
  virtual void InvalidateGLImage(BaseShader*);
  virtual Bool GetGLImageSize(BaseShader*, BaseDocument*, Int32 exponent, Bool exact, Int32* width, Int32* height);
};
