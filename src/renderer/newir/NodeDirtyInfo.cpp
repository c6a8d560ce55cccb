/*
 * Condenses the host's dirty counters of objects and shaders into values that can be compared
 * between two looks. The settings of the document give flags first; these then decide, for an
 * object's full record and for its quick sum alike, whether animation counts. The record keeps the
 * counters apart, the sum blends them into one number. Nothing is stored between calls, so whoever
 * compares has to keep the earlier value.
 */
#include "renderer/newir/NodeDirtyInfo.h"

#include <algorithm>

#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Filename.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "foundation/StringUtils.h"
#include "materials/shaders/BitmapParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraProperties.h"
#include "renderer/utils/ObjectVisibility.h"

namespace Kestal::Nubrix {

namespace {

// Generators of other plug-ins that build by their place, or whose place says nothing.
constexpr Int32 BUILT_BY_MATRIX[] = {1018561, 1025800, 1019351}, WITHOUT_MATRIX[] = {1018775, 1018774, 1021287};
constexpr Int32 IGNORED_NULL_TAG = 1021001;

bool isOneOf(BaseObject const& object, ArrayView<Int32 const> types) {
  return std::ranges::find(types, object.GetType()) != types.end();
}

bool isSunLight(BaseObject const& object) {
  constexpr Int32 DRIVES_LIGHT = 1008;
  BaseTag* const tag = object.GetType() == Olight ? object.GetTag(NodeType::SunTag) : nullptr;
  return tag && tag->GetDataInstance()->GetInt32(DRIVES_LIGHT);
}

constexpr uint32_t ENABLED = 100, SUN_SHINES = 1000;

// A sun of the renderer's, by the switches of all above it, too.
bool isShiningSun(BaseObject const& object) {
  return object.GetType() == ObjectType::Sun &&
         ObjectVisibility::resolveRenderMode(const_cast<BaseObject&>(object)) == 0;
}

// Gives 1 for an ignored null, so edits of its data make no difference here, while its matrix and
// children still count through the other fields of ObjectDirtyInfo.
uint32_t getDataCounter(BaseObject const& object, NodeSynchronizationFlags flags) {
  if (object.GetType() == Onull &&
      (flags.has(NodeSynchronizationFlag::IgnoreNullChanges) || object.GetTag(IGNORED_NULL_TAG)))
    return 1;
  // For these types the matrix counter takes the place of the data counter; it is not added to it.
  bool const byMatrix = isOneOf(object, BUILT_BY_MATRIX) || isSunLight(object);
  uint32_t counter = object.GetDirty(byMatrix ? Dirty::Matrix : Dirty::Data);
  // Offsets make a switch visible even where the counter stays: 7 becomes 107 with the deform mode
  // on, and 1007 for a shining sun without it.
  if (object.GetDeformMode()) counter += ENABLED;
  if (isShiningSun(object)) counter += SUN_SHINES;
  return counter;
}

}

NodeSynchronizationFlags getIrSynchronizationFlags(BaseDocument const& document) {
  BaseVideoPost* const renderer = RenderVP::find(&document);
  BaseContainer const* const c = renderer ? renderer->GetDataInstance() : nullptr;
  NodeSynchronizationFlags flags;
  if (!c) return flags;
  if (!c->GetBool(RenderParameters::InteractiveNullObjects)) flags = flags | NodeSynchronizationFlag::IgnoreNullChanges;
  bool const showsMotion =
      MotionBlurProperties::isEnabled(*c) || Multipass::NubrixMultipassHook::showsVelocity(document);
  if (showsMotion && c->GetBool(RenderParameters::InteractiveMotionBlur))
    flags = flags | NodeSynchronizationFlag::SynchronizeAnimation;
  return flags;
}

// A missing cache, a matrix that says nothing and an animation that is not followed yield
// constants, so these fields stay equal from one look to the next.
ObjectDirtyInfo::ObjectDirtyInfo(BaseObject const& object, NodeSynchronizationFlags flags)
    : data(getDataCounter(object, flags)),
      cache(object.GetDirty(Dirty::Cache)),
      cacheRoot(object.GetCache() ? object.GetCache()->GetDirty(Dirty::Cache) : 0),
      hierarchy(object.GetHDirty(HDirty::ObjectTree)),
      hierarchyMatrix(object.GetHDirty(HDirty::ObjectMatrix)),
      matrix(isOneOf(object, WITHOUT_MATRIX) ? 1 : object.GetDirty(Dirty::Matrix)),
      children(object.GetDirty(Dirty::Children)),
      animation(flags.has(NodeSynchronizationFlag::SynchronizeAnimation) ? object.GetHDirty(HDirty::Animation) : 0) {}

ObjectDirtyInfo::operator String() const {
  String text = toStr(data);
  for (uint32_t counter : {cache, cacheRoot, hierarchy, hierarchyMatrix, matrix, children})
    text << L":" << toStr(counter);
  return text;
}

// IgnoreNullChanges has no effect here: an edit of an ignored null moves this sum although its
// `data` in ObjectDirtyInfo stays 1.
uint32_t countChanges(BaseObject const& object, NodeSynchronizationFlags flags) {
  bool const isAnimated = flags.has(NodeSynchronizationFlag::SynchronizeAnimation);
  return object.GetDirty(Dirty::Data | Dirty::Matrix | Dirty::Cache) +
         object.GetHDirty(HDirty::ObjectTree | (isAnimated ? HDirty::Animation : 0)) +
         (isShiningSun(object) ? SUN_SHINES : 0);
}

uint32_t getShaderDirty(BaseShader const& shader) {
  uint32_t const counter = shader.GetDirty(Dirty::Data);
  if (shader.GetType() != NodeType::BitmapShader) return counter;
  uint32_t hash = 0;
  Filename const file = const_cast<BaseShader&>(shader).GetDataInstance()->GetFilename(HostBitmapParameter::File);
  // The order of the bytes counts: "ab" gives 97 * 31 + 98 = 3105, "ba" gives 3135. Overflow
  // wraps, as the hash is unsigned, and the cast keeps bytes above 127 from turning negative where
  // char is signed.
  for (char c : file.GetString().ToUtf8()) hash = hash * 31 + uint8_t(c);
  return counter ^ hash;
}

}
