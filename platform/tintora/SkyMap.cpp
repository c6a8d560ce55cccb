/*
 * Computes the radiance of sky and ground for several sky models, and the flux of the sun.
 * prepareForRendering turns the settings into one Prepared object: hosek and prg get a table of
 * scattered light, while preetham and razovovi are evaluated by formula for each direction.
 * Evaluation only reads that object, blends sky and ground at the horizon and applies the
 * multiplier, so preparation must come first. getTotalSunFlux needs no preparation; it works from
 * a Sun and the same model of the air as the table.
 */
#include "tintora/SkyMap.h"

#include "dataobjects/Sun.h"
#include "tintora/MapMath.h"

namespace Kestal {
namespace {

using MapMath::PI;
constexpr float SUN_IRRADIANCE = 121;                    // of the sun overhead, in a clear sky
constexpr float CLEAR_ZENITH = SUN_IRRADIANCE / PI / 5;  // its radiance with the sun half-way up

// Shared by the whole process. The two flags are stored one after the other, so a reader may
// briefly see a new sky flag beside an old sun flag.
std::atomic<bool> isSkyAvailable{true}, isSunAvailable{true};

// ---- the air: density falls with the height, light is lost by its length ----
struct Air {
  Rgb molecules{5.8e-6f, 1.35e-5f, 3.31e-5f};  // scattering per metre at sea level
  Rgb ozone{0.0098f, 0.0282f, 0.0013f};  // lost on the way straight down; it keeps the sky blue when the sun is low
  float haze;
  // Turbidity 1 or less means no haze; 2.5 gives 3.3e-5 per metre at sea level.
  explicit Air(float turbidity) : haze(2.2e-5f * std::max(turbidity - 1, 0.f)) {}
  static constexpr float MOLECULE_HEIGHT = 8000, HAZE_HEIGHT = 1200;
  // Length of the way through the air relative to straight up: about 1 overhead and 38 at the
  // horizon. Anything below the horizon counts as the horizon, which keeps the result finite.
  static float getLengthFactor(float sine) {  // Kasten and Young, from the sine of the elevation
    float degrees = std::asin(std::clamp(sine, 0.f, 1.f)) * 180 / PI;
    return 1 / (std::max(sine, 0.f) + 0.50572f * std::pow(degrees + 6.07995f, -1.6364f));
  }
  Rgb getTransmittance(float height, float sine) const {
    // Scale height times the exponential is the air left above, in metres of sea-level density:
    // 8000 at the ground, about 2943 at 8000 m.
    float length = getLengthFactor(sine), m = MOLECULE_HEIGHT * std::exp(-height / MOLECULE_HEIGHT) * length;
    // Haze takes away 1.1 times what it scatters. getScatteredLight uses the same factor, and the
    // two must stay equal.
    float h = HAZE_HEIGHT * std::exp(-height / HAZE_HEIGHT) * length * haze * 1.1f;
    Rgb lost = molecules * m + MapMath::grey(h);
    return Rgb(std::exp(-lost.r), std::exp(-lost.g), std::exp(-lost.b)) * getOzoneTransmittance(sine);
  }
  // A thin layer 22 km up: even level light crosses it at an angle.
  Rgb getOzoneTransmittance(float sine) const {
    constexpr float RADIUS = 6371 / (6371.f + 22);
    float clamped = std::clamp(sine, 0.f, 1.f);
    // The factor is 1 overhead and about 12 at the horizon; a flat layer would make it infinite
    // there.
    float length = 1 / std::sqrt(1 - (1 - clamped * clamped) * RADIUS * RADIUS);
    return {std::exp(-ozone.r * length), std::exp(-ozone.g * length), std::exp(-ozone.b * length)};
  }
};

Rgb getVisibleColor(Pos const& xyz) {
  // Colours outside the RGB gamut convert to negative channels, which would subtract light further
  // on.
  Rgb color = convertXyzToRgb(xyz);
  return {std::max(color.r, 0.f), std::max(color.g, 0.f), std::max(color.b, 0.f)};
}

// ---- Preetham, Shirley and Smits 1999 ----

// The colour that the sun's white light has on the ground.
Rgb getFormerSunColor(float turbidity, float sine) {
  struct {
    float wavelength, ozone;
  } constexpr CHANNELS[] = {{0.61f, 12}, {0.55f, 8.5f}, {0.465f, 0.75f}};
  constexpr float OZONE_HEIGHT = 0.0035f;
  float const haze = std::max(0.04608f * turbidity - 0.04586f, 0.f), air = Air::getLengthFactor(sine);
  float passed[3];
  // getTotalSunFlux rescales the result to another luminance, so only the ratios between the
  // channels matter there.
  for (int i = 0; i < 3; ++i) {
    auto const [wavelength, ozone] = CHANNELS[i];
    float const lost = 0.008735f * std::pow(wavelength, -4.08f) + haze * std::pow(wavelength, -1.3f);
    passed[i] = std::exp(-air * (lost + ozone * OZONE_HEIGHT));
  }
  return {passed[0], passed[1], passed[2]};
}

// Channel 0 is luminance, 1 and 2 are the chromaticities x and y. The constructor fits five shape
// values and a zenith value for each; getRadiance multiplies the two and converts to RGB.
class Preetham {
 public:
  Preetham(float turbidity, float sunElevation) {
    // s is the sun's angle from the zenith. A sun below the horizon is held at the horizon; the
    // caller's daylight factor does the fading.
    float t = turbidity, s = PI / 2 - std::max(sunElevation, 0.f), s2 = s * s, s3 = s2 * s;
    constexpr float slope[3][5] = {{0.1787f, -0.3554f, -0.0227f, 0.1206f, -0.0670f},
                                   {-0.0193f, -0.0665f, -0.0004f, -0.0641f, -0.0033f},
                                   {-0.0167f, -0.0950f, -0.0079f, -0.0441f, -0.0109f}};
    constexpr float base[3][5] = {{-1.4630f, 0.4275f, 5.3251f, -2.5771f, 0.3703f},
                                  {-0.2592f, 0.0008f, 0.2125f, -0.8989f, 0.0452f},
                                  {-0.2608f, 0.0092f, 0.2102f, -1.6537f, 0.0529f}};
    for (int i = 0; i < 3; ++i)
      for (int j = 0; j < 5; ++j) mShape[i][j] = slope[i][j] * t + base[i][j];
    mZenith[0] = (4.0453f * t - 4.971f) * std::tan((4 / 9.f - t / 120) * (PI - 2 * s)) - 0.2155f * t + 2.4192f;
    mZenith[1] = t * t * (0.00166f * s3 - 0.00375f * s2 + 0.00209f * s) +
                 t * (-0.02903f * s3 + 0.06377f * s2 - 0.03202f * s + 0.00394f) + 0.11693f * s3 - 0.21196f * s2 +
                 0.06052f * s + 0.25886f;
    mZenith[2] = t * t * (0.00275f * s3 - 0.0061f * s2 + 0.00317f * s) +
                 t * (-0.04214f * s3 + 0.0897f * s2 - 0.04153f * s + 0.00516f) + 0.15346f * s3 - 0.26756f * s2 +
                 0.0667f * s + 0.26688f;
    // Dividing by the shape at the zenith beforehand makes getRadiance return exactly the zenith
    // value when looking straight up.
    for (int i = 0; i < 3; ++i) mZenith[i] /= getShape(i, 1, s, std::cos(s));
  }
  Rgb getRadiance(float sine, float toSun) const {
    constexpr float KILOCANDELA = CLEAR_ZENITH / 6;
    // The floor on the cosine keeps p[1] / cosine finite at the horizon.
    float angle = std::acos(std::clamp(toSun, -1.f, 1.f)), c = std::max(sine, 0.01f), v[3];
    for (int i = 0; i < 3; ++i) v[i] = mZenith[i] * getShape(i, c, angle, toSun);
    float light = std::max(v[0], 0.f) * KILOCANDELA, y = std::max(v[2], 0.01f);
    // From x, y and luminance to XYZ; y is a divisor, hence its floor above.
    return getVisibleColor({v[1] / y * light, light, (1 - v[1] - y) / y * light});
  }

 private:
  float getShape(int i, float cosine, float angle, float toSun) const {
    float const* p = mShape[i];
    return (1 + p[0] * std::exp(p[1] / cosine)) * (1 + p[2] * std::exp(p[3] * angle) + p[4] * toSun * toSun);
  }
  float mShape[3][5], mZenith[3];
};

// Light that air and haze scatter on the way to the viewer: from the sun, and from the rest of the sky on all sides.
Rgb getScatteredLight(Air const& air, float altitude, float sine, float sunSine, float toSun, int steps) {
  constexpr float TOP = 50000, SCALE = 1.9f, FROM_SKY = 0.5f / (4 * PI), TWILIGHT = 0.05f;  // chosen by eye
  float phaseAir = 3 / (16 * PI) * (1 + toSun * toSun), g = 0.76f;
  // Haze scatters mostly forwards: about 2.43 towards the sun against 0.006 away from it.
  float phaseHaze = (1 - g * g) / (4 * PI * std::pow(1 + g * g - 2 * g * toSun, 1.5f));
  float slope = 1 / Air::getLengthFactor(sine);  // rise per length, kept above 0 by the earth's curve
  Rgb fromSky = air.getOzoneTransmittance(sunSine) * (FROM_SKY * (std::max(sunSine, 0.f) + TWILIGHT));
  Rgb light, passed(1, 1, 1);
  float height = altitude;
  for (int i = 0; i < steps; ++i) {
    // The power makes steps short where the air is dense. With 16 steps from the ground the first
    // ends near 49 m and the last begins near 42.5 km.
    float next = altitude + (TOP - altitude) * std::pow(float(i + 1) / float(steps), 2.5f);
    float middle = (height + next) / 2, length = (next - height) / slope;
    float m = std::exp(-middle / Air::MOLECULE_HEIGHT), h = std::exp(-middle / Air::HAZE_HEIGHT) * air.haze;
    Rgb scattered =
        (air.molecules * (m * phaseAir) + MapMath::grey(h * phaseHaze)) * air.getTransmittance(middle, sunSine) +
        (air.molecules * m + MapMath::grey(h)) * fromSky;
    Rgb lost = air.molecules * m + MapMath::grey(h * 1.1f);
    // Integral of the loss along the step. For tiny losses the quotient would drown in rounding,
    // so its limit, the plain length, is used.
    auto reach = [length](float e) { return e * length > 1e-4f ? (1 - std::exp(-e * length)) / e : length; };
    light = light + scattered * passed * Rgb(reach(lost.r), reach(lost.g), reach(lost.b));
    // Comes after the light is added, because `reach` already covers the loss within this step.
    passed = passed * Rgb(std::exp(-lost.r * length), std::exp(-lost.g * length), std::exp(-lost.b * length));
    height = next;
  }
  return light * (SUN_IRRADIANCE * SCALE);
}

}

// What evaluation needs, with the scattered light in a table over elevation and angle around the sun.
struct SkyMap::Prepared {
  static constexpr int ROWS = 48, COLUMNS = 48;
  Model mode = Model::prg;
  Dir up, toSun;
  float sunSine = 0, daylight = 1, blur = 0, multiplier = 1;
  Rgb ground, zenith, horizon;
  float glow = 0, sideGlow = 0;
  Preetham preetham{2.5f, 1};
  // Rows follow the square root of the sine, which packs them near the horizon; columns run from
  // the sun's side to the opposite one. Filled for hosek and prg only.
  Rgb table[ROWS][COLUMNS];

  // Sky above the horizon; sine of the elevation and cosine of the angle to the sun.
  Rgb getSky(Dir const& direction) const {
    float sine = std::clamp(dot(direction, up), 0.f, 1.f), sun = std::clamp(dot(direction, toSun), -1.f, 1.f);
    if (mode == Model::preetham) return preetham.getRadiance(sine, sun) * daylight;
    if (mode == Model::razovovi) {
      Rgb base = MapMath::mix(horizon, zenith, std::sqrt(sine));
      float near = std::max(sun, 0.f), low = (1 - sine) * (1 - sine);
      float add = glow * std::pow(near, 60.f) + sideGlow * low * near;
      return (base + MapMath::grey(add)) * (CLEAR_ZENITH * 4 * daylight);
    }
    Dir flat = MapMath::normalized(direction - up * dot(direction, up)),
        sunFlat = MapMath::normalized(toSun - up * sunSine);
    float around = std::acos(std::clamp(dot(flat, sunFlat), -1.f, 1.f)) / PI * (COLUMNS - 1);
    float row = std::sqrt(sine) * (ROWS - 1);
    // Stopping at the last but one keeps r + 1 and c + 1 inside the table. At the zenith row is
    // 47, so r is 46 with a fraction of 1.
    int r = std::min(int(row), ROWS - 2), c = std::min(int(around), COLUMNS - 2);
    Rgb low = MapMath::mix(table[r][c], table[r][c + 1], around - float(c));
    // No daylight factor here, since the table already contains it.
    return MapMath::mix(low, MapMath::mix(table[r + 1][c], table[r + 1][c + 1], around - float(c)), row - float(r));
  }
};

bool SkyMap::isPrgSkyAvailable() { return isSkyAvailable; }
bool SkyMap::isPrgSunAvailable() { return isSunAvailable; }
void SkyMap::setPrgAvailable(bool sky, bool sun) {
  isSkyAvailable = sky;
  isSunAvailable = sun;
}

Rgb SkyMap::getTotalSunFlux(Nubrix::Sun const& sun, int samples) {
  // Average over the height of the disc, so that the sun fades while it sets.
  Dir up = MapMath::normalized(sun.dirUp.get()), toSun = MapMath::normalized(sun.dirToSun.get());
  float sine = dot(up, toSun), radius = 0.00445f * sun.sizeMultiplier.get(), altitude = sun.altitude.get();
  Air air(sun.turbidity.get());
  int count = std::clamp(samples, 1, 32);
  Rgb light;
  for (int i = 0; i < count; ++i) {
    // Four samples lie at -0.75, -0.25, 0.25 and 0.75 of the radius.
    float place = (float(i) + 0.5f) / float(count) * 2 - 1, height = sine + place * radius;
    // Strips below the horizon add nothing but still count in the divisor, which dims the setting
    // sun.
    if (!(height > 0)) continue;
    Rgb passed = air.getTransmittance(altitude, height);
    if (sun.legacyColor.get()) {
      Rgb const former = getFormerSunColor(sun.turbidity.get(), height);
      // Takes the hue from the former formula and the luminance from the air; the floor prevents a
      // division by zero.
      passed = former * (MapMath::luminance(passed) / std::max(MapMath::luminance(former), 1e-20f));
    }
    // Weights each strip by its width. The mean of these weights tends to pi / 4, which the factor
    // after the loop cancels.
    light = light + passed * std::sqrt(1 - place * place);
  }
  light = light * (4 / PI / float(count));

  // The colour of the sun above the air, in the units that give an overhead sun its irradiance.
  static Rgb const white = [] {
    Rgb color = getVisibleColor(blackbodyColor(5778));
    Rgb clear = color * Air(1.89f).getTransmittance(0, 1);
    return color * (SUN_IRRADIANCE / std::max(clear.getMean(), 1e-6f));
  }();
  return light * white * sun.colorMultiplier.get();
}

void SkyMap::prepareForRendering() const {
  auto prepared = makeSharedPtr<Prepared>();
  Prepared& p = *prepared;
  p.mode = data.mode.get();
  p.up = MapMath::normalized(data.dirUp.get());
  p.toSun = MapMath::normalized(data.sun.dirTo.get());
  p.sunSine = dot(p.up, p.toSun);
  // The sine -0.1 gives 0, the horizon about 0.67, and 0.05 or more gives 1.
  p.daylight = MapMath::clamp01((p.sunSine + 0.1f) / 0.15f);  // night falls below the horizon
  // One unit of blur is 10 degrees. The radians are later compared with a sine, which is nearly
  // the same for small angles.
  p.blur = data.horizonBlur.get() * 10 * PI / 180;
  p.multiplier = data.multiplier.get();
  p.zenith = data.razovovi.zenith.get();
  p.horizon = data.razovovi.horizon.get();
  p.glow = data.razovovi.sunGlow.get();
  p.sideGlow = data.razovovi.sunSideGlow.get();
  p.preetham = Preetham(data.turbidity.get(), std::asin(std::clamp(p.sunSine, -1.f, 1.f)));

  if (p.mode == Model::hosek || p.mode == Model::prg) {
    Air air(data.turbidity.get());
    float altitude = p.mode == Model::prg ? data.prg.altitude.get() : 0,
          sunCosine = std::sqrt(1 - std::min(p.sunSine * p.sunSine, 1.f));
    for (int r = 0; r < Prepared::ROWS; ++r)
      for (int c = 0; c < Prepared::COLUMNS; ++c) {
        // Inverse of the row lookup in getSky; change both together.
        float root = float(r) / (Prepared::ROWS - 1), sine = root * root, cosine = std::sqrt(1 - sine * sine);
        // Cosine of the angle between view and sun, from both elevations and the angle around;
        // column 0 faces the sun.
        float toSun = sine * p.sunSine + cosine * sunCosine * std::cos(PI * float(c) / (Prepared::COLUMNS - 1));
        p.table[r][c] = getScatteredLight(air, altitude, sine, p.sunSine, std::clamp(toSun, -1.f, 1.f),
                                          p.mode == Model::prg ? 32 : 16) *
                        p.daylight;
      }
  }

  // The ground shows its colour in the light that reaches it.
  p.ground = data.groundColor.get();
  // When this is off, the ground colour serves directly as radiance.
  if (data.skyAffectGround.get()) {
    Rgb sky;
    constexpr int COUNT = 8;
    // Takes an axis that is not nearly parallel to `up`, otherwise the cross product would vanish.
    Dir side = std::abs(p.up.x) < 0.9f ? Dir(1, 0, 0) : Dir(0, 1, 0);
    Dir x = MapMath::normalized(cross(p.up, side)), y = cross(p.up, x);
    for (int i = 0; i < COUNT; ++i)
      for (int j = 0; j < COUNT; ++j) {
        // With directions spread by the cosine, the plain mean of the 64 radiances is the
        // irradiance over pi, which times the ground colour is the light a matt ground reflects.
        float r = std::sqrt((i + 0.5f) / COUNT), angle = 2 * PI * (j + 0.5f) / COUNT;  // spread by the cosine
        sky = sky + p.getSky(x * (r * std::cos(angle)) + y * (r * std::sin(angle)) + p.up * std::sqrt(1 - r * r));
      }
    Rgb sun = data.sun.totalFlux.get() * (std::max(p.sunSine, 0.f) / PI);
    p.ground = p.ground * (sky * (1.f / (COUNT * COUNT)) + sun);
  }
  // Stored only now that table and ground are complete.
  mPrepared = prepared;
}

// Holding the sine at 0 or above keeps directions below the horizon at the horizon's mix: all sky
// without blur, half sky with it. `direction` must have unit length.
Rgb SkyMap::getSkyBehind(Dir const& direction) const {
  return getRadiance(direction, std::max(dot(direction, mPrepared->up), 0.f));
}

Rgb SkyMap::getRadiance(Dir const& direction, float sine) const {
  Prepared const& p = *mPrepared;
  // Rises from 0 at -blur to 1 at +blur: with blur 0.1, a sine of 0.05 gives 0.75 sky. Zero blur
  // needs its own branch to avoid dividing by zero.
  float blend = p.blur > 0 ? MapMath::clamp01(0.5f + sine / (2 * p.blur)) : float(sine >= 0);
  Rgb result;
  if (blend > 0) result = p.getSky(direction) * blend;
  if (blend < 1) result = result + p.ground * (1 - blend);
  return result * p.multiplier;
}

RgbAlpha SkyMap::evalColorImpl(IShadeContext const& context, MapCache*) const {
  Dir direction = context.getRay().direction;
  if (context.getHitType() != HitType::Environment) {
    // Wrapped around a sphere as the host does it: the middle looks along -z.
    Pos uv = context.getUvw(0);
    float around = 2 * PI * uv.x, down = PI * uv.y;
    // v = 0 looks along +y and v = 1 along -y, whatever `dirUp` is.
    direction = {-std::sin(around) * std::sin(down), std::cos(down), std::cos(around) * std::sin(down)};
  }
  direction = MapMath::normalized(direction);
  return MapMath::finite(RgbAlpha(getRadiance(direction, dot(direction, mPrepared->up)), 1));
}
MonoAlpha SkyMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir SkyMap::evalBumpImpl(IShadeContext const&, MapCache*) const { return {}; }

}
