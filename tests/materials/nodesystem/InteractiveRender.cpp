// The node editor beside an interactive render.
#include <array>
#include <functional>

#include "kestal/Memory.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "menu/CommandIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/InteractiveHandler.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

// The fixture runs an interactive render beside the editor. A test makes one edit at a time, lets
// finishPicture() wait until the render has caught up, and compares the number of interruptions
// with an earlier one. isGreen() then tells from the pixels whether a connection has reached the
// picture.
class InteractiveRender : public NodeEditorWindow {
 protected:
  using Interface = GlobalRenderInterface;

  // Rendering is cancelled with Wait before the base class takes down what it set up, so the
  // render does not run on into that.
  void TearDown() override {
    EXPECT_TRUE(Interface::cancelRendering(Interface::StopFlag::Wait));
    NodeEditorWindow::TearDown();
  }

  // Until the picture shows the document as it is now. Answers how often the core was interrupted so far.
  int finishPicture() {
    // Without settling first, the condition below could still hold for the picture from before the
    // edit.
    settle();
    auto const session = Interface::getSession();
    constexpr int LONGEST_MS = 60000;
    // Both halves are needed: the handler may have taken in the last change while a frame is still
    // being rendered. After 60 seconds the expectation fails, but the count is returned all the
    // same.
    EXPECT_TRUE(host->PumpUntil(
        [&] { return session->interactiveHandler.isUpToDate() && !session->frameData.rendering; }, LONGEST_MS));
    return session->frameData.epoch;
  }
  // One small block decides. Green must exceed 0.5 while red stays below 0.1, so a white or grey
  // picture fails on red, and a block without pixels counts as not green.
  bool isGreen() const {
    constexpr int PICTURE = -1, AS_RENDERED = ReadFlag::Weighted | ReadFlag::Denoised | ReadFlag::Alpha;
    auto const block =
        Interface::getSession()->core->getFrameBuffer().readRegion(PICTURE, AS_RENDERED, {{8, 8}, {9, 9}});
    bool const isGreen = block.pixels && block.pixels[1] > 0.5f && block.pixels[0] < 0.1f;
    // The answer is worked out before this, as the pixels are gone afterwards.
    Kestal::kestalFree(block.pixels);
    return isGreen;
  }
};

}

// The number of interruptions after the first finished picture is the baseline. Edits that concern
// only the look of the graph must leave it there, and connecting the green shader to the emission
// must raise it.
TEST_F(InteractiveRender, OnlyConnectionsInterruptIt) {
  open(R"({ "cinema": 1, "camera": "cam",
    "objects": [{ "type": 5103, "id": "cam" }, { "type": 5105, "tags": [{ "type": 5616, "material": "glow" }] }],
    "materials": [{ "type": 1032100, "id": "glow", "params": { "4101": false, "4105": true, "4701": [1, 1, 1] } }],
    "render": [{ "active": true, "params": { "5300": 1030480, "5008": 16, "5009": 16 },
                 "videoPosts": [{ "type": 1030480, "params": { "2501": 4, "2166": 4 } }] }] })");
  BaseShader* const green = addShader(NodeType::ColourShader);
  green->SetParameter(DescID(1000), GeData(::Vector(0, 1, 0)));
  Node* const source = drop(*green, 200, 300);
  Node* const target = drop(*document->GetFirstMaterial(), 700, 300);
  ASSERT_TRUE(source && target);
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  // Taken when the first picture is done, so that interruptions while starting are not blamed on
  // the edits.
  int const interruptions = finishPicture();
  EXPECT_FALSE(isGreen());

  struct Edit {
    char const* name;
    std::function<void()> make;
  };
  // A point in the title bar, 0.6 units right of and 0.79 below the upper left corner of the node,
  // turned into pixels. It fits only as long as neither the node nor the view has moved, so only
  // the first edit uses it.
  Kestal::Vector2 const title =
      getView()->getViewPlacement().toPixels(target->getOuterBoundingBox().min + Kestal::Vector2(0.6f, 0.79f));
  Spot const from{int(title.x), int(title.y)}, to{from.x + 60, from.y + 40};
  // The order counts: showing has an effect only after hiding, and unfolding only after folding.
  Edit const EDITS[] = {{"moved", [&] { drag(from, to); }},
                        {"folded", [&] { CallCommand(EditorCommand::FoldPorts); }},
                        {"without its preview", [&] { CallCommand(EditorCommand::HidePreview); }},
                        {"hidden", [&] { CallCommand(EditorCommand::Hide); }},
                        {"shown", [&] { CallCommand(EditorCommand::ShowHidden); }},
                        {"unfolded", [&] { CallCommand(EditorCommand::UnfoldAll); }},
                        {"arranged", [&] { CallCommand(EditorCommand::ArrangeAll); }},
                        {"in another part of the view", [&] { CallCommand(EditorCommand::FrameAll); }}};
  // Holds what the edits can change: place, height, visibility and the origin of the view. Each
  // edit must alter at least one of these values, or it would pass for harmless just because it
  // did nothing.
  auto const getLook = [&] {
    Box const box = target->getOuterBoundingBox();
    Kestal::Vector2 const origin = getView()->getViewPlacement().origin;
    return std::array{box.min.x, box.min.y, box.max.y, float(target->isShown()), origin.x};
  };
  for (Edit const& edit : EDITS) {
    SCOPED_TRACE(edit.name);
    auto const before = getLook();
    edit.make();
    EXPECT_NE(getLook(), before);
    EXPECT_EQ(finishPicture(), interruptions);
  }

  // This changes the material itself, so the render has to start over and the picture turns green.
  drag(getOutput(*source), getInput(*target, GeneralMaterial::Emission.texture));
  EXPECT_GT(finishPicture(), interruptions);
  EXPECT_TRUE(isGreen());
}
