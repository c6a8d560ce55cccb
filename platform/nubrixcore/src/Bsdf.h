#pragma once

#include "tintora/ShadingTypes.h"

namespace Kestal::Nubrix {

// One way in which a surface sends light on. Built by the materials, read by Bsdf alone.
struct Lobe {
  enum class Kind : uint8_t { Diffuse, Translucent, Glossy, Refraction, Sheen, Subsurface, Hair };
  Kind kind = Kind::Diffuse;
  BsdfComp component = BsdfComp::diffuse;
  bool straight = false;         // refraction: light passes without bending
  bool dielectric = false;       // glossy: color counts times the exact Fresnel term of ior
  Rgb color;                     // share of the light that this lobe sends on, directional losses included
  Rgb edge;                      // glossy metals: reflectance at grazing angles; subsurface: radius per channel
  Dir normal;                    // shading normal with bump, on the side of the viewer
  Dir tangent;                   // anisotropic glossy: direction of alphaX; hair: along the fibre
  float alphaX = 0, alphaY = 0;  // GGX; below MIRROR the lobe is a perfect mirror
  float ior = 1;                 // index on the far side / index on the near side
  float pick = 0;                // probability of sampling this lobe, set by Bsdf::finish
  static constexpr float MIRROR = 1e-4f;
  bool isMirror() const { return (kind == Kind::Glossy || kind == Kind::Refraction) && alphaX < MIRROR; }
};

// Response to light from one direction: value x cosine by component, and the density with which sample() draws it.
struct BsdfValue {
  Rgb component[4];
  float density = 0;
  Rgb getSum() const { return component[0] + component[1] + component[2] + component[3]; }
};
struct BsdfSample {
  Dir direction;
  Rgb weight;         // value x cosine / density
  float density = 0;  // 0: nothing drawn, or a mirror when `mirror` is set
  BsdfComp component = BsdfComp::diffuse;
  bool mirror = false;               // no light sample can find this direction
  bool transmitted = false;          // crossed the surface
  Lobe const* subsurface = nullptr;  // light enters here and leaves elsewhere: the integrator finds the place
};

// The lobes of one hit. Lives on the path's stack; never allocates. All directions are unit and point away from the
// surface. The sum of what the lobes send on is at most the light that comes in.
class Bsdf {
 public:
  static constexpr int CAPACITY = 24;

  void begin(Dir const& outgoing, Dir const& geometryNormal /* on the side of outgoing */);
  Lobe* add(Lobe::Kind, BsdfComp, Rgb const& color);  // null: full, or nothing to add
  void finish();                                      // before the first evaluation

  BsdfValue evaluate(Dir const& incoming) const;
  BsdfComponents evaluateWide(Dir const& incoming) const;  // what IShadeContext::forwardBsdfCos answers
  BsdfSample sample(float choice, Vector2 const& random) const;

  bool isEmpty() const { return mCount == 0; }
  bool hasOnlyMirrors() const { return mOnlyMirrors; }
  Rgb getAlbedo() const;  // sum of the lobes' shares
  Dir const& getOutgoing() const { return mOutgoing; }
  int getLobeCount() const { return mCount; }
  Lobe const& getLobe(int i) const { return mLobes[i]; }

 private:
  Dir mOutgoing, mNormal;
  int mCount = 0;
  bool mOnlyMirrors = false;
  union {
    Lobe mLobes[CAPACITY];
  };  // left unset until added

 public:
  Bsdf() {}
};

}
