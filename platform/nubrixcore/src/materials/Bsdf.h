#pragma once

#include "foundation/Optional.h"
#include "tintora/ShadingTypes.h"

namespace Kestal::Nubrix {

class GuideTable;  // Guide.h

// One way in which a surface sends light on. Built by the materials, read by Bsdf alone.
struct Lobe {
  enum class Kind : uint8_t { Diffuse, Glossy, Refraction, Sheen, Subsurface, Hair };
  static constexpr float MIRROR = 1e-4f;  // narrower lobes are perfect mirrors

  Kind kind;
  BsdfComp component;
  bool isFar = false;            // diffuse: on the other side of the surface
  bool isThin = false;           // refraction: light passes without bending
  bool hasFresnel = false;       // glossy: color counts times the exact Fresnel term of ior
  Rgb color;                     // share of the light that this lobe sends on, directional losses included
  Rgb edge;                      // glossy metals: color at grazing angles; subsurface: radius per channel
  Rgb dip;                       // glossy metals: what the exact curve lacks below the edge
  Rgb share;                     // color x mean Fresnel term: what is sent on altogether
  Dir normal;                    // with bump, on the viewer's side
  Dir tangent;                   // anisotropic glossy: direction of alphaX; hair: along the fibre
  float alphaX = 0, alphaY = 0;  // GGX; hair: width along and shift
  float ior = 1;                 // index on the far side / index on the near side
  // Refraction: the facets also mirror, by the glossy lobe before this one, and both are drawn together. Then this is 1
  // over the mean share of light that they let in.
  float joined = 0;
  float pick = 0;  // probability of sampling this lobe, set by Bsdf::finish

  Lobe(Kind kind, BsdfComp component) : kind(kind), component(component) {}  // faster than braces, which clear it first
  bool isMirror() const {
    if (kind == Kind::Refraction && !isThin && std::abs(ior - 1) < 1e-3f) return true;  // nothing bends
    return (kind == Kind::Glossy || kind == Kind::Refraction) && alphaX < MIRROR;
  }
};

// Response to light from one direction: value x cosine by component, and the density with which rays go there.
struct BsdfValue {
  Rgb component[4];
  float density = 0;  // with the glance's
  float drawn = 0;    // without
  Rgb getSum() const { return component[0] + component[1] + component[2] + component[3]; }
  void dropGlossy() { component[int(BsdfComp::reflect)] = component[int(BsdfComp::refract)] = {}; }
};
struct BsdfSample {
  Dir direction;
  Rgb weight;            // value x cosine / density; black: the ray ends
  float density = 0;     // of all lobes; 0 for a mirror
  float lightShare = 1;  // of the light that its ray meets: below 1 where a glance may meet it, too
  BsdfComp component = BsdfComp::diffuse;
  float spread = 0;                  // GGX width of the lobe that drew it; 1 for diffuse light
  bool isMirror = false;             // no light sample can find this direction
  Lobe const* subsurface = nullptr;  // the light leaves elsewhere: the integrator finds the place
  bool isDiffuse() const { return component == BsdfComp::diffuse || component == BsdfComp::translucency; }
};

// Where a place looks for lamps: a shiny surface mostly where it mirrors them, others all around.
struct Outlook {
  Dir up;  // of an opaque surface, which gets no light from below; else null
  // Parts of the strongest highlight and of all other light. Without a shine the rest is unset.
  float shine = 0, matt = 1;
  float alpha = 0;                 // GGX roughness of the highlight
  Dir outgoing, normal, mirrored;  // towards the viewer, of the highlight, and to where most of its light comes from

  // How much a lamp in this direction matters. Of a large one this is the mean; `extent` is the square of its radius as
  // seen from here.
  float getBrightness(Dir const& incoming, float cosine, float extent) const {
    if (cosine == 0) return 0;
    Dir const half = incoming + outgoing;
    float const inverse = 1 / std::max(dot(half, half), 1e-6f), along = dot(normal, half),
                width = std::min(alpha * alpha + extent * inverse, 1.f), s = along * along * inverse * (width - 1) + 1;
    return matt * cosine + shine * width / (s * s);
  }
  // Whether the highlight may show something that lies that way, with this radius.
  bool shows(Dir const& way, float distance, float radius) const {
    constexpr float REACH = 4;  // light turns twice as far as the facets that mirror it, and some of these lean more
    float const reach = radius + REACH * alpha * distance;
    return 2 * distance * (distance - dot(mirrored, way)) < reach * reach;
  }
};

// The lobes of one hit. Lives on the path's stack; never allocates. All directions are unit and point away from the
// surface. Together the lobes never send on more light than comes in.
class Bsdf {
 public:
  static constexpr int CAPACITY = 24;

  Bsdf() {}
  void begin(Dir const& outgoing, Dir const& geometryNormal /* on the side of outgoing */);
  // The new lobe, normal set to the given one; null when `color` is black or the list is full.
  Lobe* add(Lobe::Kind, BsdfComp, Rgb const& color, Dir const& normal);
  void finish();  // before the first question
  // Lamps light the round surface that this normal means; the path's own rays leave the flat one.
  void setHorizon(Dir const& normal) { mHorizon = normal; }
  void setGuide(GuideTable const* guide) { mGuide = guide; }  // draws where diffuse light comes from; may be null

  BsdfValue evaluate(Dir const& incoming) const;
  BsdfComponents evaluateWide(Dir const& incoming) const;  // what IShadeContext::forwardBsdfCos answers
  Outlook getOutlook() const { return mIsShiny ? getShinyOutlook() : Outlook{mIsOpaque ? mHorizon : Dir()}; }
  BsdfSample sample(float choice, Vector2 const& random) const;

  // Few samples go where a coat mirrors the room, but there they may meet a lamp, and highlights would be noise. So
  // they get another ray each, a glance, which only looks for light: called before the first question.
  void addGlances();
  // The choice that draws the glance which belongs to a sample's choice; none where that goes the same way.
  Optional<float> getGlance(float choice) const;

  // Bends a shading normal so far that the viewer sees its front and mirrored rays leave the surface.
  Dir getUsableNormal(Dir const& normal) const;

  bool isEmpty() const { return mCount == 0; }
  bool hasOnlyMirrors() const { return mOnlyMirrors; }
  bool hasMirrors() const { return mHasMirrors; }
  bool isOpaque() const { return mIsOpaque; }  // sends on nothing that comes from behind
  Rgb const& getAlbedo() const { return mAlbedo; }
  Dir const& getOutgoing() const { return mOutgoing; }
  Dir const& getGeometryNormal() const { return mNormal; }
  Dir const& getHorizon() const { return mHorizon; }  // the normal of the surface that lamps see
  int getLobeCount() const { return mCount; }
  Lobe const& getLobe(int i) const { return mLobes[i]; }

 private:
  Outlook getShinyOutlook() const;
  int choose(float& choice) const;  // a lobe; what is left of the number is good for another choice
  // Black when the lobe that a direction was drawn from does not send light there: behind the surface, for example.
  BsdfValue evaluate(Dir const& incoming, bool isFar, Lobe const* drawnFrom) const;

  Dir mOutgoing, mNormal, mHorizon;
  GuideTable const* mGuide = nullptr;
  Rgb mAlbedo;
  int mCount = 0, mGlanced = -1;  // lobes, and the one that gets glances
  bool mOnlyMirrors = false, mHasMirrors = false, mIsShiny = false, mIsOpaque = false;
  union {
    Lobe mLobes[CAPACITY];  // unset until added
  };
};

}
