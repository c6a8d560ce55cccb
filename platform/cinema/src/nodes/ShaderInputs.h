#pragma once

#include <vector>

#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseShader.h"
#include "cinema/Colour.h"
#include "cinema/CustomData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/ShaderData.h"
#include "cinema/ShaderSampling.h"
#include "cinema/src/render/SceneColour.h"

// The shaders that a node samples while rendering. Prepared once, read by many threads, freed together.
class ShaderInputs {
 public:
  ~ShaderInputs() { Free(); }

  // The shader linked under the parameter, ready to sample; null when there is none. A failure is kept in `result`.
  BaseShader* Prepare(BaseList2D* owner, Int32 parameter, InitRenderStruct const& render, Int32& result) {
    auto* shader =
        static_cast<BaseShader*>(owner->GetDataInstance()->GetLink(parameter, owner->GetDocument(), NodeType::Shader));
    return Prepare(shader, render, result);
  }
  BaseShader* Prepare(BaseShader* shader, InitRenderStruct const& render, Int32& result) {
    if (!shader) return nullptr;
    Int32 const code = shader->InitRender(render);
    if (code != InitRenderResult::Ok) {
      if (result == InitRenderResult::Ok) result = code;
      return nullptr;
    }
    mReady.emplace_back(shader).link.SetLink(shader);
    return shader;
  }
  void Free() {
    for (Ready const& ready : mReady)
      if (ready.link.ForceGetLink() == ready.shader) ready.shader->FreeRender();
    mReady.clear();
  }

 private:
  struct Ready {
    explicit Ready(BaseShader* shader) : shader(shader) {}
    BaseShader* shader;
    BaseLink link;  // tells whether it still is there: an edit may have removed it meanwhile
  };
  std::vector<Ready> mReady;
};

// The file that a shader names: beside the document, in its folder "tex", there by its last part alone, or from the
// server of the job that this machine renders. Empty: there is none.
Filename FindTexture(Filename const& name, InitRenderStruct const& render);

inline Vector SampleOr(BaseShader* shader, ChannelData* channel, Vector const& preset) {
  return shader ? shader->Sample(channel) : preset;
}
inline Float Mean(Vector const& c) { return (c.x + c.y + c.z) / 3; }

inline Vector ToLinear(Vector const& colour, InitRenderStruct const& render) {
  return ToSceneColour(colour, render.colourProfile, render.linearWorkflow);
}

// A gradient whose colours are already linear; black when the value is none.
class LinearGradient {
 public:
  LinearGradient() = default;
  LinearGradient(LinearGradient const&) = delete;
  ~LinearGradient() { Gradient::Free(mGradient); }
  void Prepare(GeData const& value, InitRenderStruct const& render) {
    Gradient::Free(mGradient);
    auto* source = static_cast<Gradient*>(value.GetCustomData(1000481));
    if (!source) return;
    mGradient = Gradient::Alloc();
    for (Int32 i = 0; i < source->GetKnotCount(); ++i) {
      GradientKnot knot = source->GetKnot(i);
      knot.colour = ToLinear(knot.colour, render);
      mGradient->InsertKnot(knot);
    }
  }
  Vector At(Float position) const { return mGradient ? mGradient->GetColour(position) : Vector(); }

 private:
  Gradient* mGradient = nullptr;
};
