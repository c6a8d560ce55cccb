#pragma once

#include <unordered_map>

#include "dataobjects/MaterialHandles.h"
#include "nubrixcore/src/Bsdf.h"
#include "nubrixcore/src/Hit.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// What a material sees of a hit. The context answers maps; the other members are there without a virtual call.
struct MaterialPoint {
  Hit const& hit;
  Dir outgoing;  // towards where the ray came from
  RayType rayType;
  IShadeContext const& context;
  MapCache* cache;
  float wavelength = 0;  // dispersion: -0.5, 0 or 0.5; the path's choice
};

struct CompiledEmission;

// A material in the form that rays use: constants folded, maps prepared, layers and ray switches resolved. Made once
// per render, read by all workers.
class CompiledMaterial : public Polymorphic {
 public:
  String name;  // this and the next: what IShadeContext answers
  uint32_t bufferId = 0;
  bool blocksLight = true;                     // true: shadow rays end here without asking the material
  bool usesMaps = false;                       // false: the context is never asked
  bool isCatcher = false;                      // shadow catcher
  CompiledEmission const* emission = nullptr;  // null: does not glow
  // The material that rays of a type see; null: they pass through.
  CompiledMaterial const* forRay[4] = {this, this, this, this};

  // Adds the lobes, scaled by `weight`, to a Bsdf that was begun.
  virtual void addLobes(MaterialPoint const&, float weight, Bsdf&) const = 0;
  virtual float getOpacity(MaterialPoint const&) const { return 1; }
  // Share of the light that passes straight on (opacity and straight glass together).
  virtual Rgb getShadowTransmission(MaterialPoint const&) const { return {}; }
  virtual Rgb getEmission(MaterialPoint const&) const { return {}; }  // radiance towards `outgoing`, opacity included
  virtual float getRefractionIor(MaterialPoint const&) const { return 1; }
  virtual IMediumParams const* getMedium() const { return nullptr; }                   // fills objects of this material
  virtual DisplacementMaterialData const* getDisplacement() const { return nullptr; }  // null: not displaced
};

// The materials of one frozen scene. Handles are compiled once each; one thread at a time.
class MaterialCompiler : public Noncopyable {
 public:
  MaterialCompiler();
  ~MaterialCompiler();
  CompiledMaterial const& get(IMaterialHandle const* handle);  // null or unknown kind: the default grey material
  int getCount() const { return int(mMaterials.size()); }

 private:
  std::unordered_map<IMaterialHandle const*, AutoPtr<CompiledMaterial>> mMaterials;
  AutoPtr<CompiledMaterial> mDefault;
};

}
