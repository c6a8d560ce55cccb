// Any bytes are a document or have an error that says why; what was read can be copied and saved.
#include <cstdlib>
#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  std::vector<unsigned char> bytes = {'c', 'n', 'b', 'd', 1, 0, 0, 0};
  bytes.insert(bytes.end(), data, data + size);
  Filename name;
  name.SetMemoryRead(bytes.data(), Int64(bytes.size()));
  String error;
  BaseDocument* document = LoadDocument(name, {}, nullptr, &error);
  if (!document) {
    if (error.IsEmpty()) std::abort();
    return 0;
  }
  BaseDocument* copy = document->GetClone(COPYFLAGS::None);
  SaveDocument(copy, Filename("mfs://fuzz"), 0, DocumentFormat::Binary);
  BaseList2D::Free(copy);
  BaseList2D::Free(document);
  return 0;
}
