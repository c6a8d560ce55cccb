#pragma once

#include "foundation/AutoPtr.h"
#include "kestal/Entity.h"
#include "kestal/Locks.h"

namespace Kestal::Nubrix {
// Base of the translated materials. Registered as abstract, yet createInstance gives a plain one; no group.
class IMaterialHandle : public Entity {
 public:
  static String const& CLASS_NAME;
  StringView getClassName() const override;
  EntityHolder<Entity> createInstance() const override;

 protected:                                // the renderer's
  Stack<CallbackLifetime> mSubscriptions;  // end with the handle
  mutable AutoPtr<Polymorphic> mCompiled;
  mutable void* mCompiledEpoch = nullptr;  // render for which it was compiled
  mutable SimpleLock mLock;                // guards the compilation
};
}
