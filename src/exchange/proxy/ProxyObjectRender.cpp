// How renders get the mesh: straight from its file, for the moment that the document is at.
#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/Render.h"
#include "conversion/ObjectConverter.h"
#include "exchange/proxy/ProxyObject.h"
#include "exchange/proxy/ProxyParameters.h"
#include "renderer/tr/AssetHelper.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

using namespace ProxyParameter;

namespace {

// Turns a proxy's file into render geometry whose material ids are texture numbers. The exchange
// passes the renderer's call to the node, which works out the path, loads one moment through
// loadGeometryFromMeshFile, renumbers the materials and sets the mesh into the group; without a
// mesh a dummy goes there instead. getTriangleData takes the same loading path but keeps only
// triangles and positions. The members that the viewport fills are neither read nor written, so a
// render doesn't depend on how far the background jobs have come.
constexpr int NO_MATERIAL = 0xFFFF;

// The first material of the mesh takes the first texture tag, which is the last of the host's textures. Triangles
// without a material take the tag after those of all materials, also of those that only other moments have. Gives the
// largest id.
int takeTextures(ListPropertyValue<int>& ids, int textureCount, int materialCount) {
  constexpr int MOST_MATERIALS = 256;
  int const count = std::min(materialCount, MOST_MATERIALS);
  int* const target = ids.getMutableItems();
  int largest = 0;
  for (int64_t i = 0; i < ids.size(); ++i) {
    // With 3 textures and 2 materials, id 0 becomes 3, id 1 becomes 2 and a triangle without a
    // material gets 1. With a single texture the last two would fall to 0 and below, so they stop
    // at 0. Ids wrap at 256: material 256 shares the texture of material 0.
    target[i] = std::max(0, textureCount - (target[i] == NO_MATERIAL ? count : target[i] % MOST_MATERIALS));
    largest = std::max(largest, target[i]);
  }
  return largest;
}

int takeTextures(IGeometryObject& object, int textureCount, int materialCount) {
  auto* const mesh = dynamic_cast<TriangleObject*>(&object);
  if (!mesh) return 0;
  MaterialIds ids = mesh->data.materialIds.get();
  // The mesh, and below it the local copy of the ids, let go of the list before it is rewritten,
  // so neither refers to it while its items change. Both get it back afterwards.
  mesh->data.materialIds = MaterialIds();
  ListPropertyValue<int> list = ids.perPrimitive.get();
  ids.perPrimitive = ListPropertyValue<int>();
  int const largest = takeTextures(list, textureCount, materialCount);
  ids.perPrimitive = std::move(list);
  mesh->data.materialIds = ids;
  return largest;
}

}

void NubrixProxyExchange::parseObject(VideoPostStruct const& call, BaseObject const* object, int& materialId,
                                      IGeometryGroup& group) const {
  object->GetNodeData<ProxyObject>()->parseObject(call, group, materialId, call.document);
}

void ProxyObject::parseObject(VideoPostStruct const& call, IGeometryGroup& group, int& materialId,
                              BaseDocument* document) const {
  BaseObject& object = *getObject();
  Filename file = object.GetDataInstance()->GetFilename(File);
  // Only a client of a network render looks its file up as an asset; the server and local renders
  // keep the path as it is set.
  bool const isClient = call.netContext && !call.netServer;
  if (isClient && file.IsSet()) file = AssetHelper::resolveAsset(file, call);

  int materialCount = 0;
  // Two documents are at work: the object's own one resolves the path, while the one being
  // rendered gives time and units.
  EntityHolder<IGeometryObject> const mesh =
      loadGeometryFromMeshFile(getProxyFilePath(object.GetDocument(), file), document, &materialCount);
  if (!mesh) {
    // On entry this held the number of textures, which must not be left behind as if it were the
    // largest id.
    materialId = 0;
    return ObjectConverter::createDummyTriangleObject(group);
  }
  materialId = takeTextures(*mesh, std::max(materialId, 0), materialCount);
  group.setObject(mesh);
}

// Empty: there is no mesh at this moment.
EntityHolder<IGeometryObject> ProxyObject::loadGeometryFromMeshFile(Io::Path const& path, BaseDocument* document,
                                                                    int* materialCount) const {
  if (path.empty()) return {};
  AutoPtr<Io::IMeshFile> const file = Io::IMeshFile::create(path);
  if (!file) return {};
  // An unusable file leaves the caller's count untouched, so callers set it beforehand.
  if (materialCount && file->isUsable()) *materialCount = file->getMaterialCount();
  IMeshToIGeometryGroupLoader loader(1);
  SampleInterpolation const sample = file->isUsable()
                                         ? calculateSampleInterpolation(getObject()->GetDataInstance(), *file, document)
                                         : SampleInterpolation();
  if (loadTimeStep(loader, *file, sample, getScale(*file, document))) return loader.outputIntoObject();
  // Only a file that can name a reason is reported; a moment that merely has no mesh passes
  // silently.
  if (String const reason = file->getErrorText(); !reason.empty())
    reportWarning("A proxy is left out of the picture. " + reason);
  return {};
}

bool ProxyObject::getTriangleData(BaseDocument* document, ListPropertyValue<TriangleObject::Triangle>& triangles,
                                  ListPropertyValue<CompressedPos>& positions) const {
  BaseObject& object = *getObject();
  Filename const file = object.GetDataInstance()->GetFilename(File);
  auto const loaded = loadGeometryFromMeshFile(getProxyFilePath(object.GetDocument(), file), document);
  auto const* const mesh = dynamic_cast<TriangleObject const*>(loaded.get());
  // Returning before the first assignment is what leaves both lists as they were.
  if (!mesh) return false;
  triangles = mesh->data.triangles.get();
  positions = mesh->data.mbSnapshots.get()[0].vertices.get();
  return true;
}

}
