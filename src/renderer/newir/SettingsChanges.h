#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTime.h"
#include "foundation/Optional.h"
#include "nubrix/Forward.h"
#include "renderer/newir/RenderedCopy.h"

namespace Kestal::Nubrix {

class MaterialPool;

// What one look at the render settings has found; empty members: nothing new.
struct SettingsEdit {
  struct CopiedShader {
    BaseShader* user;  // a key
    NodePtr<BaseShader> copy;
    IrLinkTranslator::Branches branches;
  };

  Optional<BaseContainer> settings;       // of the renderer's node
  Optional<Stack<CopiedShader>> shaders;  // all top-level ones of that node
  Optional<BaseTime> time;
  Optional<Stack<BaseObject*>> selection;  // keys, sorted

  bool empty() const { return !settings && !shaders && !time && !selection; }
};

// Carries edits of the render settings, of the shaders in them, of the time, and of the selection when it masks the
// render, into the rendered copy. Settings that the render does not follow wait for the next render.
class SettingsChanges {
 public:
  using Interrupt = Function<void()>;  // stops the core, so that the copy may be edited

  // Main thread, under the check lock of the interactive handler
  void rememberDocument(BaseDocument& user);  // as it is copied; then every look goes on from the one before
  // `linksMayDiffer`: nodes that the settings link to may have come back, which they do not count as a change.
  SettingsEdit findEdit(BaseDocument& user, bool linksMayDiffer);

  // Render thread
  void apply(SettingsEdit&&, RenderedCopy&, RenderSession&, Interrupt const&);
  void applyMask(RenderedCopy const&, RenderSession&);  // after the scene was brought up to date: it names its objects

 private:
  static void applyShaders(Stack<SettingsEdit::CopiedShader>&&, BaseVideoPost& renderer, RenderedCopy&, MaterialPool&);

  // Of the last look
  uint32_t mDirtySum = 0, mShaderDirty = 0;
  RenderData const* mRenderData = nullptr;  // a key
  BaseTime mTime;
  Stack<BaseObject*> mSelection;

  // Render thread
  Stack<BaseObject*> mMaskedBy;  // the selection that it has been told
  bool mHasMask = false;
};

}
