/*
 * Writes the state of an interactive render to the debug log and compares the rendered copy with
 * the ray scene. printObjects measures the tree with getMaxDepth, then printTree descends through
 * children and caches and writes one line per object. The print functions return at once outside
 * the development environment, whereas isConsistent runs anywhere: it collects the addresses of
 * the copy's objects and looks up in them what the frame data links to. Nothing here takes a lock,
 * so the caller has to keep the copy from changing meanwhile.
 */
#include "renderer/newir/InteractiveDumps.h"

#include <algorithm>
#include <iomanip>
#include <sstream>
#include <unordered_set>

#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "kestal/Environment.h"
#include "renderer/RenderFrameData.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix::InteractiveDumps {

namespace {

constexpr char SOURCE[] = "renderer/newir/InteractiveHandler", CATEGORY[] = "IR";

// Indexed with the number of the operation's type in printEdits, so the order must follow that
// enum, and a new enumerator needs its name here. The same holds for the material names below.
constexpr char const* EDIT_NAMES[] = {"INSERT", "CHECK", "CHANGE", "REMOVE", "MOVE", "CAMERA"};
constexpr char const* MATERIAL_EDIT_NAMES[] = {"INSERT", "CHANGE", "REMOVE"};

struct TypeName {
  Int32 type;
  char const* name;
};
constexpr TypeName TYPE_NAMES[] = {
    {Opolygon, "Opolygon"},   {Olight, "Olight"},   {Ocamera, "Ocamera"},          {Osky, "Osky"},
    {Oinstance, "Oinstance"}, {Onull, "Onull"},     {Osymmetry, "Osymmetry"},      {Oarray, "Oarray"},
    {Ocube, "Ocube"},         {Osphere, "Osphere"}, {Osubdivision, "Osubdivision"}};

char const* getTypeName(BaseObject const& object) {
  for (TypeName const& entry : TYPE_NAMES)
    if (object.GetType() == entry.type) return entry.name;
  return "UNKNOWN";
}

std::wstring toText(C4DNodeUuid const& id) { return id.isEmpty() ? L"nullptr" : L"#" + std::to_wstring(id.getHash()); }

// Where a chain of instances ends.
char const* getLinkState(BaseObject* instance, BaseDocument const* document) {
  // Instances may link to each other in a circle: with A to B to A, the second insertion of A
  // fails and the chain counts as broken, where the loop would otherwise not end. A null link ends
  // it as broken too; any object that is no instance ends it as OK.
  std::unordered_set<BaseObject const*> visited;
  BaseObject* object = instance;
  while (object && object->GetType() == Oinstance) {
    if (!visited.insert(object).second) return "LINK BROKEN";
    object = object->GetDataInstance()->GetObjectLink(InstanceParameter::LinkedObject, document);
  }
  return object ? "LINK OK" : "LINK BROKEN";
}

// The deformed cache takes the place of the plain one when there is one. getMaxDepth and collect
// follow this choice, while printTree shows both.
BaseObject* getShownCache(BaseObject const& object) {
  BaseObject* const deformed = object.GetDeformCache();
  return deformed ? deformed : object.GetCache();
}

// Siblings share a level, so the deepest of them counts. An empty list gives 0, a lone object 1,
// an object with one child 2.
int getMaxDepth(BaseObject* first) {
  int depth = 0;
  for (BaseObject* object = first; object; object = object->GetNext())
    depth = std::max({depth, 1 + getMaxDepth(object->GetDown()), 1 + getMaxDepth(getShownCache(*object))});
  return depth;
}

// `columns`: levels from here to the deepest one, so that the columns after the tree stand in line.
void printTree(char const* prefix, BaseObject* first, int depth, int columns, char edge) {
  for (BaseObject* object = first; object; object = object->GetNext()) {
    std::wostringstream line;
    line << prefix << std::wstring(size_t(4 * depth), L' ') << edge << L"___";
    // Pads the tree part to one width. With three levels, an object at the top has no indent, 4
    // characters of edge and 2 times 4 underscores, 12 in all; one on the third level has 8 spaces
    // and 4 characters of edge, 12 again.
    for (int i = 1; i < columns; ++i) line << L"____";
    ::Vector const place = object->GetMg().offset;
    line << object << L' ' << (object->GetInfo() & PluginInfo::Object::NumbersItsCache ? L"E " : L"_ ")
         << (object->HasBits(NodeBit::Control) ? L"C " : L"_ ") << L'#' << std::setw(20)
         << C4DNodeUuid(object).getHash() << L" type: " << std::setw(6) << object->GetType() << L'=' << std::left
         << std::setw(10) << getTypeName(*object) << L"  Cache parent: " << object->GetCacheParent() << L", IP: "
         << std::setw(12) << object->GetUniqueIP() << L" Mg: " << place.x << L", " << place.y << L", " << place.z;
    if (object->GetType() == Oinstance) line << L' ' << getLinkState(object, object->GetDocument());
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << line.str().c_str();
    // Depth goes up as columns go down, which keeps their sum and so the width. The edge letter
    // tells how an object hangs there: v for a child, C for a cache, D for a deformed cache.
    printTree(prefix, object->GetDown(), depth + 1, columns - 1, 'v');
    printTree(prefix, object->GetCache(), depth + 1, columns - 1, 'C');
    printTree(prefix, object->GetDeformCache(), depth + 1, columns - 1, 'D');
  }
}

void collect(BaseObject* first, std::unordered_set<BaseObject const*>& objects) {
  for (BaseObject* object = first; object; object = object->GetNext()) {
    objects.insert(object);
    collect(object->GetDown(), objects);
    collect(getShownCache(*object), objects);
  }
}

}

void printEdits(DocumentEdits const& edits) {
  if (!isDevelopmentEnviro()) return;
  DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << "ppppp Operations:";
  // Settings and camera changes are not listed: a check that found nothing else leaves the heading
  // alone in the log.
  for (InteractiveOperation const& edit : edits.objects) {
    std::wostringstream line;
    line << L"ppppp " << EDIT_NAMES[int(edit.getType())] << L", toRemoveOrChange: " << toText(edit.getObject())
         << L", parent: " << toText(edit.getPlace().parent) << L", pred: " << toText(edit.getPlace().predecessor);
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << line.str().c_str();
  }
  for (MaterialOperation const& edit : edits.materials)
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << "mmmmm" << MATERIAL_EDIT_NAMES[int(edit.getType())];
}

void printCopies(RenderedCopy const& copy) {
  if (!isDevelopmentEnviro()) return;
  DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << "ooooo Update thread ObjectInfos:";
  for (auto const& [id, link] : copy.objects) {
    std::wostringstream line;
    line << L"ooooo " << toText(id) << L", object: " << link.ForceGetLink();
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << line.str().c_str();
  }
}

void printObjects(char const* prefix, BaseObject* first) {
  if (!isDevelopmentEnviro()) return;
  int const depth = getMaxDepth(first);
  std::wostringstream header;
  header << prefix << std::wstring(size_t(4 * depth), L' ') << L"     Unique enum.v v Control object";
  DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << header.str().c_str();
  printTree(prefix, first, 0, depth, ' ');
}

bool isConsistent(RenderedCopy const& copy, RenderFrameData const& frameData) {
  std::unordered_set<BaseObject const*> objects;
  // Needs a copy that has a document. The test goes one way: an object of the copy without a ray
  // object or light is no inconsistency.
  collect(copy.document->GetFirstObject(), objects);
  for (auto const& [handle, object] : frameData.getObjects())
    if (RayObject const* const ray = object.getRayObject(); ray && !objects.contains(ray->link)) return false;
  for (auto const& [handle, light] : frameData.getLights())
    if (!objects.contains(light.getLight()->link)) return false;
  return true;
}

}
