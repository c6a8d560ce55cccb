/*
 * Keeps clean-up work until its phase ends and runs it newest first.
 */
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix {

void PluginRegister::registerFinalizer(Function<void()> function, PluginFinalizerPhase phase) {
  mFinalizers.push_back({phase, std::move(function)});
}

void PluginRegister::registerDescription(int id, char const* name) {
  if (!RegisterDescription(id, name)) noteFailure(id);
}

// Those of later phases wait.
void PluginRegister::runFinalizers(PluginFinalizerPhase last) {
  for (int i = mFinalizers.size(); i-- > 0;) {
    if (mFinalizers[i].first > last) continue;
    // The entry is emptied before the call, so a later run that passes it again finds nothing to
    // call.
    if (Function<void()> const finalizer = std::exchange(mFinalizers[i].second, {})) finalizer();
  }
  if (last == PluginFinalizerPhase::PluginEnd) mFinalizers = {};
}

}
