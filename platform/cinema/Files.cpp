#include "cinema/Files.h"

#include <spawn.h>
#include <sys/wait.h>

#include <filesystem>
#include <thread>

#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/src/HostState.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/UserScript.h"

namespace fs = std::filesystem;

extern char** environ;

namespace {

std::string PathOf(Filename const& name) { return name.GetString().ToUtf8(); }

Bool IsMemoryFile(Filename const& name) { return PathOf(name).starts_with("mfs://"); }

Bool MemoryFileExists(Filename const& name) {
  AutoAlloc<BaseFile> file;
  return file && file->Open(name, FILEOPEN::Read);
}

// Hands an address to the desktop, without waiting for the program that shows it.
void OpenOnDesktop(std::string address) {
  // The thread owns the address, so the caller may go on at once. The lambda is mutable because
  // the argument list needs writable characters.
  std::thread([address = std::move(address)]() mutable {
    std::string program = "xdg-open";
    char* arguments[] = {program.data(), address.data(), nullptr};
    pid_t child = 0;
    // Waiting here collects the ended child, which would otherwise stay behind as a zombie
    // process.
    if (posix_spawnp(&child, program.c_str(), nullptr, nullptr, arguments, environ) == 0) waitpid(child, nullptr, 0);
  }).detach();
}

void ShowAddress(String const& address) {
  ShowToUser({.kind = "address", .text = address});
  HostState const* const state = GetHostState();
  if (state && state->options.desktop) OpenOnDesktop(address.ToUtf8());
}

void SendToNodes(BaseDocument* doc, Int32 message, void* data) {
  if (!doc) return;
  NodeCore::Walk(doc, [&](BaseList2D& node) {
    node.Message(message, data);
    return true;
  });
}

}  // namespace

Bool FileExists(Filename const& name, Bool folder) {
  if (IsMemoryFile(name)) return !folder && MemoryFileExists(name);
  std::error_code error;
  fs::file_status const status = fs::status(PathOf(name), error);
  // A missing path has a status too, for which both tests are false. Whatever exists and isn't a
  // folder counts as a file.
  return folder ? fs::is_directory(status) : fs::exists(status) && !fs::is_directory(status);
}

Bool RemoveFile(Filename const& name) {
  if (IsMemoryFile(name)) return RemoveMemoryFile(name);
  std::error_code error;
  // FileExists keeps folders out, since fs::remove would also delete an empty one.
  return FileExists(name) && fs::remove(PathOf(name), error);
}

Bool GeFCreateDirRec(Filename const& folder) {
  std::error_code error;
  fs::create_directories(PathOf(folder), error);
  // create_directories returns false when there was nothing to create, so the folder itself is
  // asked for.
  return fs::is_directory(PathOf(folder), error);
}

Bool GeOpenHTML(String const& url) {
  ShowAddress(url);
  return true;
}

Bool ShowInFinder(Filename const& file, Bool open) {
  if (!FileExists(file) && !FileExists(file, true)) return false;
  ShowAddress(open ? file.GetString() : file.GetDirectory().GetString());
  return true;
}

void CollectAssets(BaseDocument* doc, Int32 flags, std::vector<Filename>& files) {
  AssetData assets;
  assets.doc = doc;
  assets.flags = flags;
  SendToNodes(doc, NodeMessage::CollectAssets, &assets);
  // Appends, so names already in the list stay.
  for (AssetEntry const& entry : assets.entries) files.push_back(entry.name);
}

Int32 RenameAsset(BaseDocument* doc, Filename const& from, Filename const& to) {
  RenameTextureMessage rename{from, to};
  SendToNodes(doc, NodeMessage::RenameAsset, &rename);
  return rename.changes;
}

void ClearSuggestedFolders(BaseDocument* doc) { SendToNodes(doc, NodeMessage::ClearSuggestedFolders, nullptr); }
