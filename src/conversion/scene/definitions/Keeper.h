#pragma once

#include "conversion/scene/definitions/materials/Slots.h"
#include "materials/utils/RawMaterialData.h"

namespace Conversion {

// The core data of a material that is converted for a render, as the writers of definitions fill it.
struct Keeper {
  Kestal::Nubrix::MaterialPool& pool;
  BaseThread* thread;  // null: none
  Kestal::Nubrix::RawMaterialData& raw;
  Kestal::Nubrix::DisplacementMaterialData& displacement;
  BaseMaterial* material = nullptr;  // for which the pool keeps shaders: the host material, set by its task

  // Data of another kind is lost.
  template<class T> T& data() const {
    if (!raw.data.template getIf<T>()) raw.data = T();
    return *raw.data.template getIf<T>();
  }

  Kestal::Rgb toCore(::Vector const& color) const;  // linear, whatever the document's colours are
  // Maps of a texture, as colours or as numbers; empty: none.
  Kestal::EntityHolder<Kestal::IMap> getMap(Kestal::SharedPtr<Shader> const&, Kestal::Nubrix::MapProperties = {}) const;
  Kestal::EntityHolder<Kestal::IMap> getValueMap(Kestal::SharedPtr<Shader> const&,
                                                 Kestal::Nubrix::MapProperties = {}) const;
  // The brightness scales the colour, not the texture.
  Kestal::Nubrix::C4DColorMixedMapSlot getSlot(ColorSlot const&, Float brightness = 1,
                                               Kestal::Nubrix::MapProperties = {}) const;
  Kestal::Nubrix::C4DColorMixedMapSlot getSlot(ValueSlot const&, Kestal::Nubrix::MapSlotType = {},
                                               Kestal::Nubrix::MapProperties = {}) const;
  Kestal::Nubrix::C4DColorMixedMapSlot getIor(ValueSlot const&) const;
};

}
