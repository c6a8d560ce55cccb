/*
 * Runs two modeling commands on an object. CurrentStateToObject leaves the source in place and
 * returns a new object made of copies of its meshes, while Triangulate changes the given tree
 * itself. Both put their outcome into the result list, which the command data owns until its
 * destructor runs.
 */
#include "cinema/ModelingCommand.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/src/CacheBuilder.h"

// Frees the results, so a caller that wants to keep one must take it out of the list first. The
// object itself is spared, because Triangulate lists it as its own result.
ModelingCommandData::~ModelingCommandData() {
  for (BaseObject* object : result)
    if (object != this->object) BaseList2D::Free(object);
}

namespace {
enum Command : Int32 { Triangulate = 221, CurrentStateToObject = 245 };

BaseObject* CopyMesh(BaseObject* mesh) {
  Matrix const global = mesh->GetMg();
  BaseObject* copy = mesh->GetClone(COPYFLAGS::NoChildren | COPYFLAGS::NoAnimation);
  // The copy has no parent, so its local matrix has to be the global one of the mesh.
  if (copy) copy->SetMl(global);
  return copy;
}

// Tags of the object that its meshes do not have themselves.
void CopyTags(BaseObject* from, BaseObject* to) {
  BaseTag* last = nullptr;
  for (BaseTag* tag = from->GetFirstTag(); tag; tag = tag->GetNext()) {
    // Texture tags are copied even if the mesh has some. Of other types only the first is copied,
    // since the copy is then found here too.
    if (to->GetTag(tag->GetType()) && tag->GetType() != NodeType::TextureTag) continue;
    BaseTag* copy = tag->GetClone(COPYFLAGS::None);
    if (!copy) continue;
    to->InsertTag(copy, last);
    last = copy;
  }
}

BaseObject* MakeEditable(BaseObject* source, BaseDocument* document) {
  // An object that was never evaluated gets its caches for the moment; those of an open document are current.
  Bool const build = source->IsGenerator() && !source->GetCache();
  if (build) {
    HierarchyHelp help{document ? document : source->GetDocument(), nullptr, {}};
    BuildCache(*source, help);
  }
  // One mesh becomes the result itself; none or several give a null object, with the copies as its
  // children.
  std::vector<BaseObject*> const meshes = CollectMeshes(*source);
  BaseObject* result = meshes.size() == 1 ? CopyMesh(meshes[0]) : BaseObject::Alloc(Onull);
  if (result && meshes.size() != 1) {
    result->SetMl(source->GetMg());
    for (BaseObject* mesh : meshes)
      if (BaseObject* copy = CopyMesh(mesh)) {
        // From global to relative to the group: without rotation, a source at x = 100 and a mesh
        // at x = 130 give 30.
        copy->SetMl(~source->GetMg() * copy->GetMl());
        copy->InsertAsLastChild(result);
      }
  }
  if (result) {
    result->SetName(source->GetName());
    // A source that is its own only mesh was cloned with its tags. The test for Onull comes first
    // because `meshes` may be empty.
    if (result->GetType() == Onull || meshes[0] != source) CopyTags(source, result);
  }
  if (build) source->RestCache();
  return result;
}

// a, b, c, d becomes a, b, c and a, c, d; per-polygon tags follow.
void SplitQuadrangles(PolygonObject& mesh) {
  std::vector<PolygonCorners> triangles;
  std::vector<std::pair<Int32, Bool>> sources;  // polygon, second half
  for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
    PolygonCorners const& p = mesh.GetPolygons()[i];
    triangles.push_back({p.a, p.b, p.c, p.c});
    sources.push_back({i, false});
    // Equal c and d mark a triangle, which stays one polygon. So (0,1,2,3) and (4,5,6,6) become
    // (0,1,2,2), (0,2,3,3) and (4,5,6,6).
    if (p.c == p.d) continue;
    triangles.push_back({p.a, p.c, p.d, p.d});
    sources.push_back({i, true});
  }
  // The old count is read before Resize, since the tags are matched against it below.
  Int32 const count = Int32(triangles.size()), former = mesh.GetPolygonCount();
  if (!mesh.Resize(mesh.GetPointCount(), count)) return;
  std::copy(triangles.begin(), triangles.end(), mesh.EditPolygons());

  for (BaseTag* tag = mesh.GetFirstTag(); tag; tag = tag->GetNext()) {
    auto* corners = dynamic_cast<ArrayTag<CornerVectors>*>(tag);
    if (!corners || corners->GetDataCount() != former) continue;
    auto* data = static_cast<CornerVectors const*>(static_cast<DataTag*>(corners)->GetDataAddressR());
    std::vector<CornerVectors> split;
    for (auto [polygon, second] : sources) {
      CornerVectors const& c = data[polygon];
      split.push_back(second ? CornerVectors{c.a, c.c, c.d, c.d} : CornerVectors{c.a, c.b, c.c, c.c});
    }
    // Assigned only now, because `data` points at the tag's own values until the loop has read
    // them.
    corners->Assign(split);
  }
}

// Goes through the object and everything below it, but not through the siblings of the object it
// starts with.
void TriangulateTree(BaseObject* object) {
  if (object->GetType() == Opolygon) SplitQuadrangles(*static_cast<PolygonObject*>(object));
  for (BaseObject* child = object->GetDown(); child; child = child->GetNext()) TriangulateTree(child);
}
}

Bool SendModelingCommand(ModelingCommandData& data) {
  if (!data.object) return false;
  switch (data.command) {
    case CurrentStateToObject: {
      BaseObject* result = MakeEditable(data.object, data.document);
      if (result) data.result.push_back(result);
      return result != nullptr;
    }
    case Triangulate:
      TriangulateTree(data.object);
      data.result.push_back(data.object);
      return true;
    default:
      return false;
  }
}
