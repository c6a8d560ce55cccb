/*
 * Shows the renderer's name, version and state in a window built from a layout resource, and fills
 * in what only the code knows: the texts, the link's target and the logo. The logo area loads both
 * of its pictures once and picks one at each drawing by the brightness of the interface. Commands
 * from the buttons open a web page or close the window.
 */
#include "dialogs/AboutDialog.h"

#include "app/Plugin.h"
#include "cinema/Files.h"
#include "cinema/GuiColors.h"
#include "cinema/HostGuis.h"
#include "cinema/HostInfo.h"
#include "dialogs/WebAddresses.h"
#include "plugin/PluginInfo.h"

using namespace Kestal::Nubrix;

namespace {

enum Gadget : Int32 { Layout = 1901, Logo, Info, Name, Notice, Website, ReleaseNotes = 1924, Support, CloseButton };

Float getBrightness(Vector const& color) { return (color.x + color.y + color.z) / 3; }

}

Bool LogoUserArea::Init() {
  auto const load = [](BaseBitmap* bitmap, char const* name) {
    // Only the result 1 counts as loaded. The null check comes first because the allocation of the
    // bitmap may have failed.
    return bitmap && bitmap->Init(GeGetPluginResourcePath() + Filename("images") + Filename(name)) == 1;
  };
  return load(logo, "nubrix.png") && load(darkLogo, "nubrix_dark.png");
}

Bool LogoUserArea::GetMinSize(Int32& w, Int32& h) {
  w = 190;
  h = 40;
  return true;
}

void LogoUserArea::DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) {
  constexpr Int32 WITH_ALPHA = 257, TOP = 3;
  BeginOffscreen(x1, y1, x2, y2);
  // The picture is blended by its alpha, so the background has to be painted beneath it first.
  UsePen(GuiColor::Background);
  FillBox(x1, y1, x2, y2);
  // A grey of 0.2 in all three components has the mean 0.2 and gets `logo`; one of 0.8 gets
  // `darkLogo`.
  bool const isDark = getBrightness(GetGuiColor(GuiColor::Background)) < 0.5;
  BaseBitmap const& shown = *(isDark ? logo : darkLogo);
  Int32 const w = shown.GetWidth(), h = shown.GetHeight();  // drawn for screens with twice the pixels
  // A picture 380 pixels wide is drawn 190 wide, which is the width that GetMinSize asks for.
  PutBitmap(&shown, 0, TOP, w / 2, h / 2, 0, 0, w, h, WITH_ALPHA);
}

Bool AboutDialog::CreateLayout() {
  if (!AddResource(Layout, BFH_SCALEFIT | BFV_SCALEFIT)) return false;
  SetTitle("Nubrix Renderer");
  PutText(Name, "Nubrix Renderer");
  PutText(Notice, "The Nubrix name and logo belong to their maker. All rights reserved.");
  if (auto* const link = static_cast<HyperLinkGui*>(FindGui(Website, GuiId::HyperLink)))
    link->SetLink(WebAddress::Product, "www.nubrix.example");
  PlaceArea(logoArea, Logo);
  UpdateInfo();
  return true;
}

void AboutDialog::UpdateInfo() {
  // The timestamp is the moment this source file was compiled, so it stays old when only other
  // files are rebuilt.
  PutText(Info, String("Full-speed non-debug version\nBuild timestamp: " __DATE__ " " __TIME__ "\nVersion: ") +
                    PRODUCT_VERSION + "\nCinema version: " + Kestal::Nubrix::PluginInfo::getCinemaVersionString() +
                    "\nPlugin status: " + getNubrixPlugin()->getStatusMessage());
}

Bool AboutDialog::Command(Int32 id, BaseContainer const&) {
  if (id == ReleaseNotes) return GeOpenHTML(WebAddress::ReleaseNotes);
  if (id == Support) return GeOpenHTML(WebAddress::Support);
  // Any other id gives false and leaves the window open, since Close is not reached.
  return id == CloseButton && Close();
}
