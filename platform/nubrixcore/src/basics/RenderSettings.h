#pragma once

#include "nubrixcore/Settings.h"

namespace Kestal::Nubrix {

// Reads settings for the renderer: an absent value is its default, a number outside its bounds is clamped.
class SettingsReader {
 public:
  explicit SettingsReader(ISettings const&);
  Property get(int id) const;
  int getInt(int id) const;
  float getFloat(int id) const;
  bool getBool(int id) const { return get(id).toBool(); }
  String getString(int id) const { return get(id).toString(); }

 private:
  ISettings const& mSettings;
};

// The settings that the renderer itself uses, read once at the start of render(), values clamped to their bounds.
// Names and meanings: the descriptor table in SettingsTable.inc.
struct RenderSettings {
  // light transport
  bool directLighting = true;
  bool indirectLight = true;
  bool fullIndirectDepth = true;  // false: indirect light stops after one diffuse bounce
  float clampIndirect = 20;       // 0: off
  float clampDirect = 0;          // 0: off
  bool lightCalculation = true;   // false: diffuse colour x facing ratio
  int maxRayDepth = 25;
  int lightSamples = 2;
  LightSamplingMode lightSamplingMode = LightSamplingMode::MIS;
  LightSolverType lightSolverType = LightSolverType::Combined;
  EnviroLightType enviroLightType = EnviroLightType::Fast;
  int rouletteStart = 4;
  float rayEpsilon = 0;  // 0: from the hit's size
  int maxVolumeDepth = 10;
  int maxTransparencyDepth = 50;
  bool caustics = false;
  bool causticsInReflections = true, environmentCaustics = true, causticElements = true;
  float roughenAfterDiffuse = 0;
  bool legacyMedia = false;

  // sampling
  int samplerKind = 1;
  uint32_t seed = 1;  // mixed with the frame text unless the pattern is locked
  int samplesPerPass = 1;
  int pixelFilter = 2;
  float filterWidth = 2;
  bool adaptiveSampling = true;
  float adaptivity = 0.5f;
  int adaptiveInterval = 10;

  // limits
  int timeLimitMs = 0, passLimit = 0;
  float noiseLimit = 0;  // 0: none, or not allowed
  int noiseCheckInterval = 10;
  int threads = 0;
  bool holdAtEnd = false;

  // geometry
  int bvhQuality = 1;
  float displacementPixels = 2;
  float displacementWorldSize = 1;
  bool displacementInWorldSize = false, autoBump = true;

  // interactive renders
  bool interactive = false;
  int interactiveScale = 2;

  int denoiseMode = 0;
  float denoiseRadius = 1;
  bool removeFireflies = true;

  bool refreshesEveryPass = false;

  bool steersSampling() const { return adaptiveSampling && adaptivity > 0; }
  static RenderSettings read(ISettings const&);
  bool operator==(RenderSettings const&) const = default;
};

}
