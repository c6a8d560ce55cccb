#include "cinema/WorldContainer.h"

#include <filesystem>

#include "cinema/Console.h"
#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/src/HostState.h"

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
  if (!HasPreferences() || !file || !file->Open(PreferencesIdent, PreferencesFile(), FILEOPEN::Read)) return;
  BaseContainer stored;
  if (file->ReadContainer(&stored, true)) GetPreferences().Merge(stored);
  file->Close();
}

// Written beside the old file and moved over it when complete, so that a full disk costs nobody their settings.
void SaveWorldPreferences() {
  if (!HasPreferences()) return;
  Filename const target = PreferencesFile();
  std::string const path = target.GetString().ToUtf8();
  std::string const fresh = path + "." + std::to_string(getpid());

  AutoAlloc<HyperFile> file;
  Bool const written = file && file->Open(PreferencesIdent, Filename(fresh.c_str()), FILEOPEN::Write) &&
                       file->WriteContainer(GetPreferences()) && file->Close();
  std::error_code error;
  if (written) std::filesystem::rename(fresh, path, error);
  if (written && !error) return;
  std::filesystem::remove(fresh, error);
  GePrint("The preferences could not be saved to " + target.GetString());
}
