/*
 * Answers how much light a surface point sends from a given direction to the viewer, and draws
 * directions for further rays, from a weighted mixture of lobes. begin() empties the list, add()
 * fills it, and finish() turns the lobes' shares into picking probabilities; addGlances() reads
 * these, so it has to follow. sample() picks a lobe, draws a direction from it with
 * sampleDirection() and weighs that by what evaluateLobe() gives for the list. The two helpers
 * must therefore agree on the density of each kind of lobe: a change in one alone makes the
 * picture too bright or too dark.
 */
#include "nubrixcore/src/materials/Bsdf.h"

#include "nubrixcore/src/materials/HairBsdf.h"
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/paths/Guide.h"
#include "tintora/MapMath.h"

namespace Kestal::Nubrix {
namespace {

using namespace Microfacet;

Rgb getGlossyColor(Lobe const& lobe, float cosine) {
  // Here `edge` and `dip` play no part: the Fresnel term alone sets the rise towards grazing
  // angles.
  if (lobe.hasFresnel) return lobe.color * fresnel(cosine, lobe.ior);
  // Schlick's fifth power with a correction: cosine 1 gives `color`, cosine 0 gives `edge`, and
  // the dip vanishes at both ends. At 0.5, g5 is 0.03125, so the result is 0.969 color + 0.031
  // edge - 0.0078 dip.
  float c = std::clamp(cosine, 0.f, 1.f), g = 1 - c, g2 = g * g, g5 = g2 * g2 * g;
  return lobe.color * (1 - g5) + lobe.edge * g5 - lobe.dip * (c * g5 * g);
}

// Value x cosine of one lobe and the density of its own sampling.
struct LobeValue {
  Rgb value;
  float density = 0;
};

LobeValue evaluateGlossy(Lobe const& lobe, Dir const& out, Dir const& in) {
  float cosOut = dot(lobe.normal, out), cosIn = dot(lobe.normal, in);
  if (cosOut <= 0 || cosIn <= 0) return {};
  Dir half = normalized(out + in);
  float facing = dot(out, half);
  if (lobe.alphaX == lobe.alphaY) {
    // Round highlights need no local frame: GGX depends on cosines alone. Seen and lit from
    // straight above with alpha 0.5, s is 0.25, both lambdas are 0 and the density is 0.25 / (pi x
    // 0.0625 x 4) = 0.318.
    float a2 = lobe.alphaX * lobe.alphaX, cosHalf = dot(lobe.normal, half), s = cosHalf * cosHalf * (a2 - 1) + 1;
    auto lambda = [a2](float c) { return 0.5f * (std::sqrt(1 + a2 * (1 / (c * c) - 1)) - 1); };
    float lambdaOut = lambda(cosOut), density = a2 / (PI * s * s * 4 * cosOut * (1 + lambdaOut));
    // The cosine of the incoming light has cancelled against the denominator of the microfacet
    // formula, so the value already contains it. What remains beside the density is the colour and
    // the part of the visible facets that the light reaches as well.
    return {getGlossyColor(lobe, facing) * (density * (1 + lambdaOut) / (1 + lambdaOut + lambda(cosIn))), density};
  }
  Frame frame(lobe.normal, lobe.tangent);
  Dir v = frame.toLocal(out), l = frame.toLocal(in), h = frame.toLocal(half);
  float density = getVisibleDensity(v, h, lobe.alphaX, lobe.alphaY) / (4 * std::max(facing, 1e-6f));
  return {getGlossyColor(lobe, facing) * (density * getMaskingWeight(v, l, lobe.alphaX, lobe.alphaY)), density};
}

// The density with which the facets send light towards l, be it on the right side of the surface or not.
float getFacetDensity(Lobe const& lobe, Dir const& v, Dir const& l, bool isFar) {
  float a = lobe.alphaX, eta = lobe.ior;
  if (isFar && !lobe.isThin) {
    // The facet that bends v into l lies along v + l x eta. Its sign depends on whether eta is
    // above or below 1, so it is turned to the viewer's side.
    Dir half = normalized(v + l * eta);
    if (half.z < 0) half = -half;
    float facing = dot(v, half), beyond = dot(l, half), s = facing + eta * beyond;
    if (facing <= 0 || beyond >= 0) return 0;
    // Facets are drawn by their normals, but the density is asked per solid angle of l. The factor
    // after the visible density converts one into the other; its denominator nears 0 where eta is
    // close to 1, hence the floor.
    float density = getVisibleDensity(v, half, a, a) * eta * eta * -beyond / std::max(s * s, 1e-12f);
    return lobe.joined ? density * (1 - fresnel(facing, eta)) : density;
  }
  Dir half = normalized(v + l);
  if (half.z <= 0) return 0;
  float facing = dot(v, half), mirrored = 1;
  // Without a joined glossy lobe, a bending surface mirrors only by total reflection. With eta
  // 0.667 and facing 0.5, eta squared is 0.444 and below 1 - 0.25 = 0.75, so the facet counts;
  // with facing 0.9 it is above 0.19, and the light goes through instead.
  if (lobe.joined)
    mirrored = fresnel(facing, eta);
  else if (!lobe.isThin && eta * eta > 1 - facing * facing)  // no total reflection
    return 0;
  return mirrored * getVisibleDensity(v, half, a, a) / (4 * std::max(facing, 1e-6f));
}

// All light that enters leaves again: the value is the colour times the density. What rough facets send to the wrong
// side comes out on the right one, as if the surface mirrored it.
LobeValue evaluateRefraction(Lobe const& lobe, Dir const& out, Dir const& in, bool isFar) {
  // On the near side there is something to find only from facets that mirror, which takes a joined
  // lobe, or total reflection into a thinner medium.
  if (!isFar && !lobe.joined && (lobe.isThin || lobe.ior >= 1)) return {};
  Frame frame(lobe.normal);
  Dir v = frame.toLocal(out), l = frame.toLocal(in);
  if (v.z <= 0 || isFar != (l.z < 0)) return {};
  // The second term is for directions that toSide() has flipped when sampling: they arrive at l
  // but were drawn at its mirror image below or above the surface.
  float density = getFacetDensity(lobe, v, l, isFar) + getFacetDensity(lobe, v, {l.x, l.y, -l.z}, isFar);
  if (!lobe.joined) return {lobe.color * density, density};
  // On the near side the glossy lobe before this one supplies the value, and here only the density
  // is added, as this lobe draws for both. On the far side `joined` makes up for the Fresnel loss
  // in the density: if 0.8 is let in on average, it is 1.25.
  return {isFar ? lobe.color * (lobe.joined * density) : Rgb(), density};
}

LobeValue evaluateLobe(Lobe const& lobe, Dir const& out, Dir const& in, bool isFar, GuideTable const* guide) {
  switch (lobe.kind) {
    case Lobe::Kind::Diffuse: {
      float cosine = lobe.isFar ? -dot(lobe.normal, in) : dot(lobe.normal, in);
      if (lobe.isFar != isFar || cosine <= 0) return {};
      // The guide changes where rays go, not how much light the surface sends on, so its factor
      // enters the density and leaves the value alone.
      float const factor = guide && !isFar ? guide->getFactor(Frame(lobe.normal).toLocal(in)) : 1;
      return {lobe.color * (cosine / PI), cosine / PI * factor};
    }
    case Lobe::Kind::Glossy:
      // A perfect mirror answers black, since a direction from elsewhere never meets its single
      // one. sample() handles mirrors before it comes here.
      return isFar || lobe.isMirror() ? LobeValue() : evaluateGlossy(lobe, out, in);
    case Lobe::Kind::Refraction:
      return lobe.isMirror() ? LobeValue() : evaluateRefraction(lobe, out, in, isFar);
    case Lobe::Kind::Sheen: {
      float cosOut = dot(lobe.normal, out), cosIn = dot(lobe.normal, in);
      if (isFar || cosIn <= 0 || cosOut <= 0) return {};
      float value = getSheenValue(cosOut, cosIn, dot(lobe.normal, normalized(out + in)), lobe.alphaX);
      return {lobe.color * (value * cosIn), cosIn / PI};
    }
    case Lobe::Kind::Hair: {
      float density = HairBsdf::getDensity(lobe, out, in);
      return {lobe.color * density, density};
    }
    case Lobe::Kind::Subsurface:
      break;
  }
  return {};
}

// Towards the side of the surface where the light belongs.
Dir toSide(Dir const& d, Dir const& normal, bool isFar) {
  float height = dot(d, normal);
  return (height < 0) == isFar ? d : d - normal * (2 * height);
}
Dir refracted(Dir const& out, Dir const& half, Dir const& normal, float eta) {
  // k is the squared cosine beyond the surface by Snell's law, and at 0 or less there is total
  // reflection. Straight on with eta 1.5, k is 1 and the result is half x (0.667 - 1) - out x
  // 0.667, which is -out: nothing bends.
  float c = dot(out, half), k = 1 - (1 - c * c) / (eta * eta);
  if (k <= 0) return toSide(reflected(out, half), normal, false);
  return toSide(half * (c / eta - std::sqrt(k)) - out * (1 / eta), normal, true);
}

// `choice` is a third random number, good for another one afterwards.
Dir sampleDirection(Lobe const& lobe, Dir const& out, Vector2 const& random, float& choice, GuideTable const* guide) {
  switch (lobe.kind) {
    case Lobe::Kind::Diffuse:
    case Lobe::Kind::Sheen: {
      // These conditions must match those in evaluateLobe() under which the guide's factor counts,
      // or the density would belong to another distribution.
      bool const isGuided = guide && lobe.kind == Lobe::Kind::Diffuse && !lobe.isFar;
      Dir local = sampleCosine(isGuided ? guide->draw(random).random : random);
      if (lobe.isFar) local.z = -local.z;
      return Frame(lobe.normal).toWorld(local);
    }
    case Lobe::Kind::Hair:
      return HairBsdf::sample(lobe, out, random);
    default:
      break;
  }
  // Mirrors use the shading normal itself, rough surfaces one of the normals that the viewer sees.
  Dir half = lobe.normal;
  if (!lobe.isMirror()) {
    Frame frame = lobe.alphaX == lobe.alphaY ? Frame(lobe.normal) : Frame(lobe.normal, lobe.tangent);
    half = frame.toWorld(sampleVisibleNormal(frame.toLocal(out), lobe.alphaX, lobe.alphaY, random));
  }
  if (lobe.kind == Lobe::Kind::Glossy) return reflected(out, half);
  if (lobe.joined) {
    // One facet serves for both outcomes, and the used number is stretched to 0..1 again. With
    // mirrored 0.2, a choice of 0.1 mirrors and becomes 0.5, while 0.6 goes through and becomes
    // 0.4 / 0.8 = 0.5.
    float mirrored = fresnel(dot(out, half), lobe.ior);
    if (choice < mirrored) {
      choice /= mirrored;
      return toSide(reflected(out, half), lobe.normal, false);
    }
    choice = (choice - mirrored) / (1 - mirrored);
  }
  if (!lobe.isThin) return refracted(out, half, lobe.normal, lobe.ior);
  return toSide(reflected(out, half), lobe.normal, true);
}

}

void Bsdf::begin(Dir const& outgoing, Dir const& geometryNormal) {
  mOutgoing = outgoing;
  // This also resets the horizon, so setHorizon() must come later. The guide stays as it was.
  mNormal = mHorizon = geometryNormal;
  mCount = 0;
  mGlanced = -1;
}

Lobe* Bsdf::add(Lobe::Kind kind, BsdfComp component, Rgb const& color, Dir const& normal) {
  // A null result is normal for a black lobe, so callers must check it before they set more
  // fields.
  if (mCount == CAPACITY || !(MapMath::largest(color) > 0)) return nullptr;
  Lobe* lobe = new (&mLobes[mCount++]) Lobe(kind, component);
  // The share begins as the full colour. A lobe with a Fresnel term needs its lower mean set
  // before finish(), which derives albedo and picks from it.
  lobe->color = lobe->share = color;
  lobe->normal = normal;
  return lobe;
}

void Bsdf::finish() {
  // The common case first: one lobe.
  mAlbedo = {};
  mOnlyMirrors = mIsOpaque = true;
  mHasMirrors = false;
  float total = 0, ofHighlights = 0;
  for (int i = 0; i < mCount; ++i) {
    mAlbedo = mAlbedo + mLobes[i].share;
    bool const isMirror = mLobes[i].isMirror();
    mOnlyMirrors &= isMirror;
    mHasMirrors |= isMirror;
    mIsOpaque &= !mLobes[i].isFar && mLobes[i].kind != Lobe::Kind::Refraction && mLobes[i].kind != Lobe::Kind::Hair;
    mLobes[i].pick = MapMath::largest(mLobes[i].share);
    total += mLobes[i].pick;
    if (mLobes[i].kind == Lobe::Kind::Glossy && !isMirror) ofHighlights += mLobes[i].pick;
    // The refraction lobe takes over the pick of the glossy one directly before it, which must
    // exist: 0.1 and 0.8 become 0 and 0.9. The sum for highlights above has to be taken first,
    // while the glossy lobe still has its own.
    if (mLobes[i].joined) mLobes[i].pick += std::exchange(mLobes[i - 1].pick, 0.f);
  }
  mIsShiny = ofHighlights * 2 > total;
  float excess = MapMath::largest(mAlbedo);
  // Keeps the surface from sending on more than it gets: with a largest channel of 1.25, all
  // colours shrink to 0.8. The picks need no such step, being ratios.
  if (excess > 1) {
    mAlbedo = mAlbedo * (1 / excess);
    for (int i = 0; i < mCount; ++i) {
      mLobes[i].color = mLobes[i].color * (1 / excess);
      if (mLobes[i].kind == Lobe::Kind::Subsurface) continue;  // its edge is a length
      mLobes[i].edge = mLobes[i].edge * (1 / excess);
      mLobes[i].dip = mLobes[i].dip * (1 / excess);
    }
  }
  for (int i = 0; i < mCount; ++i) mLobes[i].pick = total > 0 ? mLobes[i].pick / total : 1.f / float(mCount);
}

void Bsdf::addGlances() {
  constexpr float LEAST = 1e-4f, MOST = 0.7f;  // of the samples: more of them find the lamps themselves
  constexpr float WIDEST = 0.1f;               // what wider lobes mirror is found by light samples
  for (int i = 0; i < mCount; ++i) {
    Lobe const& lobe = mLobes[i];
    bool const isSharp = lobe.kind == Lobe::Kind::Glossy && std::max(lobe.alphaX, lobe.alphaY) < WIDEST;
    // A glossy lobe joined to a refraction has a pick of 0 by now and drops out here.
    if (!isSharp || lobe.pick < LEAST || lobe.pick > MOST) continue;
    if (mGlanced < 0 || lobe.alphaX < mLobes[mGlanced].alphaX) mGlanced = i;
  }
}

Optional<float> Bsdf::getGlance(float choice) const {
  if (mGlanced < 0) return {};
  float start = 0;
  for (int i = 0; i < mGlanced; ++i) start += mLobes[i].pick;
  float const pick = mLobes[mGlanced].pick;
  bool const isBefore = choice < start;
  if (!isBefore && choice < start + pick) return {};
  // Closes the gap that the glanced lobe leaves and maps the remaining choices onto its range.
  // With start 0.5 and pick 0.2, a choice of 0.9 gives 0.7 / 0.8 = 0.875 and returns 0.675. The
  // clamp keeps rounding from reaching a neighbouring lobe.
  float const rest = (isBefore ? choice : choice - pick) / (1 - pick);
  return start + pick * std::clamp(rest, 0.01f, 0.99f);
}

Dir Bsdf::getUsableNormal(Dir const& normal) const {
  // The limit stays below the height of the viewer, so the geometry normal itself passes unchanged
  // even at grazing angles.
  float seen = dot(mNormal, mOutgoing), least = std::min(0.9f * seen, 0.01f);
  Dir mirrored = reflected(mOutgoing, normal);
  float height = dot(mNormal, mirrored);
  if (height >= least && dot(normal, mOutgoing) > 0) return normal;
  if (dot(normal, mOutgoing) <= 0) {
    // The viewer sees its back: take the closest normal across the line of sight.
    Dir side = normalized(normal - mOutgoing * dot(normal, mOutgoing));
    mirrored = reflected(mOutgoing, normalized(side + mOutgoing * 0.01f));
    height = dot(mNormal, mirrored);
    if (height >= least) return normalized(mOutgoing + mirrored);
  }
  // Lifts the mirrored direction to the least height and takes the normal halfway to the viewer,
  // which is the one that mirrors there. A height of -0.2 with least 0.01 is raised by 0.21.
  return normalized(mOutgoing + normalized(mirrored + mNormal * (least - height)));
}

BsdfValue Bsdf::evaluate(Dir const& incoming) const {
  // Light is sorted by the horizon, but drawn rays by the geometry normal. Where these disagree
  // the value remains, for light samples, and only the densities go.
  bool const isFar = dot(mHorizon, incoming) <= 0;
  BsdfValue value = evaluate(incoming, isFar, nullptr);
  if (isFar != (dot(mNormal, incoming) <= 0)) value.density = value.drawn = 0;  // sample() never goes this way
  return value;
}

BsdfValue Bsdf::evaluate(Dir const& incoming, bool isFar, Lobe const* drawnFrom) const {
  BsdfValue result;
  for (int i = 0; i < mCount; ++i) {
    LobeValue part = evaluateLobe(mLobes[i], mOutgoing, incoming, isFar, mGuide);
    if (drawnFrom == &mLobes[i] && !(part.density > 0)) return {};
    Rgb& sum = result.component[int(mLobes[i].component)];
    sum = sum + part.value;
    result.drawn += mLobes[i].pick * part.density;
    // The glanced lobe counts in full because a sample that does not take it is accompanied by a
    // glance that does. With pick 0.2, its density 10 and 0.24 from the others, `drawn` is 2.24
    // and `density` 10.24.
    result.density += (i == mGlanced ? 1 : mLobes[i].pick) * part.density;
  }
  return result;
}

Outlook Bsdf::getShinyOutlook() const {
  Outlook result{mIsOpaque ? mHorizon : Dir()};
  // Called only when mIsShiny is set, which takes a blurred glossy lobe with a share above 0, so
  // one is found.
  Lobe const* strongest = nullptr;
  for (int i = 0; i < mCount; ++i) {
    Lobe const& lobe = mLobes[i];
    bool const isBlurred = lobe.kind == Lobe::Kind::Glossy && !lobe.isMirror();
    if (isBlurred && (!strongest || lobe.pick > strongest->pick)) strongest = &lobe;
  }
  result.alpha = std::max(strongest->alphaX, strongest->alphaY);
  result.outgoing = mOutgoing;
  result.normal = strongest->normal;
  result.mirrored = reflected(mOutgoing, strongest->normal);
  constexpr float LEAST = 0.01f;  // the highlight is known only roughly
  result.matt = std::max(1 - strongest->pick, LEAST);
  // GGX normals that the viewer sees, as in the lobe's own density; that of matt light has the same factor of 1 / pi.
  float const cosine = dot(strongest->normal, mOutgoing), sine2 = 1 - cosine * cosine;
  // The masking term and the cosine of the viewer merge into this sum. Seen from straight above
  // the divisor is 4, so a pick of 0.8 gives a shine of 0.2.
  result.shine = strongest->pick / (2 * (cosine + std::sqrt(cosine * cosine + result.alpha * result.alpha * sine2)));
  return result;
}

BsdfComponents Bsdf::evaluateWide(Dir const& incoming) const {
  BsdfValue value = evaluate(incoming);
  BsdfComponents wide;
  for (int i = 0; i < 4; ++i) wide.component[i] = reflectanceToWide(value.component[i]);
  return wide;
}

int Bsdf::choose(float& choice) const {
  // With picks 0.5, 0.2 and 0.3, a choice of 0.6 leaves 0.1 for the second lobe and returns 0.1 /
  // 0.2 = 0.5. The last lobe takes what rounding leaves over, and the list must not be empty.
  int chosen = 0;
  while (chosen < mCount - 1 && choice >= mLobes[chosen].pick) choice -= mLobes[chosen++].pick;
  choice = std::min(choice / mLobes[chosen].pick, 0.999999f);
  return chosen;
}

BsdfSample Bsdf::sample(float choice, Vector2 const& random) const {
  if (mCount == 0) return {};
  float rest = choice;  // chooses the component below
  int const chosen = choose(rest);
  Lobe const& lobe = mLobes[chosen];
  if (lobe.pick <= 0) return {};

  BsdfSample result;
  result.component = lobe.component;
  result.spread = lobe.kind == Lobe::Kind::Glossy || lobe.kind == Lobe::Kind::Refraction ? lobe.alphaX : 1;
  if (lobe.kind == Lobe::Kind::Subsurface) {
    result.subsurface = &lobe;
    result.weight = lobe.color * (1 / lobe.pick);
    return result;
  }
  if (mCount == 1 && lobe.kind == Lobe::Kind::Diffuse && !lobe.isFar) {
    // Matt surfaces are most of all: what the draw knows need not be found again.
    GuideTable::Draw const drawn = mGuide ? mGuide->draw(random) : GuideTable::Draw{random};
    Dir const local = sampleCosine(drawn.random);
    result.direction = Frame(lobe.normal).toWorld(local);
    // The weight is still unset here, so a ray that would start into the surface ends.
    if (!(local.z > 0) || dot(mNormal, result.direction) <= 0) return result;
    result.density = local.z / PI * drawn.factor;
    // Value over density: the cosine and pi cancel, and only the guide's factor is left.
    result.weight = lobe.color * (1 / drawn.factor);
    return result;
  }
  result.direction = sampleDirection(lobe, mOutgoing, random, rest, mGuide);
  bool isFar = dot(mNormal, result.direction) <= 0;

  if (lobe.isMirror()) {
    result.isMirror = true;
    // A glance may find the same light, so this ray claims only its pick of it.
    if (chosen == mGlanced) result.lightShare = lobe.pick;
    if (lobe.kind == Lobe::Kind::Glossy) {
      if (!isFar) result.weight = getGlossyColor(lobe, dot(lobe.normal, mOutgoing)) * (1 / lobe.pick);
    } else {
      result.weight = lobe.color * (1 / lobe.pick);
    }
    return result;
  }

  // One-sample mixture: every lobe adds its value and its density for this direction.
  if (mCount == 1) {
    LobeValue value = evaluateLobe(lobe, mOutgoing, result.direction, isFar, mGuide);
    result.density = value.density;
    if (value.density > 0) result.weight = value.value * (1 / value.density);
    return result;
  }
  // Passing the lobe makes the whole sample black if that lobe cannot send light this way, even
  // where others could.
  BsdfValue value = evaluate(result.direction, isFar, &lobe);
  result.density = value.density;
  if (!(value.density > 0)) return result;
  // The weight divides by `drawn`, the density of this ray alone, while callers get the one that
  // includes glances. In the example of evaluate(), lightShare is 2.24 / 10.24 = 0.22.
  result.weight = value.getSum() * (1 / value.drawn);
  result.lightShare = value.drawn / value.density;

  // The light belongs to each component by its part of the sum.
  float parts[4], total = 0;
  for (int i = 0; i < 4; ++i) total += parts[i] = value.component[i].getMean();
  // Only the label is chosen here; the weight keeps the sum of all four. With parts 0.3 and 0.1
  // and a rest of 0.8, place is 0.32 and the second component gets the ray.
  float place = rest * total;
  int component = 0;
  while (component < 3 && place >= parts[component]) place -= parts[component++];
  if (parts[component] > 0) result.component = BsdfComp(component);
  return result;
}

}
