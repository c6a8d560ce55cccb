#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/Json.h"

// The readable form of documents. Null with the place in `error` when something is unknown or wrong.
BaseDocument* ReadJsonDocument(JsonValue const& source, String& error);
JsonValue WriteJsonDocument(BaseDocument&);

// Makes a node of a type that nobody registered: it keeps its parameters for the next save.
BaseList2D* AllocNode(Int32 type, Int32 family);

namespace JsonText {
std::string ToBase64(void const* data, Int64 size);
Bool FromBase64(std::string const& text, std::string& bytes);  // false: no base64
}
