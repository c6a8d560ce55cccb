#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "cinema/Description.h"
#include "cinema/Json.h"

// Descriptions are parsed once and shared; null when unknown or broken.
using SharedDescription = std::shared_ptr<Description const>;
SharedDescription FindDescription(String const& name);  // file below res/descriptions
SharedDescription FindDescription(Int32 id);            // registered under the id, or named by the node type

// Reads the contents of one file. Faults: "line 12: …"; what names a GUI that is not registered is left out and noted.
struct DescriptionFaults {
  String error;  // ends the reading
  std::vector<String> notes;
};
Bool ParseDescription(JsonValue const& file, std::function<SharedDescription(String const& name)> const& include,
                      Description& out, DescriptionFaults& faults);

Filename FindDialogFile(Int32 id);  // res/dialogs/<id>.json of the first folder that has it; empty: none

// Everything wrong with the files of one res folder, for the check of the build; empty: sound. Names of GUIs and data
// types count only when the plug-in that registers them is loaded.
std::vector<String> CheckResources(Filename const& folder, Bool pluginLoaded);
