#include "cinema/WorldContainer.h"

#include "cinema/Console.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/src/HostState.h"
#include "cinema/src/render/OutputChoice.h"

namespace {

constexpr Int32 PreferencesIdent = FourCC("cpre");

// Never freed: render threads read it without a lock, also while the host ends.
BaseContainer& GetPreferences() {
  static auto& preferences = *new BaseContainer;
  return preferences;
}

Bool HasPreferences() {
  HostState const* const state = GetHostState();
  return state && state->options.preferences;
}

Filename PreferencesFile() { return GeGetStartupWritePath() + Filename("preferences.hf"); }

}  // namespace

BaseContainer* WorldPreferences() { return HasPreferences() ? &GetPreferences() : nullptr; }

BaseContainer* WorldPreferences(Int32 id) {
  BaseContainer* const all = WorldPreferences();
  if (!all) return nullptr;
  if (!all->FindContainer(id)) all->SetContainer(id, BaseContainer(id));
  return all->FindContainer(id);
}

void LoadWorldPreferences() {
  GetPreferences().Clear();
  AutoAlloc<HyperFile> file;
  if (HasPreferences() && file && file->Open(PreferencesIdent, PreferencesFile(), FILEOPEN::Read)) {
    BaseContainer stored;
    if (file->ReadContainer(&stored, true)) GetPreferences().Merge(stored);
    file->Close();
  }
  MadePictures::Load();
}

void SaveWorldPreferences() {
  if (!HasPreferences()) return;
  MadePictures::Store();
  AutoAlloc<HyperFile> file;
  Bool const saved = file && file->Open(PreferencesIdent, PreferencesFile(), FILEOPEN::Write) &&
                     file->WriteContainer(GetPreferences()) && file->Close();
  if (!saved) GePrint("The preferences could not be saved to " + PreferencesFile().GetString());
}
