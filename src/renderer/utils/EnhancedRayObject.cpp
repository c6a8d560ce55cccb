/*
 * Builds host ray objects from scene objects, makes instances of existing ones, and wraps those
 * borrowed from the host. A built object first gets its place, then texture data, compositing
 * switches and geometry. An instance points to the arrays of its source and carries a
 * `RayInstance` with the matrices between the two places. Moving keeps these matrices, the
 * textures and the bounds in step, while the points wait for `moveGeometry`. `mOwned` decides
 * whether `freeData` releases the ray object or just forgets it.
 */
#include "renderer/utils/EnhancedRayObject.h"

#include <utility>

#include "cinema/BaseDocument.h"
#include "cinema/Colour.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderSampling.h"
#include "conversion/ContainerConverter.h"
#include "renderer/Hair.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "renderer/utils/VolumeDataInterfaceHook.h"
#include "tags/CompositingTag.h"
#include "utils/ColorSpace.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

namespace {

// Colours that the user chose, as the document's colour management renders them.
Vector toDocumentColour(Vector const& colour, BaseDocument* document) {
  InitRenderStruct const scene(document);
  return changeColorSpace(colour, hasDisplayColors(scene), !scene.linearWorkflow);
}

// What a generator makes has the generator's colour, unless it has one of its own.
BaseObject& findColoured(BaseObject& object) {
  // Mode 0 passes the question on to the cache parent. The climb ends at the first object with
  // another mode, or at the outermost one whatever its mode is.
  ObjectColorProperties properties;
  object.GetColorProperties(&properties);
  BaseObject* const generator = properties.mode == 0 ? object.GetCacheParent() : nullptr;
  return generator ? findColoured(*generator) : object;
}

void collectTextureTags(BaseObject& object, Stack<TextureTag*>& tags) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag)) tags.push_back(static_cast<TextureTag*>(tag));
}

BaseTag* findHostTag(BaseObject& object, InstanceChain const* path) {
  // With null for hair, `fillCompositing` writes its defaults, and the constructor calls
  // `Hair::initializeCompositingFlags` afterwards.
  if (Hair::isHair(object)) return nullptr;
  return findUpwards(&object, path, [](BaseObject& above) { return above.GetTag(NodeType::CompositingTag); });
}

void fillCompositing(RayObject& target, BaseTag* tag, BaseDocument* document) {
  // Without a tag the empty container is read, so each switch takes the default given in its call:
  // 1004, 1143 and 1145 are off, the others on.
  BaseContainer const none;
  BaseContainer const& data = tag ? *tag->GetDataInstance() : none;

  target.switch1000 = data.GetBool(1000, true);
  target.switch1001 = data.GetBool(1001, true);
  target.switch1002 = data.GetBool(1002, true);
  target.switch1004 = data.GetBool(1004);
  target.switch1126 = data.GetBool(1126, true);
  target.switch1017 = data.GetBool(1017, true);
  target.switch1143 = data.GetBool(1143);
  target.switch1145 = data.GetBool(1145);
  if (target.switch1143) target.colour = toDocumentColour(data.GetVector(1144), document);

  // Pairs of parameter id and bit. Switch 1003 rules over all four: when it is off, the result is
  // 0. With 1003, 1127 and 1142 on and the other two off it is 1 | 16 = 17; without a tag it is 1
  // | 2 | 4 | 16 = 23.
  constexpr std::pair<int, int> VISIBILITY[] = {{1127, 1}, {1129, 2}, {1128, 4}, {1142, 16}};
  target.rayVisibility = 0;
  for (auto [id, bit] : VISIBILITY)
    if (data.GetBool(1003, true) && data.GetBool(id, true)) target.rayVisibility |= bit;

  constexpr std::pair<int, int> BUFFERS[] = {{1010, 1110}, {1011, 1111}, {1012, 1112}, {1013, 1113},
                                             {1014, 1114}, {1015, 1115}, {1136, 1120}, {1137, 1121},
                                             {1138, 1122}, {1139, 1123}, {1140, 1124}, {1141, 1125}};
  // Each row pairs a switch with the parameter that holds the buffer's id. The loop index
  // addresses rows and slots alike, so a table longer than the array would write past its end.
  static_assert(std::size(BUFFERS) == std::size(decltype(target.bufferIds){}));
  for (size_t i = 0; i < std::size(BUFFERS); ++i)
    if (data.GetBool(BUFFERS[i].first)) target.bufferIds[i] = UInt16(data.GetInt32(BUFFERS[i].second));
  target.instanceMarker = 0;
}

bool standsAbove(BaseObject const* object, BaseObject const& other) {
  // The search begins above `other`, so an object does not stand above itself. A null `object`
  // gives false, since the loop then runs until the chain ends.
  BaseObject const* above = getAbove(other);
  while (above && above != object) above = getAbove(*above);
  return above;
}

void setPlace(RayObject& object, Matrix const& matrix) {
  // Both matrices are written together because other code multiplies by `inverse` without working
  // it out again.
  object.transformation = matrix;
  object.inverse = ~matrix;
}

}

// --- making ---

ManualRayObject::ManualRayObject(RayObject const* borrowed, SiblingPositions* positions)
    : mRayObject(const_cast<RayObject*>(borrowed)) {
  // A null pointer leaves an empty wrapper, which tests as false.
  if (!mRayObject) return;
  mUuid = C4DNodeUuid(mRayObject->link, positions);
  if (Hair::isHair(*mRayObject)) Hair::initializeCompositingFlags(*mRayObject);
}

ManualRayObject::ManualRayObject(VolumeData& volumeData, BaseDocument* document, BaseObject* object,
                                 BaseMaterial* fallbackMaterial) {
  if (!object) return;

  // The nearest object with texture tags says how this one looks.
  Stack<TextureTag*> textureTags;
  // The climb starts at the object itself and stops at the first level with tags, so tags of two
  // levels never mix. If no level has any, the owner ends up null and the object itself becomes
  // the texture link.
  BaseObject* textureOwner = object;
  for (; textureOwner; textureOwner = getAbove(*textureOwner)) {
    collectTextureTags(*textureOwner, textureTags);
    if (!textureTags.empty()) break;
  }
  mRayObject = AllocRayObject(textureTags.size());
  if (!mRayObject) return;
  mOwned = true;

  mRayObject->link = object;
  mRayObject->textureLink = textureOwner ? textureOwner : object;
  mRayObject->auxByte2 = 2;
  mRayObject->auxReal = 0.1;
  // The place has to be set before the second axis is taken from it and before `parseKind`, which
  // reads it for the bounds.
  setPlace(*mRayObject, object->GetMg());
  mRayObject->secondAxis = mRayObject->transformation.yAxis.GetNormalized();
  mRayObject->colour = toDocumentColour(
      ContainerConverter::getObjectColor(findColoured(*object), document, CinemaColorProfile::AsStored), document);
  mRayObject->visibility = 1;

  Stack<UVWTag*> uvwTags;
  Stack<SelectionTag*> selectionTags;
  // Has to run before `parseKind`, which receives the UVW and selection tags gathered here. The
  // matrix is that of the texture owner, which may stand elsewhere than the object.
  fillTexData(object, textureTags, uvwTags, selectionTags, volumeData, fallbackMaterial,
              mRayObject->textureLink->GetMg());
  fillCompositing(*mRayObject, findHostTag(*object, nullptr), document);
  parseKind(*object, uvwTags, selectionTags);

  mUuid = C4DNodeUuid(object);
  mHash = HashBuilder().add(mUuid.getHash()).value;
  if (Hair::isHair(*mRayObject)) Hair::initializeCompositingFlags(*mRayObject);
}

void ManualRayObject::parseKind(BaseObject& object, Stack<UVWTag*> const& uvwTags,
                                Stack<SelectionTag*> const& selectionTags) {
  Matrix const& matrix = mRayObject->transformation;
  if (object.IsInstanceOf(Opolygon)) {
    RayObjectGeometry::parsePolygonObject(*this, static_cast<PolygonObject&>(object), uvwTags, selectionTags);
  } else if (object.IsInstanceOf(Osphere)) {
    mRayObject->type = RayObjectType::Sphere;
    mRayObject->boundsCenter = matrix * object.GetBoxCentre();
    // The scale is read from the x axis alone: a box radius of 50 under an x axis of length 2
    // gives 100.
    mRayObject->boundsRadius = object.GetBoxRadius() * matrix.xAxis.GetLength();
  } else if (object.IsInstanceOf(Osky)) {
    mRayObject->type = RayObjectType::Sky;
  } else if (object.IsInstanceOf(NodeType::Floor)) {
    mRayObject->type = RayObjectType::Floor;
    mRayObject->boundsCenter = matrix.offset;
  } else if (object.IsInstanceOf(NodeType::Background)) {
    // A background counts as polygons but is not parsed, so `mGeometry` stays null.
    mRayObject->type = RayObjectType::Polygons;
  }
}

// Makes an owned ray object that shows `source` at the matrix in `data`. Place, texture slots and
// `RayInstance` are its own, while the geometry arrays are those of the source. The result is
// empty when the source is empty or an allocation fails.
ManualRayObject ManualRayObject::createInstanced(VolumeData& volumeData, BaseDocument* document,
                                                 ManualRayObject const& source, int sourceHandle,
                                                 C4DInstanceData const& data, Matrix const& textureMatrix,
                                                 InstanceChain const& path, BaseObject* tagObject,
                                                 BaseMaterial* material, Hash seed) {
  if (!source.mRayObject) return {};
  RayObject const& from = *source.mRayObject;
  BaseObject* const instanceObject = path.getOutermost();

  // Texture tags of the source itself stay in force; otherwise those of the tag object dress the instance.
  bool const hasOwnTags = from.link && from.link->GetTag(NodeType::TextureTag);
  bool const isDressed = !hasOwnTags && tagObject;
  Stack<TextureTag*> textureTags;
  if (isDressed) collectTextureTags(*tagObject, textureTags);
  ManualRayObject result;
  // With tags on the source there are as many slots as it has, since they are copied one by one
  // below. Otherwise there is one for each tag collected; that may be none, and `fillTexData` then
  // gets an empty list with `material` as the fallback.
  result.mRayObject = AllocRayObject(hasOwnTags ? from.textureCount : textureTags.size());
  if (!result.mRayObject) return {};
  result.mOwned = true;
  RayObject& to = *result.mRayObject;
  setPlace(to, data.matrix);

  to.textureLink = isDressed ? tagObject : from.link;  // tags above the source stay with it
  to.link = from.link;
  to.auxByte1 = from.auxByte1, to.auxByte2 = from.auxByte2, to.auxReal = from.auxReal, to.auxInt = from.auxInt;
  to.auxMatrix = from.auxMatrix, to.auxValue = from.auxValue;
  to.secondAxis = from.secondAxis;
  to.colour = from.colour;
  to.visibility = from.visibility;

  if (hasOwnTags) {
    for (int i = 0; i < to.textureCount; ++i) {
      TexData* slot = VolumeData::GetTexData(&to, i);
      TexData const* sourceSlot = VolumeData::GetTexData(&from, i);
      if (!slot || !sourceSlot) continue;
      *slot = *sourceSlot;
      // The copied slot still holds the placement for the source, so it is set up again with the
      // texture matrix of this instance.
      initTexDataTransformation(instanceObject, textureMatrix, static_cast<TextureTag*>(slot->tag), *slot);
    }
  } else {
    Stack<UVWTag*> uvwTags;
    Stack<SelectionTag*> selectionTags;
    result.fillTexData(instanceObject, textureTags, uvwTags, selectionTags, volumeData, material, textureMatrix);
  }

  // The geometry is the source's, array by array; only its plane records are not shared.
  to.type = from.type;
  to.phong = from.phong, to.phongAngle = from.phongAngle;
  to.switch1000 = from.switch1000, to.switch1001 = from.switch1001, to.switch1002 = from.switch1002;
  to.switch1004 = from.switch1004, to.switch1126 = from.switch1126, to.switch1017 = from.switch1017;
  to.switch1143 = from.switch1143, to.switch1145 = from.switch1145;
  to.rayVisibility = from.rayVisibility;
  std::copy(std::begin(from.bufferIds), std::end(from.bufferIds), to.bufferIds);
  // Just the pointers are copied. `mGeometry`, shared below, keeps the arrays of a built source
  // alive; those of a borrowed source belong to the host and have to outlive this instance.
  to.points = from.points, to.pointCount = from.pointCount;
  to.polygons = from.polygons, to.polygonCount = from.polygonCount;
  to.edgeFlags = from.edgeFlags, to.normals = from.normals;
  to.restrictions = from.restrictions, to.restrictionCount = from.restrictionCount;
  to.uvws = from.uvws, to.uvwCount = from.uvwCount;
  result.mGeometry = source.mGeometry;
  // Needs `mGeometry` in place, as it takes the box radius from there and would otherwise ask the
  // host object.
  result.placeBounds(data.matrix);
  result.setRenderInstance(path);
  // The switches copied above hold unless the way up through the instances leads to another host
  // tag than the way up from the source. Only then are they filled again, with defaults if the
  // path leads to no tag.
  if (BaseTag* const tag = findHostTag(*from.link, &path); tag != findHostTag(*from.link, nullptr))
    fillCompositing(to, tag, document);

  // Comes from the host's allocator because `freeData` returns it with `HostFree`. If it fails,
  // `result` already owns the ray object and frees it on return.
  void* block = HostAlloc(sizeof(RayInstance));
  if (!block) return {};
  RayInstance& instance = *(to.instance = new (block) RayInstance{});
  instance.source = sourceHandle;
  // `relative` leads from the source's place to this one, `reverse` back. With the source at x =
  // 10 and the instance at x = 30, both unrotated and unscaled, they shift by +20 and -20.
  instance.relative = to.transformation * from.inverse;
  instance.reverse = from.transformation * to.inverse;
  instance.normal = getNormalMatrix(instance.relative);
  instance.instanceObject = instanceObject;
  instance.matrix = data.matrix;
  // -1 marks an instance that is no element of a multi-instance. An element gets its index and a
  // colour of its own, which also replaces the colour copied from the source.
  instance.elementIndex = -1;
  if (data.isMultiInstance) {
    instance.elementIndex = int(data.index);
    instance.hasColour = to.hasInstanceColour = 1;
    instance.colour = to.colour = toDocumentColour(data.colour, document);
  }
  result.mUuid = source.mUuid;
  // Instances of one source share its UUID, so the seed has to differ for their hashes to differ.
  result.mHash = HashBuilder{seed}.add(result.mUuid.getHash()).value;
  return result;
}

// The path is not kept, so the outermost instance and the tag that the path leads to are looked up
// here once. The ray object must not be null.
void ManualRayObject::setRenderInstance(InstanceChain const& path) {
  mRenderInstance = path.getOutermost();
  mInstanceTag = CompositingTag::GetCompositing(mRayObject->link, &path);
}

BaseObject* ManualRayObject::getTopObject() const {
  return getTopGenerator(mRenderInstance ? mRenderInstance : mRayObject->link);
}

BaseTag* ManualRayObject::getCompositingTag() const {
  return mRenderInstance ? mInstanceTag : CompositingTag::GetCompositing(mRayObject->link);
}

// --- life ---

// Core links and custom data belong to the place in the store, not to the host object: they never move along.
ManualRayObject::ManualRayObject(ManualRayObject&& other) noexcept { *this = std::move(other); }

ManualRayObject& ManualRayObject::operator=(ManualRayObject&& other) noexcept {
  if (this == &other) return *this;
  freeData();
  mRayObject = std::exchange(other.mRayObject, nullptr);
  mGeometry = std::move(other.mGeometry);
  mOwned = other.mOwned;
  mUuid = other.mUuid;
  mHash = other.mHash;
  mRenderInstance = other.mRenderInstance;
  mInstanceTag = other.mInstanceTag;
  // The keys are addresses of texture data. They stay valid because the ray object itself changes
  // hands and is not copied.
  std::swap(mCameraMappings, other.mCameraMappings);
  return *this;
}

void ManualRayObject::freeData() {
  if (mOwned && mRayObject) {
    // Has to come first: the pointer to this block lies in the ray object that the next line
    // frees.
    HostFree(mRayObject->instance);
    FreeRayObject(mRayObject);
  }
  mRayObject = nullptr;
}

void ManualRayObject::setUserData(PrivateRayObjectUserData const& data) {
  if (mRayObject && data.frameData) VolumeDataInterfaceHook::insertUserData(*this, data.frameData, data.handle);
}

// --- moving ---

void ManualRayObject::setTransformation(VolumeData const&, Matrix const& matrix) {
  if (!mRayObject) return;
  RayInstance* const instance = mRayObject->instance;
  // The way from the old place to the new one, so it has to be taken before `setPlace` overwrites
  // the inverse. From x = 10 to x = 25, without rotation or scale, it shifts by 15.
  Matrix const step = matrix * mRayObject->inverse;
  if (instance) {
    // Wins back the source's matrices. `reverse` is the source's matrix times the inverse of the
    // old place, so multiplying by the old place leaves the source's matrix; the inverse follows
    // likewise from `relative`. Both need the old place and therefore come before `setPlace`.
    Matrix const source = instance->reverse * mRayObject->transformation;
    Matrix const sourceInverse = mRayObject->inverse * instance->relative;
    setPlace(*mRayObject, matrix);
    instance->relative = matrix * sourceInverse;
    instance->reverse = source * mRayObject->inverse;
    instance->normal = getNormalMatrix(instance->relative);
  } else {
    setPlace(*mRayObject, matrix);
  }

  // Textures lie where the object with their tags stands; an instance takes along those of what it shows.
  BaseObject* const textureOwner = mRayObject->textureLink;
  // If the texture owner stands above the instance object, the textures stay with that owner and
  // are set up from its matrix. If the tags belong to the instance object itself or to what it
  // shows, their matrices make the same step as the instance.
  bool const takesAlong = instance && !standsAbove(textureOwner, *instance->instanceObject);
  for (int i = 0; i < mRayObject->textureCount; ++i) {
    TexData* const slot = VolumeData::GetTexData(mRayObject, i);
    if (!slot) continue;
    if (takesAlong) {
      slot->matrix = step * slot->matrix;
      slot->inverse = ~slot->matrix;
      slot->Init();
    } else if (textureOwner) {
      initTexDataTransformation(mRayObject->link, textureOwner->GetMg(), static_cast<TextureTag*>(slot->tag), *slot);
    }
  }
  placeBounds(matrix);
  // Corrects the centre that `placeBounds` has just set to the matrix offset, so the order
  // matters. A box centre of (0, 100, 0) under an unrotated, unscaled matrix at (50, 0, 0) gives
  // (50, 100, 0). Instances keep the offset, as they do in `createInstanced`.
  if (mGeometry && !instance) mRayObject->boundsCenter = matrix * mGeometry->getBoxCentre();
}

void ManualRayObject::moveGeometry() {
  // An instance is left out because its points are shared with the source; moving them would shift
  // the source and its other instances too.
  if (mGeometry && !mRayObject->instance)
    RayObjectGeometry::moveWithObject(*this, static_cast<PolygonObject&>(*mRayObject->link));
}

// The box of parsed geometry is known; asking the host would look at every point again, for every instance.
void ManualRayObject::placeBounds(Matrix const& matrix) {
  // The unit radius remains for a ray object with neither parsed geometry nor a linked object.
  Vector radius(1, 1, 1);
  if (mGeometry)
    radius = mGeometry->getBoxRadius();
  else if (mRayObject->link)
    radius = mRayObject->link->GetBoxRadius();
  mRayObject->boundsCenter = matrix.offset;
  mRayObject->boundsRadius = getBoxRadiusInWorld(matrix, radius);
}

// --- host objects ---

bool ManualRayObject::isRepresentable(BaseObject* object) {
  if (!object) return false;
  // Decides at once for polygon objects: a mesh without polygons is refused.
  if (object->IsInstanceOf(Opolygon)) return static_cast<PolygonObject*>(object)->GetPolygonCount() > 0;
  for (int type : {Oinstance, Osky, NodeType::Floor, Osphere})
    if (object->IsInstanceOf(type)) return true;
  return false;
}

// Follows links until they reach something that is no instance: for A linked to instance B, which
// links to a cube, the result is the cube. An empty link anywhere on the way gives null.
BaseObject* ManualRayObject::getLinkedObject(BaseObject* object, BaseDocument* document) {
  Stack<BaseObject*> seen;
  while (object) {
    if (std::find(seen.begin(), seen.end(), object) != seen.end()) return nullptr;  // a circle of instances
    seen.push_back(object);
    object = object->GetDataInstance()->GetObjectLink(InstanceParameter::LinkedObject, document);
    if (object && !object->IsInstanceOf(Oinstance)) return object;
  }
  return nullptr;
}

}
