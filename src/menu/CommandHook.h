#pragma once

#include "cinema/Forward.h"
#include "cinema/Types.h"
#include "foundation/AutoPtr.h"
#include "kestal/Base.h"

namespace Kestal::Nubrix {

// Takes over a command of the host: from its activation on, whoever calls the command reaches `execute`. Its end gives
// the command back. Main thread.
class CommandHook : public Noncopyable {
 public:
  enum class ActiveCondition : int { Bound = 1, FirstRender = 2 };

  explicit CommandHook(Int32 commandId);
  virtual ~CommandHook();
  virtual Bool execute(BaseDocument*, GeDialog*) = 0;
  virtual Int32 getState(BaseDocument*, GeDialog*);  // the host's own

  Bool initialize();  // finds the host's command; false: there is none
  void activateHook();
  void deactivateHook();
  Bool executeOriginal(BaseDocument*, GeDialog*);  // false: not active

  // All hooks of the process
  static void registerCommandHook(ActiveCondition, AutoPtr<CommandHook>);
  static Bool initializeHooks();  // and activates those of the condition Bound; false: a command is missing
  static void activateHooks(ActiveCondition);
  static void deactivateHooks(ActiveCondition);
  static Bool callOriginalCommand(Int32 id,
                                  BaseDocument* = nullptr);  // what the host itself does; null: the active one
  static void releaseHooks();

 private:
  struct Takeover;

  Int32 const mCommandId;
  AutoPtr<Takeover> mTakeover;  // null while the host's command is unknown
};

}
