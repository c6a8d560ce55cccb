/*
 * Shows a notice about usage data from a dialog resource, fills in its text, and answers its two
 * buttons.
 */
#include "dialogs/TelemetryDialog.h"

#include "cinema/Files.h"
#include "pulsaro/Messages.h"

namespace {

constexpr Int32 LAYOUT = 1970, TEXT = 1971, PRIVACY_NOTICE = 1972, CLOSE = 1973;
constexpr char EXPLANATION[] =
    "We need to collect Product usage data in order to be able\nto improve Nubrix Renderer based on real usage data.\n"
    "It allows us to check if some legacy/obscure features are\nstill used before removing them. We also want to know "
    "how\ntypical scenes and usage scenarios look, so we can optimize\nthe product better.\n\nNote that we don't "
    "collect "
    "any data that could potentially\nbe traced back to you.";

}

Bool TelemetryDialog::CreateLayout() {
  // The resource brings the gadgets, so the title and text can only follow once it has loaded.
  if (!AddResource(LAYOUT, BFH_SCALEFIT | BFV_SCALEFIT)) return false;
  SetTitle("Nubrix Product usage data");
  return PutText(TEXT, EXPLANATION);
}

Bool TelemetryDialog::Command(Int32 id, BaseContainer const&) {
  if (id == PRIVACY_NOTICE) return GeOpenHTML(Kestal::Telemetry::TELEMETRY_INFO_PAGE_URL);
  // Close runs for the close button only; other ids answer false, as not handled.
  return id == CLOSE && Close();
}
