#pragma once

#include <vector>

#include "nubrixcore/RenderElements.h"
#include "nubrixcore/src/lights/Lights.h"
#include "nubrixcore/src/materials/MaterialCompile.h"

namespace Kestal::Nubrix {

// The light of one camera sample by the way it came. All parts together are the beauty value.
struct LightParts {
  Rgb direct[4], indirect[4];  // by component of the first surface
  Rgb emission;                // what the camera sees glow, the background included
  Rgb volumeDirect, volumeIndirect;
  Rgb caustics;                            // also in one of the parts above
  Rgb blocked;                             // light that shadows keep from the first surface; in no other part
  Rgb reflectedDirect, reflectedIndirect;  // by way of the first surface, until it is divided

  // What came by way of the first surface belongs to the components that sent it on, each its share of a colour.
  void divideReflected(Rgb const (&shares)[4]) {
    for (int c = 0; c < 4; ++c) {
      direct[c] = direct[c] + reflectedDirect * shares[c];
      indirect[c] = indirect[c] + reflectedIndirect * shares[c];
    }
  }
  Rgb& getPartOfMedia(int depth) { return depth ? volumeIndirect : volumeDirect; }
  void add(LightParts const& other) {
    for (int c = 0; c < 4; ++c) {
      direct[c] = direct[c] + other.direct[c];
      indirect[c] = indirect[c] + other.indirect[c];
    }
    emission = emission + other.emission;
    volumeDirect = volumeDirect + other.volumeDirect;
    volumeIndirect = volumeIndirect + other.volumeIndirect;
    caustics = caustics + other.caustics;
    blocked = blocked + other.blocked;
  }
};

// The surface that geometry elements describe.
struct ElementSurface {
  FrozenScene const& scene;
  CameraSample const& camera;
  Ray const& ray;
  Hit const& hit;
  CompiledMaterial const& material;
  MaterialPoint const& point;
  Bsdf const& bsdf;
  Sampler& sampler;
  RayType rayType;
  int depth;
};

// The render elements of a frame in the form that samples use: parameters read, sources sorted into bits.
class ElementPlan {
 public:
  ElementPlan(FrozenScene const&, ArrayView<RenderElementData const>);
  bool isEmpty() const { return mElements.empty(); }
  int getCount() const { return int(mElements.size()); }
  bool hasRawLight() const { return mHasRawLight; }  // divided by the colour of the one surface that is written
  LightGroups getGroups(OpaqueHandle const& source, bool isEnvironment) const;

  void begin(Float4* values) const;
  void addLight(LightGroups groups, Rgb const& light, Float4* values) const;
  void writeSurface(ElementSurface const&, Float4* values) const;
  void writeBackground(FrozenScene const&, CameraSample const&, Ray const&, Sampler&, Float4* values) const;
  void finish(LightParts const&, Rgb const& beauty, float alpha, Float4* values) const;

 private:
  struct Element {
    RenderElementType type = RenderElementType::Alpha;
    BsdfCompSelector direct, indirect;
    bool emission = false, volumeDirect = false, volumeIndirect = false;
    int choice = 0;                    // component, UVW channel, kind of id, source colour
    bool flag = false;                 // shading normals, clamped depth, camera velocity, background override
    float low = 0, high = 0, far = 0;  // limits of depth and albedo, the depth of the background
    float multiplier = 1, offset = 0;  // of velocities
    ColorOrMap::Evaluator map;
    Rgb backgroundColor;
    ExcludedNodes excluded;
  };
  struct Selection {
    int element;
    Stack<OpaqueHandle> nodes, environments;
    bool includesRest;
  };
  void findViews(FrozenScene const&);
  Rgb getSurfaceValue(Element const&, ElementSurface const&) const;
  uint64_t getId(ElementSurface const&, RenderElementParams::IdType) const;

  std::vector<Element> mElements;
  bool mHasRawLight = false;
  AffineTm mViews[2];  // from the world to where the resting camera would have to see it, at both ends of the shutter
  std::vector<Selection> mSelections;  // at most 64: one bit each
};

}
