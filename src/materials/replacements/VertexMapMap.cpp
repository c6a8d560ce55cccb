// The weights of a vertex map as shades of grey; white where there are none.
#include <algorithm>

#include "cinema/BaseTag.h"
#include "cinema/PolygonObject.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/replacements/ShaderReplacements.h"
#include "nubrix/utils/InstanceData.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// Finds the host's polygon behind a hit and blends the tag's weights at three of its corners.
// Colour and mono share getWeight and have an alpha of 1.
class VertexMapMap final : public EntityClass<VertexMapMap, AbstractCinemaMap> {
 public:
  VertexMapMap() = default;
  explicit VertexMapMap(VertexMapTag const* tag) : mTag(tag) {}

  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    float const weight = getWeight(context);
    return {Rgb(weight, weight, weight), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache*) const override { return {getWeight(context), 1}; }
  // The tag is not owned, so the pointer is dropped with the render; getWeight answers white from
  // then on.
  void detachFromRenderContext(MaterialPool* pool) override {
    AbstractCinemaMap::detachFromRenderContext(pool);
    mTag = nullptr;
  }

 private:
  float getWeight(IShadeContext const&) const;

  VertexMapTag const* mTag = nullptr;  // of the document that is rendered
};

float VertexMapMap::getWeight(IShadeContext const& context) const {
  constexpr float WHITE = 1;
  // Hits that are not on a surface have no polygon and end as white below.
  InstanceData const* const instance = context.getHitType() == HitType::Surface ? InstanceData::get(context) : nullptr;
  Float32 const* const weights = mTag ? mTag->GetDataAddressR() : nullptr;
  if (!instance || !weights) return WHITE;

  ManualRayObject const* object = nullptr;
  RayHitID hit;
  instance->retrieveC4DHitInfo(context, object, hit);
  RayObject const* const mesh = object ? object->getRayObject() : nullptr;
  if (!mesh || hit.GetPolygon() < 0 || hit.GetPolygon() >= mesh->polygonCount) return WHITE;

  // The core's triangles: a, b, c and c, d, a. The map may belong to another object, which has fewer points.
  auto const& [a, b, c, d] = mesh->polygons[hit.GetPolygon()];
  // A quad with the points 4, 5, 6, 7 gives 4, 5, 6 for the first triangle and 6, 7, 4 for the
  // second, in the order of the local coordinates.
  Int32 const corners[] = {hit.IsSecond() ? c : a, hit.IsSecond() ? d : b, hit.IsSecond() ? a : c};
  auto const isKnown = [&](Int32 corner) { return corner >= 0 && corner < mTag->GetDataCount(); };
  // One corner beyond the tag's data makes the whole hit white, since the weights are read below
  // without another check.
  if (!std::ranges::all_of(corners, isKnown)) return WHITE;
  Pos const shares = context.getLocalCoords();
  // Weights 1, 0 and 0.4 with shares 0.5, 0.25 and 0.25 give 0.5 + 0 + 0.1 = 0.6.
  return weights[corners[0]] * shares.x + weights[corners[1]] * shares.y + weights[corners[2]] * shares.z;
}

EntityHolder<IMap> VertexMapShaderReplacement::buildMap(BaseNubrixShader::BuildShaderData const& request,
                                                        BaseShader* shader) const {
  constexpr Int32 TAG = 1001;
  // GetLink is asked for this type alone, which permits the cast below; without a tag the map is
  // still built and is white.
  BaseList2D* const tag = shader->GetDataInstance()->GetLink(TAG, request.document, NodeType::VertexMapTag);
  return makeEntity<VertexMapMap>(static_cast<VertexMapTag*>(tag));
}

}
