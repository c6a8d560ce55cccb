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
  bool directLighting = true;     // 101
  bool indirectLight = true;      // 102
  bool fullIndirectDepth = true;  // 103; false: indirect light stops after one diffuse bounce
  float clampIndirect = 20;       // 108, 0 off
  float clampDirect = 0;          // 973, 0 off
  bool lightCalculation = true;   // 120; false: diffuse colour x facing ratio
  int maxRayDepth = 25;           // 143
  int lightSamples = 2;           // 148
  LightSamplingMode lightSamplingMode = LightSamplingMode::MIS;  // 170
  LightSolverType lightSolverType = LightSolverType::Combined;   // 804
  EnviroLightType enviroLightType = EnviroLightType::Fast;       // 822
  int rouletteStart = 4;                                         // 193
  float rayEpsilon = 0;                                          // 808, 0 = from the hit's size
  int maxVolumeDepth = 10;                                       // 809
  int maxTransparencyDepth = 50;                                 // 810
  bool caustics = false;                                         // 945
  bool causticsInReflections = true, environmentCaustics = true, causticElements = true;  // 952, 953, 954
  float roughenAfterDiffuse = 0;                                                          // 972
  bool legacyMedia = false;                                                               // 975

  // sampling
  int samplerKind = 1;           // 174
  uint32_t seed = 1;             // 175, mixed with the frame text unless 285 locks the pattern
  int samplesPerPass = 1;        // 117
  int pixelFilter = 2;           // 139
  float filterWidth = 2;         // 142
  bool adaptiveSampling = true;  // 994
  float adaptivity = 0.5f;       // 991
  int adaptiveInterval = 10;     // 992

  // limits
  int timeLimitMs = 0, passLimit = 0;  // 136, 144
  float noiseLimit = 0;                // 995 when 814 and 994 allow it, else 0
  int noiseCheckInterval = 10;         // 836
  int threads = 0;                     // 183
  bool holdAtEnd = false;              // 837

  // geometry
  int bvhQuality = 1;                                                                     // 802
  float displacementPixels = 2;                                                           // 162
  float displacementWorldSize = 1;                                                        // 169
  bool displacementInWorldSize = false, autoBump = true, smoothDisplacedNormals = false;  // 811, 834, 2173

  // interactive renders
  bool interactive = false;  // 812
  int interactiveScale = 2;  // 829

  int denoiseMode = 0;          // 996
  float denoiseRadius = 1;      // 997
  bool removeFireflies = true;  // 989

  bool refreshesEveryPass = false;  // 118 = 0

  bool steersSampling() const { return adaptiveSampling && adaptivity > 0; }
  static RenderSettings read(ISettings const&);
};

}
