#pragma once

#include "cinema/BaseDocument.h"
#include "dataobjects/RenderElementParams.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"
#include "nubrix/Forward.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

struct PictureLook;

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
  // Main thread. What was edited or undone in the user's document since it was read last comes into the settings.
  // False: nothing.
  bool followDocument(BaseDocument const&, SynchronizedSettings&);
  // Main thread. A picture from the history is shown: its passes are those of the document that have their names.
  void attach(BaseDocument const&, Stack<String> const& lights);
  // Gives the document a whole mix. Answers the names of passes that it does not have.
  static Stack<String> give(BaseDocument&, PictureLook const&, UndoHandle&);
  bool isAsInDocument(BaseDocument const&, ISettings const&) const;
  // Whose values an edit changes; empty: it does not concern the mix.
  static Stack<int> findEditedGroups(SynchronizedSettings::Edit const&);
  // Gives the lights of one render element themselves this colour and intensity, in the user's document. False: none
  // of them can be changed so. All other lights together cannot.
  bool bake(RenderSession&, RenderElementParams::LightSelect const&, Rgb const& color, float intensity);

 private:
  struct Group {  // of lights, as a node has it
    explicit Group(BaseList2D&);
    bool operator==(Group const&) const = default;
    bool isOn;
    float intensity;
    Rgb color;
  };
  struct Rendered {
    Stack<GeMarker> passes;
    // Of each pass, and of all other lights, when the document was read last. Empty: that was a copy which says
    // something else than the document itself.
    Stack<Group> read;
  };
  static void show(Stack<Group> const&, SynchronizedSettings&);
  static void save(BaseDocument&, Stack<GeMarker> const& passes, SynchronizedSettings::Edit const&, UndoHandle&);
  static Stack<Group> read(BaseDocument const&, Rendered const&);  // empty: there is no list of passes
  BaseList2D* findPass(BaseDocument&, RenderSession&, RenderElementParams::LightSelect const&);  // null: it is gone

  mutable Guarded<Optional<Rendered>> mRendered;  // none before a render
};

}
