/*
 * Renames the files that nodes and their animation keys name relative to the document's folder, so
 * that the names lead to the same files from another folder. The constructor does this and
 * remembers each former value; the destructor puts these back, unless Keep has emptied the lists.
 * What needs the new names must therefore happen while the object lives. Adopt goes the same way
 * for nodes from another folder and keeps the result.
 */
#include "cinema/src/AssetNames.h"

#include <fnmatch.h>

#include <algorithm>
#include <filesystem>
#include <string_view>

#include "cinema/BaseDocument.h"
#include "cinema/Files.h"
#include "cinema/NetRender.h"
#include "cinema/NodeMessages.h"
#include "cinema/src/NodeCore.h"

namespace fs = std::filesystem;

namespace {

// "wood_<udim>.png" stands for files with numbers in place of the tokens.
bool HasFileOfPattern(fs::path const& pattern) {
  // Builds a pattern for fnmatch, with "[0-9]*" in place of each token: "wood_<udim>.png" becomes
  // "wood_[0-9]*.png", which "wood_1001.png" fits. Only the file name may hold tokens; the folder
  // is taken as it is.
  std::string wanted;
  bool isToken = false;
  for (char const letter : pattern.filename().string()) {
    if (letter == '<') wanted += "[0-9]*";
    isToken = (isToken || letter == '<') && letter != '>';
    if (isToken || letter == '>') continue;
    // Letters with a meaning for fnmatch are escaped, so that they match only themselves.
    if (std::string_view("*?[]\\").find(letter) != std::string_view::npos) wanted += '\\';
    wanted += letter;
  }
  // With an error code, a folder that cannot be opened gives an empty range and so the answer
  // false, not an exception.
  std::error_code error;
  return std::ranges::any_of(fs::directory_iterator(pattern.parent_path(), error),
                             [&](fs::directory_entry const& entry) {
                               return fnmatch(wanted.c_str(), entry.path().filename().c_str(), 0) == 0;
                             });
}

// Tries the name below the folder, then its last part beside the document, then that part in
// "tex". What it finds still has the tokens in it, not the name of one file.
bool FindPattern(Filename const& folder, Filename const& name, Filename& found) {
  if (!name.GetString().Find("<", nullptr)) return false;
  for (Filename const& place : {folder + name, folder + name.GetFile(), folder + Filename("tex") + name.GetFile()}) {
    if (!HasFileOfPattern(place.GetString().ToUtf8())) continue;
    found = place;
    return true;
  }
  return false;
}

// The whole name for a document without a folder.
Filename GetRelative(fs::path const& file, Filename const& folder) {
  fs::path const whole = fs::absolute(file).lexically_normal();
  if (!folder.IsSet()) return Filename(whole.c_str());
  // Compares only the text of the paths, so both must be absolute and normalized first. From "/b",
  // the file "/a/tex/wood.png" becomes "../a/tex/wood.png".
  return Filename(whole.lexically_relative(fs::absolute(folder.GetString().ToUtf8()).lexically_normal()).c_str());
}

Bool RenameHidden(BaseList2D& node, Filename const& from, Filename const& to) {
  RenameTextureMessage rename{from, to};
  node.Message(NodeMessage::RenameAsset, &rename);
  return rename.changes > 0;
}

}

AssetNames::AssetNames(BaseDocument& document, Filename const& newFolder)
    : AssetNames(document, {&document}, newFolder) {}

AssetNames::AssetNames(BaseDocument& document, std::vector<BaseList2D*> const& nodes, Filename const& newFolder) {
  constexpr Int32 AssetFolder = 50012;
  Filename const folder = document.GetDocumentPath();
  BaseContainer const* const settings = document.GetSettingsInstance(2);
  bool const areElsewhere = settings && settings->GetFilename(AssetFolder).IsSet();
  // The lists stay empty in these cases, and so the destructor changes nothing either.
  if (areElsewhere || !folder.IsSet() || folder == newFolder) return;

  // As it is named from there. Not set: it keeps its name, for nobody knows where it lies.
  auto const findName = [&](Filename const& name) {
    // Names that start at the root or have a scheme before "://" do not depend on the folder and
    // are left alone.
    std::string const text = name.GetString().ToUtf8();
    Filename found;
    Bool const isFound =
        !text.empty() && text[0] != '/' && text.find("://") == text.npos &&
        (GenerateTexturePath(folder, name, folder, nullptr, nullptr, found) || FindPattern(folder, name, found));
    return isFound ? GetRelative(found.GetString().ToUtf8(), newFolder) : Filename();
  };

  AssetData assets;
  assets.doc = &document;
  // The comma operator makes each visit answer true, whatever the node returns for the message.
  for (BaseList2D* const root : nodes)
    NodeCore::Walk(root, [&](BaseList2D& node) { return node.Message(NodeMessage::CollectAssets, &assets), true; });
  for (AssetEntry const& entry : assets.entries) {
    auto* const node = static_cast<BaseList2D*>(entry.owner);
    Filename const name = node ? node->GetDataInstance()->GetFilename(entry.parameterId) : Filename();
    // A parameter may be reported more than once. Renaming it again would look for the new name
    // from the old folder, and would store the new name as the former one.
    bool const isKnown = std::ranges::any_of(
        mFormer, [&](Former const& former) { return former.node == node && former.id == entry.parameterId; });
    // Volumes keep the names of their files to themselves, and tell where these lie: undone ones only from its folder.
    fs::path const file = fs::path(folder.GetString().ToUtf8()) / entry.name.GetString().ToUtf8();
    if (node && !name.IsSet() && FileExists(Filename(file.c_str()))) {
      Filename const renamed = GetRelative(file, newFolder);
      // The node may hold the path from the folder or just the file name. The first spelling that
      // it reports as changed is stored, for the destructor needs that one to turn the change
      // back.
      for (Filename const& former : {GetRelative(file, folder), entry.name.GetFile()}) {
        if (!RenameHidden(*node, former, renamed)) continue;
        mFormer.push_back({node, entry.parameterId, former, renamed});
        break;
      }
    }
    Filename const renamed = isKnown ? Filename() : findName(name);
    // An entry without a node leaves here, too: its name is empty, and findName finds nothing for
    // that. So the node can be used below.
    if (!renamed.IsSet()) continue;
    mFormer.push_back({node, entry.parameterId, name, {}});
    node->GetDataInstance()->SetFilename(entry.parameterId, renamed);
  }

  // Keys name files, too.
  auto const renameKeys = [&](BaseList2D& node) {
    std::vector<AnimationCurve> curves = GetAnimation(node);
    bool hasChanged = false;
    for (AnimationCurve& curve : curves)
      for (auto& key : curve.keys) {
        if (key.value.GetType() != DataType::Filename) break;
        Filename const renamed = findName(key.value.GetFilename());
        if (!renamed.IsSet()) continue;
        key.value = renamed;
        hasChanged = true;
      }
    if (!hasChanged) return true;
    // Reads the node's list once more, before it is replaced: `curves` already has the new names.
    mFormerKeys.emplace_back(&node, GetAnimation(node));
    SetAnimation(node, std::move(curves));
    return true;
  };
  for (BaseList2D* const root : nodes) NodeCore::Walk(root, renameKeys, NodeCore::HasCurves);
}

AssetNames::~AssetNames() {
  // Names that only the node can change go back through the same message, with the old and the new
  // name swapped.
  for (Former const& former : mFormer)
    if (former.hidden.IsSet())
      RenameHidden(*former.node, former.hidden, former.name);
    else
      former.node->GetDataInstance()->SetFilename(former.id, former.name);
  for (auto& [node, curves] : mFormerKeys) SetAnimation(*node, std::move(curves));
}

void AssetNames::Adopt(BaseDocument& document, std::vector<BaseList2D*> const& nodes, Filename const& formerFolder) {
  Filename const folder = document.GetDocumentPath();
  document.SetDocumentPath(formerFolder);  // where the nodes find their files
  // The constructor takes the document's path as the folder to start from, hence the exchange
  // around this line. The object lives only for this statement; Keep empties its lists before the
  // destructor could undo the names.
  AssetNames(document, nodes, folder).Keep();
  document.SetDocumentPath(folder);
}
