/*
 * Turns the artist's material handles into the form that rays ask, and keeps the results by
 * handle. MaterialCompiler::get() calls compile(), and layered and ray-switching materials call
 * get() again for their parts, so a handle used in several places shares one result. Materials
 * refer to their parts by plain pointers; the user's entry holds the parts' handles, which keeps
 * dropUnused() from freeing them too early. tracesGlass has to be set before the first call, as
 * finished entries are not made again.
 */
#include "nubrixcore/src/materials/MaterialCompile.h"

#include "nubrixcore/src/materials/MaterialSlots.h"
#include "nubrixcore/src/materials/ShadowCatcher.h"
#include "nubrixcore/src/media/Volumes.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {
namespace {

// One colour that scatters light evenly.
class MatteMaterial final : public SurfaceMaterial {
 public:
  MatteMaterial(CommonMtlData const& common, MaterialMapSlot const& color)
      : SurfaceMaterial(common), mColor(slot(color)) {}
  int getLobeCount() const override { return 1; }
  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, mColor.getColor(point) * weight, point.normal);
  }
  Rgb getSourceColor(MaterialPoint const& point, BsdfComp component) const override {
    return component == BsdfComp::diffuse ? mColor.getColor(point) : Rgb();
  }

 private:
  CompiledSlot mColor;
};

class EmissiveMaterial final : public SurfaceMaterial {
 public:
  explicit EmissiveMaterial(EmissiveMtlData const& data) : SurfaceMaterial(data.common.get()) {
    setEmission(data.emission.get());
  }
  int getLobeCount() const override { return 0; }
  void addLobes(MaterialPoint const&, float, Bsdf&) const override {}
};

// Stands out without lighting up the scene: a dark checker.
class UnsupportedMaterial final : public SurfaceMaterial {
 public:
  // The checker needs the position from the context, which is set up just for materials that use
  // maps.
  explicit UnsupportedMaterial(UnsupportedMtlData const& data) : SurfaceMaterial(data.common.get()) { usesMaps = true; }
  int getLobeCount() const override { return 1; }
  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    Pos place = point.context->getPositionRelativeToObj() * 8;
    float cell = std::floor(place.x) + std::floor(place.y) + std::floor(place.z);  // may lie beyond all integers
    Rgb color = MapMath::grey(std::fmod(cell, 2.f) != 0 ? 0.02f : 0.1f);
    bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, color * weight, point.normal);
  }
};

// Materials on top of each other; each takes its amount of what the ones above it leave.
class LayeredMaterial final : public CompiledMaterial {
 public:
  struct Layer {
    CompiledMaterial const* material;
    CompiledSlot amount;
  };
  // Folds the flags of the layers: the surface blocks light or is opaque only if every layer is,
  // while one layer is enough for maps, glass or dispersion. Name, medium, displacement and the
  // like come from the base alone, so `layers` must not be empty; compileLayered() puts the base
  // there first.
  explicit LayeredMaterial(std::vector<Layer> layers) : mLayers(std::move(layers)) {
    CompiledMaterial const& base = *mLayers.front().material;
    name = base.name;
    bufferId = base.bufferId;
    alpha = base.alpha;
    propagation = base.propagation;
    medium = base.medium;
    displacement = base.displacement;
    blocksLight = isOpaque = true;
    for (Layer const& layer : mLayers) {
      usesMaps |= layer.amount.usesMap() || layer.material->usesMaps;
      blocksLight &= layer.material->blocksLight;
      isOpaque &= layer.material->isOpaque;
      hasStraightGlass |= layer.material->hasStraightGlass;
      hasSolidGlass |= layer.material->hasSolidGlass;
      isClear |= layer.material->isClear;
      splitsLight |= layer.material->splitsLight;
      // The first glowing layer from the base up marks the surface as glowing; the radiance itself
      // is summed over the layers in getEmission().
      if (!emission) emission = layer.material->emission;
      mLobeCount += layer.material->getLobeCount();
    }
  }
  int getLobeCount() const override { return std::min(mLobeCount, Bsdf::CAPACITY); }

  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    float visible = getOpacity(point);
    if (visible <= 0) return;
    // The shares below are weighted by each layer's opacity, but the opacity of the whole is the
    // caller's to apply, so it is divided out. With a fully transparent layer of amount 0.25 on an
    // opaque base, `visible` is 0.75 and the base gets weight * 0.75 / 0.75.
    weight /= visible;
    if (mLobeCount <= Bsdf::CAPACITY) {
      visit(point, [&](CompiledMaterial const& material, float share) {
        material.addLobes(point, weight * share * material.getOpacity(point), bsdf);
      });
      return;
    }
    // Too many for one list: draw one layer, each as often as it counts.
    float place = point.context ? point.context->generateRandom() * visible : 0;
    // A layer is drawn with the probability part / visible, so it gets the full weight back. After
    // a match `place` falls below 0 and would match layers further down as well, which isFound
    // prevents. Without a context, the topmost layer that shows is taken.
    bool isFound = false;
    visit(point, [&](CompiledMaterial const& material, float share) {
      float part = share * material.getOpacity(point);
      if (!isFound && place < part) {
        material.addLobes(point, weight * visible, bsdf);
        isFound = true;
      }
      place -= part;
    });
  }
  float getOpacity(MaterialPoint const& point) const override {
    if (isOpaque) return 1;
    return sum<float>(point, [&](CompiledMaterial const& material) { return material.getOpacity(point); });
  }
  Rgb getGlassTransmission(MaterialPoint const& point) const override {
    return sum<Rgb>(point, [&](CompiledMaterial const& material) { return material.getGlassTransmission(point); });
  }
  Rgb getEmission(MaterialPoint const& point) const override {
    return sum<Rgb>(point, [&](CompiledMaterial const& material) { return material.getEmission(point); });
  }
  float getRefractionIor(MaterialPoint const& point) const override {
    return mLayers.front().material->getRefractionIor(point);
  }
  Rgb getSourceColor(MaterialPoint const& point, BsdfComp component) const override {
    return sum<Rgb>(point, [&](CompiledMaterial const& material) { return material.getSourceColor(point, component); });
  }

 private:
  // From the top down, with the share of the surface that each layer takes.
  template<class F> void visit(MaterialPoint const& point, F&& f) const {
    // Amounts of 0.5 on top and 0.4 below it give shares of 0.5 and 0.2 and leave 0.3 for the
    // base, so the shares add up to 1. Once nothing is left, the layers underneath are not
    // evaluated.
    float rest = 1;
    for (size_t i = mLayers.size() - 1; i > 0 && rest > 0; --i) {
      float amount = mLayers[i].amount.getShare(point);
      if (amount > 0) f(*mLayers[i].material, rest * amount);
      rest *= 1 - amount;
    }
    if (rest > 0) f(*mLayers[0].material, rest);
  }
  template<class T, class F> T sum(MaterialPoint const& point, F&& f) const {
    T result{};
    visit(point, [&](CompiledMaterial const& material, float share) { result = result + f(material) * share; });
    return result;
  }

  std::vector<Layer> mLayers;  // the base first
  int mLobeCount = 0;
};

// Stands for the materials in `forRay`; nothing asks it for more.
class RaySwitchMaterial final : public CompiledMaterial {
 public:
  // What concerns the object rather than a ray, such as medium and displacement, comes from the
  // first material that is not null. If all are null, the defaults stay.
  RaySwitchMaterial(CompiledMaterial const* const (&materials)[4]) {
    std::copy(std::begin(materials), std::end(materials), forRay);
    CompiledMaterial const* first = nullptr;
    for (CompiledMaterial const* material : materials) {
      if (!material) continue;
      if (!first) first = material;
      usesMaps |= material->usesMaps;
      if (!emission) emission = material->emission;
    }
    blocksLight = materials[0] && materials[0]->blocksLight;
    // A type of ray may find null here, for which getOpacity() returns 0.
    isOpaque = false;
    if (!first) return;
    name = first->name;
    bufferId = first->bufferId;
    medium = first->medium;
    displacement = first->displacement;
  }
  // Which material answers depends on the ray, so this gives the capacity of the whole list. Among
  // layers it takes the sum past the capacity as soon as another layer has a lobe, and
  // LayeredMaterial then draws a single one.
  int getLobeCount() const override { return Bsdf::CAPACITY; }
  void addLobes(MaterialPoint const& point, float weight, Bsdf& bsdf) const override {
    if (auto* material = forRay[int(point.rayType)]) material->addLobes(point, weight, bsdf);
  }
  float getOpacity(MaterialPoint const& point) const override {
    auto* material = forRay[int(point.rayType)];
    return material ? material->getOpacity(point) : 0;
  }
  Rgb getGlassTransmission(MaterialPoint const& point) const override {
    auto* material = forRay[int(point.rayType)];
    return material ? material->getGlassTransmission(point) : Rgb();
  }
  Rgb getEmission(MaterialPoint const& point) const override {
    auto* material = forRay[int(point.rayType)];
    return material ? material->getEmission(point) : Rgb();
  }
};

AutoPtr<CompiledMaterial> compileLayered(LayeredMtlData const& data, MaterialCompiler& compiler) {
  std::vector<LayeredMaterial::Layer> layers;
  layers.push_back({&compiler.get(data.baseMaterial.get()), CompiledSlot(1.f)});
  for (LayeredMtlData::MtlEntry const& entry : data.layers.get()) {
    CompiledSlot amount(entry.amount);
    // A layer without any amount is left out, so its flags do not reach the whole.
    if (entry.material && !amount.isZero()) layers.push_back({&compiler.get(entry.material), std::move(amount)});
  }
  return AutoPtr<CompiledMaterial>(new LayeredMaterial(std::move(layers)));
}

AutoPtr<CompiledMaterial> compileRaySwitch(RaySwitcherMtlData data, MaterialCompiler& compiler) {
  CompiledMaterial const* materials[4];
  for (int i = 0; i < 4; ++i) {
    auto handle = data.material(RayType(i)).get();
    // A type without its own material falls back to the normal one, and get() turns a missing
    // normal one into the default. Taking forRay[i] of the result resolves a switch inside a
    // switch.
    if (!handle) handle = data.normalMaterial.get();
    CompiledMaterial const& material = compiler.get(handle);
    materials[i] = data.visible(RayType(i)).get() ? material.forRay[i] : nullptr;
  }
  return AutoPtr<CompiledMaterial>(new RaySwitchMaterial(materials));
}

// Goes by the dynamic type of the handle. Without traced glass, settings are changed on a local
// copy: traced native glass becomes straight, and physical materials lose their refraction flag.
// An unknown kind gives an empty pointer, which get() answers with the default.
AutoPtr<CompiledMaterial> compile(IMaterialHandle const* handle, MaterialCompiler& compiler) {
  if (auto* native = dynamic_cast<NativeMtlHandle const*>(handle)) {
    NativeMtlData data = native->data;
    if (!compiler.tracesGlass && data.glassMode.get() == GlassMode::Traced) data.glassMode = GlassMode::Straight;
    return compileNative(data);
  }
  if (auto* physical = dynamic_cast<PhysicalMtlHandle const*>(handle)) {
    PhysicalMtlData data = physical->data;
    if (!compiler.tracesGlass) data.refractionFlag = false;
    return compilePhysical(data);
  }
  if (auto* layered = dynamic_cast<LayeredMtlHandle const*>(handle)) return compileLayered(layered->data, compiler);
  if (auto* rays = dynamic_cast<RaySwitcherMtlHandle const*>(handle)) return compileRaySwitch(rays->data, compiler);
  if (auto* hair = dynamic_cast<HairMtlHandle const*>(handle)) return compileHair(hair->data);
  if (auto* skin = dynamic_cast<SkinMtlHandle const*>(handle)) return compileSkin(skin->data);
  if (auto* catcher = dynamic_cast<ShadowCatcherMtlHandle const*>(handle)) return compileShadowCatcher(catcher->data);
  if (auto* emissive = dynamic_cast<EmissiveMtlHandle const*>(handle))
    return AutoPtr<CompiledMaterial>(new EmissiveMaterial(emissive->data));
  if (auto* particle = dynamic_cast<ParticleMtlHandle const*>(handle))
    return AutoPtr<CompiledMaterial>(new MatteMaterial(particle->data.common.get(), particle->data.color.get()));
  if (auto* unsupported = dynamic_cast<UnsupportedMtlHandle const*>(handle))
    return AutoPtr<CompiledMaterial>(new UnsupportedMaterial(unsupported->data));
  return {};
}

}

MaterialCompiler::MaterialCompiler() : mDefault(new MatteMaterial(CommonMtlData(), Rgb(0.5f, 0.5f, 0.5f))) {}
MaterialCompiler::~MaterialCompiler() = default;

CompiledMaterial const& MaterialCompiler::get(EntityHolder<IMaterialHandle> const& handle) {
  if (!handle) return *mDefault;
  // Noted even if the part was compiled before, because each user has to hold its parts: the
  // compiled user keeps only their addresses.
  if (mCompiled) mCompiled->parts.push_back(handle);
  // The entry exists while its material is made: a material that contains itself meets the default there.
  auto [at, isNew] = mMaterials.try_emplace(handle.get());
  Entry& entry = at->second;  // stays where it is when the map grows
  if (isNew) {
    entry.handle = handle;
    // Compiling calls get() for the parts, so the entry in work is swapped in and the former one
    // put back afterwards, like a stack. Otherwise parts would be booked on the wrong user.
    Entry* const user = std::exchange(mCompiled, &entry);
    entry.material = compile(handle.get(), *this);
    mCompiled = user;
    if (entry.material && !entry.material->problem.empty()) mProblems.insert(entry.material->problem);
  }
  return entry.material ? *entry.material : *mDefault;
}

// Frees entries whose handles have died. The returned addresses are for comparing, not for
// reading, and may be null where the kind of a handle was unknown.
std::vector<CompiledMaterial const*> MaterialCompiler::dropUnused() {
  std::vector<CompiledMaterial const*> dropped;
  auto const isUnused = [&](auto const& entry) {
    if (entry.second.handle.lock()) return false;
    dropped.push_back(entry.second.material.get());
    return true;
  };
  while (std::erase_if(mMaterials, isUnused)) {}  // one that goes may have been the last to hold others
  return dropped;
}

// Entries of unknown kind have no material and are skipped.
bool MaterialCompiler::hasMedia() const {
  return std::ranges::any_of(mMaterials,
                             [](auto const& entry) { return entry.second.material && entry.second.material->medium; });
}

bool MaterialCompiler::hasMovingMedia() const {
  return std::ranges::any_of(mMaterials, [](auto const& entry) {
    auto const& material = entry.second.material;
    return material && material->medium && material->medium->moves();
  });
}

}
