#pragma once

#include "nubrixcore/src/media/Volumes.h"
#include "nubrixcore/src/paths/Contact.h"
#include "nubrixcore/src/paths/ElementPlan.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {

class ShadowCatcher;

inline bool isBlack(Rgb const& light) { return !(MapMath::largest(light) > 0); }

// What a ray is sent for.
enum class Purpose : uint8_t {
  Picture,  // all that the path finds
  LastRay,  // the path has ended: only light that samples may have left to it
  Glance,   // only lamps in a highlight, beside a path that goes on
};

// How a path goes on from a surface.
enum class Ways : uint8_t {
  One,
  Rough,  // perhaps several times in the same way
  Glass,  // both by what it mirrors and what is behind
};

// The place where a path changes its direction: a surface, or a point in a medium (no bsdf).
struct Vertex {
  Pos position;
  OpaqueHandle receiver;
  Hit const* hit = nullptr;
  Bsdf const* bsdf = nullptr;
  Ways ways = Ways::One;
  int raysOn = 1;                  // that leave it
  bool ignoresRefraction = false;  // shadow rays from an earlier surface saw the light behind this glass
  bool isSolidGlass = false;
  bool ignoresLamps = false;  // their highlights here would be caustics, which are off
  Dir travel;                 // media: direction of the ray
  float meanCosine = 0;

  BsdfValue evaluate(Dir const& direction) const;
  Pos getOrigin(Dir const& direction) const { return hit ? hit->getOrigin(direction) : position; }
  Outlook getOutlook() const { return bsdf ? bsdf->getOutlook() : Outlook(); }
  // From in there shadow rays bring no glossy light: only the path itself finds the ways out of solid glass.
  bool isInGlass(Dir const& direction) const { return isSolidGlass && dot(direction, hit->geometryNormal) < 0; }
};

// How the ray left the last rough surface or point in a medium, and what came since: it tells who counts the light that
// the ray meets. All of that is in LightShares.cpp.
struct LastRough {
  Pos origin;
  Outlook outlook;  // there
  OpaqueHandle receiver;
  int lightSamples = 1;         // that asked for lamps there
  float density = 0;            // of the ray's direction; 0: camera or mirror
  float lightShare = 1;         // of the light met next; glances count the rest
  bool isDiffuse = false;       // it spreads light widely
  bool areLampsHidden = false;  // the ray left a highlight that shows none

  bool sawThroughGlass = false;  // this or an earlier surface sent shadow rays through straight glass
  bool isLightKnown = false;     // the ray went through such glass since: they have counted the light here
  bool isMirrored = false;       // a mirror came since, before any such glass

  void leave(Vertex const&, BsdfSample const&, int lightSamples);
  void enterSolidGlass() { isLightKnown = true; }  // straight on, as shadow rays do
};

// What the picture shows beside light: coverage, render elements, and guides for the denoiser.
struct FirstSight {
  float alpha = 0, branchAlpha = 0;  // coverage of this way, and what those that have ended brought
  float guideShare = 1;              // of the next surface's normal in what the denoiser knows; 0: it knows enough
  bool isSeenThrough = true;         // only transparent surfaces so far: the background may show
  bool isCaptured = false;           // geometry elements are written

  void cover(float coverage = 1) {
    if (std::exchange(isSeenThrough, false)) alpha = coverage;
  }
  void hideSurfaces() {  // another way shows them
    guideShare = 0;
    isCaptured = true;
  }
};

// What a shadow catcher shows unless the path, its reflection, meets an object.
struct CaughtView {
  Rgb light;
  float alpha = 0;
  ShadowCatcher const* catcher = nullptr;
};

// All that a path carries from one place to the next. Where it goes on in several ways, each begins with a copy.
struct Path {
  Path(Ray const& ray, MediumStack const& media) : ray(ray), media(media) {}
  Ray ray;
  Contact contact;
  RayType type = RayType::direct;
  Purpose purpose = Purpose::Picture;
  Rgb throughput{1, 1, 1};
  float share = 1;       // of the camera sample that this way counts for
  int depth = 0;         // changes of direction so far
  int roughDepth = 0;    // those where lamps were gathered
  int volumeDepth = 0;   // those in media: they have a limit of their own
  int passedLayers = 0;  // surfaces passed straight on
  int wavelength = -1;   // chosen when a material splits the light
  float spread = 0;      // width of the widest lobe so far
  MediumStack media;     // that it is inside of
  LastRough from;
  FirstSight sight;
  LightParts parts;    // the light that it has brought, for render elements
  Rgb firstShares[4];  // how much of each colour the components of the first surface sent on
  bool startsInMedium = false;
  Optional<CaughtView> caught;

  // Light that has turned aside often enough goes straight on, as if its medium only absorbed.
  bool mayScatter(RenderSettings const& settings) const { return volumeDepth < settings.maxVolumeDepth; }
  void seekOnlyLight() {
    if (purpose == Purpose::Picture) purpose = Purpose::LastRay;
  }
  void weigh(float part) {
    throughput = throughput * part;
    share *= part;
  }
  // On from there.
  void leave(Vertex const& vertex, BsdfSample const& sample, int lightSamples) {
    from.leave(vertex, sample, lightSamples);
    if (!sample.isMirror) {
      ++roughDepth;
      spread = std::max(spread, sample.spread);
    }
    type = sample.component == BsdfComp::reflect   ? RayType::reflected
           : sample.component == BsdfComp::refract ? RayType::refracted
                                                   : RayType::normal;
    goOn(vertex.getOrigin(sample.direction), sample.direction);
  }
  // Through a surface, as if it were not there. False: there were too many.
  bool goStraightOn(Hit const& hit, int mostLayers) {
    ray.minDistance = hit.distance + hit.epsilon;
    return ++passedLayers <= mostLayers;
  }
  void goOn(Pos const& origin, Dir const& direction) {
    ray.origin = origin;
    ray.direction = direction;
    ray.minDistance = 0;
    ray.maxDistance = Ray::infinity;
    ++depth;
  }
};

}
