#include "cinema/WorldContainer.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <set>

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

// As they were when this program read or wrote them last: what differs from that was changed here.
BaseContainer& GetKnown() {
  static auto& known = *new BaseContainer;
  return known;
}

Filename PreferencesFile() { return GeGetStartupWritePath() + Filename("preferences.hf"); }

Bool Read(BaseContainer& stored) {
  AutoAlloc<HyperFile> file;
  return file && file->Open(PreferencesIdent, PreferencesFile(), FILEOPEN::Read) &&
         file->ReadContainer(&stored, true) && file->Close();
}

Bool Write(BaseContainer const& stored) {
  AutoAlloc<HyperFile> file;
  return file && file->Open(PreferencesIdent, PreferencesFile(), FILEOPEN::Write) && file->WriteContainer(stored) &&
         file->Close();
}

// Several programs may end at once, as with the session of their user.
class Turn {
 public:
  Turn()
      : mLock(::open((GeGetStartupWritePath() + "preferences.lock").GetString().ToUtf8().c_str(),
                     O_WRONLY | O_CREAT | O_CLOEXEC, 0600)) {
    ::flock(mLock, LOCK_EX);
  }
  Turn(Turn const&) = delete;
  ~Turn() {
    if (mLock >= 0) ::close(mLock);
  }

 private:
  int const mLock;
};

// Entries under the same number are a list, which is one value.
Bool IsList(BaseContainer const& values) {
  std::set<Int32> ids;
  for (Int32 i = 0; values.DataAt(i); ++i)
    if (!ids.insert(values.IdAt(i)).second) return true;
  return false;
}

// Of a page of preferences each value by itself, whatever it is made of.
void CopyChanges(BaseContainer const& before, BaseContainer const& now, BaseContainer& stored, Bool hasPages) {
  for (Int32 i = 0; GeData const* const value = now.DataAt(i); ++i) {
    Int32 const id = now.IdAt(i);
    if (before.GetData(id) == *value) continue;
    BaseContainer const* const page = hasPages ? now.FindContainer(id) : nullptr;
    BaseContainer* const storedPage = stored.FindContainer(id);
    if (page && storedPage && !IsList(*page) && !IsList(*storedPage))
      CopyChanges(before.GetContainer(id), *page, *storedPage, false);
    else
      stored.SetData(id, *value);
  }
  for (Int32 i = 0; before.DataAt(i); ++i)
    if (now.GetType(before.IdAt(i)) == DataType::None) stored.Remove(before.IdAt(i));
}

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
  BaseContainer stored;
  if (HasPreferences() && Read(stored)) GetPreferences().Merge(stored);
  GetKnown() = GetPreferences();
  MadePictures::Load();
}

// Another program may have stored its own meanwhile: they stay, but for what was changed here.
void SaveWorldPreferences() {
  if (!HasPreferences()) return;
  MadePictures::Store();
  BaseContainer const& now = GetPreferences();
  if (now == GetKnown()) return;
  Turn const turn;
  BaseContainer stored;
  if (Read(stored))
    CopyChanges(GetKnown(), now, stored, true);
  else
    stored = now;
  GetKnown() = now;  // also when it fails, which is said once
  if (!Write(stored)) GePrint("The preferences could not be saved to " + PreferencesFile().GetString());
}
