#pragma once

#include <atomic>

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
// intensity and their colour. The values stand in the nodes of these render passes, those of all other lights in the
// node of the pass list. The core has a list of each, with an entry for each pass that is rendered and a last one.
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
  void attach(BaseDocument const&, PictureLook const&);
  // Gives the document a whole mix. Answers the names of passes that it does not have.
  static Stack<String> give(BaseDocument&, PictureLook const&, UndoHandle&);
  bool isAsInDocument(BaseDocument const&, ISettings const&) const;
  // Whose values an edit changes; empty: it does not concern the mix.
  static Stack<int> findEditedGroups(SynchronizedSettings::Edit const&);
  // Any thread: from now on the picture shows the lights that the user's document has now.
  void lightsWereRead() { mHasNewLights = true; }
  // Gives the lights of one render element themselves this colour and intensity, in the user's document. The picture
  // keeps its mix, since its lights are those of before. False: none of them can be changed so. All other lights
  // together cannot.
  bool bake(RenderSession&, RenderElementParams::LightSelect const&, Rgb const& color, float intensity);

 private:
  struct Baked {  // what the lights of a pass were given in the document, all in all
    Baked() = default;
    explicit Baked(BaseList2D& pass);
    Baked since(Baked const& former) const;
    double intensity = 1;
    Vector color{1, 1, 1};
  };
  struct Group {  // of lights, as the picture shows it
    Group(BaseList2D& node, Baked const& inPicture);
    bool operator==(Group const&) const = default;
    bool isOn;
    float intensity;
    Rgb color;
  };
  struct Rendered {
    Stack<GeMarker> passes;
    Stack<Baked> baked;  // of each pass, when its lights were rendered
    // Of each pass, and of all other lights, when the document was read last. Empty: that was a copy which says
    // something else than the document itself.
    Stack<Group> read;
  };
  static void show(Stack<Group> const&, SynchronizedSettings&);
  static void noteBaked(BaseDocument const&, Rendered&);
  // Of the picture that has the look; what nobody noted is as in the document.
  static Rendered findRendered(BaseDocument const&, PictureLook const&);
  static void keepBaked(Rendered const&, SynchronizedSettings&);  // for pictures in the history
  // `baked` in the picture whose mix is saved; empty: as in the document
  static void save(BaseDocument&, Stack<GeMarker> const& passes, Stack<Baked> const& baked,
                   SynchronizedSettings::Edit const&, UndoHandle&);
  static Stack<Group> read(BaseDocument const&, Rendered const&);  // empty: there is no list of passes
  // Its place among those of the picture
  static Optional<int> findPass(RenderSession&, Rendered const&, RenderElementParams::LightSelect const&);

  mutable Guarded<Optional<Rendered>> mRendered;  // none before a render
  std::atomic<bool> mHasNewLights{false};
};

}
