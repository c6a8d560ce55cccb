#include "renderer/newir/InteractiveDumps.h"

#include <unordered_set>

#include "cinema/NodeTypes.h"
#include "foundation/StringUtils.h"
#include "kestal/Environment.h"
#include "renderer/RenderFrameData.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix::InteractiveDumps {

namespace {

constexpr char SOURCE[] = "renderer/newir/InteractiveHandler", CATEGORY[] = "IR";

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

String toText(C4DNodeUuid const& id) { return id.isEmpty() ? String("none") : "#" + toStr(id.getHash()); }

// Where a chain of instances ends.
char const* getLinkState(BaseObject* instance, BaseDocument const* document) {
  std::unordered_set<BaseObject const*> visited;
  BaseObject* object = instance;
  while (object && object->GetType() == Oinstance) {
    if (!visited.insert(object).second) return "LINK BROKEN";
    object = object->GetDataInstance()->GetObjectLink(InstanceParameter::LinkedObject, document);
  }
  return object ? "LINK OK" : "LINK BROKEN";
}

BaseObject* getShownCache(BaseObject const& object) {
  BaseObject* const deformed = object.GetDeformCache();
  return deformed ? deformed : object.GetCache();
}

void printTree(char const* prefix, BaseObject& object, int depth, char branch) {
  {
    ::Vector const place = object.GetMg().offset;
    DebugLogger line(SOURCE, __LINE__, __func__, CATEGORY);
    String indentation = String::fromAscii(prefix);
    for (int i = 0; i < depth; ++i) indentation << L"    ";
    indentation << wchar_t(branch);
    line << indentation << static_cast<void const*>(&object) << toText(C4DNodeUuid(&object)) << getTypeName(object)
         << (object.HasBits(NodeBit::Control) ? "input" : "shown") << "IP" << object.GetUniqueIP() << "at" << place.x
         << place.y << place.z;
    if (object.GetType() == Oinstance) line << getLinkState(&object, object.GetDocument());
  }
  for (BaseObject* child = object.GetDown(); child; child = child->GetNext()) printTree(prefix, *child, depth + 1, 'v');
  for (BaseObject* cached = getShownCache(object); cached; cached = cached->GetNext())
    printTree(prefix, *cached, depth + 1, 'C');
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
  for (InteractiveOperation const& edit : edits.objects)
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY)
        << "ppppp" << EDIT_NAMES[int(edit.getType())] << toText(edit.getObject())
        << "parent:" << toText(edit.getPlace().parent) << "pred:" << toText(edit.getPlace().predecessor);
  for (MaterialOperation const& edit : edits.materials)
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << "mmmmm" << MATERIAL_EDIT_NAMES[int(edit.getType())];
}

void printCopies(RenderedCopy const& copy) {
  if (!isDevelopmentEnviro()) return;
  DebugLogger(SOURCE, __LINE__, __func__, CATEGORY) << "ooooo Copied objects:";
  for (auto const& [id, link] : copy.objects)
    DebugLogger(SOURCE, __LINE__, __func__, CATEGORY)
        << "ooooo" << toText(id) << "object:" << static_cast<void const*>(link.ForceGetLink());
}

void printObjects(char const* prefix, BaseObject* first) {
  if (!isDevelopmentEnviro()) return;
  for (BaseObject* object = first; object; object = object->GetNext()) printTree(prefix, *object, 0, ' ');
}

bool isConsistent(RenderedCopy const& copy, RenderFrameData const& frameData) {
  std::unordered_set<BaseObject const*> objects;
  collect(copy.document->GetFirstObject(), objects);
  for (auto const& [handle, object] : frameData.getObjects())
    if (RayObject const* const ray = object.getRayObject(); ray && !objects.contains(ray->link)) return false;
  for (auto const& [handle, light] : frameData.getLights())
    if (!objects.contains(light.getLight()->link)) return false;
  return true;
}

}
