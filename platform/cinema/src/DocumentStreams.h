#pragma once

#include "cinema/BaseDocument.h"

// The binary form: whole documents, and single nodes with everything below them.
// Nodes know the document's place before they are read: some look for files beside it.
BaseDocument* ReadBinaryDocument(HyperFile&, Filename const& place, String& error);
Bool WriteBinaryDocument(BaseDocument&, HyperFile&);
constexpr Int32 binaryDocumentIdent = FourCC("cnbd");

// What the node data write, in a container with the parameters: for readable documents, and while a plug-in is missing.
constexpr Int32 keptStreamId = 9900210;  // {level, data}
void KeepStream(BaseList2D&, BaseContainer& into);
void ReadKeptStream(BaseList2D&);  // out of the node's own container
