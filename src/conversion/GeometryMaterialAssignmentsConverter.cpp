/*
 * Works out which textures lie on which polygons of a ray object and numbers the distinct
 * combinations of front and back textures. The constructor separates textures that cover
 * everything from those limited by a polygon bitmap, then builds each polygon's set and looks up
 * its number in a hash map. The bit sets, equality and hash of AssignedPolygonMaterials carry that
 * look-up. Without restricted textures the groups stay empty and one assignment serves all
 * polygons.
 */
#include "conversion/GeometryMaterialAssignmentsConverter.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

#include "cinema/BaseTag.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

// Must not exceed the 256 bits of a Field, since this limit keeps set() inside it.
constexpr int MAXIMUM_TEXTURES = 256;
constexpr Int32 RESTRICTION_NAME = 1006;  // of a texture tag

using Field = StaticBitField<256, unsigned long long>;

int getLowest(Field const& field) {
  // The first word that is not zero decides: if that is word 1 with the value 64, the result is 64
  // + 6 = 70.
  for (int i = 0; i < 4; ++i)
    if (field.words[i]) return 64 * i + std::countr_zero(field.words[i]);
  return -1;
}

// An empty field first, then the larger numbers.
int compare(Field const& a, Field const& b) {
  bool const aEmpty = getLowest(a) < 0, bEmpty = getLowest(b) < 0;
  // Two empty fields give 1 - 1 = 0; if a alone is empty, 0 - 1 = -1 puts it first.
  if (aEmpty || bEmpty) return int(bEmpty) - int(aEmpty);
  // The last word holds the highest indices, so it is compared first.
  for (int i = 3; i >= 0; --i)
    if (a.words[i] != b.words[i]) return a.words[i] > b.words[i] ? -1 : 1;
  return 0;
}

// A texture tag that names a selection which the host did not find covers nothing.
bool namesSelection(TexData const& texture) {
  return texture.tag && !texture.tag->GetDataInstance()->GetString(RESTRICTION_NAME).IsEmpty();
}

// Polygons of one texture: all, or those of a bitmap.
struct Coverage {
  int texture;
  char side;
  // Borrowed from the ray object, one bit per polygon, 32 to a word.
  UInt32 const* polygons;  // null: all
};

}

void AssignedPolygonMaterials::addMaterial(int textureIndex, char side) {
  if (textureIndex < 0 || textureIndex >= MAXIMUM_TEXTURES) return;
  if (side != 2) front.set(textureIndex);
  if (side != 1) back.set(textureIndex);
}

int AssignedPolygonMaterials::getMainMaterial() const {
  int const f = getLowest(front), b = getLowest(back);
  // An empty side is -1 and must not win the minimum: 5 and -1 give 5, while 5 and 2 give 2.
  return std::min(f, b) >= 0 ? std::min(f, b) : std::max(f, b);
}

bool AssignedPolygonMaterials::operator<(AssignedPolygonMaterials const& other) const {
  int const order = compare(front, other.front);
  return order ? order < 0 : compare(back, other.back) < 0;
}

size_t AssignedPolygonMaterials::Hasher::operator()(AssignedPolygonMaterials const& value) const {
  Hash const h1 = HashBuilder().addBytes(&value.front, sizeof value.front).value;
  Hash const h2 = HashBuilder().addBytes(&value.back, sizeof value.back).value;
  // The mix is not symmetric, so swapping front and back normally changes the hash. Equal halves
  // skip it.
  return h1 == h2 ? h1 : h1 ^ (h2 + 0x9E3779B9 + (h1 << 6) + (h1 >> 2));
}

GeometryMaterialAssignmentsConverter::GeometryMaterialAssignmentsConverter(VolumeData&, ManualRayObject const& object) {
  RayObject const& ray = *object.getRayObject();
  bool const isPolygonal = ray.type == RayObjectType::Polygons;
  int const polygonCount = isPolygonal ? ray.polygonCount : 1;
  texData.resize(std::min(ray.textureCount, MAXIMUM_TEXTURES), false);

  // What covers everything is the same for all polygons; only restrictions tell them apart.
  AssignedPolygonMaterials common;
  Stack<Coverage> restricted;
  for (int i = 0; i < texData.size(); ++i) {
    TexData* const texture = texData[i] = VolumeData::GetTexData(&ray, i);
    if (!texture) continue;
    int const r = texture->restriction;
    // Restriction 0 and indices outside the list yield no bitmap; such a texture covers everything
    // unless its tag names a selection.
    UInt32 const* const polygons = isPolygonal && r > 0 && r < ray.restrictionCount ? ray.restrictions[r] : nullptr;
    if (polygons)
      restricted.push_back({i, char(texture->side), polygons});
    else if (!namesSelection(*texture))
      common.addMaterial(i, char(texture->side));
  }
  // No assignment exists in this case, so readers have to check the size before they take number
  // 0.
  if (!polygonCount) return;
  if (restricted.empty()) {
    distinctAssignments.resize(1, false);
    distinctAssignments[0] = common;
    return;
  }

  polygonGroups.resize(polygonCount, false);
  std::unordered_map<AssignedPolygonMaterials, int, AssignedPolygonMaterials::Hasher> numbers;
  Stack<AssignedPolygonMaterials> distinct;
  AssignedPolygonMaterials last;
  int lastNumber = -1;
  for (int p = 0; p < polygonCount; ++p) {
    AssignedPolygonMaterials materials = common;
    for (Coverage const& coverage : restricted)
      if (coverage.polygons[p / 32] >> (p % 32) & 1) materials.addMaterial(coverage.texture, coverage.side);
    // A run of polygons with equal textures needs a single look-up.
    if (lastNumber < 0 || !(materials == last)) {
      // The size is the next free number and is stored for a new key alone, so numbers follow
      // first appearance and index distinct.
      auto [entry, isNew] = numbers.try_emplace(materials, distinct.size());
      if (isNew) distinct.push_back(materials);
      last = materials;
      lastNumber = entry->second;
    }
    polygonGroups[p] = lastNumber;
  }
  distinctAssignments.resize(distinct.size(), false);
  std::copy(distinct.begin(), distinct.end(), distinctAssignments.begin());
}

GeometryMaterialAssignmentsConverter GeometryMaterialAssignmentsConverter::createFromTrivialAssignments(
    VolumeData&, ManualRayObject const& object, int materialCount) {
  RayObject const* ray = object.getRayObject();
  GeometryMaterialAssignmentsConverter result;
  result.polygonGroups.resize(1, false);
  result.polygonGroups[0] = 0;
  int const textureCount = materialCount > 0 ? materialCount : std::min(ray->textureCount, 1);
  result.texData.resize(textureCount, false);
  for (int i = 0; i < textureCount; ++i) result.texData[i] = VolumeData::GetTexData(ray, i);
  // Number 0 stays empty and number i + 1 holds texture i on both sides: three materials make four
  // assignments. With no materials, number 0 takes the first texture if there is one.
  result.distinctAssignments.resize(materialCount + 1, false);
  for (int i = 0; i < materialCount; ++i) result.distinctAssignments[i + 1].addMaterial(i, 0);
  if (!materialCount && textureCount) result.distinctAssignments[0].addMaterial(0, 0);
  return result;
}

}
