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
#include "tags/CompositingTag.h"

using namespace Kestal::Nubrix;
using Kestal::ExcludedNodes;
using Kestal::OpaqueHandle;
using Kestal::SharedPtr;

namespace {

NubrixLight* getLightNode(ManualRayLight const& light) {
  BaseObject const* const object = light.getLightObject();
  return object && object->IsInstanceOf(ObjectType::Light) ? object->GetNodeData<NubrixLight>() : nullptr;
}

bool isAreaLight(ManualRayLight const& light) { return light.getLight()->type == HostLightParameter::Area; }

void fillAreaLight(IGeometryGroup& group, BaseObject& light) {
  constexpr double DEFAULT_SIZE = 200;
  BaseContainer const& c = *light.GetDataInstance();
  LightObjectGeometry::fillRectangleGeometry(group, float(c.GetFloat(HostLightParameter::Width, DEFAULT_SIZE)),
                                             float(c.GetFloat(HostLightParameter::Height, DEFAULT_SIZE)));
}

}

bool ObjectPool::isGeometryLight(ManualRayLight const& light) {
  return light.getKind() == ManualRayLight::Kind::Geometry;
}
bool ObjectPool::isNubrixSun(ManualRayLight const& light) const { return light.getKind() == ManualRayLight::Kind::Sun; }

void ObjectPool::prepareLights(RenderFrameData& frameData, ExcludedNodes* excluded) {
  IScene& scene = mSession->core->getScene();
  scene.beginLights();
  for (auto const& [handle, light] : frameData.getLights()) {
    if (!isWanted(*light.getTopObject(), excluded) || isNubrixSun(light)) continue;

    if (NubrixLight const* const node = getLightNode(light)) {
      IGeometryGroup* const group = node->buildGeometryGroup(scene);
      if (!group) continue;
      addLightInstance(*group, light);
      continue;
    }

    SharedPtr<Conversion::ImplicitTask> const task = createImplicitTask(light, frameData);
    if (task && task->convert(scene)) continue;
    if (isAreaLight(light)) {
      IGeometryGroup* const group = scene.createGeometryGroup();
      fillAreaLight(*group, *light.getLightObject());
      addLightInstance(*group, light);
    } else if (!mSession->sky.isCoreSun(light.getLightObject())) {
      addShaderLight(light);
    }
  }
}

void ObjectPool::buildGeometryLight(IGeometryGroup*& group, RenderFrameData& frameData, ManualRayLight const& light,
                                    ExcludedNodes* excluded) {
  if (!light.getLight() || !light.getLight()->link) return;

  if (NubrixLight const* const node = getLightNode(light)) {
    if (!isWanted(*light.getTopObject(), excluded)) return;
    prepareGroup(group);
    node->fillGeometryGroup(*group);
    addLightInstance(*group, light);
    return;
  }

  if (SharedPtr<Conversion::ImplicitTask> const task = createImplicitTask(light, frameData)) {
    prepareGroup(group);
    if (task->convert(*group)) return;
  }
  if (!isAreaLight(light)) return;
  prepareGroup(group);
  fillAreaLight(*group, *light.getLight()->link);
  addLightInstance(*group, light);
}

Kestal::AffineTm ObjectPool::getLightTransform(ManualRayLight const& light) {
  NubrixLight const* const node = getLightNode(light);
  Kestal::AffineTm const transform = GetLightMatrix(light.getLight());
  return node ? transform * node->getTrianglesMl() : transform;
}

void ObjectPool::addLightInstance(IGeometryGroup& group, ManualRayLight const& light) {
  NubrixLight const* const node = getLightNode(light);
  IInstance& instance = *group.addInstance(getLightTransform(light), OpaqueHandle(light.getTopObject()));
  InstanceData::constructAsProperties(instance, *light.getLight(),
                                      CompositingTag::GetCompositing(light.getLight()->link));
  light.setNubrixInstance(&instance);
  instance.addMaterial(node ? mMaterialPool->getNubrixLightMaterial(light, *light.getLightObject())
                            : mMaterialPool->getCinemaLightMaterial(light.getLight(), light.getLightObject()));
}

void ObjectPool::addShaderLight(ManualRayLight const& light) {
  Kestal::AutoPtr<ILightShader> shader = LightShaderFactory::createC4DLightShader(*mMaterialPool, *light.getLight());
  if (!shader) return;
  shader->setSource(OpaqueHandle(light.getLight()->link));
  light.setNubrixShader(shader.get());
  mSession->core->getScene().addLightShader(std::move(shader));
}

// Lights of other renderers are converted for the render alone; null: this one is not.
SharedPtr<Conversion::ImplicitTask> ObjectPool::createImplicitTask(ManualRayLight const& light,
                                                                   RenderFrameData& frameData) const {
  if (!mAllowNewImplicit || !Conversion::Factory::convertType(*light.getLightObject())) return {};
  return Conversion::Factory::createImplicitTask(light, mMaterialPool, frameData);
}
