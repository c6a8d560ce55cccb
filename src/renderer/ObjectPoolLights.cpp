// The lights of a render: emitting meshes with an instance of their own, or shaders by which the host evaluates them.
#include "cinema/BaseDocument.h"
#include "conversion/scene/Conversion.h"
#include "lights/LightObjectGeometry.h"
#include "lights/LightParameters.h"
#include "lights/NubrixLight.h"
#include "lights/shaders/LightShaderFactory.h"
#include "nubrix/utils/InstanceData.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectPool.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/C4DSky.h"

using namespace Kestal::Nubrix;
using Kestal::ExcludedNodes;
using Kestal::OpaqueHandle;
using Kestal::SharedPtr;

namespace {

// Null, also for a light without an object, sends a geometry light down the foreign path. The node
// is fetched only after the type check.
NubrixLight* getLightNode(ManualRayLight const& light) {
  BaseObject const* const object = light.getLightObject();
  return object && object->IsInstanceOf(ObjectType::Light) ? object->GetNodeData<NubrixLight>() : nullptr;
}

bool isAreaLight(ManualRayLight const& light) { return light.getLight()->type == HostLightParameter::Area; }

void fillAreaLight(IGeometryGroup& group, BaseObject& light) {
  constexpr double DEFAULT_SIZE = 200;
  BaseContainer const& c = *light.GetDataInstance();
  // Each missing value falls back by itself: with a width of 50 and no height stored, the
  // rectangle is 50 by 200.
  LightObjectGeometry::fillRectangleGeometry(group, float(c.GetFloat(HostLightParameter::Width, DEFAULT_SIZE)),
                                             float(c.GetFloat(HostLightParameter::Height, DEFAULT_SIZE)));
}

}

bool ObjectPool::isGeometryLight(ManualRayLight const& light) {
  return light.getKind() == ManualRayLight::Kind::Geometry;
}
bool ObjectPool::isNubrixSun(ManualRayLight const& light) const { return light.getKind() == ManualRayLight::Kind::Sun; }
// A light of the shader kind is foreign whatever its object is, a geometry light only when it has
// no node. Suns are not foreign.
bool ObjectPool::isForeign(ManualRayLight const& light) {
  return light.getKind() == ManualRayLight::Kind::Shader || (isGeometryLight(light) && !getLightNode(light));
}

void ObjectPool::prepareLights(RenderFrameData& frameData, ExcludedNodes* excluded) {
  IScene& scene = mSession->core->getScene();
  scene.beginLights();
  for (auto const& [handle, light] : frameData.getLights()) {
    if (!isWanted(*light.getTopObject(), excluded) || isNubrixSun(light)) continue;
    NubrixLight const* const node = getLightNode(light);
    // A node may give no group, and then the light is left out. A foreign light starts from null,
    // so buildForeignLight makes its group; the pointer is local because the scene owns the group.
    IGeometryGroup* group = node ? node->buildGeometryGroup(scene) : nullptr;
    if (!node)
      buildForeignLight(group, frameData, light);
    else if (group)
      addLightInstance(*group, light);
  }
}

void ObjectPool::buildLight(IGeometryGroup*& group, RenderFrameData& frameData, ManualRayLight const& light) {
  if (isNubrixSun(light)) return;
  NubrixLight const* const node = getLightNode(light);
  if (!node) return buildForeignLight(group, frameData, light);
  // Emptied before it is filled, so a second call for the same group would wipe the first light.
  // Further lights of one identity therefore go through addLightInstance.
  prepareGroup(group);
  node->fillGeometryGroup(*group);
  addLightInstance(*group, light);
}

// Converted for the render alone, or as the host has it. In a generator, the light itself has the values.
void ObjectPool::buildForeignLight(IGeometryGroup*& group, RenderFrameData& frameData, ManualRayLight const& light) {
  IScene& scene = mSession->core->getScene();
  // The light may become a surface this time, or get no shader at all, so the old shader leaves
  // the scene first. The pointer is cleared as well, because addShaderLight does not touch it when
  // the factory makes none.
  if (ILightShader* const former = light.getNubrixShader()) scene.removeLightShader(former);
  light.setNubrixShader(nullptr);

  prepareGroup(group);
  SharedPtr<Conversion::ImplicitTask> const task = createImplicitTask(light, frameData);
  // The scene is tried only when the group conversion fails. Without a task, or when both fail, an
  // area light becomes a rectangle, a light that the sky reports as the core's sun gets nothing,
  // and the others get a shader.
  bool const isConverted = task && (task->convert(*group) || task->convert(scene));  // a surface, else a shader
  if (!isConverted && isAreaLight(light)) {
    // Emptied again, so that nothing a failed conversion put in stays beside the rectangle.
    prepareGroup(group);
    fillAreaLight(*group, *light.getLight()->link);
    addLightInstance(*group, light);
  } else if (!isConverted && !mSession->sky.isCoreSun(light.getLight()->link)) {
    addShaderLight(light);
  }
  // No objects means that a shader came out, or nothing. The caller's pointer becomes null with
  // the removal, so a later call makes a fresh group instead of using a removed one.
  if (group->getObjectCount()) return;
  scene.removeGeometryGroup(group);
  group = nullptr;
}

// Each has a group of its own: conversions may put its place into the surface.
void ObjectPool::updateForeignLights(RenderFrameData& frameData) {
  RenderFrameData::Changes const& changes = frameData.changes;
  std::unordered_set<RayLightHandle> renewed = changes.changedRayLights;
  renewed.insert(changes.movedRayLights.begin(), changes.movedRayLights.end());
  bool const isConverted = Conversion::allowNewImplicit(mMaterialPool->getDocument());
  // The new setting is stored before the rebuilds below, because createImplicitTask reads the
  // member. When it flips, the lights already known are renewed, whether or not they changed
  // themselves.
  if (std::exchange(mAllowNewImplicit, isConverted) != isConverted)
    for (auto const& [handle, group] : mForeignLights) renewed.insert(handle);

  // Some shine in the shape of an object.
  std::unordered_set<C4DNodeUuid> changedShapes = changes.replacedRayObjects;
  // Relies on mLightShapes as the object update left it, which is why objects are updated first.
  // Without shapes, the walk over the moved objects is saved.
  if (!mLightShapes.empty())
    for (RayObjectHandle handle : changes.movedRayObjects)
      if (frameData.hasRayObject(handle)) changedShapes.insert(frameData.getRayObject(handle).getUuid());
  auto const hasChangedShape = [&](ManualRayLight const& light) {
    if (changedShapes.empty()) return false;
    BaseObject* const shape = light.getLight()->link->GetDataInstance()->GetObjectLink(
        HostLightParameter::ShapeLink, frameData.videoPostStruct->document);
    return shape && changedShapes.contains(C4DNodeUuid(shape));
  };
  // Removes and collects, but builds nothing yet: the builds go through mForeignLights[handle],
  // which may insert, and that must not happen while erase_if walks the map.
  std::erase_if(mForeignLights, [&](auto const& entry) {
    auto const& [handle, group] = entry;
    ManualRayLight const* const light = frameData.getLights().find(handle);
    bool const isGone = !light || !isForeign(*light);
    if (isGone && group) mSession->core->getScene().removeGeometryGroup(group);
    if (!isGone && (changes.updatedLightInstances.contains(light->getUuid()) || hasChangedShape(*light)))
      renewed.insert(handle);
    return isGone;
  });
  // A new handle gets a null entry here, from which its group is made. The entry is passed by
  // reference, so a light that ends as a shader leaves null in it and stays known for later
  // changes. Handles whose light is gone or no longer foreign are skipped.
  for (RayLightHandle handle : renewed)
    if (ManualRayLight const* const light = frameData.getLights().find(handle); light && isForeign(*light))
      buildForeignLight(mForeignLights[handle], frameData, *light);
}

// Serves both new instances and later moves, so the two agree. A foreign light has no node and
// takes its own matrix alone.
Kestal::AffineTm ObjectPool::getLightTransform(ManualRayLight const& light) {
  NubrixLight const* const node = getLightNode(light);
  Kestal::AffineTm const transform = GetLightMatrix(light.getLight());
  return node ? transform * node->getTrianglesMl() : transform;
}

bool ObjectPool::isScaledEvenly(ManualRayLight const& light) {
  NubrixLight const* const node = getLightNode(light);
  return !node || node->hasUniformScaling();
}

ExcludedNodes ObjectPool::getListedNodes(ManualRayLight const& light) {
  ExcludedNodes listed;
  if (NubrixLight const* const node = getLightNode(light)) node->GetExcludedNodes(listed);
  return listed;
}

void ObjectPool::addLightInstance(IGeometryGroup& group, ManualRayLight const& light) {
  NubrixLight const* const node = getLightNode(light);
  IInstance& instance = *group.addInstance(getLightTransform(light), OpaqueHandle(light.getTopObject()));
  InstanceData::constructAsProperties(instance, *light.getLight(), light.getCompositingTag());
  // Kept on the light so that UpdateLightsInteractive can move the instance without building it
  // again.
  light.setNubrixInstance(&instance);
  instance.addMaterial(node ? mMaterialPool->getNubrixLightMaterial(light, *light.getLightObject())
                            : mMaterialPool->getCinemaLightMaterial(light.getLight(), light.getLight()->link));
}

void ObjectPool::addShaderLight(ManualRayLight const& light) {
  Kestal::AutoPtr<ILightShader> shader = LightShaderFactory::createC4DLightShader(*mMaterialPool, *light.getLight());
  if (!shader) return;
  shader->setSource(OpaqueHandle(light.getTopObject()));
  // Taken before the move below, after which `shader` no longer holds it. The light keeps a plain
  // pointer, by which the shader is later removed from the scene.
  light.setNubrixShader(shader.get());
  mSession->core->getScene().addLightShader(std::move(shader));
}

// Lights of other renderers are converted for the render alone; null: this one is not.
SharedPtr<Conversion::ImplicitTask> ObjectPool::createImplicitTask(ManualRayLight const& light,
                                                                   RenderFrameData& frameData) const {
  if (!mAllowNewImplicit || !Conversion::Factory::convertType(*light.getLight()->link)) return {};
  return Conversion::Factory::createImplicitTask(light, mMaterialPool, frameData);
}
