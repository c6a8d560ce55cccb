#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "plugin/PluginIds.h"

namespace Conversion::Materials::Nubrix {

// The renderer's layered material: a base, and other materials over it. Written only: of a node it reads the name.
class LayeredMaterial : public MaterialDefinition<LayeredMaterial> {
 public:
  static constexpr Int32 TYPE = Kestal::Nubrix::MaterialType::Layered;
  using Definition::Definition;

  // The first one is the base. Where the mask, if there is one, is white, a layer hides those below it. The node has
  // room for ten layers; further ones are only rendered.
  void add(BaseMaterial& material, Kestal::SharedPtr<Shader> const& mask = {}) { mLayers.push_back({&material, mask}); }

  bool save() override;
  void save(Keeper&) const;

  static auto sections(auto&) { return std::tie(); }

 private:
  struct Layer {
    BaseMaterial* material;
    Kestal::SharedPtr<Shader> mask;
  };
  Kestal::Stack<Layer> mLayers;
};

}
