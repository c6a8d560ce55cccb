/*
 * Fills the render elements of a camera sample, one Float4 for each element in the order of the
 * settings. The constructor flattens those settings into mElements, and light selections also into
 * mSelections. For a sample, begin() clears the values, writeSurface() or writeBackground() stores
 * what the ray met, addLight() sums light into the selections, and finish() adds what is known
 * only once the path has ended. finish() reads surface colours back from the values, so it must
 * come last and run once.
 */
#include "nubrixcore/src/paths/ElementPlan.h"

#include <bit>
#include <unordered_map>

#include "nubrixcore/ShutterMotion.h"
#include "nubrixcore/src/materials/ShadeContext.h"
#include "tintora/MapMath.h"
#include "tintora/Randomizer.h"

namespace Kestal::Nubrix {
namespace {

using MapMath::grey;
using MapMath::hashColor;

Float4 toValue(Rgb const& c, float alpha = 1) { return {{c.r, c.g, c.b, alpha}}; }
// Brings -1..1 to 0..1: a normal of (0, 0, 1) becomes (0.5, 0.5, 1).
Rgb normalColor(Dir const& n) { return {(n.x + 1) / 2, (n.y + 1) / 2, (n.z + 1) / 2}; }

ShutterMotion const* findMotion(SceneInstance const& instance) {
  Any const* const property = instance.handle->getUserProperty(ShutterMotion::KEY);
  return property ? property->getIf<ShutterMotion>() : nullptr;
}

// From one end of the shutter to the other.
Rgb toVelocity(CameraModel const& camera, Pos const (&place)[2], bool isOnScreen, float multiplier, float offset) {
  Pos moved = place[1] - place[0];
  if (isOnScreen) {
    // Each end is projected with the camera of its own time, so a moving camera gives resting
    // things a velocity too.
    Vector2 from = camera.project(place[0], 0), to = camera.project(place[1], 1);
    moved = {to.x - from.x, to.y - from.y, 0};
  }
  // The offset comes after the multiplier and is what rest looks like: a move of 4 with multiplier
  // 0.5 and offset 0.5 gives 2.5.
  auto const scale = [=](float v) { return MapMath::finite(v * multiplier) + offset; };
  return {scale(moved.x), scale(moved.y), scale(moved.z)};
}

Rgb getVelocity(ElementSurface const& s, bool isOnScreen, float multiplier, float offset) {
  Pos place[2];
  SceneInstance const& instance = s.scene.instances[s.hit.instance];
  ShutterMotion const* const known = findMotion(instance);
  // The hit happened at some time within the shutter. Going back to object space with the matrix
  // of that time gives a point that both ends can place anew.
  Pos const inObject = known ? instance.getObjectToWorld(s.hit.time).inverse().transformPoint(s.hit.position) : Pos();
  for (int i = 0; i < 2; ++i) {
    if (known) {
      place[i] = (isOnScreen ? known->inView : known->inWorld)[i].transformPoint(inObject);
      continue;
    }
    auto corner = s.scene.geometry.getTriangle(s.hit.instance, s.hit.object, s.hit.primitive, float(i));
    // The same point of the triangle, by its barycentric coordinates, at time 0 and at time 1.
    place[i] = corner[0] * (1 - s.hit.u - s.hit.v) + corner[1] * s.hit.u + corner[2] * s.hit.v;
  }
  // What glass shows from elsewhere, even from behind the camera, is no place on the screen.
  constexpr float ASIDE = 0.7f;  // cosine
  Dir const way = vectorCast<Dir>(s.hit.position - s.camera.ray.origin);
  if (isOnScreen && dot(way, s.camera.ray.direction) < ASIDE * getLength(way)) return grey(offset);
  return toVelocity(s.scene.camera, place, isOnScreen, multiplier, offset);
}

}

ElementPlan::ElementPlan(FrozenScene const& scene, ArrayView<RenderElementData const> elements) {
  for (RenderElementData const& data : elements) {
    Element e;
    auto code = data.elementType.get();
    // The type may come as the enum or as a plain number; both end in e.type, which decides what
    // choice, flag, low and high mean.
    if (auto* type = code.getIf<RenderElementType>()) e.type = *type;
    if (auto* type = code.getIf<int>()) e.type = RenderElementType(*type);
    switch (e.type) {
      case RenderElementType::Components: {
        auto parameters = data.components.get();
        e.direct = parameters.directIncluded.get();
        e.indirect = parameters.indirectIncluded.get();
        e.emission = parameters.emissionIncluded.get();
        e.volumeDirect = parameters.volumetricDirectIncluded.get();
        e.volumeIndirect = parameters.volumetricIndirectIncluded.get();
        break;
      }
      case RenderElementType::SourceColor:
        e.choice = int(data.sourceColor.get().type.get());
        break;
      case RenderElementType::RawComponent:
        e.choice = int(data.rawComponent.get().type.get());
        mHasRawLight = true;
        break;
      case RenderElementType::Albedo: {
        auto parameters = data.albedo.get();
        e.low = parameters.lowThreshold.get();
        e.high = parameters.highThreshold.get();
        break;
      }
      case RenderElementType::Normals:
        e.flag = data.normals.get().shading.get();
        break;
      case RenderElementType::UvwCoords:
        e.choice = data.uvws.get().channel.get();
        break;
      case RenderElementType::Id:
        e.choice = int(data.idInfo.get().type.get());
        break;
      case RenderElementType::Velocity: {
        auto parameters = data.velocity.get();
        e.flag = parameters.mode.get() == RenderElementParams::VelocityMode::Camera;
        // Needed only on screen, where writeBackground() has to know how the camera turns.
        if (e.flag) findViews(scene);
        e.multiplier = parameters.multiplier.get();
        e.offset = parameters.offset.get();
        break;
      }
      case RenderElementType::ZDepth: {
        auto parameters = data.zDepth.get();
        e.low = parameters.minDepth.get();
        e.high = parameters.maxDepth.get();
        e.flag = parameters.clamp.get();
        // Without an override the background lies at the largest depth and so reads as 1.
        e.far = parameters.overrideEnviroDistance.get() ? parameters.enviroDistance.get() : e.high;
        break;
      }
      case RenderElementType::Map: {
        auto parameters = data.map.get();
        e.map = ColorOrMap::Evaluator(parameters.map.get());
        e.excluded = parameters.excluded.get();
        e.flag = parameters.overrideBackground.get();
        e.backgroundColor = parameters.overrideBackgroundColor.get();
        break;
      }
      case RenderElementType::LightSelect: {
        // Each selection owns one bit of LightGroups. Beyond 64 the break leaves only the switch:
        // the element keeps its place but receives no light.
        if (mSelections.size() == 64) break;
        auto parameters = data.lightSelect.get();
        // The element is appended after the switch, so the present size is the index it will get.
        Selection selection{int(mElements.size()), {}, {}, parameters.includeRest.get()};
        for (OpaqueHandle const& node : parameters.includedNodes.get()) selection.nodes.push_back(node);
        for (OpaqueHandle const& node : parameters.includedEnvironments.get()) selection.environments.push_back(node);
        mSelections.push_back(std::move(selection));
        break;
      }
      default:
        break;
    }
    // Also for types without settings: index i here must match values[i] everywhere below.
    mElements.push_back(std::move(e));
  }
}

void ElementPlan::findViews(FrozenScene const& scene) {
  for (SceneInstance const& instance : scene.instances) {
    ShutterMotion const* const known = instance.handle ? findMotion(instance) : nullptr;  // null: it has gone
    if (!known) continue;
    // Object to view after world to object: the object cancels out and the camera's own matrix
    // remains, the same whichever instance it comes from.
    for (int i = 0; i < 2; ++i) mViews[i] = known->inView[i] * known->inWorld[i].inverse();
    // A flat object has no usable inverse, and the probe direction then has no length; the next
    // instance is tried.
    if (getLength(mViews[0].transformDir({1, 2, 3})) > 0) break;  // else the object is flat
  }
}

LightGroups ElementPlan::getGroups(OpaqueHandle const& source, bool isEnvironment) const {
  // A source that some selection names goes to those alone; the rest is for sources that nobody
  // names. If selections 0 and 2 name a lamp and 1 includes the rest, the lamp gets bits 0 and 2,
  // that is 5, and any other source gets 2.
  LightGroups named = 0, rest = 0;
  for (size_t i = 0; i < mSelections.size(); ++i) {
    Selection const& selection = mSelections[i];
    auto const& list = isEnvironment ? selection.environments : selection.nodes;
    // Nodes are compared by address; an empty handle means the main environment.
    auto isSource = [&](OpaqueHandle const& h) { return h.pointer == source.pointer; };
    if (std::any_of(list.begin(), list.end(), isSource)) named |= LightGroups(1) << i;
    if (selection.includesRest) rest |= LightGroups(1) << i;
  }
  return named ? named : rest;
}

void ElementPlan::begin(Float4* values) const { std::fill_n(values, mElements.size(), Float4()); }

void ElementPlan::addLight(LightGroups groups, Rgb const& light, Float4* values) const {
  // Clears the lowest bit each round: 5 serves selection 0, then 2, and ends. The light is added
  // in full to each, not divided.
  for (; groups; groups &= groups - 1) {
    Float4& value = values[mSelections[std::countr_zero(groups)].element];
    value[0] += light.r;
    value[1] += light.g;
    value[2] += light.b;
  }
}

uint64_t ElementPlan::getId(ElementSurface const& s, RenderElementParams::IdType type) const {
  using RenderElementParams::IdType;
  // The object lies in the upper half: object 2 and primitive 5 give 2 * 2^32 + 5. Through
  // uint32_t, because the sign of a negative number would fill the other half.
  uint64_t const primitive = uint64_t(uint32_t(s.hit.primitive)) | uint64_t(uint32_t(s.hit.object)) << 32;
  SceneInstance const& instance = s.scene.instances[s.hit.instance];
  // The index is only a substitute where the instance has no hash.
  uint64_t const instanceNumber = instance.hash.value_or(uint64_t(s.hit.instance));
  switch (type) {
    case IdType::ScenePrimitive:
      // The + 1 lets instance number 0 change the id too. As the factor is odd, different instance
      // numbers shift the same primitive by different amounts.
      return primitive + (instanceNumber + 1) * 0x9e3779b97f4a7c15ull;
    case IdType::GeometryGroup: {
      Any const* const number = instance.handle->getUserProperty(Randomizer::GEOMETRY_NUMBER);
      uint64_t const* const known = number ? number->getIf<uint64_t>() : nullptr;
      // A number given to the node goes before the id of its group.
      return known ? *known : instance.group->getId();
    }
    case IdType::Instance:
      return instanceNumber;
    case IdType::Material:
      // Materials with the same name and buffer share an id, even if they are different objects.
      return MapMath::hashText(s.material.name) + s.material.bufferId;
    case IdType::SourceNode:
      return instance.sourceNumber;
    default:
      return primitive;
  }
}

Rgb ElementPlan::getSurfaceValue(Element const& e, ElementSurface const& s) const {
  switch (e.type) {
    case RenderElementType::SourceColor:
      // Opacity is no component of the BSDF, so it must be sorted out before the cast.
      if (e.choice == int(RenderElementParams::SourceColorType::opacity)) return grey(s.material.getOpacity(s.point));
      return s.material.getSourceColor(s.point, BsdfComp(e.choice));
    case RenderElementType::RawComponent:
      return s.material.getSourceColor(s.point, BsdfComp(e.choice));  // divided out by finish()
    case RenderElementType::Albedo: {
      Rgb albedo = s.bsdf.getAlbedo();
      float largest = std::max({albedo.r, albedo.g, albedo.b});
      // The largest channel decides: with limits 0.1 and 0.9, (0.05, 0.02, 0.01) shows blue as too
      // dark, and (0.95, 0.5, 0.5) red as too bright.
      return largest < e.low ? Rgb(0, 0, 1) : largest > e.high ? Rgb(1, 0, 0) : albedo;
    }
    case RenderElementType::Normals:
      // A surface without lobes falls back on the normal of the point. The geometric one is turned
      // to the side that the ray met.
      return normalColor(e.flag ? s.bsdf.getLobeCount() ? s.bsdf.getLobe(0).normal : s.point.normal
                                : s.hit.geometryNormal * (s.hit.backside ? -1.f : 1.f));
    case RenderElementType::NormalsDotProduct:
      return grey(std::abs(dot(s.point.normal, s.point.outgoing)));
    case RenderElementType::NormalsDiscrepancy:
      return grey(1 - std::abs(dot(s.hit.normal, s.hit.geometryNormal)));
    case RenderElementType::PrimitiveCoords:
      return {1 - s.hit.u - s.hit.v, s.hit.u, s.hit.v};
    case RenderElementType::UvwCoords: {
      Pos uvw = s.scene.geometry.getUvw(s.hit, e.choice);
      return {uvw.x, uvw.y, uvw.z};
    }
    case RenderElementType::Velocity:
      return getVelocity(s, e.flag, e.multiplier, e.offset);
    case RenderElementType::ZDepth: {
      // Limits 2 and 10 bring a depth of 4 to 0.25. Without the clamp, nearer things go below 0
      // and farther ones above 1.
      float depth = (s.scene.camera.getDepth(s.hit.position) - e.low) / (e.high - e.low);
      return grey(e.flag ? MapMath::clamp01(depth) : MapMath::finite(depth));
    }
    case RenderElementType::WorldPosition:
      return {s.hit.position.x, s.hit.position.y, s.hit.position.z};
    case RenderElementType::Id:
      return hashColor(getId(s, RenderElementParams::IdType(e.choice)));
    case RenderElementType::Map: {
      // Objects that the list does not accept show the background colour, and the map is not
      // evaluated for them.
      if (!e.excluded.accepts(s.scene.instances[s.hit.instance].source.pointer)) return e.backgroundColor;
      ShadeContext context(s.scene, s.camera, s.ray, s.hit, s.rayType, s.depth, s.sampler);
      return MapMath::finite(e.map.evalColor(context, nullptr)).getRgb();
    }
    default:
      return {};
  }
}

void ElementPlan::writeSurface(ElementSurface const& surface, Float4* values) const {
  for (size_t i = 0; i < mElements.size(); ++i) {
    RenderElementType type = mElements[i].type;
    // The order of the enum counts: types from Caustics on wait for finish(). LightSelect must be
    // left out too, as a write here would erase light that addLight() has summed.
    bool isOfSurface = type != RenderElementType::LightSelect && type != RenderElementType::Components &&
                       type < RenderElementType::Caustics;
    if (isOfSurface) values[i] = toValue(getSurfaceValue(mElements[i], surface));
  }
}

void ElementPlan::writeBackground(FrozenScene const& scene, CameraSample const& camera, Ray const& ray,
                                  Sampler& sampler, Float4* values) const {
  for (size_t i = 0; i < mElements.size(); ++i) {
    Element const& e = mElements[i];
    if (e.type == RenderElementType::ZDepth) {
      // The scale of the surfaces, so both fit together. Alpha 0 tells that nothing was met.
      float depth = (e.far - e.low) / (e.high - e.low);
      values[i] = toValue(grey(e.flag ? MapMath::clamp01(depth) : MapMath::finite(depth)), 0);
    } else if (e.type == RenderElementType::Velocity) {
      // It rests in the world, but a camera that turns sees it move.
      constexpr float FAR_AWAY = 1e7f;
      // At this distance a shift of the camera hardly matters, and what remains is its turning.
      Pos const point = camera.ray.origin + vectorCast<Pos>(camera.ray.direction * FAR_AWAY);
      Pos const place[] = {mViews[0].transformPoint(point), mViews[1].transformPoint(point)};
      values[i] = toValue(e.flag ? toVelocity(scene.camera, place, true, e.multiplier, e.offset) : grey(e.offset), 0);
    } else if (e.type == RenderElementType::Map) {
      Rgb color = e.backgroundColor;
      // The flag means that a fixed colour replaces the map; otherwise the map is read as an
      // environment in the ray's direction.
      if (!e.flag) {
        ShadeContext context(scene, camera, ray, HitType::Environment, RayType::direct, 0, sampler);
        color = MapMath::finite(e.map.evalColor(context, nullptr)).getRgb();
      }
      values[i] = toValue(color, 0);
    }
  }
}

void ElementPlan::finish(LightParts const& parts, Rgb const& beauty, float alpha, Float4* values) const {
  for (size_t i = 0; i < mElements.size(); ++i) {
    Element const& e = mElements[i];
    switch (e.type) {
      case RenderElementType::Alpha:
        values[i] = toValue(grey(alpha), alpha);
        break;
      case RenderElementType::Beauty:
        values[i] = toValue(beauty, alpha);
        break;
      case RenderElementType::Caustics:
        values[i] = toValue(parts.caustics, alpha);
        break;
      case RenderElementType::Shadows:
        values[i] = toValue(parts.blocked, alpha);
        break;
      case RenderElementType::LightSelect:
        // Only the alpha: the colours are already the sum from addLight().
        values[i][3] = alpha;
        break;
      case RenderElementType::RawComponent: {
        Rgb light = parts.direct[e.choice] + parts.indirect[e.choice];
        // Light 0.3 on a colour of 0.6 gives 0.5. Where the colour is nearly black, or nothing was
        // met and the value is still 0, the result is 0 rather than a huge number.
        auto divide = [](float a, float b) { return b > 1e-4f ? a / b : 0; };
        values[i] = toValue(
            {divide(light.r, values[i][0]), divide(light.g, values[i][1]), divide(light.b, values[i][2])}, alpha);
        break;
      }
      case RenderElementType::Components: {
        Rgb sum;
        for (int c = 0; c < 4; ++c) {
          // Direct and indirect light are chosen for each of the four components separately;
          // emission and volumes have one switch each.
          if (e.direct.on[c]) sum = sum + parts.direct[c];
          if (e.indirect.on[c]) sum = sum + parts.indirect[c];
        }
        if (e.emission) sum = sum + parts.emission;
        if (e.volumeDirect) sum = sum + parts.volumeDirect;
        if (e.volumeIndirect) sum = sum + parts.volumeIndirect;
        values[i] = toValue(sum, alpha);
        break;
      }
      // The other types keep what was written when the ray met the surface or the background.
      default:
        break;
    }
  }
}

}
