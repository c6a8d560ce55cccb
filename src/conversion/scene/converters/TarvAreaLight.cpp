// Tarv's lights with an area: flat ones and spheres become the renderer's light object, domes a sky, and meshes shine
// themselves.
#include <algorithm>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/converters/RenderAreaLight.h"
#include "conversion/scene/converters/Suns.h"
#include "conversion/scene/converters/TarvLightValues.h"
#include "conversion/scene/definitions/ConvertedKeys.h"
#include "conversion/scene/definitions/lights/CinemaSky.h"
#include "conversion/scene/definitions/lights/NubrixLight.h"
#include "conversion/scene/definitions/tags/NubrixCompositingTag.h"
#include "lights/LightObjectGeometry.h"
#include "nubrixcore/Scene.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/EnhancedRayLight.h"
#include "renderer/utils/ObjectVisibility.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Conversion {

using namespace Kestal::Nubrix;
using Kestal::RayType;
using Materials::Nubrix::LightMaterial;
using Tags::Cinema::TextureTag;
using Tags::Tarv::LightTag;
using Shape = LightTag::AreaShape;
using Projection = TextureTag::Projection;

namespace {

// The same in documents and renders.
void fillEmission(LightMaterial::Emission& target, LightTag const& light, BaseDocument& document) {
  // Brightness depends on the unit and size of the light, so it is worked out from the whole tag
  // and not from one value.
  setRadiance(target.slot.level, light, document);
  setColor(target.slot.color, light);
  target.directionality = getDirectionality(light);
}

void fillMaterial(LightMaterial& target, LightTag const& light, BaseDocument& document) {
  fillEmission(target.emission, light, document);
  bool const isDome = light.area.shape == Shape::Dome;
  // Domes have a texture of their own kind; for the other shapes the common one is used.
  target.emission.slot.texture = isDome ? getDomeTexture(light) : light.common.texture.shader();
}

// --- in documents ---

class TarvAreaLightTask final : public Task {
 public:
  // Works in two steps: run loads the light and builds what takes its place, and apply puts that
  // into the document and removes the light.
  TarvAreaLightTask(Document& document, BaseObject& light, BaseTag& tag) : Task(document), mLight(light), mTag(tag) {}

  void run() override {
    mLight.basic.load(*mLight.getNode());
    mTag.load();
    mAnimation.addSource(mLight);
    mAnimation.addSource(mTag);
    // Stays null for a mesh light whose mesh is missing. Such a light becomes a light object like
    // the flat ones.
    BaseObject* const mesh = mTag.area.shape == Shape::Mesh ? mTag.area.mesh.get() : nullptr;
    if (mTag.area.shape == Shape::Dome)
      makeSky();
    else if (!mesh)
      makeLight();
    else if (ObjectVisibility::isVisible(*mLight.getNode(), nullptr))
      makeShine(*mesh);
  }

  // Which members run has set decides what happens here: a sky has a replacement and a material, a
  // light object just a replacement, and a shining mesh just a material.
  void apply() override {
    if (!mReplacement && !mMaterial) return;  // a light that is off: its mesh stays dark
    // Comes before the report, since moving keys can add losses of its own.
    if (mMaterial) moveTextureKeys();
    mAnimation.reportLosses(*mLight.getNode());
    if (mMaterial) mDocument.insert(*mMaterial);
    if (mTag.area.shape == Shape::Dome) return replaceBySky();
    // Null for lights without a mesh and for a mesh that has gone since run. Then no texture tag
    // is placed.
    if (BaseList2D* const mesh = mMesh.GetLink(&mDocument.getHost(), NodeType::Object))
      putOnTop(static_cast<BaseObject&>(*mesh));
    if (mReplacement)
      mDocument.replace(mLight, *mReplacement);
    else
      mDocument.remove(mLight);
  }

 private:
  // Takes over the name, the place and the tags. The result stays valid as long as the task, which
  // shares it through mReplacement.
  template<class Definition> Definition& makeReplacement() {
    auto const made = Kestal::makeSharedPtr<Definition>();
    made->basic.name = getConvertedName(mLight.basic.name);
    made->basic.position = mLight.basic.position;
    made->basic.scale = mLight.basic.scale;
    made->basic.rotation = mLight.basic.rotation;
    made->basic.isOn = mLight.basic.isOn;
    // Without a node there is nothing to hang the tags on.
    if (made->getNode()) copyTags(*made->getNode());
    mReplacement = made;
    return *made;
  }

  // What turns the light or says who sees it does so to its replacement, too. Tarv's tags are done with, and materials
  // would show on the replacement.
  void copyTags(BaseObject& replacement) const {
    // Each copy goes behind the one before, so the tags keep their order.
    BaseTag* last = nullptr;
    for (BaseTag* tag = mLight.getNode()->GetFirstTag(); tag; tag = tag->GetNext()) {
      constexpr Int32 LEFT_OUT[] = {LightTag::TYPE, NodeType::TarvCompositingTag, TextureTag::TYPE};
      if (std::ranges::find(LEFT_OUT, tag->GetType()) != std::end(LEFT_OUT)) continue;
      auto* const copy = static_cast<BaseTag*>(tag->GetClone(COPYFLAGS::None));
      // A tag that could not be copied is skipped, and the others still follow.
      if (!copy) continue;
      mDocument.registerNew(copy);
      replacement.InsertTag(copy, last);
      last = copy;
    }
  }

  void makeLight() {
    auto& light = makeReplacement<Lights::Nubrix::Light>();
    auto& general = light.general;
    setRadiance(general.intensity, mTag, mDocument.getHost());
    // What the user sees as intensity has to match the one just worked out.
    general.shownIntensity = general.intensity;
    setColor(general.color, mTag);
    general.visibleDirectly = !mTag.area.isInvisible;
    general.directionality = getDirectionality(mTag);
    // A mesh light without its mesh meets neither case and keeps the shape of a new light object.
    if (mTag.area.shape == Shape::Sphere) {
      general.kind = LightParameter::Solid;
      general.radius = mTag.area.radius;
    } else if (mTag.area.shape == Shape::Flat) {
      general.directionality = mTag.area.directionality;  // flat ones have it as it is
      general.twoSided = mTag.area.twoSided;
      general.flatShape = mTag.area.isDisc ? LightParameter::Disc : LightParameter::Rectangle;
      general.radius = mTag.area.radius;
      general.width = mTag.area.width;
      general.height = mTag.area.height;
    }
    light.save();

    mAnimation.moveTo(light);
    using enum LightTag::Unit;
    // A given power spreads over the area, so the brightness of each part falls as the light
    // grows. The intensity was worked out for one size, and a moving one cannot be followed by it.
    bool const isPower = mTag.common.unit == LuminousPower || mTag.common.unit == RadiantPower;
    auto const grows = [&](CReal const& size) { return mAnimation.isMoving(size); };
    if (isPower && (grows(mTag.area.radius) || grows(mTag.area.width) || grows(mTag.area.height)))
      mAnimation.addLoss("brightness, which depends on the size");
  }

  // The texture tag gives it to what shines.
  void makeMaterial(Projection projection) {
    // The material is saved before the texture tag is filled, as the tag refers to its node.
    mMaterial = Kestal::makeSharedPtr<LightMaterial>(mDocument);
    mMaterial->basic.name = getConvertedName(mLight.basic.name);
    fillMaterial(*mMaterial, mTag, mDocument.getHost());
    mMaterial->save();
    mAnimation.moveTo(*mMaterial);

    mTextureTag = Kestal::makeSharedPtr<TextureTag>(mDocument);
    mTextureTag->mapping.material = mMaterial->getNode();
    mTextureTag->mapping.projection = projection;
    mTextureTag->save();
  }

  // What moves the tag's own values moves the material already.
  void moveTextureKeys() {
    // Makes a whole new material from a copy of the tag, just as makeMaterial did from the tag
    // itself. The caller gets the node, since the local definition ends here.
    auto const remake = [this](BaseList2D& copy) {
      LightTag tag(static_cast<BaseTag&>(copy));
      tag.load();
      LightMaterial material(mDocument);
      fillMaterial(material, tag, mDocument.getHost());
      material.save();
      return material.releaseNode();
    };
    if (mMaterial->getNode())
      convertKeys(*mTag.getNode(), KeySources::Shaders, *mMaterial->getNode(), remake, mAnimation);
  }

  void makeSky() {
    auto const warn = [&](Kestal::String const& text) {
      reportWarning("The dome light " + Converter::convertString(mLight.getNode()->GetLabel()) + ": " + text);
    };
    // The warnings stop nothing: the dome becomes a sky all the same.
    LightTag::DomeMapping const mapping = mTag.area.domeMapping;
    if (mapping == LightTag::DomeMapping::Angular) warn("Angular is not supported");
    if (mapping == LightTag::DomeMapping::MirrorBall) warn("Mirror ball is not supported");
    if (!mTag.area.domeIsSphere) warn("Only support spherical dome light.");

    auto& sky = makeReplacement<Lights::Cinema::Sky>();
    sky.basic.isOn = true;  // says nothing to renders
    makeMaterial(getProjection(mTag));
    sky.save();
    if (!mLight.getNode()->GetUp()) mAnimation.moveTo(sky);  // else its place is another one
    // A plain dome looks the same however it is turned, so only a textured one loses something.
    if (getDomeTexture(mTag)) noteTurnsFromAbove(*mLight.getNode(), mAnimation);
    // The material was made before this, and replaceBySky leaves the light in place if there is no
    // node.
    if (!sky.getNode()) return;
    // The sky owns the tag from here on; the definition no longer does.
    sky.getNode()->InsertTag(mTextureTag->releaseNode());
    Tags::Nubrix::CompositingTag tag(mDocument);
    // Who sees the dome is asked for each type of ray and written to a compositing tag, as the sky
    // object itself does not say it.
    MaterialRayVisibility const visible = getDomeVisibility(mTag);
    tag.visible.byOthers = visible[RayType::normal];
    tag.visible.inReflections = visible[RayType::reflected];
    tag.visible.throughRefractions = visible[RayType::refracted];
    tag.visible.directly = visible[RayType::direct];
    if (tag.save()) sky.getNode()->InsertTag(tag.releaseNode());
  }

  void replaceBySky() {
    BaseObject* const sky = mReplacement->getNode();
    if (!sky) return;
    // The sky does not stay below the objects above the light, so it gets the light's place in the
    // world. This has to happen while the light is still there.
    sky->SetMg(mLight.getNode()->GetMg());
    mDocument.insertSky(mLight, *mReplacement);
    // Links have to move before the light is removed, or they would lead nowhere.
    mDocument.moveLinks(mLight, *mReplacement);
    mDocument.remove(mLight);
  }

  // Makes no replacement, so apply removes the light after the mesh has got its texture tag.
  void makeShine(BaseObject& mesh) {
    mMesh.SetLink(&mesh);
    makeMaterial(Projection::Uvw);
  }

  // The last texture tag of an object covers those before it.
  void putOnTop(BaseObject& mesh) {
    BaseTag* last = mesh.GetFirstTag();
    while (last && last->GetNext()) last = last->GetNext();
    // A mesh without tags has none to insert behind, so there the object itself gives the place.
    if (last)
      mDocument.insert(*mTextureTag, Tag(*last));
    else
      mDocument.insert(*mTextureTag, Object(mesh));
  }

  Object mLight;
  LightTag mTag;
  Kestal::SharedPtr<Object> mReplacement;  // empty: the mesh shines
  // Of domes and meshes
  Kestal::SharedPtr<LightMaterial> mMaterial;
  Kestal::SharedPtr<TextureTag> mTextureTag;
  // Set only for meshes that shine. It is a link and not a pointer because it is looked up again
  // in apply, when the object may be gone.
  BaseLink mMesh;
  Animation mAnimation;
};

// --- in renders ---

constexpr Int32 SEGMENTS = 30;  // as a new light object has them

// Domes light with the environment, and meshes not at all.
class RenderTarvAreaLight final : public RenderAreaLight {
 public:
  // Loads the tag at once, so convert works with its values as they were when the task was made.
  RenderTarvAreaLight(ManualRayLight const& light, BaseTag& tag, MaterialPool* pool, BaseThread* thread)
      : RenderAreaLight(light, pool, thread), mTag(tag) {
    mTag.load();
  }
  using RenderAreaLight::convert;

  // True means the light is dealt with, even where no geometry was added; false is for unknown
  // shapes.
  bool convert(IGeometryGroup& group) override {
    // Stays 1 where the geometry is already built in its size.
    Float scale = 1;
    switch (mTag.area.shape) {
      case Shape::Flat:
        if (mTag.area.isDisc)
          LightObjectGeometry::fillCircleGeometry(group, float(mTag.area.radius), SEGMENTS);
        else
          LightObjectGeometry::fillRectangleGeometry(group, float(mTag.area.width), float(mTag.area.height));
        break;
      case Shape::Sphere:
        // A sphere object has no size of its own and gets the radius through the scale. It stays
        // round only if the light is scaled alike in all directions; otherwise a mesh with the
        // radius built in takes its place.
        if (LightObjectGeometry::isUniform(mLight.getLight()->transformation)) {
          group.addObject(Kestal::makeEntity<SphereObject>());
          scale = mTag.area.radius;
        } else {
          constexpr float WHOLE = -std::numbers::pi_v<float> / 2;
          LightObjectGeometry::fillSphereGeometry(group, float(mTag.area.radius), WHOLE, SEGMENTS);
        }
        break;
      case Shape::Dome:
      case Shape::Mesh:
        // Returns before the material and the instance, so the group stays empty.
        return true;
      default:
        return false;
    }

    LightMaterial material;
    fillEmission(material.emission, mTag, *mPool->getDocument());
    material.emission.enabled = true;
    material.emission.twoSided = mTag.area.twoSided;
    RaySwitcherMtlData materials;
    materials.normalMaterial = createMaterial(material);
    materials.directVisible = !mTag.area.isInvisible;

    // Emitters point along -z, lights along +z: half a turn about x.
    float const size = float(scale);
    // For a sphere with a radius of 50, the point (0, 1, -1) goes to (0, -50, 50). This matrix
    // stands on the right of the product below, so it acts before the light's own transformation.
    Kestal::AffineTm const toLight{{{size, 0, 0, 0}, {0, -size, 0, 0}, {0, 0, -size, 0}}};
    addInstance(group, Converter::toAffineTm(mLight.getLight()->transformation) * toLight, materials);
    return true;
  }

 private:
  LightTag mTag;
};

}

// The light and its tag are only wrapped here; nothing is read before run.
TaskPtr convertTarvAreaLight(Document& document, BaseObject& light, BaseTag& tag) {
  return Kestal::makeSharedPtr<TarvAreaLightTask>(document, light, tag);
}

// The task keeps a reference to the ray light, which therefore has to outlive it.
ImplicitTaskPtr renderTarvAreaLight(ManualRayLight const& light, BaseTag& tag, MaterialPool* pool, BaseThread* thread) {
  return Kestal::makeSharedPtr<RenderTarvAreaLight>(light, tag, pool, thread);
}

}
