// The standard material: its parameters, and what its colour, luminance and alpha channels answer while rendering.
#include "cinema/src/nodes/StandardMaterial.h"

#include "cinema/BaseMaterial.h"
#include "cinema/MaterialData.h"
#include "cinema/VolumeData.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {
using namespace Table;
// The order is the mode number that ChannelMix::Sample switches on: Normal 0, Add 1, Subtract 2,
// Multiply 3.
constexpr char const* mixModes = "Normal|Add|Subtract|Multiply";

// The ids of the colour, diffusion, luminance and alpha entries appear again in the ChannelIds
// constants and in InitRender, and must be changed together with them.
constexpr Parameter materialParameters[] = {
    I(500, 0),
    // Colour
    B(2000, true, "Colour").Section(),
    C(2100, 0.7, "Colour"),
    R(2101, 1, "Brightness"),
    Shader(8000, "Texture"),
    I(2103, 0, "Mix Mode", mixModes),
    R(2102, 1, "Mix Strength"),
    I(2110, 0),
    R(1136, 0),
    R(1138, 1),
    R(1135, 0.5),
    // Diffusion
    B(2001, false, "Diffusion").Section(),
    R(2200, 1, "Brightness"),
    Shader(8001, "Texture"),
    I(2202, 0, "Mix Mode", mixModes),
    R(2201, 1, "Mix Strength"),
    B(1002, false),
    B(1000, true),
    B(1001, false),
    // Luminance
    B(2002, false, "Luminance").Section(),
    C(2300, 1, "Colour"),
    R(2301, 1, "Brightness"),
    Shader(8002, "Texture"),
    I(2303, 0, "Mix Mode", mixModes),
    R(2302, 1, "Mix Strength"),
    // Transparency
    B(2003, false, "Transparency").Section(),
    C(2400, 1, "Colour"),
    R(2401, 1, "Brightness"),
    Shader(8003, "Texture"),
    I(2403, 0, "Mix Mode", mixModes),
    R(2402, 1, "Mix Strength"),
    R(1005, 1, "Refraction"),
    I(2409, 0),
    R(2404, 1, "Glossiness"),
    C(2405, 1, "Absorption Colour"),
    Length(2406, 1, "Absorption Distance"),
    R(8020, 0, "Blurriness"),
    R(8021, 0, "Reflection Blurriness"),
    B(1003, true, "Fresnel Reflectivity"),
    B(2407, true),
    B(1004, false, "Additive"),
    I(1122, 5),
    I(1123, 128),
    R(1121, 0.5),
    // Reflectance
    B(2004, false, "Reflectance").Section(),
    C(2500, 1, "Colour"),
    R(2501, 0, "Brightness"),
    R(32944, 1, "Global Reflection Brightness"),
    R(32960, 1, "Global Specular Brightness"),
    // Environment
    B(2005, false, "Environment").Section(),
    C(2600, 1, "Colour"),
    R(2601, 1, "Brightness"),
    Shader(8005, "Texture"),
    I(2603, 0, "Mix Mode", mixModes),
    R(2602, 1, "Mix Strength"),
    I(1006, 1),
    I(1007, 1),
    B(1028, true),
    // Fog
    B(2006, false, "Fog").Section(),
    C(2700, 1, "Colour"),
    R(2701, 1, "Brightness"),
    I(1008, 1000, "Distance").In("length"),
    // Bump
    B(2007, false, "Bump").Section(),
    R(1009, 0.2, "Strength"),
    Shader(8006, "Texture"),
    B(1010, true),
    // Alpha
    B(2008, false, "Alpha").Section(),
    C(2900, 1, "Colour"),
    Shader(8007, "Texture"),
    C(1011, 1, "Delta"),
    B(1014, false, "Invert"),
    B(1012, false, "Soft"),
    B(1013, true, "Image Alpha"),
    B(1027, false, "Premultiplied"),
    // Glow
    B(2011, false, "Glow").Section(),
    C(3200, 1, "Colour"),
    R(3201, 1, "Brightness"),
    R(1019, 1),
    R(1020, 5),
    R(1021, 10),
    R(1022, 0),
    R(1023, 1),
    B(1024, true),
    // Displacement
    B(2012, false, "Displacement").Section(),
    R(1025, 1, "Strength"),
    Shader(8009, "Texture"),
    Length(1026, 5, "Height"),
    I(3210, 1),
    B(3202, false, "Sub-Polygon Displacement"),
    I(3203, 4, "Subdivision Level"),
    B(3208, false),
    B(3209, true),
    B(3211, true),
    B(3212, false),
    B(3205, true),
    B(3206, true),
    // Normal
    B(2013, false, "Normal").Section(),
    R(3300, 1, "Strength"),
    Shader(8012, "Texture"),
    I(3305, 0, "Method", "Tangent|Object|World"),
    B(3302, false, "Flip X"),
    B(3303, false, "Flip Y"),
    B(3304, false, "Flip Z"),
    B(3306, false, "Swap Y & Z"),
};

// Offsets from the layer's data id.
constexpr Parameter reflectionLayerParameters[] = {
    I(16, 3, "Type",
      "Beckmann|Specular - Blinn (Legacy)|3=GGX|Phong|Ward|Anisotropic|Lambertian (Diffuse)|"
      "Oren-Nayar (Diffuse)|Irawan (Woven Cloth)|10=Specular - Phong (Legacy)"),
    B(18, false),
    B(19, false),
    R(32, 0.3, "Roughness"),
    Shader(40, "Roughness Texture"),
    R(36, 1, "Reflection Strength"),
    Shader(44, "Reflection Strength Texture"),
    R(37, 0, "Specular Strength"),
    Shader(45, "Specular Strength Texture"),
    C(65, 1, "Layer Colour"),
    R(66, 1, "Layer Brightness"),
    Shader(67, "Layer Texture"),
    I(68, 0, "Layer Mix Mode", mixModes),
    R(69, 1, "Layer Mix Strength"),
    C(81, 1, "Mask Colour"),
    R(82, 1, "Mask Brightness"),
    Shader(83, "Mask Texture"),
    I(84, 0, "Mask Mix Mode", mixModes),
    R(85, 1, "Mask Mix Strength"),
    R(106, 0.25, "Anisotropy"),
    Shader(109, "Anisotropy Texture"),
    Angle(107, 0, "Orientation"),
    Shader(110, "Orientation Texture"),
    I(145, 0, "Fresnel", "None|Dielectric|Conductor"),
    R(150, 1.35, "IOR"),
    Shader(154, "IOR Texture"),
};

// Ids of one colour channel.
struct ChannelIds {
  // A colour id of 0 means that the channel has no colour parameter, as with diffusion;
  // PrepareChannel then starts from white.
  Int32 on, colour, brightness, shader, mixMode, mixStrength;
};
constexpr ChannelIds colourChannel{2000, 2100, 2101, 8000, 2103, 2102};
constexpr ChannelIds diffusionChannel{2001, 0, 2200, 8001, 2202, 2201};
constexpr ChannelIds luminanceChannel{2002, 2300, 2301, 8002, 2303, 2302};

// A channel prepared for sampling.
struct ChannelMix {
  // The initial values describe a channel that is off. FreeRender returns to them by assigning an
  // empty mix.
  Bool on = false;
  Vector colour{1, 1, 1};
  BaseShader* shader = nullptr;
  Int32 mode = 0;
  Float strength = 1;

  // Mixes the channel's colour with its texture. Without a shader the colour stands alone, and
  // neither mode nor strength matters.
  Vector Sample(ChannelData* point) const {
    if (!shader) return colour;
    Vector const s = shader->Sample(point);
    // With colour 0.6, texture 0.5 and strength 0.5, Add gives 0.85, Multiply 0.15 and Normal
    // 0.55. Strength 0 leaves the plain colour in Normal and Add but gives black in Multiply. An
    // unknown mode mixes as Normal.
    switch (mode) {
      case 1:
        return colour + s * strength;
      case 2:
        return s - colour * strength;
      case 3:
        return colour * s * strength;
      default:
        return colour + (s - colour) * strength;
    }
  }
};

// InitRender turns the parameters into prepared channels, CalcSurface and CalcAlpha only read
// those, and FreeRender drops them. The channels point to shaders obtained through mInputs, so
// both are always cleared together.
class StandardMaterialData : public MaterialData {
 public:
  void Free(GeListNode*) override { mInputs.Free(); }  // its shaders go before this data does
  Int32 InitRender(BaseMaterial* material, InitRenderStruct const& render) override {
    // Preparing twice without a FreeRender between must not leave old inputs behind. result is
    // shared by all the preparations below, so a failure in one of them reaches the caller.
    FreeRender(material);
    Int32 result = InitRenderResult::Ok;
    mColour = PrepareChannel(material, colourChannel, render, result);
    mDiffusion = PrepareChannel(material, diffusionChannel, render, result);
    mLuminance = PrepareChannel(material, luminanceChannel, render, result);
    BaseContainer const& data = *material->GetDataInstance();
    // Null stands both for a channel that is off and for one without a texture; CalcAlpha treats
    // either as opaque.
    mAlpha = data.GetBool(2008) ? mInputs.Prepare(material, 8007, render, result) : nullptr;
    return result;
  }
  void FreeRender(BaseMaterial*) override {
    mInputs.Free();
    mColour = mDiffusion = mLuminance = {};
    mAlpha = nullptr;
  }

  // Light falls only on the colour channel. Diffusion darkens that lit colour, so it does nothing
  // while colour is off, and luminance is added afterwards so that neither light nor diffusion
  // affects it. With all channels off the surface is black.
  void CalcSurface(BaseMaterial*, VolumeData* vd) override {
    if (!vd) return;
    ChannelData point = At(*vd);
    Vector surface;
    if (mColour.on) {
      surface = mColour.Sample(&point) * Light(*vd);
      if (mDiffusion.on) surface = surface * mDiffusion.Sample(&point);
    }
    if (mLuminance.on) surface += mLuminance.Sample(&point);
    vd->colour = surface;
  }
  void CalcAlpha(BaseMaterial*, VolumeData* vd) override {
    if (!vd) return;
    ChannelData point = At(*vd);
    // The three components are averaged to one value, so a texture of (1, 0.5, 0) gives an alpha
    // of 0.5 in each component.
    Float const alpha = mAlpha ? Mean(mAlpha->Sample(&point)) : 1;
    vd->alpha = {alpha, alpha, alpha};
  }

 private:
  ChannelMix PrepareChannel(BaseMaterial* material, ChannelIds const& ids, InitRenderStruct const& render,
                            Int32& result) {
    BaseContainer const& data = *material->GetDataInstance();
    ChannelMix mix;
    mix.on = data.GetBool(ids.on);
    // Returning early also means that the texture of a channel that is off is not prepared.
    if (!mix.on) return mix;
    Vector const colour = ids.colour ? data.GetVector(ids.colour, {1, 1, 1}) : Vector(1, 1, 1);
    // Brightness scales the linear colour only. The texture is left alone by it and enters later,
    // in ChannelMix::Sample.
    mix.colour = ToLinear(colour, render) * data.GetFloat(ids.brightness, 1);
    mix.shader = mInputs.Prepare(material, ids.shader, render, result);
    mix.mode = data.GetInt32(ids.mixMode);
    mix.strength = data.GetFloat(ids.mixStrength, 1);
    return mix;
  }
  // Describes the current hit the way shaders expect it, with the texture coordinates as the
  // position. The result points back to vd, so it must not outlive it.
  static ChannelData At(VolumeData& vd) {
    ChannelData point{};
    point.position = vd.uvw;
    point.normal = vd.normal;
    point.delta = vd.delta;
    point.time = vd.time;
    point.vd = &vd;
    return point;
  }
  // Adds up the diffuse light of all the lights at this point, before any surface colour.
  static Vector Light(VolumeData& vd) {
    Vector sum;
    for (Int32 i = 0; i < vd.GetLightCount(); ++i) {
      Vector colour, direction;
      // Fills in colour and direction. A light for which it returns false adds nothing.
      if (vd.IlluminateSurfacePoint(vd.GetLight(i), colour, direction, vd.position, vd.bumpNormal, vd.normal,
                                    vd.baseNormal, vd.ray ? vd.ray->direction : Vector(), 0, vd.hit, vd.rayBits, true,
                                    nullptr))
        sum += colour * std::max(0.0, Dot(vd.bumpNormal, direction));
    }
    return sum;
  }

  ShaderInputs mInputs;
  ChannelMix mColour, mDiffusion, mLuminance;
  BaseShader* mAlpha = nullptr;
};
}

// The table holds offsets, so each default lands at baseId plus its own id: with baseId 1000 the
// roughness, offset 32, goes to 1032. Values already stored at those ids are replaced.
void WriteReflectionLayerDefaults(BaseContainer& material, Int32 baseId) {
  BaseContainer const defaults = MakeDefaults(reflectionLayerParameters);
  // A negative id marks the end of the container.
  for (Int32 i = 0; defaults.IdAt(i) >= 0; ++i) material.SetData(baseId + defaults.IdAt(i), *defaults.DataAt(i));
}

void RegisterStandardMaterial() {
  RegisterHostNode({.type = NodeType::StandardMaterial,
                    .base = NodeType::Material,
                    .name = "Material",
                    .parameters = materialParameters,
                    .alloc = Make<StandardMaterialData>});
}
