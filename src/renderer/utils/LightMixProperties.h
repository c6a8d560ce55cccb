#pragma once

#include "cinema/BaseDocument.h"
#include "dataobjects/RenderElementParams.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"
#include "nubrix/Forward.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// The light mix of a render: for the lights of each light-select pass, and for all others, whether they are on, their
// intensity and their colour. The values stand in the nodes of the passes, those of all other lights in the node of the
// pass list. The core has a list of each, with an entry for each pass that is rendered and a last one.
class LightMixProperties : public Noncopyable {
 public:
  // Reads the values of the document that is rendered, on the video-post thread.
  void initialize(BaseDocument&, SynchronizedSettings&);
  void finalize();
  // Writes what the frame-buffer window changes into the user's document, on the main thread.
  void saveToMultipass(Stack<SynchronizedSettings::Edit> const&, UndoHandle&);
  // Gives the lights of one render element themselves this colour and intensity, in the user's document. False: none
  // of them can be changed so. All other lights together cannot.
  bool bake(RenderSession&, RenderElementParams::LightSelect const&, Rgb const& color, float intensity);

 private:
  void saveToMultipass(SynchronizedSettings::Edit const&, UndoHandle&);
  BaseList2D* findPass(BaseDocument&, RenderSession&, RenderElementParams::LightSelect const&);  // null: it is gone

  Guarded<Optional<Stack<GeMarker>>> mPasses;  // those that are rendered; none before a render
};

}
