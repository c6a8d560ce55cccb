#pragma once

#include <atomic>

#include "cinema/BaseContainer.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTime.h"
#include "foundation/Guarded.h"
#include "renderer/newir/RenderedCopy.h"

namespace Kestal::Nubrix {

class MaterialPool;

// Carries edits of the render settings, of the shaders in them, of the time, and of the selection when it masks the
// render, into the rendered copy. The main thread looks and keeps copies of what it found; the render thread applies
// the newest ones. Settings that the render does not follow wait for the next render.
class SettingsChanges {
 public:
  using Interrupt = Function<void()>;  // stops the core, so that the copy may be edited

  // Main thread, under the check lock of the interactive handler
  void rememberDocument(BaseDocument& user);  // as it is copied; then every look goes on from the one before
  void checkDocumentUpdates(BaseDocument& user);
  void reset();  // the render has ended

  // Render thread
  bool isChanged() const { return mIsChanged; }  // any thread
  void applyUpdates(RenderedCopy&, RenderSession&, Interrupt const&);
  void applyMask(RenderedCopy const&, RenderSession&);  // after the scene was brought up to date: it names its objects

 private:
  struct ModifiedShader {
    BaseShader* shader;  // the user's; a key
    NodePtr<BaseShader> copy;
    IrLinkTranslator::Branches branches;
  };
  struct Found {
    BaseContainer settings;         // of the renderer's node
    Stack<ModifiedShader> shaders;  // all top-level ones, when any has changed; they wait until they are applied
    bool shadersChanged = false;
    BaseTime time;
    Stack<BaseObject*> selection;  // keys, sorted
    bool selectionChanged = false;
  };

  void applyShaders(Stack<ModifiedShader>&&, BaseVideoPost& renderer, RenderedCopy&, MaterialPool&);

  // Of the last look; the check lock guards them
  uint32_t mDirtySum = 0, mShaderDirty = 0;
  RenderData const* mRenderData = nullptr;  // a key

  Guarded<Found> mFound;
  std::atomic<bool> mIsChanged{false};
  bool mHasMask = false;  // render thread
};

}
