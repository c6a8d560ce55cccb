/*
 * Declares the calls a material answers: setting up and freeing a render, shading, and drawing in
 * the editor. None of them is pure, so a subclass overrides just those it needs.
 */
#pragma once

#include "cinema/NodeData.h"

class MaterialData : public NodeData {
 public:
  // The order of the virtual methods sets their vtable slots, so moving one breaks code built
  // against the old order.
  virtual Int32 Draw(BaseMaterial*, BaseDraw*, BaseDrawHelp*);
  virtual Int32 GetRenderInfo(BaseMaterial*);
  virtual Int32 InitRender(BaseMaterial*, InitRenderStruct const&);
  virtual void FreeRender(BaseMaterial*);
  virtual void InitCalculation(BaseMaterial*, VolumeData*);
  virtual void Displace(BaseMaterial*, VolumeData*);
  virtual void ChangeNormal(BaseMaterial*, VolumeData*);
  virtual void CalcSurface(BaseMaterial*, VolumeData*);
  virtual void CalcTransparency(BaseMaterial*, VolumeData*);
  virtual void CalcAlpha(BaseMaterial*, VolumeData*);
  virtual void CalcVolumetric(BaseMaterial*, VolumeData*);
  virtual Bool InitGLImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, Int32 colourSpace, Bool linear);
  virtual Int32 GlMessage(BaseMaterial*, Int32 type, void* data);  // called by R20 and R21 hosts only; 0 = not handled
  virtual Bool HasEditorTransparency(BaseMaterial*);
};
