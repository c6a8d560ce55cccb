// How the host's documents grow: time per object must not depend on their number, and re-pointing the links to one node
// must not depend on all the other links.
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeTypes.h"

namespace {

// Builds a document of 10,000 objects and one of 100,000, runs the same operations on both and
// prints how the times grow. The order matters: loading reads the file that saving has just
// written, and cloning and loading share one variable for their result, which is released before
// the next run. In the per-object rows a ratio near 1 means that time grows in step with the
// number of objects; in the row for links it means that the size of the document plays no part.
constexpr Int32 kLink = 7000, kBinary = DocumentFormat::Binary;
// Stays below the smaller document's size, so both documents have equally many links to the first
// object.
constexpr Int32 kLinksToOne = 1000;

// Only work is timed; prepare runs before the clock starts. The shortest of the five runs counts,
// as it is the one least disturbed by the rest of the system.
Float BestOfFive(std::function<void()> const& prepare, std::function<void()> const& work) {
  Float best = 1e9;
  for (Int32 i = 0; i < 5; ++i) {
    prepare();
    auto const start = std::chrono::steady_clock::now();
    work();
    best = std::min(best, std::chrono::duration<Float>(std::chrono::steady_clock::now() - start).count());
  }
  return best;
}

// Groups of a hundred objects, each with a tag and a link to its predecessor; a thousand also link to the first one.
BaseDocument* MakeDocument(Int32 count) {
  BaseDocument* const document = BaseDocument::Alloc();
  BaseObject *first = nullptr, *former = nullptr, *group = nullptr;
  for (Int32 i = 0; i < count; ++i) {
    BaseObject* const object = BaseObject::Alloc(Onull);
    object->SetName("Object");
    // For i = 0 first is still null; objects 1 to 999 link to the first one, and from 1000 on each
    // links to its predecessor.
    object->GetDataInstance()->SetLink(kLink, i < kLinksToOne ? first : former);
    object->MakeTag(NodeType::DisplayTag);
    if (i % 100 == 0)
      document->InsertObject(group = object, nullptr, nullptr);
    else
      object->InsertUnder(group);
    if (!first) first = object;
    former = object;
  }
  return document;
}

UInt32 CountChanges(BaseObject const* first) {
  UInt32 sum = 0;
  for (; first; first = first->GetNext())
    sum += first->GetDirty(Dirty::Matrix | Dirty::Data | Dirty::Cache) + first->GetHDirty(HDirty::ObjectTree) +
           CountChanges(first->GetDown());
  return sum;
}

}  // namespace

int main() {
  constexpr Int32 kSmall = 10000, kLarge = 100000;
  Filename const file = "mfs://benchmark";
  struct Times {
    Float clone, changes, save, load, evaluate, links;
  } times[2];

  for (Int32 i = 0; i < 2; ++i) {
    BaseDocument* document = MakeDocument(i == 0 ? kSmall : kLarge);
    BaseDocument* copy = nullptr;
    // Being volatile, it forces the sum to be stored, so the compiler cannot drop the walk as
    // unused.
    volatile UInt32 sum = 0;
    auto const nothing = [] {};
    auto const drop = [&] { BaseDocument::Free(copy); };
    times[i].clone = BestOfFive(drop, [&] { copy = document->GetClone({}); });
    times[i].changes = BestOfFive(nothing, [&] { sum = CountChanges(document->GetFirstObject()); });
    times[i].save = BestOfFive(nothing, [&] { SaveDocument(document, file, 0, kBinary); });
    times[i].load = BestOfFive(drop, [&] { copy = LoadDocument(file, {}); });
    times[i].evaluate = BestOfFive(nothing, [&] { document->ExecutePasses(nullptr, true, true, true, {}); });
    BaseObject* target = document->GetLastObject();
    BaseObject* other = target->GetDown();
    times[i].links = BestOfFive(nothing, [&] {
      target->TransferGoals(other);
      // After each run the links hang on the other object, so the two swap roles and the next run
      // moves the same links back.
      std::swap(target, other);
    });
    // Releases the result of the last load, since prepare only frees what the run before it left.
    drop();
    BaseDocument::Free(document);
  }

  std::printf("%-34s %12s %12s %8s\n", "documents", "10000", "100000", "ratio");
  auto const row = [](char const* what, Float small, Float large, Float factor) {
    // With factor 10000, times of 0.05 s and 0.6 s print as 5 us, 6 us and 1.20: the extra 10
    // makes up for the tenfold number of objects. With factor 1 total times and their plain ratio
    // are printed.
    std::printf("%-34s %9.3f us %9.3f us %8.2f\n", what, small * 1e6 / factor,
                large * 1e6 / factor / (factor > 1 ? 10 : 1), large / small / (factor > 1 ? 10 : 1));
  };
  row("clone, per object", times[0].clone, times[1].clone, kSmall);
  row("what changed, per object", times[0].changes, times[1].changes, kSmall);
  row("save, per object", times[0].save, times[1].save, kSmall);
  row("load, per object", times[0].load, times[1].load, kSmall);
  row("evaluate at rest, per object", times[0].evaluate, times[1].evaluate, kSmall);
  row("re-point 1000 links, in all", times[0].links, times[1].links, 1);
  return 0;
}
