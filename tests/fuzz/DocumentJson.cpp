// Any text is a document or has an error that says why; what was read can be copied and saved, and reads back.
#include <cstdlib>
#include <string>

#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  std::string const text(reinterpret_cast<char const*>(data), size);
  String error;
  BaseDocument* document = ParseDocument(text.c_str(), &error);
  if (!document) {
    if (error.IsEmpty()) std::abort();
    return 0;
  }
  BaseDocument* copy = document->GetClone(COPYFLAGS::None);
  Filename const file("mfs://fuzz");
  for (Int32 format : {DocumentFormat::Binary, DocumentFormat::Json}) {
    if (!SaveDocument(copy, file, 0, format)) continue;
    BaseDocument* again = LoadDocument(file, {}, nullptr, &error);
    if (!again) std::abort();
    BaseList2D::Free(again);
  }
  BaseList2D::Free(copy);
  BaseList2D::Free(document);
  return 0;
}
