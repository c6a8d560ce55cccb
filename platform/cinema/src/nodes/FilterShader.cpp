/*
 * Samples another shader and passes its colour through a fixed chain of adjustments. InitRender
 * prepares that input and copies the settings into members, so Output reads no container while
 * shading. FreeRender gives the inputs back, which means Output belongs between the two calls.
 */
#include "cinema/CustomData.h"
#include "cinema/src/nodes/ColourMath.h"
#include "cinema/src/nodes/ParameterTable.h"
#include "cinema/src/nodes/ShaderInputs.h"

namespace {
using namespace Table;

constexpr Parameter filterParameters[] = {
    Shader(1001, "Texture"),
    R(1002, 0, "Hue"),
    R(1003, 0, "Saturation"),
    R(1004, 0, "Lightness"),
    B(1005, false, "Colourise"),
    R(1006, 0, "Brightness"),
    R(1007, 0, "Contrast"),
    R(1008, 0, "Clip Low"),
    R(1009, 1, "Clip High"),
    B(1010, false, "Clip"),
    R(1011, 1, "Gamma"),
    B(10006, true, "Enable Curves"),
    R(10001, 1),
    P(10002, Parameter::Curve, "RGB"),
    P(10003, Parameter::Curve, "Red"),
    P(10004, Parameter::Curve, "Green"),
    P(10005, Parameter::Curve, "Blue"),
};

// Adjusts one shader's colours, in the order of the steps below.
class FilterData : public ShaderData {
 public:
  Int32 InitRender(BaseShader* shader, InitRenderStruct const& render) override {
    // Drops what an earlier InitRender prepared, in case no FreeRender came in between.
    mInputs.Free();
    BaseContainer const& data = *shader->GetDataInstance();
    Int32 result = InitRenderResult::Ok;
    mInput = mInputs.Prepare(shader, 1001, render, result);
    mHue = data.GetFloat(1002), mSaturation = data.GetFloat(1003), mLightness = data.GetFloat(1004);
    mColourise = data.GetBool(1005);
    mBrightness = data.GetFloat(1006), mContrast = data.GetFloat(1007);
    mClip = data.GetBool(1010);
    // A missing upper limit has to read as 1: with 0 the range would be empty and clipping would
    // never run.
    mClipLow = data.GetFloat(1008), mClipHigh = data.GetFloat(1009, 1);
    mExponent = data.GetFloat(1011, 1);
    mData = data;  // the curves live in it
    // The number in 10001 only acts as a switch: 0 turns the curves off, any other value applies
    // them in full.
    mCurvesOn = data.GetBool(10006, true) && data.GetFloat(10001, 1) != 0;
    // Looks in mData, not in the shader's container, so the pointers stay tied to the copy held
    // here. Index 0 is the curve for all channels, 1 to 3 are red, green and blue.
    for (Int32 i = 0; i < 4; ++i) mCurves[i] = static_cast<SplineData const*>(mData.FindCustomData(10002 + i, 1009060));
    return result;
  }
  void FreeRender(BaseShader*) override { mInputs.Free(); }

  Vector Output(BaseShader*, ChannelData* point) override {
    Vector c = ShiftHsl(SampleOr(mInput, point, {}), mHue, mSaturation, mLightness, mColourise);
    // Stretches the range to 0..1: with limits 0.2 and 0.7, 0.45 becomes 0.5. Limits that are
    // equal or swapped skip the step, which also avoids dividing by zero.
    if (mClip && mClipHigh > mClipLow) c = Clamp01((c - Vector(mClipLow, mClipLow, mClipLow)) / (mClipHigh - mClipLow));
    c = AdjustContrast(c, mBrightness, mContrast);
    // Brightness and contrast can push a component below 0, where a fractional power has no real
    // result, so such values pass unchanged.
    for (Float* component : {&c.x, &c.y, &c.z})
      if (*component > 0 && mExponent != 1) *component = std::pow(*component, mExponent);
    if (!mCurvesOn) return c;
    // The shared curve runs first, and its result is the input of the channel's own curve.
    return {Curve(1, Curve(0, c.x)), Curve(2, Curve(0, c.y)), Curve(3, Curve(0, c.z))};
  }

 private:
  // A curve covers 0 to 1; a new one, a straight line, leaves values outside alone.
  Float Curve(Int32 index, Float value) const {
    if (!mCurves[index] || value < 0 || value > 1) return value;
    return mCurves[index]->GetPoint(value).y;
  }

  ShaderInputs mInputs;
  BaseShader* mInput = nullptr;
  BaseContainer mData;
  SplineData const* mCurves[4]{};
  Float mHue = 0, mSaturation = 0, mLightness = 0, mBrightness = 0, mContrast = 0, mClipLow = 0, mClipHigh = 1,
        mExponent = 1;
  Bool mColourise = false, mClip = false, mCurvesOn = true;
};
}

void RegisterFilterShader() {
  RegisterHostNode({.type = NodeType::FilterShader,
                    .base = NodeType::Shader,
                    .name = "Filter",
                    .parameters = filterParameters,
                    .alloc = Make<FilterData>});
}
