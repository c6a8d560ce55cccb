/*
 * Shows the picture of an interactive render in one of the host's views. Before the render,
 * prepare gives the copied document the view's camera and a scaled size, and notes how wide the
 * part is that the camera's angle spans. Later redraw, from any thread, puts a clone of the
 * running picture into a guarded global and posts a single task to the main thread. That task
 * makes the host draw the view, whereupon draw fits the picture to the view's safe frame. Both
 * ends share only file-level state, so draw relies on the width that the last prepare left.
 */
#include "renderer/InteractiveViewport.h"

#include <algorithm>
#include <atomic>

#include "cinema/BaseDocument.h"
#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "foundation/Guarded.h"
#include "kestal/MainThread.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/InteractiveHandler.h"
#include "utils/CustomTypes.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

namespace {

using Interface = GlobalRenderInterface;

// The host's bitmaps go back through its own Free, not through delete.
struct BitmapDeleter {
  void operator()(MultipassBitmap* bitmap) const { MultipassBitmap::Free(bitmap); }
};
using Picture = std::unique_ptr<MultipassBitmap, BitmapDeleter>;

std::atomic<Flags<InteractiveViewport::Option>> gOptions;
std::atomic<float> gDetail{0.5f};
BaseLink gLockedView;
int gSafeWidth = 1;  // of the rendered picture: the part that the camera's angle spans

// The picture as it was when the render last had something new. The render goes on drawing in its own.
Guarded<Picture> gPicture;
// The first says that a picture waits to be drawn, the second that a task is already queued, so
// that many redraws end in one.
std::atomic<bool> gIsPictureNew{false}, gIsLookPosted{false};

bool isRunning() { return Interface::isRunning(Interface::RenderingCheckFlag::InteractiveViewport); }

struct Frame {
  Int32 left = 0, top = 0, right = 0, bottom = 0;  // inclusive
  // Both edges count: left 0 and right 799 make 800 pixels.
  int getWidth() const { return right - left + 1; }
  int getHeight() const { return bottom - top + 1; }
};
Frame getFrame(BaseDraw const& view) {
  Frame frame;
  view.GetFrameScreen(&frame.left, &frame.top, &frame.right, &frame.bottom);
  return frame;
}
Frame getSafeFrame(BaseDraw const& view) {
  Frame frame;
  view.SafeFrameRect(&frame.left, &frame.top, &frame.right, &frame.bottom);
  return frame;
}

}

// --- options ---

Flags<InteractiveViewport::Option> InteractiveViewport::getOptions() { return gOptions; }

// The new options must be stored first, because getTarget reads them. Locking then stores the
// current view and unlocking clears the link; while the lock stays on, a change of SelectedView
// does not move the target.
void InteractiveViewport::setOptions(Flags<Option> options) {
  Flags<Option> const former = gOptions.exchange(options);
  if (former.has(Option::LockedView) != options.has(Option::LockedView)) getTarget(true);
}

float InteractiveViewport::getDetail() { return gDetail; }
void InteractiveViewport::setDetail(float detail) { gDetail = std::clamp(detail, 0.1f, 1.f); }

// --- view and camera ---

BaseDraw* InteractiveViewport::getTarget(bool refresh) {
  BaseDocument* const document = GetActiveDocument();
  if (!document) return nullptr;
  bool const isLocked = getOptions().has(Option::LockedView);
  BaseDraw* view = getOptions().has(Option::SelectedView) ? document->GetActiveView() : document->GetRenderBaseDraw();
  // With a refresh the locked view is chosen anew from the options, otherwise it comes from the
  // link.
  if (isLocked && !refresh) view = static_cast<BaseDraw*>(gLockedView.GetLink(document, NodeType::View));
  if (view && !view->IsOpenView(document)) view = nullptr;
  // A closed view has become null by now, so that a lock on it stores nothing.
  if (refresh) gLockedView.SetLink(isLocked ? view : nullptr);
  return view;
}

InteractiveViewport::FollowedCamera InteractiveViewport::getCamera() {
  BaseDocument* const document = GetActiveDocument();
  // Between renders the lock and the selected view play no part: the render view's camera counts.
  BaseDraw* const view = isRunning() ? getTarget(false) : document ? document->GetRenderBaseDraw() : nullptr;
  if (!view) return {};
  if (BaseObject* const camera = view->GetSceneCamera(document)) return {camera, false};
  return {view->GetEditorCamera(), true};
}

void InteractiveViewport::prepare(BaseDocument& user, BaseDraw& view, RenderSession& session, BaseDocument& copy,
                                  RenderData& ofCopy) {
  // The copy is rendered through its render view, whichever view shows the picture.
  BaseDraw& rendered = *copy.GetRenderBaseDraw();
  // A scene camera of the user's document must be swapped for its counterpart in the copy. Without
  // a record of one, the copy's view keeps the camera it has.
  if (BaseObject* const camera = view.GetSceneCamera(&user)) {
    auto const translated = session.interactiveHandler.accessCopy();
    auto const pair = translated->links.records.forward.find(camera);
    if (pair != translated->links.records.forward.end()) rendered.UseCamera(static_cast<BaseObject*>(pair->second));
  } else {
    // The editor camera belongs to the view, so its settings and its matrix are carried over, and
    // a null camera makes the copy's view use it.
    BaseObject *const editorCamera = view.GetEditorCamera(), *const target = rendered.GetEditorCamera();
    editorCamera->CopyTo(target, COPYFLAGS::NoAnimation, nullptr);
    target->SetMg(editorCamera->GetMg());
    rendered.UseCamera(nullptr);
  }

  // The picture fills the view, but the camera's angle spans what a final render would show.
  BaseContainer const settings = ofCopy.GetData();
  namespace Id = RenderSettingsParameter;
  // Taken from the settings before the picture's size replaces theirs below. Limits of 1 keep the
  // division valid.
  double const format =
      double(std::max(1, settings.GetInt32(Id::Width, 1))) / std::max(1, settings.GetInt32(Id::Height, 1));
  Frame const frame = getFrame(view);
  // A view of 1000 x 500 at detail 0.5 gives a picture of 500 x 250. For a final format of 1920 x
  // 1080 that is wider than 444.4, so the safe part is 444 x 250. A picture of 500 x 500 would be
  // narrower than the format and get 500 x 281.
  int const width = std::max(1, int(frame.getWidth() * gDetail)),
            height = std::max(1, int(frame.getHeight() * gDetail));
  bool const isWider = width > format * height;
  gSafeWidth = isWider ? std::max(1, int(format * height)) : width;
  rendered.SetRenderSafeFrame(gSafeWidth, isWider ? height : std::max(1, int(width / format)));

  ofCopy.SetParameter(DescID(Id::Multipass), GeData(0));
  // Alpha is rendered whatever the Alpha option says, since draw reads the option anew each time.
  ofCopy.SetParameter(DescID(Id::Alpha), GeData(1));
  ofCopy.SetParameter(DescID(Id::Width), GeData(width));
  ofCopy.SetParameter(DescID(Id::Height), GeData(height));
  if (ColorProfile const* const linear = ColorProfile::GetDefaultLinearRGB())
    ofCopy.SetParameter(DescID(Id::ColourProfile), GeData(CustomType::ColourProfile, *linear));
}

// --- the picture ---

void InteractiveViewport::redraw() {
  // Cloning happens before the lock is taken, and the former picture is freed when this function
  // returns, after the lock is gone. The flag follows the swap, so that whoever sees it finds the
  // new picture.
  Picture picture(Interface::cloneRunningPicture());
  gPicture.access()->swap(picture);
  gIsPictureNew = true;
  followTarget();
}

void InteractiveViewport::followTarget() {
  // A task that is still queued will see the newest state when it runs, so another is not needed.
  if (gIsLookPosted.exchange(true)) return;
  executeInMainThread(
      [] {
        static BaseDraw const* lastTarget = nullptr;  // a key
        constexpr Int32 ONLY_THIS_VIEW = 4461826, REDRAW_ONLY = 0x1102;
        // Cleared before anything is looked at: a call that comes during the rest posts a new task
        // instead of being lost.
        gIsLookPosted = false;
        // This may come late: an edit would end a render that has begun in the view meanwhile.
        if (!isRunning()) return DrawViews(REDRAW_ONLY);
        BaseDraw* const target = getTarget(false);
        if (!target)
          Interface::cancelRendering({});
        else if (std::exchange(lastTarget, target) != target)
          EventAdd();  // the view before loses the picture, and this one has another camera
        else if (gIsPictureNew.exchange(false))
          DrawViews(ONLY_THIS_VIEW, target);
      },
      MainThreadFlag::Idle);
}

void InteractiveViewport::draw(BaseDraw& view, SCENEHOOKDRAW pass) {
  if (pass != DrawPass::Handles) return;
  // The first drawing after the end of a render, in whichever view, frees the picture.
  if (!isRunning()) return gPicture.access()->reset();
  if (&view != getTarget(false)) return;
  // Held to the end, since a redraw from another thread could otherwise free the bitmap while it
  // is drawn.
  auto const picture = gPicture.access();
  if (!*picture) return;

  // The camera's angle spans the safe frame in the picture as in the view.
  Frame const safe = getSafeFrame(view);
  // If the safe frame is 888 pixels wide in the view and 444 in the picture, the scale is 2, and a
  // picture of 500 x 250 covers 1000 x 500 around the frame's centre.
  double const scale = double(safe.getWidth()) / gSafeWidth;
  ::Vector const centre(safe.left + safe.getWidth() / 2., safe.top + safe.getHeight() / 2., 0);
  ::Vector const right((*picture)->GetWidth() * scale / 2, 0, 0), down(0, (*picture)->GetHeight() * scale / 2, 0);
  ::Vector const corners[] = {centre - right - down, centre + right - down, centre + right + down,
                              centre - right + down};
  // In the order of the corners: top left, top right, bottom right, bottom left.
  constexpr ::Vector UVS[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, WHITE(1, 1, 1);
  constexpr ::Vector COLOURS[] = {WHITE, WHITE, WHITE, WHITE};
  constexpr Int32 OPAQUE = 10, ALPHA_OF_PICTURE = 12, TEXTURE_FLAGS = 2097200;
  view.DrawTexture(picture->get(), corners, COLOURS, nullptr, UVS, std::size(corners),
                   getOptions().has(Option::Alpha) ? ALPHA_OF_PICTURE : OPAQUE, TEXTURE_FLAGS);
}

MultipassBitmap* InteractiveViewport::clonePicture() {
  auto const picture = gPicture.access();
  return *picture ? (*picture)->GetClone() : nullptr;
}

// Both are globals that would otherwise hold their contents until the process ends.
void InteractiveViewport::forget() {
  gLockedView.SetLink(nullptr);
  gPicture.access()->reset();
}

}
