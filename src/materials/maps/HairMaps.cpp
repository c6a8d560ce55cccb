/*
 * Answers the core's questions about a hair strand by calling the host's hair material at the hit.
 * StrandHit finds the strand and the place along it, and HostHit lends the hit object to the
 * thread's volume data while the material is called. askMaterial computes four pairs of colour and
 * number at once; evaluate caches them and picks the one that its map type selects. Opacity asks
 * the material directly, and the index of refraction comes from the strand's own shading data.
 * Where no hair is hit, the maps answer with fixed values.
 */
#include "materials/maps/HairMaps.h"

#include <algorithm>
#include <cmath>

#include "nubrix/utils/InstanceData.h"
#include "nubrix/utils/VDPool.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

// The strand that a context shades.
struct StrandHit {
  // Sets strands and strand together or not at all, so testing one of them is enough. object and
  // index can be set even when no strand was found, so they do not tell success.
  explicit StrandHit(IShadeContext const& context) {
    InstanceData const* const instance = InstanceData::get(context);
    RayHitID id;
    if (instance) instance->retrieveC4DHitInfo(context, object, id);
    Hair const* const hair = object ? Hair::get(*object) : nullptr;
    index = context.getPrimitiveIndex();
    if (!hair || index < 0 || index >= hair->getStrands().strands.size()) return;
    strands = &hair->getStrands();
    strand = &strands->strands[index];
    // The third texture coordinate serves as the place along the strand and is limited to the
    // range from 0 to 1 before the material gets it.
    t = std::clamp(double(context.getUvw(0).z), 0., 1.);
  }

  HairStrands const* strands = nullptr;  // null: no hair was hit
  HairStrands::Strand const* strand = nullptr;
  ManualRayObject const* object = nullptr;
  int index = -1;
  double t = 0;
};

// The calling thread's volume data, at the hit for as long as this lives.
class HostHit : public Noncopyable {
 public:
  // Needs a hit whose object is set, so callers test the strand first. On a thread without an
  // entry volumeData stays null and nothing is exchanged.
  HostHit(MaterialPool& pool, StrandHit const& hit)
      : id(VolumeData::GetObjectNumber(nullptr, hit.object->getRayObject()), hit.index, false) {
    auto* const entry = pool.getSharedTls().getCurrentThreadData();
    volumeData = entry ? entry->volumeData : nullptr;
    if (volumeData) mOuterObject = std::exchange(volumeData->hitObject, hit.object->getRayObject());
  }
  // The volume data belongs to the thread and outlives this object, so the former hit object is
  // put back.
  ~HostHit() {
    if (volumeData) volumeData->hitObject = mOuterObject;
  }

  RayHitID const id;
  VolumeData* volumeData;

 private:
  RayObject* mOuterObject = nullptr;
};

::Vector clamp(::Vector const& v) {
  return {std::clamp(v.x, 0., 1.), std::clamp(v.y, 0., 1.), std::clamp(v.z, 0., 1.)};
}
// By channel; where b is black, 1.
::Vector divide(::Vector const& a, ::Vector const& b) {
  return {b.x != 0 ? a.x / b.x : 1, b.y != 0 ? a.y / b.y : 1, b.z != 0 ? a.z / b.z : 1};
}
Float4 toFloat4(::Vector const& color, float number) {
  return {float(color.x), float(color.y), float(color.z), number};
}

// By the two lowest bits of the map type: colour and number.
StaticArray<Float4, 4> askMaterial(MaterialPool& pool, IShadeContext const& context, StrandHit const& hit) {
  // Must live until the last call to the material below, since those calls use its volumeData and
  // id.
  HostHit const host(pool, hit);
  auto const& [uv, normal, root, polygon, shading] = *hit.strand;
  HairMaterialData& material = *hit.strands->material;
  ::Vector const position = vectorCast<::Vector>(context.getWorldPosition());

  ::Vector const color = material.GetColor(hit.index, hit.t, root, position, uv, normal, host.volumeData, host.id, -1);
  ::Vector const front = clamp(color);
  ::Vector const back =
      clamp(material.GetBackColor(hit.index, hit.t, color, root, position, uv, normal, host.volumeData, host.id, -1));
  ::Vector const base(std::max(front.x, back.x), std::max(front.y, back.y), std::max(front.z, back.z));
  ::Vector primary, secondary;
  // Without specular colours both become black, whatever the call left in them.
  if (!material.GetSpecularColor(hit.index, hit.t, position, uv, normal, host.volumeData, host.id, primary, secondary))
    primary = secondary = {};

  StaticArray<Float4, 4> results;
  results[0] = toFloat4(base, 1 - shading.baseScalar);
  results[1] = toFloat4(primary * shading.primaryStrength, shading.primaryOn ? shading.primaryScalar : 0);
  // The front's share of the base scales the secondary colour: front 0.2 and back 0.4 give base
  // 0.4, so half is kept. When switched off, the number is 0.5, not 0 as for the primary.
  results[2] = toFloat4(divide(front, base) * secondary * shading.secondaryStrength,
                        shading.secondaryOn ? shading.secondaryScalar : 0.5f);
  // The core's share of the light that passes the strand: a white one keeps all of it, from both sides.
  results[3] = toFloat4(front * (1 - shading.backWeight) + divide(back, base) * shading.backWeight, 0);
  return results;
}

}

Float4 C4DHairEvaluationMap::evaluate(IShadeContext const& context, MapCache* cache) const {
  StrandHit const hit(context);
  // askMaterial dereferences both the strand and the material, so this test must come first.
  if (!hit.strands || !hit.strands->material) return {0, 0, 0, 0};
  // The core asks for all results at a point, one after the other.
  uint64_t const key = uint64_t(uintptr_t(hit.strands));
  // The higher bits drop out: PrimaryGlossiness, 17, gives 1 just as Primary does. Both share one
  // result, of which one reads the colour and the other the number.
  int const result = int(mType) & 3;
  // The key holds the address of the strand set plus 0 to 3, but neither the strand's index nor
  // the place along it, so a cache must not be kept from one point to another.
  if (Float4 const* found = cache ? cache->find(key + result) : nullptr) return *found;
  StaticArray<Float4, 4> const results = askMaterial(*mPool, context, hit);
  for (int i = 0; cache && i < 4; ++i) cache->add(key + i, results[i]);
  return results[result];
}

RgbAlpha C4DHairEvaluationMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  Float4 const result = evaluate(context, cache);
  return {Rgb(result[0], result[1], result[2]), 1};
}
MonoAlpha C4DHairEvaluationMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return {evaluate(context, cache)[3], 1};
}

// Of a surface that reflects this share of the light.
float C4DHairEvaluationMap::calculateIor(float reflection, float backLight) {
  constexpr float EPSILON = 1.1920929e-7f, MOST = 0.9f;
  // The cap keeps the denominator below away from 0 and limits the result to about 38. A
  // reflection of 1/3 with a backLight of 1 becomes (1/3) / (4/3) = 0.25.
  if (reflection > EPSILON) reflection = std::min(reflection / (0.5f * backLight + 0.5f + reflection), MOST);
  // Solves the Fresnel reflectance at normal incidence for the index of refraction: 0.25 gives (1
  // + 0.25 + 1) / 0.75 = 3, and 0 gives 1.
  return (2 * std::sqrt(reflection) + reflection + 1) / (1 - reflection);
}

MonoAlpha C4DHairOpacityMap::evalMonoImpl(IShadeContext const& context, MapCache*) const {
  StrandHit const hit(context);
  // Opaque where there is no strand or no material to ask.
  if (!hit.strands || !hit.strands->material) return {1, 1};
  HostHit const host(*mPool, hit);
  double const transparency = hit.strands->material->GetTransparency(hit.index, hit.t, hit.strand->rootUv,
                                                                     hit.strand->rootNormal, host.volumeData, -1);
  return {float(1 - transparency), 1};
}

MonoAlpha C4DHairIorMap::evalMonoImpl(IShadeContext const& context, MapCache*) const {
  StrandHit const hit(context);
  // Needs only the strand, not its material; the fallback of 1 means no refraction.
  return {hit.strand ? hit.strand->shading.ior : 1, 1};
}

}
