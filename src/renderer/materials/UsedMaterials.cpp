/*
 * Gathers the host materials behind one frame's volume data into a set that is asked by address.
 * collect empties the set and passes skies, objects and two special objects to add, which takes
 * what getAssignedMaterials finds in their texture data and hair. Lights go past add: their
 * materials come from the texture tags of the object they link to.
 */
#include "renderer/materials/UsedMaterials.h"

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/Render.h"
#include "cinema/VolumeData.h"
#include "renderer/Hair.h"

namespace Kestal::Nubrix {

namespace {

template<class Action> void forEachTextureMaterial(BaseObject& object, Action action) {
  for (BaseTag* tag = object.GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag))
      if (BaseMaterial* material = static_cast<TextureTag*>(tag)->GetMaterial(false)) action(material);
}

}

UsedMaterials::Assigned UsedMaterials::getAssignedMaterials(RayObject const& ray) {
  Assigned materials;
  bool hasHairMaterial = false;
  for (int i = 0; i < ray.textureCount; ++i) {
    TexData const* texData = VolumeData::GetTexData(&ray, i);
    if (!texData || !texData->material) continue;
    // One hair material that came with a tag is enough for the hair object's own tags to be read
    // below.
    hasHairMaterial |= texData->tag && texData->material->IsInstanceOf(NodeType::HairMaterial);
    materials.push_back(texData->material);
  }
  BaseObject* const hair = Hair::getHair(ray);
  // Only what hair adds is checked for repeats: texture data with A, A and hair tags with A, B
  // give A, A, B.
  auto const add = [&](BaseMaterial* material) {
    if (std::find(materials.begin(), materials.end(), material) == materials.end()) materials.push_back(material);
  };
  if (hair && hasHairMaterial) forEachTextureMaterial(*hair, add);
  if (BaseMaterial* const converted = hair ? Hair::getConvertedMaterial(*hair) : nullptr) add(converted);
  return materials;
}

void UsedMaterials::add(RayObject const* ray) {
  if (!ray) return;
  for (BaseMaterial* material : getAssignedMaterials(*ray)) mMaterials.insert(material);
}

void UsedMaterials::collect(VideoPostStruct const* call) {
  // Cleared before the checks, so that a call without volume data leaves no materials of an
  // earlier frame.
  mMaterials.clear();
  if (!call || !call->vd) return;
  VolumeData& vd = *call->vd;

  constexpr int FOREGROUND = 4, BACKGROUND = 5;
  for (int i = 0; i < vd.GetSkyCount(); ++i) add(vd.GetSky(i));
  int const count = VolumeData::GetObjectCount(&vd);
  for (int i = 0; i < count; ++i) add(VolumeData::GetObject(&vd, i));
  add(vd.GetSpecialObject(FOREGROUND));
  add(vd.GetSpecialObject(BACKGROUND));

  for (int i = 0; i < vd.GetLightCount(); ++i)
    if (RayLight const* light = vd.GetLight(i); light && light->link)
      forEachTextureMaterial(*light->link, [&](BaseMaterial* material) { mMaterials.insert(material); });
}

}
