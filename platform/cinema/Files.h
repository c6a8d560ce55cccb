#pragma once

#include <vector>

#include "cinema/Filename.h"

Bool FileExists(Filename const& name, Bool folder = false);
Bool RemoveFile(Filename const& name);         // "mfs://" names too
Bool GeFCreateDirRec(Filename const& folder);  // true also when it exists
Bool GeOpenHTML(String const& url);            // recorded, true; nothing is opened in tests
// true opens, false reveals; recorded; false when the file is missing
Bool ShowInFinder(Filename const& file, Bool open);
// asset messages (NodeMessages.h) to every node of a document
void CollectAssets(BaseDocument* doc, Int32 flags, std::vector<Filename>& files);
Int32 RenameAsset(BaseDocument* doc, Filename const& from, Filename const& to);  // number of changes
void ClearSuggestedFolders(BaseDocument* doc);
