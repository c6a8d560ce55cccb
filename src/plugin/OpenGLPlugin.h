#pragma once

#include "utils/GLMaterialDescription.h"
#include "utils/TextureBakingThread.h"

// Shows one general material in the views of R20 and R21 hosts, which let materials bring OpenGL programs. Only the
// thread that draws views uses it.
namespace Kestal::Nubrix::OpenGL {

class OpenGLPlugin {
 public:
  // Whether this is such a host, its user wants programs, and the material has one.
  static bool isWanted(BaseMaterial&);
  Int32 GlMessage(BaseMaterial&, Int32 type, void* data);  // as MaterialData::GlMessage

 private:
  enum Answer : Int32 { Unknown = 0, Done = 1 };
  Answer getIdentity(GlGetIdentity&);
  Answer addProgramCode(GlAddProgramCodeMsg&);
  Answer setHandlesForUniforms(GlInitDescriptionMsg&);
  Answer setUniforms(GlSetUniformParametersMsg&, BaseMaterial&);
  void changeMode(bool isEnhanced);
  void setDiffuseProperties(GlSetUniformParametersMsg&, BaseContainer const&);
  void setReflectanceProperties(GlSetUniformParametersMsg&, BaseContainer const&);
  void setAlphaProperties(GlSetUniformParametersMsg&, BaseContainer const&);
  void dropTexture(GLTextureType);
  void updateTexture(GlSetUniformParametersMsg const&, BaseContainer const&, GLTextureType, GlAttribute const& uniform);
  UInt32 checkDirtyTextures(GlSetUniformParametersMsg const&, BaseContainer const&);
  template<class Message> void enterProgram(Message&);

  static constexpr Int32 IDENTITY_SIZE = 4;  // bytes of the program's identity that are this material's
  UInt32 mTextureFlags = 0;                  // the textures in use, by GLTextureType
  bool mIsEnhanced = false;                  // the view's mode
  MaterialTextureCache mTextures;
  UInt32 mLastMaterialDirty = 0;
  TextureBakingThread mBakingThread;
  GLMaterialDescription* mDescription = nullptr;  // of the program in use; the host's
};

}
