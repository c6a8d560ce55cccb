#pragma once

#include <set>
#include <unordered_map>

#include "dataobjects/MaterialHandles.h"
#include "nubrixcore/src/basics/Hit.h"
#include "nubrixcore/src/materials/Bsdf.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

class CompiledMedium;  // Volumes.h

// What a material sees of a hit.
struct MaterialPoint {
  Hit const& hit;
  Dir outgoing;  // towards where the ray came from
  Dir normal;    // the hit's shading normal on the viewer's side
  RayType rayType = RayType::direct;
  IShadeContext const* context = nullptr;  // set when the material uses maps
  MapCache* cache = nullptr;
  float leastAlpha = 0;         // no reflection or refraction is sharper than this
  float leastGlossyAlpha = 0;   // the same, except for mirrors
  int wavelength = 0;           // of three: the path's colour when a material splits light
  bool passesStraight = false;  // shadow rays have gone straight through this glass: the path does, too
  Dir relief;                   // bump of displaced surfaces: how what their triangles leave out changes the normal
};

// Light that a surface gives off by itself.
struct CompiledEmission;

// What the displacement of geometry needs to know.
struct CompiledDisplacement {
  MaterialMapSlot::Evaluator map;
  float minLevel = 0, maxLevel = 0;
  Optional<float> waterLevel;  // surface where the map is below it is cut away
};

// A material in the form that rays use: constants folded, maps prepared, layers and ray switches resolved. Made once
// per render, read by all workers.
class CompiledMaterial : public Polymorphic {
 public:
  String name;  // this and the next: what IShadeContext answers
  uint32_t bufferId = 0;
  String problem;                 // empty, or what the user is told of a part that had to be left out
  bool blocksLight = true;        // shadow rays end here without asking the material
  bool usesMaps = false;          // false: the context is never asked
  bool isOpaque = true;           // getOpacity is always 1
  bool isCatcher = false;         // shadow catcher: the integrator shades it
  bool hasStraightGlass = false;  // shadow rays pass its glass without bending
  bool hasSolidGlass = false;     // the same, and its objects are filled: the path bends, and may be mirrored inside
  bool isClear = false;           // paths may go on behind it: glass, however traced, media, half opaque things
  bool splitsLight = false;       // dispersion: the path has to choose a wavelength
  AlphaInteraction alpha = AlphaInteraction::Opaque;
  RenderElementPropagation propagation = RenderElementPropagation::All;
  CompiledEmission const* emission = nullptr;  // null: does not glow
  CompiledMedium const* medium = nullptr;      // fills objects of this material
  CompiledDisplacement const* displacement = nullptr;
  // The material that rays of a type see; null: they pass through.
  CompiledMaterial const* forRay[4] = {this, this, this, this};
  // Objects may show one material to different rays.
  bool isSameAs(CompiledMaterial const& other) const {
    for (int i = 0; i < 4; ++i)
      if (forRay[i] && forRay[i] == other.forRay[i]) return true;
    return false;
  }

  // Adds the lobes, scaled by `weight`, to a Bsdf that was begun. Opacity is the caller's.
  virtual void addLobes(MaterialPoint const&, float weight, Bsdf&) const = 0;
  virtual int getLobeCount() const = 0;  // at most
  virtual float getOpacity(MaterialPoint const&) const { return 1; }
  // Share of the light that straight glass lets pass; opacity is not part of it.
  virtual Rgb getGlassTransmission(MaterialPoint const&) const { return {}; }
  // Radiance towards `outgoing`, opacity not included.
  virtual Rgb getEmission(MaterialPoint const&) const { return {}; }
  virtual float getRefractionIor(MaterialPoint const&) const { return 1; }
  // The colour slot of a component as the artist set it, with its texture (CompiledSlot).
  virtual Rgb getSourceColor(MaterialPoint const&, BsdfComp) const { return {}; }
};

// The materials of one frozen scene. Handles are compiled once each; one thread at a time. What came of a handle is
// good until the handle has died and dropUnused() is called.
class MaterialCompiler : public Noncopyable {
 public:
  // Traced glass throws a full shadow and leaves the light to caustics. Without these it counts as any other glass, or
  // all below it would be black. Set before the first material.
  bool tracesGlass = false;

  MaterialCompiler();
  ~MaterialCompiler();
  // Empty or unknown kind: the default grey material.
  CompiledMaterial const& get(EntityHolder<IMaterialHandle> const&);
  // Frees those whose handles have died and names them, if only by their former addresses.
  std::vector<CompiledMaterial const*> dropUnused();
  bool hasMedia() const;
  bool hasMovingMedia() const;
  std::set<String> takeProblems() { return std::exchange(mProblems, {}); }  // of those made since the last call
  int getCount() const { return int(mMaterials.size()); }

 private:
  struct Entry {
    WeakEntityHolder<IMaterialHandle> handle;
    AutoPtr<CompiledMaterial> material;
    Stack<EntityHolder<IMaterialHandle>> parts;  // the materials that this one refers to
  };
  std::unordered_map<IMaterialHandle const*, Entry> mMaterials;
  Entry* mCompiled = nullptr;  // the one that is being made
  std::set<String> mProblems;
  AutoPtr<CompiledMaterial> mDefault;
};

}
