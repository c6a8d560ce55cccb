#pragma once

#include "cinema/BaseDocument.h"
#include "foundation/Stack.h"
#include "lights/LightChecks.h"
#include "nubrixui/LightMixSetup.h"

namespace Kestal::Nubrix {

// Makes the passes of a light mix from the lights of a document. A dialog asks it what there would be, and it looks
// each time, so that the user may edit the document meanwhile. Main thread.
class C4DLightMixSetup final : public ILightMixSetup {
 public:
  C4DLightMixSetup(BaseDocument&, GeListHead& passes);  // both outlive the set-up
  bool hasLightSelectElements() const override;
  int getNumLayers(GroupingMode, Flags<Options>) const override;
  int64_t getElementSize(Flags<Options>) const override;
  // In place of the light-select passes that there are; the user can undo it at once.
  void createElements(GroupingMode, Flags<Options>) override;

 private:
  Stack<BaseObject*> findGroups(GroupingMode, Flags<Options>) const;
  void createLightSelect(BaseObject& group, GroupingMode, Flags<Options>);

  GeListHead& mPasses;
  int64_t mImageBytes = 0;
  BaseDocument& mDocument;
};

}
