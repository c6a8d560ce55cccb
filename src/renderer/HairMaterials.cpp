// What the core's hairs are made of.
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "materials/maps/HairMaps.h"
#include "materials/utils/RawMaterialData.h"
#include "nubrix/utils/VDPool.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/SpecialMaterials.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

// The renderer's own material on the hair, null when there is none. All textures follow the strands from now on.
BaseMaterial* findMaterial(RayObject const& ray) {
  // Three sources are tried in rising rank: the render's texture slots, the converted material if
  // the slots gave none, then the hair object's texture tags. In each loop a later match replaces
  // an earlier one.
  BaseMaterial* found = nullptr;
  bool hasHostMaterial = false;
  for (int i = 0; i < ray.textureCount; ++i) {
    TexData* const texture = VolumeData::GetTexData(&ray, i);
    if (!texture || !texture->material) continue;
    if (texture->material->IsInstanceOf(NodeType::HairMaterial)) {
      hasHostMaterial = true;
    } else if (BaseNubrixMaterial::isNubrixMaterial(texture->material)) {
      found = texture->material;
      // With the zero offset and the UVW projection below, one tile spans the whole length and
      // width of the UV square. The host's hair material keeps its own tile size.
      texture->lenx = texture->leny = 1;
    } else {
      continue;
    }
    texture->ox = texture->oy = 0;
    texture->projection = TextureProjection::Uvw;
  }

  // The tags are searched only when the slots hold a host hair material. A renderer's material
  // found there wins even over one from the slots.
  BaseObject* const hair = Hair::getHair(ray);
  if (hair && !found) found = Hair::getConvertedMaterial(*hair);
  for (BaseTag* tag = hair && hasHostMaterial ? hair->GetFirstTag() : nullptr; tag; tag = tag->GetNext()) {
    if (!tag->IsInstanceOf(NodeType::TextureTag)) continue;
    BaseMaterial* const material = static_cast<TextureTag*>(tag)->GetMaterial(false);
    if (BaseNubrixMaterial::isNubrixMaterial(material)) found = material;
  }
  return found;
}

// The host's hair material, asked along each strand.
HairMtlData makeHostMaterial(MaterialPool& pool, bool opaque) {
  auto const ask = [&](C4DHairMapType type) {
    return MaterialMapSlot(Rgb(1, 1, 1), makeEntity<C4DHairEvaluationMap>(pool, type));
  };
  HairMtlData data;
  // The colours of the core's own model are set to zero, so that the maps below supply them.
  data.diffuse = data.melanin = data.pheomelanin = data.glint = MaterialMapSlot(0.f);
  data.pheomelaninExtra = 0.f;
  data.tint = ask(C4DHairMapType::Color);
  data.colorlessTint = ask(C4DHairMapType::Primary);
  data.coloredTint = ask(C4DHairMapType::Secondary);
  data.transmissionTint = ask(C4DHairMapType::Transmission);
  data.colorlessGlossiness = ask(C4DHairMapType::PrimaryGlossiness);
  data.coloredGlossiness = ask(C4DHairMapType::SecondaryGlossiness);
  data.highlightShift = ask(C4DHairMapType::Highlight);
  data.ior = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<C4DHairIorMap>());
  if (!opaque) {
    // This is a local copy, so the opacity takes effect only once it is assigned back.
    CommonMtlData common = data.common.get();
    common.opacity = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<C4DHairOpacityMap>(pool));
    data.common = common;
  }
  return data;
}

}

BaseMaterial* Hair::getConvertedMaterial(BaseObject& hair) {
  for (BaseTag* tag = hair.GetFirstTag(); tag; tag = tag->GetNext()) {
    if (!tag->IsInstanceOf(NodeType::HairMaterialTag)) continue;
    // A tag whose link gives nothing does not end the search; the first one that resolves does.
    BaseList2D* const linked = tag->GetDataInstance()->GetLink(TAG_MATERIAL, tag->GetDocument(), MaterialType::Hair);
    if (linked) return static_cast<BaseMaterial*>(linked);
  }
  return nullptr;
}

EntityHolder<IMaterialHandle> Hair::createHairMaterial(MaterialPool& pool, ManualRayObject const& object) {
  Hair const* const hair = get(object);
  // Hair for which nothing was generated still gets a valid handle, the pool's default material.
  if (!hair)
    return pool.getSpecialMaterial(Detail::MaterialPoolSpecialMaterial::Default, {}, MaterialFlag::Default, {});

  RayObject const& ray = *object.getRayObject();
  RawMaterialData result;
  result.visibility = MaterialRayVisibility(ray);
  HairStrands const& strands = hair->getStrands();
  // Without host material data neither slots nor tags are searched, and the hair gets the default
  // HairMtlData below. A material that is found comes from the pool, with the same ray visibility
  // as one made here.
  if (BaseMaterial* const material = strands.material ? findMaterial(ray) : nullptr)
    return pool.getMaterial(material, result.visibility, MaterialFlag::Default, {});
  result.data = strands.material ? makeHostMaterial(pool, strands.opaque) : HairMtlData();
  return result.createMaterial();
}

}
