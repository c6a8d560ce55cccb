#pragma once

#include "foundation/FlatSet.h"
#include "foundation/Function.h"
#include "foundation/Stack.h"
#include "kestal/Base.h"
#include "plugin/BasePlugin.h"

namespace Kestal::Nubrix {

enum class PluginFinalizerPhase : int { ActivityEnd = 0, PluginEnd = 1 };

// What the plug-in brings to the host, and what is to be done when it ends. Main thread.
class PluginRegister : public Noncopyable {
 public:
  // Those of a phase run newest first, each once.
  void registerFinalizer(Function<void()>, PluginFinalizerPhase);
  void registerDescription(int id, char const* name);
  template<class T> void registerNubrixPlugin() {
    if (!T::registerPlugin()) noteFailure(Detail::PluginIdGetter<T>::value);
    registerFinalizer(Function<void()>(&T::unregisterPlugin), PluginFinalizerPhase::PluginEnd);
  }

 protected:
  void noteFailure(int id) { mFailedIds.insert(std::move(id)); }
  void runFinalizers(PluginFinalizerPhase last);

  FlatSet<int> mFailedIds;

 private:
  Stack<std::pair<PluginFinalizerPhase, Function<void()>>> mFinalizers;
};
PluginRegister& getPluginRegister();  // the base of the one `NubrixPlugin`

// Registers the node of one type (PluginIds.h). Each is defined in the source of its node.
template<Int32 type> void registerNode();

}
