/*
 * Turns an evaluated document into the flat records that a renderer traces. Build reads the region
 * and the camera, walks the document, fills the object records in two parallel passes, sources
 * before instances, and then makes the lights, one volume data per thread and the prepared
 * materials. Whatever is allocated goes into the private books, which the destructor works
 * through, so a build that stops halfway is cleaned up the same way as a finished scene. Scene and
 * volume data meet in one shared block that holds bounds, camera and render parameters.
 */
#include "cinema/RayScene.h"

#include <algorithm>
#include <limits>
#include <unordered_set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseMaterial.h"
#include "cinema/MaterialData.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "cinema/src/render/ParallelFor.h"
#include "cinema/src/render/RayWalk.h"
#include "cinema/src/render/RecordFilling.h"
#include "cinema/src/render/SceneColour.h"
#include "cinema/src/render/SceneShare.h"

// What the scene has to free. Renderers overwrite the records' members, so nothing is freed through those.
struct RayScene::Books {
  // The volume data hold this block too, so it can outlive the scene; the destructor therefore
  // clears its pointer back to the scene.
  std::shared_ptr<SceneShare> share = std::make_shared<SceneShare>();
  std::vector<RayObject*> records;
  std::vector<RecordData> data;  // one per record
  std::vector<RayLight*> lights;
  std::vector<VolumeData*> volumes;
  std::vector<BaseLink*> materials;  // prepared ones; they may be freed while the scene lives
};

namespace {
constexpr Float Far = std::numeric_limits<Float>::max();

// An instance borrows the geometry arrays of its source by pointer, so the source's data must live
// as long as the instance; the books keep both. The bounds are worked out anew from the source's
// local box under the instance's own transformation. Transformation, inverse and colour of the
// record must be set before the call.
void FillInstance(RayObject& record, RecordData& data, ListedObject const& listed, RayObject const& source,
                  RecordData const& sourceData) {
  record.points = source.points, record.pointCount = source.pointCount;
  record.polygons = source.polygons, record.polygonCount = source.polygonCount;
  record.edgeFlags = source.edgeFlags, record.normals = source.normals;
  record.phong = source.phong, record.phongAngle = source.phongAngle;
  SetBounds(record, record.transformation, sourceData.boxCentre, sourceData.boxRadius);

  data.instance = MakeHostArray<RayInstance>(1);
  if (!(record.instance = data.instance.get())) return;
  RayInstance& instance = *record.instance;
  instance.source = listed.source;
  // The points are stored in the world space of the source, so this goes back to its local space
  // and out through the instance. With the source at (100, 0, 0) and the instance at (0, 50, 0),
  // both unrotated, point (110, 0, 0) lands on (10, 50, 0).
  instance.relative = record.transformation * source.inverse;
  instance.reverse = source.transformation * record.inverse;
  Matrix const& axes = instance.relative;
  // Cross products of the axes keep normals perpendicular under uneven scaling, which the axes
  // themselves would not. For axes scaled by (2, 1, 1) the columns get lengths 1, 2 and 2, in
  // proportion to the inverse scales. Lengths are not preserved, so a transformed normal has to be
  // normalised again.
  instance.normal = {{}, Cross(axes.yAxis, axes.zAxis), Cross(axes.zAxis, axes.xAxis), Cross(axes.xAxis, axes.yAxis)};
  instance.instanceObject = listed.step->instance;
  instance.matrix = listed.step->element;
  instance.elementIndex = listed.step->index;
  instance.hasColour = record.hasInstanceColour;
  if (instance.hasColour) instance.colour = record.colour;
}

// Null when memory is exhausted. Sources must be made before their instances.
RayObject* MakeRecord(ListedObject const& listed, RecordData& data, RayObject const* source,
                      RecordData const* sourceData, BaseDocument* document) {
  BaseObject* sphere = GetExactSphere(listed.object);
  BaseObject* link = sphere ? sphere : listed.object;
  Matrix ownerMatrix;
  // The number of textures must be known before the allocation, because the slots lie in the same
  // block as the record.
  const Dress dress = FindDress(link, listed.step, ownerMatrix);
  RayObject* record = AllocRayObject(Int32(dress.textures.size()));
  if (!record) return nullptr;

  record->type = UChar(listed.type);
  record->link = link;
  record->visibility = 1;
  record->auxByte2 = 2;
  record->auxReal = 0.1;
  // An index of -1 stands for a single render instance, which keeps the display colour of its
  // object; from index 0 on the colour of the step applies.
  record->hasInstanceColour = listed.step && listed.step->index >= 0;
  record->colour =
      record->hasInstanceColour ? ToSceneColour(document, listed.step->colour) : GetDisplayColour(link, document);
  const Matrix place = listed.object->GetMg();
  SetTransformation(*record, listed.step ? listed.step->toWorld * place : place);
  FillCompositing(*record, dress.compositing, document);

  // The source is tested first, so an instance is not given polygons of its own. An object listed
  // as Polygons whose own type is another one passes all branches and keeps a polygon count of
  // zero.
  if (source) {
    FillInstance(*record, data, listed, *source, *sourceData);
  } else if (listed.type == RecordType::Polygons && listed.object->GetType() == Opolygon) {
    FillPolygons(*record, data, *static_cast<PolygonObject*>(listed.object));
  } else if (listed.type == RecordType::Sphere) {
    data.boxCentre = link->GetBoxCentre(), data.boxRadius = link->GetBoxRadius();
    SetBounds(*record, record->transformation, data.boxCentre, data.boxRadius);
  } else if (listed.type == RecordType::Floor) {
    record->boundsCenter = record->transformation.offset;
  }
  FillTextures(*record, data, *link, dress, ownerMatrix, source);
  return record;
}

// Spheres have no polygons and need the exception; floors, skies and empty objects leave the
// scene's box as it is. A record with centre 10 and radius 5 on an axis widens the box there to at
// least 5 to 15.
void AddBounds(SceneShare& share, RayObject const& record) {
  if (record.type != UChar(RecordType::Sphere) && record.polygonCount == 0) return;
  const Vector low = record.boundsCenter - record.boundsRadius, high = record.boundsCenter + record.boundsRadius;
  share.low = {std::min(share.low.x, low.x), std::min(share.low.y, low.y), std::min(share.low.z, low.z)};
  share.high = {std::max(share.high.x, high.x), std::max(share.high.y, high.y), std::max(share.high.z, high.z)};
}

// The region is given by its distances from the borders. It never leaves the image, and at least a pixel remains.
RayParameters ReadRegion(BaseContainer const& settings) {
  const Int32 width = settings.GetInt32(5008), height = settings.GetInt32(5009);
  if (!settings.GetBool(7004)) return {width, height, 0, 0, height - 1, width - 1};
  // Raising the size to at least 1 keeps the upper limits of the clamps from falling below zero.
  // The right border is limited by what the left one leaves: with width 100, left 30 and right 90,
  // the right distance is cut to 69 and the region is column 30 alone.
  const Int32 lastColumn = std::max(width, 1) - 1, lastRow = std::max(height, 1) - 1;
  const Int32 left = std::clamp(settings.GetInt32(7005), 0, lastColumn),
              top = std::clamp(settings.GetInt32(7006), 0, lastRow),
              right = lastColumn - std::clamp(settings.GetInt32(7007), 0, lastColumn - left),
              bottom = lastRow - std::clamp(settings.GetInt32(7008), 0, lastRow - top);
  return {width, height, top, left, bottom, right};
}

Matrix FindCamera(BaseDocument const* document) {
  BaseDraw const* view = document->GetRenderBaseDraw();
  if (!view) return {};
  BaseObject const* camera = view->GetSceneCamera(document);
  return (camera ? camera : view->GetEditorCamera())->GetMg();
}
}

RayScene::RayScene() : mBooks(std::make_unique<Books>()) {}

RayScene* RayScene::Build(BaseDocument* document, BaseContainer const& settings, Int32 threads,
                          std::shared_ptr<RenderState> state) {
  if (!document) return nullptr;
  // The constructor is private, so make_unique cannot reach it. On each early return below, this
  // pointer runs the destructor on what the books hold so far.
  std::unique_ptr<RayScene> scene(new RayScene);
  Books& books = *scene->mBooks;
  SceneShare& share = *books.share;
  share.parameters = ReadRegion(settings);
  share.threadCount = std::max(1, threads);
  share.render = std::move(state);
  // The box starts inside out, so the first object sets both corners. Without any bounded object,
  // low stays above high.
  share.low = {Far, Far, Far};
  share.high = {-Far, -Far, -Far};
  share.camera = FindCamera(document);

  // All records: the numbered objects, then skies, foreground and background.
  const RayWalk walk(document);
  std::vector<ListedObject> listed = walk.objects;
  listed.insert(listed.end(), walk.skies.begin(), walk.skies.end());
  if (walk.foreground) listed.push_back({walk.foreground, RecordType::Polygons});
  if (walk.background) listed.push_back({walk.background, RecordType::Polygons});
  // Sized before the parallel passes, so each call writes its own slot and no element moves while
  // others are read.
  books.records.resize(listed.size());
  books.data.resize(listed.size());
  // The first pass makes the records without a source, the second the instances, which read
  // finished records. With sources -1, 0, -1 the first pass makes records 0 and 2, the second
  // record 1. Items of one pass have no fixed order, so a source must not be an instance itself.
  for (Bool instances : {false, true}) {
    if (instances && std::ranges::none_of(listed, [](ListedObject const& each) { return each.source >= 0; })) break;
    ParallelFor(Int64(listed.size()), threads, [&](Int64 i) {
      const Int32 source = listed[i].source;
      if ((source >= 0) != instances) return;
      const RayObject* sourceRecord = instances ? books.records[source] : nullptr;
      if (instances && !sourceRecord) return;
      books.records[i] =
          MakeRecord(listed[i], books.data[i], sourceRecord, instances ? &books.data[source] : nullptr, document);
    });
  }
  // One missing record fails the whole build, so the lists handed to renderers have no holes.
  if (std::find(books.records.begin(), books.records.end(), nullptr) != books.records.end()) return nullptr;

  auto const skies = books.records.begin() + std::ptrdiff_t(walk.objects.size());
  scene->objects.assign(books.records.begin(), skies);
  scene->skies.assign(skies, skies + std::ptrdiff_t(walk.skies.size()));
  if (walk.background) scene->background = books.records.back();
  // The foreground was appended straight after the skies and the background last. With 3 objects,
  // 1 sky and both present, they are records 4 and 5.
  if (walk.foreground) scene->foreground = books.records[walk.objects.size() + walk.skies.size()];
  for (std::size_t i = 0; i < scene->objects.size(); i++) {
    scene->objects[i]->self = scene->objects[i];
    scene->objects[i]->number = Int32(i);
    AddBounds(share, *scene->objects[i]);
  }

  for (ListedObject const& light : walk.lights) {
    RayLight* record = AllocRayLight(document, light.object);
    if (!record) return nullptr;
    books.lights.push_back(record);
    if (!light.step) continue;
    record->transformation = light.step->toWorld * record->transformation;
    // The inverse was taken from the light's own matrix and has to follow the new placement.
    record->inverse = ~record->transformation;
  }
  scene->lights = books.lights;

  for (Int32 thread = 0; thread < share.threadCount; thread++) {
    VolumeData* volume = VolumeData::Alloc();
    if (!volume) return nullptr;
    books.volumes.push_back(volume);
    volume->mShare = books.share;
    volume->mCamera = share.camera;
    volume->time = document->GetTime().Get();
  }
  // Set before the materials are prepared, since their shaders receive a volume data that leads to
  // this block.
  share.scene = scene.get();
  scene->PrepareMaterials(document);
  RememberSceneBounds(share);
  return scene.release();
}

RayScene::~RayScene() {
  // The materials release their render data first, while the volume data and records still exist.
  for (BaseLink*& link : mBooks->materials) {
    // A material freed meanwhile has released its shaders itself.
    if (auto* material = static_cast<BaseMaterial*>(link->ForceGetLink())) {
      if (auto* data = dynamic_cast<MaterialData*>(material->GetNodeData())) data->FreeRender(material);
    }
    BaseLink::Free(link);
  }
  mBooks->share->scene = nullptr;
  for (VolumeData*& volume : mBooks->volumes) VolumeData::Free(volume);
  for (RayLight*& light : mBooks->lights) FreeRayLight(light);
  for (RayObject*& record : mBooks->records) FreeRayObject(record);
}

VolumeData* RayScene::GetVolumeData(Int32 thread) {
  return thread >= 0 && thread < Int32(mBooks->volumes.size()) ? mBooks->volumes[thread] : nullptr;
}

// Every material met on the way may prepare its shaders.
void RayScene::PrepareMaterials(BaseDocument* document) {
  // Materials are often shared between textures, so the set makes sure that each is prepared once.
  std::unordered_set<BaseMaterial*> met;
  InitRenderStruct init(document);
  init.vd = GetVolumeData(0);
  for (RayObject const* record : mBooks->records) {
    for (Int32 i = 0; i < record->textureCount; i++) {
      BaseMaterial* material = record->textures[i]->material;
      if (!material || !met.insert(material).second) continue;
      auto* data = dynamic_cast<MaterialData*>(material->GetNodeData());
      // The link is made before the shaders are prepared: without it the destructor could not find
      // the material again to release them, so the material is skipped.
      BaseLink* link = data ? BaseLink::Alloc() : nullptr;
      if (!link) continue;
      link->SetLink(material);
      mBooks->materials.push_back(link);
      data->InitRender(material, init);
    }
  }
}
