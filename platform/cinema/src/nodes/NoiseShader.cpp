/*
 * Computes a procedural noise pattern as a colour and as a bend of the surface normal. InitRender
 * turns the parameters into render state once; Output and Bump then only read that state, so it
 * must have returned Ok before either is called. Both take the same path: the point is moved into
 * the chosen space and measured in noise cells, then sampled, folded into cycles and clipped to 0
 * to 1. Output blends two colours with the result, while Bump takes differences between
 * neighbouring samples and turns them into world directions.
 */
#include "cinema/src/nodes/NoiseShader.h"

#include <bit>

#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/C4DNoise.h"
#include "cinema/VolumeData.h"
#include "cinema/src/nodes/ColourMath.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {
using namespace Table;
// These are the numbers of the Space choices in the table below, which count on from 2099. The
// order must stay the same in both places.
enum NoiseSpace : Int32 {
  UvSpace = 2099,
  TextureSpace,
  ObjectSpace,
  WorldSpace,
  CameraSpace,
  ScreenSpace,
  RasterSpace
};

constexpr Parameter noiseParameters[] = {
    I(1001, 2013, "Noise", "2013=Noise|2021=Turbulence|2027=Cells|2029=Chips"),
    R(1002, 1, "Global Scale"),
    V(1003, 1, 1, 1, "Relative Scale"),
    R(1005, 0, "Loop Period"),
    R(1023, 0, "Loop Factor"),
    R(1006, 1, "Detail Attenuation"),
    R(1007, 5, "Octaves"),
    C(1009, 0, "Colour 1"),
    C(1010, 1, "Colour 2"),
    B(1011, false, "Absolute"),
    B(3000, false),
    R(1012, 0, "Cycles"),
    R(1013, 0, "Low Clip"),
    R(1014, 1, "High Clip"),
    R(1015, 0, "Brightness"),
    R(1016, 0, "Contrast"),
    I(1022, TextureSpace, "Space", "2099=UV (2D)|Texture|Object|World|Camera|Screen|Raster"),
    I(1024, 0, "Seed"),
};

// Loops end after one cell less than a power of two; 0: never.
Int32 CountLoopCells(Float period, Float factor) {
  // The upper limit also keeps the conversion to UInt32 in range.
  constexpr Float nothing = 1e-5, longest = 1024;
  // Written as a negation so that NaN ends here, too.
  if (!(period > nothing && factor > nothing)) return 0;
  // 5 cells round up to 8 and give 7, 1024 gives 1023; a product below 1 truncates to 0, rounds up
  // to 1, and the maximum lifts the remaining 0 to 1.
  return std::max(1, Int32(std::bit_ceil(UInt32(std::min(period * factor, longest)))) - 1);
}

class NoiseData : public ShaderData {
 public:
  ~NoiseData() override { C4DNoise::Free(mNoise); }

  Int32 InitRender(BaseShader* shader, InitRenderStruct const& render) override {
    BaseContainer const& data = *shader->GetDataInstance();
    // Frees the noise of an earlier call first, so preparing twice without FreeRender does not
    // leak it.
    C4DNoise::Free(mNoise);
    mNoise = data.GetBool(3000) ? C4DNoise::Alloc2(data.GetInt32(1024)) : C4DNoise::Alloc(data.GetInt32(1024));
    if (!mNoise || !mNoise->InitFbm(21, 1.92, 0.5)) return InitRenderResult::NotReady;
    mKind = data.GetInt32(1001, 2013);
    Vector const scale = data.GetVector(1003, {1, 1, 1}) * data.GetFloat(1002, 1);
    // Sizes become frequencies: a size of 4 gives 0.25. A size of 0 gives frequency 0, which makes
    // the pattern constant along that axis instead of dividing by zero.
    auto const inverse = [](Float size) { return size != 0 ? 1 / size : 0; };
    mFrequency = {inverse(scale.x), inverse(scale.y), inverse(scale.z)};
    mRepeat = CountLoopCells(data.GetFloat(1005), data.GetFloat(1023));
    mDetail = data.GetFloat(1006, 1), mOctaves = data.GetFloat(1007, 5);
    mLow = ToLinear(data.GetVector(1009), render), mHigh = ToLinear(data.GetVector(1010, {1, 1, 1}), render);
    mAbsolute = data.GetBool(1011);
    mCycles = data.GetFloat(1012);
    mLowClip = data.GetFloat(1013), mHighClip = data.GetFloat(1014, 1);
    mBrightness = data.GetFloat(1015), mContrast = ContrastFactor(data.GetFloat(1016));
    mSpace = data.GetInt32(1022, TextureSpace);
    // The camera is read once, here. Without a scene camera the view's editor camera stands in.
    BaseDraw* view = render.document ? render.document->GetRenderBaseDraw() : nullptr;
    BaseObject* camera = view ? view->GetSceneCamera(render.document) : nullptr;
    mToCamera = view ? ~(camera ? camera : view->GetEditorCamera())->GetMg() : Matrix();
    return InitRenderResult::Ok;
  }
  void FreeRender(BaseShader*) override { C4DNoise::Free(mNoise); }

  Vector Output(BaseShader*, ChannelData* point) override {
    Vector const grey(1, 1, 1), colour = mLow + (mHigh - mLow) * Value(PointOf(*point));
    // Contrast pivots on middle grey: the sum equals (colour - 0.5) * contrast + 0.5 + brightness.
    // With contrast 2 and brightness 0, 0.75 becomes 1. The result is not clamped.
    return grey * ((1 - mContrast) / 2 + mBrightness) + colour * mContrast;
  }

  // Works on the clipped value, so cycles and clips shape the bump, but the two colours,
  // brightness and contrast do not.
  Vector Bump(ChannelData const& point) const {
    Vector const at = PointOf(point);
    Float const here = Value(at);
    constexpr Float step = 0.01;  // of a noise cell
    // Undoes the frequency, so that a step is 0.01 cells at any scale. An axis of frequency 0 gets
    // no step and thus slope 0.
    Vector const size(mFrequency.x != 0 ? 1 / mFrequency.x : 0, mFrequency.y != 0 ? 1 / mFrequency.y : 0,
                      mFrequency.z != 0 ? 1 / mFrequency.z : 0);
    // Rising noise gives a negative number: 0.50 here and 0.52 a step ahead make -2.
    auto const slope = [&](Vector const& along) { return (here - Value(at + along * size * step)) / step; };
    Vector const bend = ToWorld(point, {slope({1, 0, 0}), slope({0, 1, 0}), slope({0, 0, 1})});
    // What the noise does below the surface bends nothing.
    Vector const normal = point.normal.GetNormalized();
    return bend - normal * Dot(normal, bend);
  }

 private:
  Vector PointOf(ChannelData const& point) const {
    // At scale 1 a texture is 10 cells wide, and a cell in object or world space is 10 units long.
    constexpr Float cellsAcrossTexture = 10, cellsPerUnit = 0.1;
    VolumeData const* vd = point.vd;
    // Without volume data there is no hit to transform, so the shader's own coordinates serve for
    // any space.
    if (mSpace == UvSpace || !vd) return point.position * cellsAcrossTexture;
    switch (mSpace) {
      case ObjectSpace:
        return (vd->hitObject ? vd->hitObject->inverse * vd->position : vd->position) * cellsPerUnit;
      case WorldSpace:
        return vd->position * cellsPerUnit;
      case CameraSpace:
        return mToCamera * vd->position * cellsAcrossTexture;
      case ScreenSpace:
      case RasterSpace: {
        // Pixel 640 of 1280 lands at 5 cells. The maximum prevents a division by zero for an image
        // without size.
        RayParameters const& image = vd->GetRayParameters();
        return Vector(vd->pixelX / std::max(1, image.width), vd->pixelY / std::max(1, image.height), 0) *
               cellsAcrossTexture;
      }
      default:
        return (vd->texData ? vd->texData->inverse * vd->position : point.position) * cellsAcrossTexture;
    }
  }
  Vector ToWorld(ChannelData const& point, Vector const& bend) const {
    VolumeData const* vd = point.vd;
    if (!vd || mSpace == WorldSpace) return bend;
    Matrix const* space = mSpace == ObjectSpace && vd->hitObject  ? &vd->hitObject->transformation
                          : mSpace == TextureSpace && vd->texData ? &vd->texData->matrix
                                                                  : nullptr;
    // Normalised axes turn the bend without letting the scale of the object or texture change its
    // strength.
    if (space)
      return space->xAxis.GetNormalized() * bend.x + space->yAxis.GetNormalized() * bend.y +
             space->zAxis.GetNormalized() * bend.z;
    return vd->dpdu.GetNormalized() * bend.x + vd->dpdv.GetNormalized() * bend.y;
  }

  // It stands still: nothing in the parameters animates it.
  Float Value(Vector const& point) const {
    Float n = mNoise->Noise(mKind, false, point * mFrequency, 0, mOctaves, mAbsolute, 0.25, mDetail, mRepeat);
    if (mCycles > 0) {
      // Folds the noise into a zigzag: with 1 cycle, 0.25 gives 0.5, 0.5 gives the peak 1, and
      // 0.75 comes back to 0.5.
      Float const phase = std::fmod(n * (mCycles + 1), 2);
      n = phase > 1 ? 2 - phase : phase;
    }
    Float const range = mHighClip - mLowClip;
    // Clips of 0.2 and 0.7 map 0.45 to 0.5. If they meet or cross, the division is avoided by a
    // hard step at the high clip.
    return range > 0 ? std::clamp((n - mLowClip) / range, 0.0, 1.0) : n >= mHighClip ? 1 : 0;
  }

  // Owned here and used unchecked by Value, so sampling is valid only between a successful
  // InitRender and FreeRender.
  C4DNoise* mNoise = nullptr;
  Int32 mKind = 2013, mRepeat = 0, mSpace = TextureSpace;
  Vector mFrequency, mLow, mHigh;
  Float mDetail = 1, mOctaves = 5, mCycles = 0, mLowClip = 0, mHighClip = 1, mBrightness = 0, mContrast = 1;
  Bool mAbsolute = false;
  Matrix mToCamera;
};
}

// The shader must be a noise shader that InitRender has prepared, since its node data is taken as
// NoiseData.
Vector SampleNoiseBump(BaseShader& shader, ChannelData& point) { return shader.GetNodeData<NoiseData>()->Bump(point); }

void RegisterNoiseShader() {
  RegisterHostNode({.type = NodeType::NoiseShader,
                    .base = NodeType::Shader,
                    .name = "Noise",
                    .parameters = noiseParameters,
                    .alloc = Make<NoiseData>});
}
