/*
 * Shows help pages in a window of the host and answers the host's requests for help on nodes of
 * the renderer. A request comes in as names, which are joined into an id; the window is opened if
 * need be, and the id is appended to the address of the page finder. The static entry point
 * reaches the window through a global pointer that the constructor sets and the destructor clears.
 * Pages can be loaded only while the layout exists, because the viewer is made with it and
 * forgotten when the window goes.
 */
#include "dialogs/HelpDialog.h"

#include "cinema/BaseDocument.h"
#include "cinema/Console.h"
#include "cinema/Files.h"
#include "cinema/HostInfo.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "renderer/RenderVP.h"

char const HelpDialog::HELP_URL[] = "https://www.nubrix.example/help/c4d";
char const HelpDialog::DISPATCHER_URL[] = "https://www.nubrix.example/help/find?id=";

namespace {

enum Gadget : Int32 { Buttons = 1000, BackButton, ForwardButton, HomeButton, Viewer };
enum Action : Int32 { Back = 0, Forward = 1, Load = 4 };

HelpDialog* gDialog = nullptr;  // the one that the help command owns

// The id of a page, from the names that the host has for what the user points at.
String getHelpId(std::initializer_list<String> parts) {
  // The two lengths belong together: 251 characters and the four of "-ETC" make 255, so a
  // shortened id just reaches the limit.
  constexpr Int32 LONGEST = 255, KEPT = 251;
  String id;
  // Empty names leave no hyphen behind: "A", "", "B" and "" give "A-B".
  for (String const& part : parts)
    if (!part.IsEmpty()) id += (id.IsEmpty() ? String() : String("-")) + part;
  return id.GetLength() > LONGEST ? id.SubStr(0, KEPT) + "-ETC" : id;
}

// The page that comes with the plug-in tells what there is; without it the manual on the web does.
String getFirstPage() {
  Filename const page = GeGetPluginResourcePath() + Filename("help/index.html");
  bool const hasAddress = page.GetString().SubStr(0, 1) == "/";
  return hasAddress && FileExists(page) ? "file://" + page.GetString() : String(HelpDialog::HELP_URL);
}

bool printsHelpIds() {
  constexpr Int32 PRINT_HELP_IDS = 2926;
  BaseDocument* const document = GetActiveDocument();
  BaseVideoPost* const renderer = document ? RenderVP::find(document) : nullptr;
  return renderer && renderer->GetDataInstance()->GetBool(PRINT_HELP_IDS);
}

}

HelpDialog::HelpDialog() { gDialog = this; }
HelpDialog::~HelpDialog() { gDialog = nullptr; }

Bool HelpDialog::registerPlugin() { return RegisterPluginHelpDelegate(PLUGIN_ID, &HelpDialog::delegate); }

// False tells the host that the request was not answered here. That is so when no dialog exists,
// when the joined id does not contain "NUBRIX", or when the window can't be opened.
Bool HelpDialog::delegate(String const& opType, String const& baseType, String const& group, String const& property) {
  String const id = getHelpId({opType, baseType, group, property});
  if (!gDialog || !id.Find("NUBRIX", nullptr)) return false;
  if (printsHelpIds()) GePrint("Help ID: " + id);
  // The window has to be open before the page is asked for, since loading does nothing without a
  // viewer. A newly opened window starts with the first page, which the next line replaces.
  if (!gDialog->open()) return false;
  gDialog->goToUrl(DISPATCHER_URL + id);
  return true;
}

Bool HelpDialog::open() {
  constexpr Int32 NON_MODAL = 20, HOST_PLACE = -1;
  return IsOpen() || Open(NON_MODAL, 0, HOST_PLACE, HOST_PLACE, 800, 600);
}

void HelpDialog::goToUrl(String const& url) {
  if (!viewer) return;
  viewer->SetUrl(url, 1);
  // Setting the address is one step and loading it another, so both calls are needed.
  doAction(Load);
}

void HelpDialog::doAction(Int32 action) {
  if (viewer) viewer->DoAction(action);
}

Bool HelpDialog::CreateLayout() {
  SetTitle("Help");
  BeginGroup(Buttons, BFH_LEFT, 3, 1);
  SetPadding(4, 4, 4, 4);
  auto const addButton = [this](Int32 id, Int32 icon, char const* name) {
    BaseContainer settings;
    settings.SetBool(FourCC("butt"), true);
    settings.SetInt32(FourCC("size"), 20);
    auto* const button = static_cast<BitmapButtonGui*>(AddGui(id, GuiId::BitmapButton, name, 0, 0, 0, settings));
    // A button that could not be made is left without an icon, and the rest of the layout is still
    // built.
    if (button) button->SetImage(icon);
  };
  addButton(BackButton, 1019740, "Back");
  addButton(ForwardButton, 1019739, "Forward");
  addButton(HomeButton, 1019911, "First page");
  EndGroup();
  viewer = static_cast<HtmlViewerGui*>(
      AddGui(Viewer, GuiId::HtmlViewer, {}, BFH_SCALEFIT | BFV_SCALEFIT, 0, 0, BaseContainer()));
  if (viewer) goToUrl(getFirstPage());
  // The dialog is of no use without the viewer, so its absence makes the layout fail, while a
  // missing button does not.
  return viewer != nullptr;
}

Bool HelpDialog::Command(Int32 id, BaseContainer const& message) {
  if (id == HomeButton) goToUrl(getFirstPage());
  if (id == ForwardButton) doAction(Forward);
  if (id == BackButton) doAction(Back);
  return GeDialog::Command(id, message);
}
