#pragma once

#include "cinema/BaseDocument.h"

// The binary form: whole documents, and single nodes with everything below them.
BaseDocument* ReadBinaryDocument(HyperFile&, String& error);
Bool WriteBinaryDocument(BaseDocument&, HyperFile&);
constexpr Int32 binaryDocumentIdent = FourCC("cnbd");
