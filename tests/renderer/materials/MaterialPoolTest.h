/*
 * Supplies the fixture and helpers with which the material tests drive a real pool inside a
 * running host. A test describes a material as raw data, add() puts a GivenMaterial carrying it
 * into the document, and build() asks the pool for the finished handle, which calls back into
 * GivenMaterial::buildMaterial when the slot needs building. TexturedObject does the same for
 * whole objects by arranging such materials as texture tags. Pool and document are shared by the
 * helpers and live from SetUp to TearDown.
 */
#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "cinema/RayTypes.h"
#include "cinema/Render.h"
#include "cinema/ShaderSampling.h"
#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/SpecialMaterials.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "support/RunningHost.h"

namespace Kestal::Nubrix {

// A material of the renderer that builds what the test gave it.
class GivenMaterial : public NubrixMaterialPlugin<GivenMaterial, 1099001> {
 public:
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool* pool, BaseThread* thread) const override {
    ++builds;
    // Requests the linked materials before returning, so their slots are under way when the pool
    // resolves the links. With links in a circle this leads back into the pool for a material that
    // is still being built.
    for (BaseMaterial* inner : raw.getSubmaterials()) pool->getOrCreateMaterial(inner, thread, MaterialFlag::Default);
    return raw;
  }
  DisplacementMaterialData buildDisplacement(BaseMaterial*, MaterialPool*, BaseThread*) const override {
    return displacement;
  }
  int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) override { return 0; }

  RawMaterialData raw;
  DisplacementMaterialData displacement;
  // Mutable because building is const. Tests read it to tell a cached material from a rebuilt one.
  mutable int builds = 0;
};

inline RawMaterialData nativeWithOpacity(MaterialMapSlot const& opacity) {
  NativeMtlData native;
  CommonMtlData common;
  common.opacity = opacity;
  native.common = common;
  RawMaterialData raw;
  raw.data = native;
  return raw;
}
inline RawMaterialData native() { return nativeWithOpacity(1.f); }

// Keeps order and null entries, since the position of a link has a meaning, such as the ray type
// in a ray switcher.
inline RawMaterialData linkTo(std::initializer_list<BaseMaterial*> materials) {
  RawMaterialData raw;
  for (BaseMaterial* material : materials) raw.submaterials.push_back(material);
  return raw;
}

class MaterialPoolTest : public RunningHost {
 protected:
  void SetUp() override {
    RunningHost::SetUp();
    GivenMaterial::registerMaterial("", 0, 0);
    document = BaseDocument::Alloc();
    pool.initialize(document, {});
  }
  void TearDown() override {
    // The pool goes first, while the document and the materials its slots refer to still exist.
    // Clearing the registry lets the next SetUp register the plugin afresh.
    pool.finalize();
    BaseDocument::Free(document);
    BaseNubrixMaterial::mRegisteredMaterials.clear();
    RunningHost::TearDown();
  }

  BaseMaterial* add(RawMaterialData const& raw, DisplacementMaterialData const& displacement = {}) {
    BaseMaterial* material = BaseMaterial::Alloc(GivenMaterial::PLUGIN_ID);
    document->InsertMaterial(material);
    // The data must be in place before the first build; a later change takes effect once the slot
    // is dirty.
    dataOf(material).raw = raw;
    dataOf(material).displacement = displacement;
    return material;
  }
  // The material must come from add(), as the node data is dereferenced unchecked.
  static GivenMaterial& dataOf(BaseMaterial* material) { return *material->GetNodeData<GivenMaterial>(); }
  EntityHolder<IMaterialHandle> build(BaseMaterial* material) {
    return pool.getOrCreateMaterialSlot(material, nullptr).material;
  }
  EntityHolder<IMaterialHandle> special(Detail::MaterialPoolSpecialMaterial kind) {
    return pool.getSpecialMaterial(kind, {}, MaterialFlag::Default, {});
  }
  EntityHolder<IMaterialHandle> defaultMaterial() { return special(Detail::MaterialPoolSpecialMaterial::Default); }

  BaseDocument* document = nullptr;
  MaterialPool pool;
};

// A host ray object with texture tags, all of its polygons in one group.
class TexturedObject {
 public:
  struct Tag {
    BaseMaterial* material;
    bool covers = true;  // tiled without end
    // Zero stands for both sides; 1 and 2 limit the tag to one of them, 2 being the back.
    char side = 0;
  };
  explicit TexturedObject(Stack<Tag> const& tags, BaseObject* link = nullptr) : ray(AllocRayObject(tags.size())) {
    constexpr UChar POLYGONS = 3, ALL_RAYS = 1 | 2 | 4 | 16;
    ray->type = POLYGONS;
    ray->link = ray->textureLink = link;
    ray->switch1000 = ray->switch1002 = ray->switch1017 = 1;
    ray->rayVisibility = ALL_RAYS;
    AssignedPolygonMaterials group;
    // The index ties the three lists together: texture i, assignment entry i and tag i are the
    // same, with tag 0 on top.
    for (int i = 0; i < tags.size(); ++i) {
      ray->textures[i]->material = tags[i].material;
      ray->textures[i]->flags = tags[i].covers;
      ray->textures[i]->side = tags[i].side;
      group.addMaterial(i, tags[i].side);
    }
    assignments.texData = Array<TexData*>(ArrayView<TexData* const>(ray->textures, tags.size()));
    assignments.distinctAssignments = Array<AssignedPolygonMaterials>(ArrayView<AssignedPolygonMaterials const>{group});
    object = ManualRayObject(ray);
  }
  // Owns the ray, so anything that still refers to it, such as a frame, must let go before this
  // object ends.
  ~TexturedObject() { FreeRayObject(ray); }

  EntityHolder<IMaterialHandle> createGroup(MaterialPool& pool, int group = 0,
                                            Flags<MaterialFlag> flags = MaterialFlag::Default) const {
    return pool.createMaterialGroup(object, assignments, group, nullptr, flags);
  }

  RayObject* ray;
  ManualRayObject object;
  GeometryMaterialAssignmentsConverter assignments;
};

}
