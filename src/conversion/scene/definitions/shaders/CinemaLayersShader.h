#pragma once

#include "cinema/NodeTypes.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion::Shaders::Cinema {

// The host's layer shader. What converters add replaces its own layers; those are not read.
class LayersShader final : public ShaderDefinition<LayersShader> {
 public:
  static constexpr Int32 TYPE = NodeType::LayerShader;
  using Definition::Definition;

  // How a layer changes what lies below it
  enum class BlendMode : Int32 {
    Normal = 1,
    Multiply = 2,
    Overlay = 4,
    Darken = 9,
    Lighten = 10,
    Add = 11,
    Subtract = 12,
    Difference = 13,
    Keep = 16,  // shows nothing of the layer
    Luminance = 18
  };

  void append(Kestal::SharedPtr<Shader> const&, Float opacity, BlendMode);   // below the others
  void prepend(Kestal::SharedPtr<Shader> const&, Float opacity, BlendMode);  // on top
  bool isEmpty() const { return mLayers.empty(); }

  bool save() override;  // once; false: the host could not take the layers

  static auto sections(auto&) { return std::tie(); }

 private:
  struct Layer {
    Kestal::SharedPtr<Shader> shader;
    Float opacity;
    BlendMode mode;
    BaseShader* getNode() const { return shader ? shader->getNode() : nullptr; }
  };
  bool saveLayers() const;

  Kestal::Stack<Layer> mLayers;
  bool mIsSaved = false;
};

}
