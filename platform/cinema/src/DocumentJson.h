#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/Json.h"

// The readable form of documents. Null with the place in `error` when something is wrong; what is only odd is printed,
// with the name of the file when there is one.
BaseDocument* ReadJsonDocument(JsonValue const& source, Filename const& file, String& error);
JsonValue WriteJsonDocument(BaseDocument&);

// Also makes nodes of types that nobody registered: they keep their parameters for the next save.
BaseList2D* AllocNode(Int32 type, Int32 family);
String GetUnknownTypeText(Int32 type);  // what their reader says of them

// Lists that the node data owns, beside those of the host; also empty ones.
std::vector<BranchEntry> GetOwnLists(BaseList2D const&);
// What the nodes of such a list are: its id when that is a family.
Int32 GetFamilyOf(BranchEntry const& ownList);

namespace JsonText {
std::string ToBase64(void const* data, Int64 size);
Bool FromBase64(std::string const& text, std::string& bytes);  // false: no base64
}
