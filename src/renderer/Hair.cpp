/*
 * Turns the host's hair objects into hair geometry for the core. For a frame, generateGeometry
 * lets a hair object generate its guides once and stores the strands in the render objects that
 * show it; parseGeometry later converts them into points, radii and mapping, and returns false
 * where none were stored. Two hashes save work in interactive renders: getOrigin tells before
 * generating whether the sources have changed, getKey afterwards whether the strands have.
 */
#include "renderer/Hair.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <unordered_map>

#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "dataobjects/GeometryObjects.h"
#include "kestal/Memory.h"
#include "materials/maps/HairMaps.h"
#include "nubrixcore/Scene.h"
#include "renderer/RenderFrameData.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/NodeLinks.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

// Asked for every strand, of which there may be millions.
bool isAskedToBreak(BaseThread const* thread, int guide) {
  constexpr int GUIDES_PER_TEST = 10000;
  // Guide 0 passes the test too, so even a few strands ask once; 25000 strands ask at 0, 10000 and
  // 20000. Without a thread there is no break.
  return guide % GUIDES_PER_TEST == 0 && thread && thread->TestBreak();
}

// Whether the host's hair material that the tag links lets light through.
bool isTransparent(BaseTag* tag) {
  constexpr Int32 TRANSPARENCY = 1516;
  if (!tag || !tag->IsInstanceOf(NodeType::HairMaterialTag)) return false;
  BaseList2D* const material =
      tag->GetDataInstance()->GetLink(Hair::TAG_MATERIAL, tag->GetDocument(), NodeType::HairMaterial);
  return material && material->GetDataInstance()->GetBool(TRANSPARENCY);
}

// Also hands back the strand's transparency, which decides whether the hairs count as opaque.
HairStrands::Shading readShading(HairMaterialData& material, int guide, double& transparency) {
  constexpr float PERCENT = 0.01f;
  Float unused, reflection, backWeight, base, primary, primaryGloss, secondary, secondaryGloss;
  Bool hasBackLight, primaryOn, secondaryOn, unusedSwitch;
  // The host fills every argument. Those not needed share one variable, whose value means nothing
  // afterwards.
  material.GetMaterialData(guide, unused, unused, unused, transparency, unused, reflection, backWeight, hasBackLight,
                           unused, base, primaryOn, primary, primaryGloss, unused, secondaryOn, unusedSwitch, secondary,
                           secondaryGloss, unused, unused);
  // The two gloss values come in percent, so 50 becomes 0.5, while the strengths are taken as they
  // are.
  return {.backWeight = float(backWeight),
          .baseScalar = float(base),
          .primaryOn = primaryOn,
          .secondaryOn = secondaryOn,
          .primaryStrength = float(primary),
          .secondaryStrength = float(secondary),
          .primaryScalar = float(primaryGloss) * PERCENT,
          .secondaryScalar = float(secondaryGloss) * PERCENT,
          .ior = C4DHairEvaluationMap::calculateIor(float(reflection), float(backWeight))};
}

// The geometry of strands also changes when the hair object does not: with what they grow on, and with their material.
Hash getKey(::HairObject& hair, HairStrands const& hairs) {
  Hash key = uint64_t(hairs.opaque);  // mixed word by word: this runs over all points at every update
  auto const add = [&](double number) {
    // The rotation makes the order count, so two points that swap places change the key.
    key = (std::rotl(key, 23) ^ std::bit_cast<uint64_t>(number)) * 0x9e3779b97f4a7c15;
  };
  auto const addVector = [&](::Vector const& v) { add(v.x), add(v.y), add(v.z); };
  int const segments = hairs.guides.GetSegmentCount();
  ::Vector const* point = hairs.guides.GetPoints();
  // The points of all guides lie in one array, hence the pointer runs on from guide to guide.
  for (int guide = 0; guide < hairs.strands.size(); ++guide) {
    addVector(hairs.strands[guide].rootUv);
    for (int i = 0; i <= segments; ++i, ++point) {
      if (hairs.surface) addVector(*point);  // else they lie still in the space of the hair object
      // With 4 segments the thickness is taken at 0, 0.25, 0.5, 0.75 and 1. The max avoids 0 / 0
      // for guides without segments.
      if (hairs.material) add(hairs.material->GetThickness(guide, double(i) / std::max(segments, 1), -1));
    }
  }
  Matrix const place = hair.GetMg();
  // parseGeometry takes the points back into the space of the hair object, so on a surface their
  // result depends on its place as well.
  if (hairs.surface)
    for (::Vector const& part : {place.offset, place.xAxis, place.yAxis, place.zAxis}) addVector(part);
  return key;
}

// Another number after any change to what hairs come from: their object, all that it or its tags link to, what they
// grow on, and the time.
Hash getOrigin(BaseObject& hair) {
  HashBuilder origin;
  auto const add = [&](BaseList2D const& node) {
    // The address tells nodes apart, so a link to another node counts even if the change counters
    // happen to agree.
    origin.add(uint64_t(&node));
    origin.add(node.GetDirty(Dirty::Data | Dirty::Matrix | Dirty::Cache) +
               node.GetHDirty(HDirty::ObjectTree | HDirty::Shaders));
  };
  auto const addWithPlace = [&](BaseObject const& object) {
    add(object);
    // Added by value, because the world matrix also changes when a parent moves.
    Matrix const place = object.GetMg();
    for (::Vector const& part : {place.offset, place.xAxis, place.yAxis, place.zAxis})
      for (double const number : {part.x, part.y, part.z}) origin.add(std::bit_cast<uint64_t>(number));
  };
  auto const addLinked = [&](BaseList2D& linked, bool) { add(linked); };
  addWithPlace(hair);
  forEachLinkedNode(hair, addLinked);
  // Tags are followed as well, since the hair material is linked by one of them and not by the
  // object.
  for (BaseTag* tag = hair.GetFirstTag(); tag; tag = tag->GetNext()) {
    add(*tag);
    forEachLinkedNode(*tag, addLinked);
  }
  constexpr int BELOW = 1;
  // The surface may be a whole hierarchy, so the objects below it count too.
  if (BaseObject* const surface = static_cast<::HairObject&>(hair).GetSurface())
    for (Detail::C4DNodeIterator<BaseObject> part(surface, BELOW); part; ++part) addWithPlace(**part);
  BaseTime const time = hair.GetDocument()->GetTime();
  origin.add(std::bit_cast<uint64_t>(time.Get()));
  return origin.value;
}

// A picture without them would replace one that has them. An interactive render goes on: its user sees what is missing.
void reportNoMemory(::HairObject const& hair, RenderFrameData const& frameData) {
  String const text = "There is not enough memory for the hairs of " + Converter::convertString(hair.GetLabel());
  if (frameData.interactive) return reportWarning(text);
  reportError(text);
  throw OutOfMemoryException();
}

// Null: the hair object does not render, or has no hairs.
SharedPtr<HairStrands const> generate(::HairObject& hair, RenderFrameData const& frameData, Hash origin) {
  BaseThread* const thread = frameData.videoPostStruct->thread;
  // An object that does not render is never locked, and one that cannot be locked has no hairs.
  if (!Hair::renderingEnabled(hair) || !hair.Lock(hair.GetDocument(), thread, false, 0)) return {};
  // Unlocks on every way out, including the exception from reportNoMemory.
  struct Locked {
    ~Locked() { hair.Unlock(); }
    ::HairObject& hair;
  } const locked{hair};
  HairMaterialData* material = nullptr;
  HairGuides* const guides = hair.GenerateHair(0, -1, -1, &material, nullptr);
  if (!guides) {
    // The host returns null for a break too, which is no lack of memory and is not reported.
    if (!thread || !thread->TestBreak()) reportNoMemory(hair, frameData);
    return {};
  }
  auto strands = makeSharedPtr<HairStrands>(*guides, material, thread);
  // Before getKey, which hashes the points only if a surface is set.
  if (BaseObject const* const surface = hair.GetSurface()) strands->surface = surface->GetMg();
  // Costs a pass over all points, so it is done only where pictures follow one another.
  if (frameData.interactive) strands->key = getKey(hair, *strands);
  bool const isComplete = !thread || !thread->TestBreak();
  // After a break the strands may be incomplete. Without their origin the next update does not
  // take them for current.
  if (isComplete) strands->origin = origin;
  return strands;
}

}

// --- what the host says ---

HairStrands::HairStrands(HairGuides& guides, HairMaterialData* material, BaseThread* thread)
    : guides(guides), material(material) {
  // Strands count as opaque if no material has transparency switched on, or if it is below this
  // for each of them. One strand at 0.3 under such a material is enough to make the whole object
  // not opaque.
  constexpr double NEGLIGIBLE = 0.0001;
  strands.resize(guides.GetCount());
  BaseTag* seenTag = nullptr;
  bool canBeTransparent = false, isNegligible = true;
  for (int guide = 0; guide < strands.size(); ++guide) {
    // Leaves the rest unfilled; generate tests for the break again and then withholds the origin.
    if (isAskedToBreak(thread, guide)) return;
    Strand& strand = strands[guide];
    strand.rootUv = guides.GetRootUV(guide);
    guides.GetRootData(guide, strand.rootPosition, strand.rootNormal, strand.rootPolygon, false, true, false);
    if (!material) continue;
    // The material is looked up only when the tag differs from that of the strand before, which
    // saves a link lookup per strand.
    if (BaseTag* const tag = material->GetMaterialTag(guide); tag != std::exchange(seenTag, tag))
      canBeTransparent |= isTransparent(tag);
    double transparency = 0;
    strand.shading = readShading(*material, guide, transparency);
    isNegligible &= transparency < NEGLIGIBLE;
  }
  opaque = !canBeTransparent || isNegligible;
}

bool Hair::isHair(BaseObject const& object) {
  constexpr std::string_view DUMMY = "__hair_dummy_ignore__";
  if (object.IsInstanceOf(NodeType::Hair)) return true;
  // Asked for every object of a render: the length rules out nearly all names without making a text.
  ::String const name = object.GetName();
  return name.GetLength() == Int64(DUMMY.size()) && name == ::String(DUMMY.data());
}

bool Hair::isHair(RayObject const& object) {
  return object.type == RayObjectType::Polygons && object.link && isHair(*object.link);
}

// Null as well when the object carries no custom data or data of another type.
Hair const* Hair::get(ManualRayObject const& object) { return dynamic_cast<Hair const*>(object.getCustomData()); }

BaseObject* Hair::getHair(BaseObject& object) {
  // Something in the cache of a hair object leads up to that object; null if no hair object is
  // above it.
  BaseObject* hair = isHair(object) ? &object : nullptr;
  while (hair && !hair->IsInstanceOf(NodeType::Hair)) hair = hair->GetCacheParent();
  return hair;
}

BaseObject* Hair::getHair(RayObject const& ray) { return isHair(ray) ? getHair(*ray.link) : nullptr; }

BaseObject* Hair::getSurface(BaseObject& object) {
  BaseObject* const hair = getHair(object);
  return hair ? static_cast<::HairObject*>(hair)->GetSurface() : nullptr;
}

bool Hair::renderingEnabled(BaseObject& hair) {
  constexpr Int32 RENDER = 1190, GENERATE = 1031;
  BaseContainer const& c = *hair.GetDataInstance();
  Int32 const kind = c.GetInt32(GENERATE);
  return c.GetInt32(RENDER) != 0 && (kind == 0 || kind == 6 || kind == 7);
}

void Hair::disableCinemaHair(RenderData& settings) {
  for (BaseVideoPost* post = settings.GetFirstVideoPost(); post; post = post->GetNext())
    if (post->IsInstanceOf(NodeType::HairVideoPost) && !post->HasBits(NodeBit::Disabled))
      return post->SetBits(NodeBit::Disabled);
}

void Hair::initializeCompositingFlags(RayObject& object) {
  if (!object.link) return;
  object.switch1000 = object.switch1001 = object.switch1002 = object.switch1126 = object.switch1017 = 1;
  object.switch1004 = object.switch1143 = object.switch1145 = 0;
  object.rayVisibility = 1 | 2 | 4 | 16;
}

// --- for the core ---

// A hair object generates once, however many instances it has.
void Hair::generateGeometry(RenderFrameData& frameData) {
  // Those of the last picture, where nothing has changed that they come from.
  std::unordered_map<BaseObject*, SharedPtr<HairStrands const>> generated;
  // Filled in interactive renders only; elsewhere the lookup below adds an empty entry.
  std::unordered_map<BaseObject*, Hash> origins;
  if (frameData.interactive)
    for (RayObjectHandle handle : frameData.getHairs()) {
      ManualRayObject const& object = frameData.getRayObject(handle);
      BaseObject* const hair = getHair(*object.getRayObject());
      if (!hair) continue;
      auto const [origin, isNew] = origins.try_emplace(hair);
      // Computed once per hair object, however many instances ask.
      if (isNew) origin->second = getOrigin(*hair);
      Hair const* const former = get(object);
      // One instance with current strands is enough to supply all the others of the same hair
      // object.
      if (former && former->mStrands->origin == origin->second) generated.emplace(hair, former->mStrands);
    }

  for (RayObjectHandle handle : frameData.getHairs()) {
    ManualRayObject& object = frameData.getRayObject(handle);
    BaseObject* const hair = getHair(*object.getRayObject());
    if (!hair) continue;
    auto const [found, isNew] = generated.try_emplace(hair);
    // Reused strands are in the map already and skip this. A null result is kept too, so a failed
    // object is not tried again for its next instance.
    if (isNew) found->second = generate(static_cast<::HairObject&>(*hair), frameData, origins[hair]);
    // Read before setCustomData below replaces it.
    Hair const* const former = get(object);
    // Only a change from one set of strands to another is noted here, not hairs that appear or
    // vanish.
    if (former && found->second && former->getStrands().key != found->second->key)
      frameData.changes.replacedRayObjects.insert(object.getUuid());
    // Without strands the old data is removed, so that parseGeometry does not build yesterday's
    // hairs.
    object.setCustomData(found->second ? makeAutoPtr<Hair>(found->second) : AutoPtr<Hair>());
  }
}

bool Hair::parseGeometry(VolumeData&, MaterialPool&, ManualRayObject const& object, IGeometryGroup& group,
                         BaseThread* thread) {
  Hair const* const hair = get(object);
  if (!hair) return false;
  HairStrands const& hairs = hair->getStrands();
  HairGuides const& guides = hairs.guides;
  HairMaterialData* const material = hairs.material;
  Array<HairStrands::Strand> const& strands = hairs.strands;
  // 4 segments have 5 points. Guides without segments get none, which also keeps the division by
  // pointCount - 1 from being one by 0.
  int const pointCount = guides.GetSegmentCount() > 0 ? guides.GetSegmentCount() + 1 : 0;
  // The points lie where the hair object itself stands, which an instance does not. Their thickness is that in the
  // world, so the object's scale must not change it.
  Matrix const toObject = ~object.getRayObject()->link->GetMg();
  // The cube root of the volume factor. An object scaled by 2 gives 1/8 and so 0.5: a thickness of
  // 4 becomes a radius of 1, which is 2 in the world, half of 4.
  double const scale = std::cbrt(std::abs(Dot(toObject.xAxis, Cross(toObject.yAxis, toObject.zAxis))));

  ListPropertyValue<CompressedPos> mappingVertices;
  ListPropertyValue<int> firstVertices;
  // Widened before multiplying, as a million strands of 3000 points exceed an int.
  mappingVertices.resize(int64_t(strands.size()) * pointCount);
  firstVertices.resize(strands.size());
  // This pointer and the two after it run along with the callback, so guides have to be asked for
  // in ascending order.
  CompressedPos* mappingVertex = mappingVertices.getMutableItems();
  int* firstVertex = firstVertices.getMutableItems();
  ::Vector const* hostPoint = guides.GetPoints();

  auto core = makeEntity<HairObject>();
  bool isBroken = false;
  core->addPrimitivesFromGuidePoints(
      [&](int guide, Stack<HairObject::GuidePoint>& points) {
        // Stays true after a break, so the remaining guides add no points although the test itself
        // is made only at some of them.
        if (isBroken |= isAskedToBreak(thread, guide)) return;
        *firstVertex++ = guide * pointCount;
        points.resize(pointCount);
        for (int i = 0; i < pointCount; ++i) {
          double const t = double(i) / (pointCount - 1);
          // Without a material the strand tapers from 1 at the root to 0.1 at the tip.
          double const thickness = material ? material->GetThickness(guide, t, -1) : 1 - 0.9 * t;
          ::Vector const point = toObject * *hostPoint++;
          points[i].position[0] = float(point.x);
          points[i].position[1] = float(point.y);
          points[i].position[2] = float(point.z);
          // Half the thickness, brought into the object's space.
          points[i].radius = float(thickness * 0.5 * scale);
          ::Vector const& uv = strands[guide].rootUv;
          *mappingVertex++ = {float(uv.x), float(uv.y), float(t)};
        }
      },
      strands.size());
  HairObject::MappingChannel mapping;
  // Moved only now, because the callback writes into these lists through plain pointers.
  mapping.vertices = std::move(mappingVertices);
  mapping.firstVertexIndices = std::move(firstVertices);
  core->data.mappingChannels.appendItem(mapping);
  group.addObject(core);
  return true;
}

}
