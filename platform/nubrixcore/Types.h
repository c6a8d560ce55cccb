#pragma once

#include "foundation/ExtendedEnum.h"
#include "kestal/Path.h"

namespace Kestal::Nubrix {

// so that Io::Path means the same inside Kestal::Nubrix, which has an Io of its own
namespace Io {
using namespace Kestal::Io;
}

// choice lists of the render settings, shown by their names
KESTAL_ENUM(LightSolverType, int, Combined, Auto, Group, Photon, Hierarchical, Scalable, GroupNew)
KESTAL_ENUM(LightSamplingMode, int, LightsOnly, Bsdf, MIS)
KESTAL_ENUM(EnviroLightType, int, Fast, Precise, FastCompensate, NormalDependent, NormalDependentNoComp,
            AdaptiveSampler)
enum class MapDebugVisualizationMode : int {
  None,
  DiffuseComponent,
  TranslucencyComponent,
  ReflectionComponent,
  RefractionComponent,
  TranslucencyLevel,
  VolumeAttenuationColor,
  VolumeScatteringAlbedo,
  RefractionGlossiness,
  RefractionIor,
  ReflectionGlossiness,
  ReflectionAnisotropy,
  ReflectionAnisoRotation,
  ReflectionFresnelIor,
  EmissionColor
};
struct MapDebugVisualizationModeDefInternal {
  static constexpr GenericEnumItem mData[] = {{0, L"None"},
                                              {1, L"Diffuse component"},
                                              {2, L"Translucency component"},
                                              {3, L"Reflection component"},
                                              {4, L"Refraction component"},
                                              {5, L"Translucency level"},
                                              {6, L"Volume attenuation color"},
                                              {7, L"Volume scattering albedo"},
                                              {8, L"Refraction glossiness"},
                                              {9, L"Refraction IOR"},
                                              {10, L"Reflection glossiness"},
                                              {11, L"Reflection anisotropy"},
                                              {12, L"Reflection aniso rotation"},
                                              {13, L"Reflection Fresnel IOR"},
                                              {14, L"Emission color"}};
};
constexpr ArrayView<GenericEnumItem const> enumItemsOf(MapDebugVisualizationMode) {
  return MapDebugVisualizationModeDefInternal::mData;
}

enum class RenderPhase : int {
  Parsing = 0,
  Displacing = 1,
  BuildingGeometry = 2,
  PreparingLights = 3,
  FirstPass = 5,
  Rendering = 6,  // the first pass is complete
  Holding = 7,    // a limit is reached, but others still render for this picture
  Denoising = 8,
  Storing = 9
};
enum class UserStopState : int { EndedByItself = 0, Finished = 1, Cancelled = 2 };

enum class CameraType : int { Orthographic, Perspective, Spherical, Cylindrical, CubeMap, Fisheye };
enum class Handedness : int { Right = 0, Left = 1 };  // callers write 1
enum class ApertureShape : int { Circular = 0, Polygonal = 1, Bitmap = 2 };
enum class FisheyeLensFormat : int { Circular, Cropped, FullFrame, Custom };

// how geometry, id and map elements see a partly transparent surface
enum class RenderElementPropagation : uint8_t {
  All = 0,  // they continue through opacity and refraction, weighted
  Opacity = 1,
  Refraction = 2,
  Reflection = 3,  // only through that part
  None = 4         // the first surface counts fully; one of opacity 0 covers nothing
};
enum class GlassMode : uint8_t {
  Traced = 0,      // rays bend, shadows through caustics only
  ThinWalled = 1,  // no bending, no medium, no total reflection
  Straight = 2     // rays bend, shadow rays pass straight, tinted
};
// plus 4 for legacy materials (bit ignored by the renderer)
enum class AlphaInteraction : uint8_t {
  Opaque = 0,       // alpha = coverage x (1 - transparent refraction)
  Reflections = 1,  // reflections count as coverage too
  Ignored = 2,      // the surface leaves alpha as if nothing were there
  Full = 3          // coverage only, refraction counts as solid
};
// written: 16, or 10 = 8|2 (no energy compensation)
enum class BsdfFlag : uint8_t { Legacy2 = 2, Legacy8 = 8, Physical = 16 };
// all rendered as GGX; 1 with alpha x 0.85
enum class BsdfLobeType : uint8_t { Default = 0, Phong = 1, Anisotropic = 2, Ggx = 3 };
enum class BsdfAnisotropyMode : uint8_t {
  Uvw = 0,    // tangent = U direction of set anisotropyIndex
  Object = 1  // tangent = object z, or the UVW set when anisotropyIndex > 0
};

}
