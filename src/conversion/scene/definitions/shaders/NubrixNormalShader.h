#pragma once

#include "conversion/scene/definitions/materials/Slots.h"
#include "materials/shaders/NormalParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Shaders::Nubrix {

namespace NormalParameter = Kestal::Nubrix::NormalParameter;

// The renderer's shader of normals, which stands in bump channels.
struct NormalShader : ShaderDefinition<NormalShader> {
  static constexpr Int32 TYPE = Kestal::Nubrix::ShaderType::Normal;
  using Definition::Definition;

  enum class Space : Int32 { Tangent, Object, World };
  struct Normals : Section<Normals> {
    Texture texture{this, NormalParameter::Texture};
    Enum<Space> space{this, NormalParameter::Space};
    Fields::Bool flipRed{this, NormalParameter::FlipRed, false};
    Fields::Bool flipGreen{this, NormalParameter::FlipGreen, false};
    Fields::Bool flipBlue{this, NormalParameter::FlipBlue, false};
    Fields::Bool swapRedGreen{this, NormalParameter::SwapRedGreen, false};
  } normals;

  struct Bump : Section<Bump> {
    ValueSlot strength{this, NormalParameter::Bump, 1};
  } bump;

  static auto sections(auto& d) { return std::tie(d.normals, d.bump); }

  // A node that is told of its texture has the image read as numbers; its container alone tells it nothing.
  bool save() override {
    bool const isWritten = Definition::save();
    GeData texture;
    if (normals.texture && getNode() && getNode()->GetParameter(NormalParameter::Texture, texture))
      getNode()->SetParameter(NormalParameter::Texture, texture);
    return isWritten;
  }
};

}
