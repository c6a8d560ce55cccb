#pragma once

#include <atomic>
#include <memory>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/C4DThread.h"
#include "cinema/GlMaterial.h"

// The textures of a general material as its OpenGL program shows them: coarse at once, sharp when a thread has baked
// them. They hold colours as the document stores them.
namespace Kestal::Nubrix::OpenGL {

// Bits by which the program knows them, too.
enum GLTextureType : UInt32 {
  DiffuseTexture = 1,
  TranslucencyTexture = 2,
  ReflectionTexture = 4,
  GlossinessTexture = 8,
  BumpTexture = 16,
  DisplacementTexture = 32,
  AlphaTexture = 64
};

// One texture.
struct BitmapCache {
  struct FreeBitmap {
    void operator()(BaseBitmap* bitmap) const { BaseBitmap::Free(bitmap); }
  };
  std::unique_ptr<BaseBitmap, FreeBitmap> bitmap;
  UInt32 dirty = 0;  // the count of changes of the shader that it shows; 0: a sharp one has to follow
  UInt32 shown = 0;  // that count for what will do until then

  void tryAllocate();
  BitmapCache& operator=(BitmapCache&&) noexcept;  // leaves the other empty
};

// The textures of one material.
class MaterialTextureCache {
 public:
  BitmapCache& get(GLTextureType);
  void reallocateBitmapCaches(UInt32 types);  // those that have no bitmap get one
  void releaseBitmapCaches(UInt32 types);
  void clearDirtyFlags();                                // all are out of date
  void setDirtyFlags(GlSetUniformParametersMsg const&);  // all bitmaps show the material as it is now

 private:
  static constexpr int COUNT = 7;
  BitmapCache mSlots[COUNT];
};

Int32 getShaderParameter(GLTextureType);
BaseShader* getBaseShader(Int32 parameter, BaseDocument*, BaseContainer const*);  // null: none is linked
UInt32 getChangeCount(BaseShader const&);                                         // of it and what lies below; never 0
bool isTextureDirty(BitmapCache const&, GlSetUniformParametersMsg const&, Int32 parameter, BaseContainer const*);
Int32 getGlslVersion();  // of the host's OpenGL, 0: none. Main thread
// False: no shader or memory, or the thread was asked to break.
bool bakeBitMap(int width, int height, BaseShader*, BaseDocument*, BaseBitmap&, BaseThread* = nullptr);

// Bakes textures of a copy of one material. All calls come from the thread that draws views.
class TextureBakingThread final : public C4DThread {
 public:
  static constexpr UInt32 allTextures = 127, allTexturesButDiffuseAndAlpha = 62;

  ~TextureBakingThread() override;
  // False: it is still at work, or finished textures wait to be fetched.
  bool tryStart(GlSetUniformParametersMsg const&, BaseMaterial const&, UInt32 types);
  bool tryGetTexture(GLTextureType, BitmapCache& target);  // false: none is finished
  void deallocateAllTextures();                            // those that nobody fetched

 private:
  void Main() override;
  void bakeTextures();
  char const* GetThreadName() override { return "NUBRIX::EXTENDED_OPENGL::TEXTUREBAKING"; }
  bool prepareBakingDocument(GlSetUniformParametersMsg const&, BaseMaterial const&);

  BaseDocument* mDocument = nullptr;  // with the copy, during a run
  BaseMaterial* mMaterial = nullptr;
  int mSize = 0;
  UInt32 mRequested = 0;
  MaterialTextureCache mBaked;  // a texture is the thread's until its bit is set below
  std::atomic<UInt32> mFinished = 0;
  std::atomic<bool> mIsBaking = false;
};

}
