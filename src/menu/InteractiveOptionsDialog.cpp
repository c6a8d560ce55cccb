#include "menu/InteractiveOptionsDialog.h"

#include <algorithm>

#include "renderer/GlobalRenderInterface.h"
#include "renderer/InteractiveViewport.h"

namespace Kestal::Nubrix {

namespace {

namespace Gadget {
constexpr Int32 Whole = 1000, Labels = 1001, Controls = 1002, View = 1003, LockView = 1004, Alpha = 1005, Detail = 1006,
                FirstLabel = 1007, Buttons = 1011, Start = 1012, Stop = 1013;
}
constexpr Int32 RENDER_VIEW = 0, SELECTED_VIEW = 1, FOLLOW_MS = 1000, PERCENT = FourCC("fpct");

using Render = GlobalRenderInterface;
using Option = InteractiveViewport::Option;

Flags<Option> withOption(Flags<Option> options, Option option, bool isOn) {
  return isOn ? options | option : options & ~Flags(option);
}

bool isRendering() { return Render::isRunning(Render::RenderingCheckFlag::InteractiveViewport); }

}

Bool InteractiveOptionsDialog::CreateLayout() {
  SetTitle("Interactive Render in View");
  BeginGroup(Gadget::Whole, FitH, 2, 0);
  SetPadding(5, 5, 5, 5);
  BeginGroup(Gadget::Labels, FitH, 0, 4);
  Int32 label = Gadget::FirstLabel;
  for (char const* const text : {"Viewport:", "Lock view:", "Alpha mode:", "Detail:"})
    AddLabel(label++, BFH_RIGHT, text);
  EndGroup();
  BeginGroup(Gadget::Controls, BFH_SCALEFIT, 0, 4);
  AddChoice(Gadget::View, BFH_LEFT);
  AddOption(Gadget::View, RENDER_VIEW, "Use render view");
  AddOption(Gadget::View, SELECTED_VIEW, "Use selected view");
  AddSwitch(Gadget::LockView, BFH_LEFT, "");
  AddSwitch(Gadget::Alpha, BFH_LEFT, "");
  AddSliderField(Gadget::Detail, BFH_SCALEFIT, 80);
  EndGroup();
  EndGroup();
  BeginGroup(Gadget::Buttons, FitH, 2, 0);
  AddPushButton(Gadget::Start, BFH_SCALEFIT, "Start");
  AddPushButton(Gadget::Stop, BFH_SCALEFIT, "Stop");
  EndGroup();
  Enable(Gadget::Stop, false);
  return true;
}

Bool InteractiveOptionsDialog::InitValues() {
  Flags<Option> const options = InteractiveViewport::getOptions();
  PutInteger(Gadget::View, options.has(Option::SelectedView) ? SELECTED_VIEW : RENDER_VIEW);
  PutSwitch(Gadget::LockView, options.has(Option::LockedView));
  PutSwitch(Gadget::Alpha, options.has(Option::Alpha));
  PutNumber(Gadget::Detail, InteractiveViewport::getDetail(), 0.1, 1, 0.01, PERCENT);
  SetTimer(FOLLOW_MS);
  return true;
}

Bool InteractiveOptionsDialog::Command(Int32 id, BaseContainer const& message) {
  if (id == Gadget::Start || id == Gadget::Stop) {
    bool const starts = id == Gadget::Start;
    if (starts && !isRendering()) {
      using Start = Render::StartFlag;
      if (!Render::startRendering(Flags(Start::Interactive) | Start::Viewport | Start::Restart)) return false;
    } else if (!starts && isRendering()) {
      Render::cancelRendering({});
    }
    Enable(Gadget::Start, !starts);
    Enable(Gadget::Stop, starts);
    return true;
  }

  Int32 view = RENDER_VIEW;
  Bool isLocked = false, hasAlpha = false;
  Float detail = 0;
  ReadInteger(Gadget::View, view);
  ReadSwitch(Gadget::LockView, isLocked);
  ReadSwitch(Gadget::Alpha, hasAlpha);
  if (id == Gadget::Detail && ReadNumber(Gadget::Detail, detail))
    InteractiveViewport::setDetail(float(std::clamp(detail, 0.1, 1.0)));
  Flags<Option> options = withOption({}, Option::SelectedView, view == SELECTED_VIEW);
  options = withOption(options, Option::LockedView, isLocked);
  InteractiveViewport::setOptions(withOption(options, Option::Alpha, hasAlpha));
  return GeDialog::Command(id, message);
}

// Others start and stop it as well.
void InteractiveOptionsDialog::Timer(BaseContainer const&) {
  Enable(Gadget::Start, !isRendering());
  Enable(Gadget::Stop, isRendering());
}

}
