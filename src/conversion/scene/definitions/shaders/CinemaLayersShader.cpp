/*
 * Collects layers in memory, the topmost first, and writes them to the host's layer node in one go
 * when saved.
 */
#include "conversion/scene/definitions/shaders/CinemaLayersShader.h"

#include "materials/utils/LayerShaderWrapper.h"

namespace Conversion::Shaders::Cinema {

using Kestal::SharedPtr;
using namespace Kestal::Nubrix::NodeSystem;

void LayersShader::append(SharedPtr<Shader> const& shader, Float opacity, BlendMode mode) {
  mLayers.push_back({shader, opacity, mode});
}

void LayersShader::prepend(SharedPtr<Shader> const& shader, Float opacity, BlendMode mode) {
  mLayers.insert(0, {shader, opacity, mode});
}

// Success is remembered, so the list is written once and layers added later stay out of the node;
// after a failure the next call tries again.
bool LayersShader::save() {
  if (!getNode()) return false;
  Definition::save();
  if (mLayers.empty() || mIsSaved) return true;  // without new layers an existing shader keeps its own
  // The layers' own shaders are saved before the list that refers to their nodes is built.
  for (Layer const& layer : mLayers)
    if (layer.shader) layer.shader->save();
  return mIsSaved = saveLayers();
}

bool LayersShader::saveLayers() const {
  constexpr Int32 MODE = 2000, OPACITY = 2001, FLAGS = 2;
  auto& node = static_cast<LayerShader&>(*getNode());
  LayerShaderWrapper list(node);
  list.layers.clear();
  for (Layer const& layer : mLayers) {
    // A layer without a shader still gets its entry, with a null node.
    BaseContainer& parameters = list.layers.emplace_back(layer.getNode()).parameters;
    parameters.SetInt32(LayerParameter::Flags, FLAGS);
    parameters.SetInt32(MODE, Int32(layer.mode));
    parameters.SetFloat(OPACITY, layer.opacity);
  }
  if (!list.save(node)) return false;
  // Nodes are handed over after the list was taken, so on failure the layers keep what they own.
  // Nodes owned elsewhere are not inserted.
  for (Layer const& layer : mLayers)
    if (layer.getNode() && layer.shader->ownsNode()) node.InsertShader(layer.shader->releaseNode());
  return true;
}

}
