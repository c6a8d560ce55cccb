/*
 * Shows a material in the host's views by answering the host's OpenGL messages: it reserves its
 * part of the program's identity, declares uniforms, adds fragment code, looks up handles and
 * sends values. All of these but the identity first pick up the description that the host holds
 * for the program, since names and handles live there. Values go out channel by channel, and a
 * channel that shows a texture sets its bit in the shared texture flags. Those bits then decide
 * which textures the baking thread is asked for, while a coarse picture stands in.
 */
#include "plugin/OpenGLPlugin.h"

#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/Console.h"
#include "gui/GlobalPreferences.h"
#include "materials/NubrixMaterialParameters.h"
#include "plugin/HostVersion.h"
#include "plugin/PluginIds.h"
#include "utils/ShaderLoader.h"

namespace Kestal::Nubrix::OpenGL {

using namespace GeneralMaterial;

namespace {

// The host allocates and frees descriptions with its programs.
void* allocateGLDescription() { return new GLMaterialDescription; }
// Goes back to the real type first, as deleting through a void pointer is undefined.
void deleteGLDescription(void* description) { delete static_cast<GLMaterialDescription*>(description); }
Bool read(GlReadDescriptionData* data, void* description) {
  return static_cast<GLMaterialDescription*>(description)->read(*data);
}
Bool write(GlWriteDescriptionData* data, void const* description) {
  return static_cast<GLMaterialDescription const*>(description)->write(*data);
}

Int32 printError(::String const& text) {
  GePrint(text);
  return 0;
}

// The last part multiplies the colour and its texture, after these have become linear.
void setColor(GlProgramFactory& factory, GlAttribute const& uniform, ::Vector const& color, Float level = 1) {
  Float32 const parts[] = {Float32(color.x), Float32(color.y), Float32(color.z), Float32(level)};
  factory.SetParameterReal4(uniform.handle, parts);
}

// How a colour is mixed with its texture.
void setMixing(GlProgramFactory& factory, auto const& uniforms, BaseContainer const& c, ColorChannel const& channel) {
  factory.SetParameterUint(uniforms.mixMode.handle, c.GetInt32(channel.mode));
  factory.SetParameterReal(uniforms.mixValue.handle, Float32(c.GetFloat(channel.amount)));
}

}

bool OpenGLPlugin::isWanted(BaseMaterial& material) {
  constexpr int LAST_WITH_PROGRAMS = 21, OLDEST_GLSL = 300;  // asking for the latter starts OpenGL
  // The order matters: release 22, or a material of another type, ends the chain before the GLSL
  // version is asked for.
  return getHostVersion().getRelease() <= LAST_WITH_PROGRAMS && material.IsInstanceOf(MaterialType::General) &&
         GlobalPreferences::isEnhancedViewportOn() && getGlslVersion() >= OLDEST_GLSL;
}

// --- Messages

// What the message says is about this material's part of the program.
template<class Message> void OpenGLPlugin::enterProgram(Message& message) {
  // The offset moves on by the same IDENTITY_SIZE that getIdentity reserves: 8 becomes 12. The
  // index goes up before the lookup, because the description is kept under the new one. This must
  // run once per message, since a second call would step on to the next part.
  message.identityOffset += IDENTITY_SIZE;
  ++message.objectIndex;
  mDescription = static_cast<GLMaterialDescription*>(message.factory->GetDescriptionData(
      message.objectIndex, 0, &allocateGLDescription, &deleteGLDescription, &read, &write));
}

Int32 OpenGLPlugin::GlMessage(BaseMaterial& material, Int32 type, void* data) {
  switch (type) {
    // The identity needs no description, so this is the one handled case that leaves mDescription
    // as it was.
    case GL_GET_IDENTITY:
      return getIdentity(*static_cast<GlGetIdentity*>(data));
    case GL_ADD_UNIFORMS: {
      auto& message = *static_cast<GlAddUniformParametersMsg*>(data);
      enterProgram(message);
      mDescription->setUniformParameters(*message.factory);
      return Done;
    }
    case GL_ADD_CODE:
      enterProgram(*static_cast<GlAddProgramCodeMsg*>(data));
      return addProgramCode(*static_cast<GlAddProgramCodeMsg*>(data));
    case GL_INIT_DESCRIPTION:
      enterProgram(*static_cast<GlInitDescriptionMsg*>(data));
      return setHandlesForUniforms(*static_cast<GlInitDescriptionMsg*>(data));
    case GL_SET_UNIFORMS:
      enterProgram(*static_cast<GlSetUniformParametersMsg*>(data));
      return setUniforms(*static_cast<GlSetUniformParametersMsg*>(data), material);
  }
  return Unknown;
}

OpenGLPlugin::Answer OpenGLPlugin::getIdentity(GlGetIdentity& message) {
  constexpr UInt32 NEEDS = 0x10000037;
  GlProgramFactory::_IncreaseBufferSize(&message, IDENTITY_SIZE, __LINE__, __FILE__);
  message.used = true;
  // Adds to the flags, so that those set already stay.
  message.flags |= NEEDS;
  return Done;
}

OpenGLPlugin::Answer OpenGLPlugin::addProgramCode(GlAddProgramCodeMsg& message) {
  // Both sources are joined before the tokens are replaced, so one pass serves both and they can
  // share uniforms.
  ShaderLoader program("Defaultinit.fs");
  program += ShaderLoader("DefaultLoop.fs");

  // These bind by position, not by name, so the list must follow the order of the members in
  // GLMaterialDescription.
  auto const& [diffuse, translucency, reflectance, alpha, flags] = *mDescription;
  program.replaceTokens({{"_DIFFUSE_TEXTURE__", diffuse.texture.name},
                         {"_DIFFUSE_COLOR__", diffuse.color.name},
                         {"_DIFFUSE_MIX_MODE__", diffuse.mixMode.name},
                         {"_DIFFUSE_MIX_VALUE__", diffuse.mixValue.name},
                         {"_DIFFUSE_BRIGHTNESS__", diffuse.level.name},
                         {"_REFLECTANCE_COLOR__", reflectance.color.name},
                         {"_REFLECTANCE_TEXTURE__", reflectance.texture.name},
                         {"_REFLECTANCE_MIX_MODE__", reflectance.mixMode.name},
                         {"_REFLECTANCE_MIX_VALUE__", reflectance.mixValue.name},
                         {"_REFLECTANCE_GLOSSINESS__", reflectance.glossiness.name},
                         {"_REFLECTANCE_GLOSSINESS_TEXTURE__", reflectance.glossinessTexture.name},
                         {"_TRANSLUCENCY_COLOR_LEVEL__", translucency.texture.name},
                         {"_ALPHA_LEVEL__", alpha.level.name},
                         {"_ALPHA_COLOR__", alpha.color.name},
                         {"_ALPHA_MIX_MODE__", alpha.mixMode.name},
                         {"_ALPHA_MIX_VALUE__", alpha.mixValue.name},
                         {"_ALPHA_TEXTURE__", alpha.texture.name},
                         {"_BUMPMAP_TEXTURE__", ""},  // views show no bumps
                         {"_TEXTURE_FLAG__", flags.texture.name},
                         {"_PROGRAM_FLAG__", flags.program.name}});
  message.factory->StartLightLoop();
  message.factory->AddLine(GlProgramType::Fragment, ::String(program.getString().c_str()));
  return Done;
}

OpenGLPlugin::Answer OpenGLPlugin::setHandlesForUniforms(GlInitDescriptionMsg& message) {
  message.factory->AddErrorHandler(&printError);
  // Fills in the handles that setUniforms later sends its values to.
  mDescription->setHandles(*message.factory);
  return Done;
}

// --- Values

OpenGLPlugin::Answer OpenGLPlugin::setUniforms(GlSetUniformParametersMsg& message, BaseMaterial& material) {
  constexpr Int32 ENHANCED_VIEW = 1068;
  GeData isEnhanced;
  // Must come before the channels, which ask for mIsEnhanced. No view, or a view that does not
  // give this parameter, counts as the plain mode.
  changeMode(message.view && message.view->GetParameterData(ENHANCED_VIEW, isEnhanced) && isEnhanced.GetInt32() != 0);

  BaseContainer const& c = *material.GetDataInstance();
  // Starts from zero at each call, since the channels only add bits: this is how a texture that
  // was removed loses its bit.
  mTextureFlags = 0;
  setDiffuseProperties(message, c);
  setReflectanceProperties(message, c);
  setAlphaProperties(message, c);

  // Textures that are out of date follow from the thread.
  if (UInt32 const dirty = material.GetDirty(Dirty::Data); mLastMaterialDirty != dirty) {
    mTextures.clearDirtyFlags();
    mLastMaterialDirty = dirty;
  }
  // Runs after the three channels, whose bits tell which textures to check. Nothing waits for the
  // thread here: textures that are still out of date at the next call are asked for again.
  if (UInt32 const dirty = checkDirtyTextures(message, c)) mBakingThread.tryStart(message, material, dirty);
  if (!mIsEnhanced) mBakingThread.deallocateAllTextures();

  message.factory->SetParameterUint(mDescription->flags.texture.handle, mTextureFlags);
  message.factory->SetParameterUint(mDescription->flags.program.handle, mIsEnhanced);
  return Done;
}

void OpenGLPlugin::changeMode(bool isEnhanced) {
  if (isEnhanced == mIsEnhanced) return;
  mIsEnhanced = isEnhanced;
  // Diffuse and alpha textures are left alone in both directions, as the plain mode shows them
  // too.
  if (isEnhanced) return mTextures.reallocateBitmapCaches(TextureBakingThread::allTexturesButDiffuseAndAlpha);
  mTextures.releaseBitmapCaches(TextureBakingThread::allTexturesButDiffuseAndAlpha);
  mBakingThread.End(true);
}

void OpenGLPlugin::setDiffuseProperties(GlSetUniformParametersMsg& message, BaseContainer const& c) {
  DiffuseData const& uniforms = mDescription->diffuse;
  if (!c.GetBool(DiffuseOn)) {
    dropTexture(DiffuseTexture);
    return setColor(*message.factory, uniforms.color, {});
  }
  setColor(*message.factory, uniforms.color, c.GetVector(Diffuse.color), c.GetFloat(Diffuse.level));
  setMixing(*message.factory, uniforms, c, Diffuse);
  updateTexture(message, c, DiffuseTexture, uniforms.texture);
}

// Only the enhanced mode shows reflections.
void OpenGLPlugin::setReflectanceProperties(GlSetUniformParametersMsg& message, BaseContainer const& c) {
  ReflectanceData const& uniforms = mDescription->reflectance;
  // The plain mode counts as off: both textures are dropped, and black and a glossiness of 0
  // replace the values of an earlier draw.
  if (!mIsEnhanced || !c.GetBool(ReflectionOn)) {
    dropTexture(ReflectionTexture);
    dropTexture(GlossinessTexture);
    setColor(*message.factory, uniforms.color, {});
    return message.factory->SetParameterReal(uniforms.glossiness.handle, 0);
  }
  setColor(*message.factory, uniforms.color, c.GetVector(Reflection.color), c.GetFloat(Reflection.level));
  setMixing(*message.factory, uniforms, c, Reflection);
  updateTexture(message, c, ReflectionTexture, uniforms.texture);
  message.factory->SetParameterReal(uniforms.glossiness.handle, Float32(c.GetFloat(ReflectionGlossiness.value)));
  updateTexture(message, c, GlossinessTexture, uniforms.glossinessTexture);
}

void OpenGLPlugin::setAlphaProperties(GlSetUniformParametersMsg& message, BaseContainer const& c) {
  AlphaData const& uniforms = mDescription->alpha;
  // Off means opaque here, not black: a white colour and a level of 1.
  if (!c.GetBool(OpacityOn)) {
    dropTexture(AlphaTexture);
    setColor(*message.factory, uniforms.color, {1, 1, 1});
    return message.factory->SetParameterReal(uniforms.level.handle, 1);
  }
  // The colour goes without a level, as that has a uniform of its own. A level of 0.4 reaches both
  // this uniform and the host, through message.alpha.
  setColor(*message.factory, uniforms.color, c.GetVector(Opacity.color));
  message.alpha = c.GetFloat(Opacity.level);
  message.factory->SetParameterReal(uniforms.level.handle, Float32(message.alpha));
  setMixing(*message.factory, uniforms, c, Opacity);
  updateTexture(message, c, AlphaTexture, uniforms.texture);
}

// --- Textures

// Whatever is finished must be fetched before the thread bakes again.
void OpenGLPlugin::dropTexture(GLTextureType type) {
  BitmapCache& slot = mTextures.get(type);
  mBakingThread.tryGetTexture(type, slot);
  // Zeroed counts make the slot look unseen: when the channel is on again, a shader with change
  // count 7 differs from both, and a coarse picture is baked anew unless the thread has a sharp
  // one.
  slot.dirty = slot.shown = 0;
}

// An edited texture is coarse at once; the sharp one takes its place when it shows the latest edit.
void OpenGLPlugin::updateTexture(GlSetUniformParametersMsg const& message, BaseContainer const& c, GLTextureType type,
                                 GlAttribute const& uniform) {
  constexpr int COARSE = 32;
  BaseShader* const shader = getBaseShader(getShaderParameter(type), message.document, &c);
  if (!shader) return dropTexture(type);
  BitmapCache& slot = mTextures.get(type);
  // Of the slot's counts, dirty belongs to the sharp picture and shown to the coarse one. Say the
  // shader went from 5 to 7: if the thread has nothing for 7 yet, a coarse picture is baked, which
  // leaves 0 and 7. The next call asks the thread again but bakes nothing coarse, as shown is 7
  // already. Once dirty is 7 too, even the asking stops.
  UInt32 const changes = getChangeCount(*shader);
  if (slot.dirty != changes) mBakingThread.tryGetTexture(type, slot);
  if (slot.dirty != changes && slot.shown != changes) {
    slot.tryAllocate();
    if (slot.bitmap) bakeBitMap(COARSE, COARSE, shader, message.document, *slot.bitmap);
    slot.dirty = 0;
    slot.shown = changes;
  }
  message.factory->SetParameterTexture2D(uniform.handle, slot.bitmap.get(), 0, DRAW_ALPHA::Image);
  mTextureFlags |= type;
}

// Textures of channels that are off would be out of date for ever.
UInt32 OpenGLPlugin::checkDirtyTextures(GlSetUniformParametersMsg const& message, BaseContainer const& c) {
  // Becomes a mask for the thread, with one bit for each texture to bake; 0 starts nothing.
  UInt32 dirty = 0;
  for (GLTextureType const type : {DiffuseTexture, ReflectionTexture, GlossinessTexture, AlphaTexture})
    if ((mTextureFlags & type) && isTextureDirty(mTextures.get(type), message, getShaderParameter(type), &c))
      dirty |= type;
  return dirty;
}

}
