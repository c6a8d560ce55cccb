/*
 * Finds the files that a node names in its parameters and answers the host's requests to collect,
 * rename or shorten them. handleMessage picks the walk over the given parameter ids; collecting
 * and renaming share locate, so a name that was reported is recognised when it comes back. While
 * rendering, generateTexturePath looks beside the document and through the host's search, then
 * falls back on resolveAsset, which fetches a copy from the job's server.
 */
#include "renderer/tr/AssetHelper.h"

#include "cinema/BaseDocument.h"
#include "cinema/NetRender.h"
#include "kestal/FileUtils.h"
#include "utils/C4DFileInputStream.h"
#include "utils/Converter.h"
#include "utils/DocumentSettings.h"

namespace Kestal::Nubrix {

namespace {

Io::Path toPath(Filename const& file) {
  Io::Path path;
  Converter::convertPath(file, path);
  return path;
}

}

// Where a render finds the file; a missing one is expected beside the document.
Filename AssetHelper::locate(Filename const& file) const {
  BaseDocument const* const document = mNode.GetDocument();
  Filename const folder = document ? document->GetDocumentPath() : Filename();
  if (!folder.IsSet() || !Io::C4DFileInputStream::hasAccessibleFilePath(toPath(file))) return file;
  if (Io::Path const found = generateTexturePath(folder, toPath(file), nullptr); !found.empty()) {
    Filename located;
    Converter::convertPath(found, located);
    return located;
  }
  return isPathAbsolute(file) ? file : folder + file;
}

void AssetHelper::getAllAssets(AssetData& assets, ContainerWrapper container, ArrayView<int const> ids) const {
  if (!container) return;
  for (int const id : ids)
    if (Filename const file = container->GetFilename(id); file.IsSet())
      assets.Add(locate(file), &mNode, id, false, -1, {}, {});
}

void AssetHelper::renameAssets(RenameTextureMessage& message, ContainerWrapper container,
                               ArrayView<int const> ids) const {
  if (!container) return;
  for (int const id : ids) {
    Filename const file = container->GetFilename(id);
    // The host may know the file by its located name: with "wood.png" stored and "/proj/wood.png"
    // reported, either one matches as the old name.
    if (!file.IsSet() || (file != message.oldName && locate(file) != message.oldName)) continue;
    container->SetFilename(id, message.newName);
    ++message.changes;
  }
}

void AssetHelper::clearSuggestedFolder(ContainerWrapper container, ArrayView<int const> ids) const {
  if (!container) return;
  for (int const id : ids)
    if (Filename const file = container->GetFilename(id); file.IsSet()) container->SetFilename(id, file.GetFile());
}

// The three messages count as answered even if there is no data or container to work on.
bool AssetHelper::handleMessage(Int32 message, void* data, ContainerWrapper container, ArrayView<int const> ids) const {
  switch (message) {
    case NodeMessage::CollectAssets:
      if (data) getAllAssets(*static_cast<AssetData*>(data), container, ids);
      return true;
    case NodeMessage::RenameAsset:
      if (data) renameAssets(*static_cast<RenameTextureMessage*>(data), container, ids);
      return true;
    case NodeMessage::ClearSuggestedFolders:
      clearSuggestedFolder(container, ids);
      return true;
  }
  return false;
}

Filename AssetHelper::getSearchFolder(BaseDocument& document) {
  BaseContainer const* const settings = document.GetSettingsInstance(DocumentSettings::General);
  Filename const assets = settings ? settings->GetFilename(DocumentSettings::AssetFolder) : Filename();
  return assets.IsSet() ? assets : document.GetDocumentPath();
}

bool AssetHelper::isPathAbsolute(Filename const& file) {
  if (!file.IsSet()) return false;
  Io::Path const path = toPath(file);
  return file.IsBrowserUrl() || StringView(path.genericStr()).startsWith(L"mfs://") || path.isAbsolute();
}

Filename AssetHelper::resolveAsset(Filename const& file, VideoPostStruct const& call) {
  if (!call.netContext) return file;
  Filename localCopy;
  // The full name is tried first, then the bare file name. If neither is delivered, the bare name
  // is returned, so the result does not prove that a file exists.
  for (Filename const& name : {file, file.GetFile()})
    if (NetRenderGetFileFromServer(call.netContext->service, name, call.thread, localCopy)) return localCopy;
  return file.GetFile();
}

Io::Path AssetHelper::generateTexturePath(Filename const& documentPath, Io::Path const& texture,
                                          VideoPostStruct const* call) {
  NetRenderContext const* const context = call ? call->netContext : nullptr;
  // Only outside a network job is the document's folder on this machine looked at directly.
  if (!texture.isAbsolute() && !context && documentPath.IsSet())
    if (Io::Path const candidate = toPath(documentPath) / texture; Io::fileExists(candidate)) return candidate;

  Filename name, folder, found;
  Converter::convertPath(texture, name);
  Converter::convertPath(texture.getParent(), folder);
  if (GenerateTexturePath(documentPath, name, folder, context ? context->service : nullptr,
                          context ? call->thread : nullptr, found))
    return toPath(found);
  // Without a net context resolveAsset hands the name back unchanged, so with a call the result is
  // a name to try, not proof of a find.
  return call ? toPath(resolveAsset(name, *call)) : Io::Path();
}

}
