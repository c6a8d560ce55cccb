/*
 * Holds one material link for each of four types of ray and passes the linked materials to a
 * render.
 */
#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "materials/RaySwitchMaterialParameters.h"
#include "plugin/PluginIds.h"

namespace Conversion::Materials::Nubrix {

// The renderer's material that is another one for each type of ray.
struct RaySwitchMaterial : MaterialDefinition<RaySwitchMaterial> {
  static constexpr Int32 TYPE = Kestal::Nubrix::MaterialType::RaySwitch;
  using Definition::Definition;

  struct Links : Section<Links> {
    // Static, so that the initialisers below can call it while the section is being built.
    static constexpr auto getId = Kestal::Nubrix::RaySwitchMaterialParameter::getMaterialId;
    MaterialLink normal{this, getId(Kestal::RayType::normal)};
    MaterialLink reflected{this, getId(Kestal::RayType::reflected)};
    MaterialLink refracted{this, getId(Kestal::RayType::refracted)};
    MaterialLink direct{this, getId(Kestal::RayType::direct)};

    // An empty link still adds an entry, so the places stay fixed: normal, reflected, refracted,
    // direct.
    void saveToNubrix(RaySwitchMaterial const&, Keeper&) const;
  } links;

  static auto sections(auto& d) { return std::tie(d.links); }
};

}
