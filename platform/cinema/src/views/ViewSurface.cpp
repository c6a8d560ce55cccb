/*
 * Collects the surfaces that a view draws, with shapes, face numbers and coats of material, and
 * keeps shapes and textures from one picture to the next. Find sets the kept maps aside, GetShape
 * and GetLook fill new ones and take over what hasn't changed, and the old maps are dropped at the
 * end. PutOn needs the surface's shape first and lists coats until one hides those below. Wires go
 * into a list of their own and get no face numbers.
 */
#include "cinema/src/views/ViewSurface.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/render/SceneColour.h"

namespace {
// Of materials without a texture for views.
Vector GetPlainColor(BaseMaterial const& material, BaseDocument const& document, Vector const& otherwise) {
  constexpr Int32 colorChannel = 0, color = 2100, brightness = 2101;
  if (!material.GetChannelState(colorChannel)) return otherwise;
  BaseContainer const& data = *const_cast<BaseMaterial&>(material).GetDataInstance();
  return ToSceneColour(&document, data.GetVector(color)) * data.GetFloat(brightness, 1);
}

// Clear glass is seen, too.
Float GetPlainAlpha(BaseMaterial const& material) {
  constexpr Int32 transparencyChannel = 2, color = 2400, brightness = 2401;
  constexpr Float least = 0.3;
  if (!material.GetChannelState(transparencyChannel)) return 1;
  BaseContainer const& data = *const_cast<BaseMaterial&>(material).GetDataInstance();
  Vector const clear = data.GetVector(color) * data.GetFloat(brightness, 1);
  // The mean of the three parts counts as what passes through: a grey of 0.5 gives alpha 0.5,
  // while pure white would give 0 and is held at 0.3.
  return std::clamp(1 - (clear.x + clear.y + clear.z) / 3, least, 1.0);
}

// Four normals for each polygon, triangles too, in the order a, b, c, d. A normal tag counts when
// it has an entry for each polygon; otherwise phong normals are taken, and without those the list
// is empty.
std::vector<maxon::Vec3<Float32>> GetNormals(PolygonObject const& mesh) {
  std::vector<maxon::Vec3<Float32>> normals;
  auto const* const own = static_cast<NormalTag const*>(mesh.GetTag(NodeType::NormalTag));
  if (own && own->GetDataCount() >= mesh.GetPolygonCount()) {
    normals.reserve(std::size_t(mesh.GetPolygonCount()) * 4);
    for (CornerVectors const& polygon : std::span(own->GetDataAddressR(), std::size_t(mesh.GetPolygonCount())))
      for (Vector const& corner : {polygon.a, polygon.b, polygon.c, polygon.d}) normals.emplace_back(corner);
    return normals;
  }
  HostArray<maxon::Vec3<Float32>> const smooth(mesh.CreatePhongNormals());
  if (smooth) normals.assign(smooth.get(), smooth.get() + std::size_t(mesh.GetPolygonCount()) * 4);
  return normals;
}

// Mixes the change counts of the mesh and both tags into one number for GetShape to compare. The
// type is added in, so that a tag that comes or goes counts as well as an edited one.
UInt32 GetSmoothing(PolygonObject const& mesh) {
  UInt32 state = mesh.GetDirty(Dirty::Data);
  for (Int32 const type : {NodeType::PhongTag, NodeType::NormalTag})
    if (BaseTag const* const tag = mesh.GetTag(type)) state = state * 31 + tag->GetDirty(Dirty::Data) + type;
  return state;
}
}

// Where no material is.
static Vector GetBareColor(ListedObject const& listed, BaseDocument& document) {
  return listed.step && listed.step->index >= 0 ? ToSceneColour(&document, listed.step->colour)
                                                : GetDisplayColour(listed.object, &document);
}

// The same for all views and floors.
static std::shared_ptr<ViewShape const> const& GetFloor() {
  static constexpr Vector corners[] = {{-FloorReach, 0, -FloorReach},
                                       {-FloorReach, 0, FloorReach},
                                       {FloorReach, 0, FloorReach},
                                       {FloorReach, 0, -FloorReach}};
  static constexpr PolygonCorners polygon{0, 1, 2, 3};
  static PolygonRun const all{0, 1, corners[0], corners[2]};
  // The run stands twice because drawing takes the first as the bound of the whole and begins with
  // the second. The arrays are static, so the shape has no mesh data to hold.
  static auto const floor =
      std::make_shared<ViewShape const>(ViewShape{nullptr, corners, &polygon, 4, 1, {}, {all, all}, 0});
  return floor;
}

// Textures lie there as on a new plane, and go on beside it, as in renders.
static CornerVectors const* GetFloorUvws() {
  // FloorReach / Tile is 250, so the texture runs from -249.5 to 250.5 with its middle, 0.5, at
  // the origin; v falls as z grows.
  constexpr Float Tile = 400, Low = 0.5 - FloorReach / Tile, High = 0.5 + FloorReach / Tile;
  static constexpr CornerVectors uvws{{Low, High, 0}, {Low, Low, 0}, {High, Low, 0}, {High, High, 0}};
  return &uvws;
}

Bool ViewCoat::operator==(ViewCoat const& other) const {
  auto const values = [](ViewCoat const& coat) {
    TexData const& at = coat.place;
    return std::tuple(coat.material, coat.materialState, coat.texture, coat.ball, coat.uvws, at.flags, at.projection,
                      at.side, at.ox, at.oy, at.lenx, at.leny, at.cameraKind);
  };
  // Polygons are compared by content, as equal selections may lie at different addresses; textures
  // and uvws are compared by address.
  return values(*this) == values(other) && color == other.color && alpha == other.alpha && isCut == other.isCut &&
         place.matrix == other.place.matrix && place.worldToCamera == other.place.worldToCamera &&
         std::ranges::equal(polygons, other.polygons);
}

std::vector<ViewSurface> ViewSurfaces::Find(BaseDocument& document, RayWalk const& walk) {
  mFormerShapes = std::exchange(mShapes, {});
  mFormerLooks = std::exchange(mLooks, {});
  mWires.clear();
  std::vector<ViewSurface> surfaces;
  UInt32 faces = 0;
  for (ShownMesh const& shown : GetShownMeshes(walk)) {
    if (shown.isWire) {
      mWires.push_back(
          {GetEdges(shown), GetBareColor(*shown.listed, document), shown.object->HasBits(NodeBit::Selected)});
      continue;
    }
    UInt32 const own = 2 * UInt32(shown.mesh ? shown.mesh->GetPolygonCount() : 1);
    // ~faces is how far the count is from Nothing, so faces + own stays below it and no face can
    // be taken for an empty sample. Meshes after this one are left out.
    if (own >= ~faces) break;  // thousands of millions
    ViewSurface& surface = surfaces.emplace_back();
    surface.shape = GetShape(shown.mesh);
    surface.place = shown.place;
    surface.isSelected = shown.object->HasBits(NodeBit::Selected);
    surface.firstFace = faces;
    faces += own;
    PutOn(surface, *shown.listed, document);
  }
  mFormerShapes.clear();
  mFormerLooks.clear();
  return surfaces;
}

std::shared_ptr<ViewShape const> ViewSurfaces::GetShape(PolygonObject const* shown) {
  std::shared_ptr<ViewShape const>& shape = mShapes[shown];
  if (shape) return shape;
  if (!shown) return shape = GetFloor();
  PolygonObject const& mesh = *shown;
  UInt32 const smoothing = GetSmoothing(mesh);
  if (auto const former = mFormerShapes.find(&mesh); former != mFormerShapes.end()) {
    ViewShape const& known = *former->second;
    // The address of the mesh isn't enough: another may stand there by now, or its arrays may have
    // been replaced.
    if (known.points == mesh.GetPoints() && known.polygons == mesh.GetPolygons() && known.smoothing == smoothing)
      return shape = former->second;
  }
  return shape = std::make_shared<ViewShape>(ViewShape{mesh.ShareData(), mesh.GetPoints(), mesh.GetPolygons(),
                                                       mesh.GetPointCount(), mesh.GetPolygonCount(), GetNormals(mesh),
                                                       mesh.GetRuns(), smoothing});
}

ViewSurfaces::KeptLook const& ViewSurfaces::GetLook(BaseMaterial& material, BaseDocument const& document) {
  auto const [entry, isNew] = mLooks.try_emplace(&material);
  KeptLook& look = entry->second;
  if (!isNew) return look;
  if (auto const former = mFormerLooks.find(&material); former != mFormerLooks.end()) look = former->second;
  look.flat.Take(material.GetViewTexture(), &document);
  // Just a black flat texture calls for the preview; with no flat texture at all, none is taken
  // either.
  Bool const hasOwnColor = !look.flat.texture || !look.flat.texture->IsBlack();
  look.ball.Take(hasOwnColor ? nullptr : material.GetPreview(0), nullptr);
  return look;
}

void ViewSurfaces::KeptPicture::Take(BaseBitmap* shown, BaseDocument const* document) {
  constexpr Int32 Number = 1000;  // a label of bitmaps: another may stand at the same address later
  static Int32 numbers = 0;
  // Forgets the number as well, so that the same bitmap makes a new texture when it comes back.
  if (!shown || shown->GetWidth() < 1 || shown->GetHeight() < 1) return void(*this = {});
  Int32 number = shown->GetData(Number).GetInt32();
  if (number == 0) shown->SetData(Number, GeData(number = ++numbers));
  // The number is stored in either case, but a texture is made just when it differs, so coats with
  // an unchanged bitmap go on comparing equal.
  if (number != std::exchange(bitmap, number)) texture = std::make_shared<ViewTexture>(*shown, document);
}

void ViewSurfaces::PutOn(ViewSurface& surface, ListedObject const& listed, BaseDocument& document) {
  Matrix ownerPlace;
  Dress const dress = FindDress(listed.object, listed.step, ownerPlace);
  // Set before the early returns, so that a surface without coats has its colour; GetPlainColor
  // falls back on it too.
  surface.color = GetBareColor(listed, document);
  surface.isTransparent = false;
  if (dress.textures.empty()) return;

  struct Freeing {
    void operator()(RayObject* record) const { FreeRayObject(record); }
  };
  std::unique_ptr<RayObject, Freeing> const record(AllocRayObject(Int32(dress.textures.size())));
  if (!record) return;
  record->polygonCount = surface.shape->polygonCount;
  FillTextures(*record, surface.data, *listed.object, dress, ownerPlace, nullptr);
  for (TexData const* const place : std::span(record->textures, std::size_t(record->textureCount))) {
    BaseMaterial* const material = place->material;
    UInt32 const* const bits =
        place->restriction < record->restrictionCount ? record->restrictions[place->restriction] : nullptr;
    if (!material || (place->restriction > 0 && !bits)) continue;  // the selection is gone
    ViewCoat& coat = surface.coats.emplace_back();
    coat.material = material;
    // Makes coats differ after an edit of the material, even if its address and texture stay.
    coat.materialState = material->GetDirty(Dirty::Data);
    KeptLook const& look = GetLook(*material, document);
    coat.texture = look.flat.texture;
    coat.ball = look.ball.texture;
    coat.color = GetPlainColor(*material, document, surface.color);
    coat.alpha = GetPlainAlpha(*material);
    coat.isCut = material->HasEditorTransparency();
    coat.place = *place;
    // Channel 0 is read as 1, so set 0 isn't used here; a set that the object lacks gives null.
    Int32 const set = std::max(1, place->uvwChannel);
    coat.uvws = surface.IsFloor() ? GetFloorUvws() : set < record->uvwCount ? record->uvws[set] : nullptr;
    // One bit for each polygon, in words of 32: 70 polygons take 70 / 32 + 1 = 3 words.
    if (bits) coat.polygons = {bits, std::size_t(record->polygonCount) / 32 + 1};
    Bool const isClosed = coat.texture ? coat.texture->IsClosed() : coat.alpha == 1;
    // One open or cut coat is enough, even when a closed one lies below it.
    surface.isTransparent |= !isClosed || coat.isCut;
    if (isClosed && !coat.isCut && coat.IsEverywhere()) break;  // nobody sees those below
  }
}
