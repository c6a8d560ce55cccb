/*
 * Gives Cinema maps their shared base behaviour: they evaluate to an empty vector and serve as
 * their own variation, and auxiliary maps leave their pool when destroyed unless they were
 * detached before.
 */
#include "materials/maps/AbstractCinemaMap.h"

#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

String const& AbstractCinemaMap::CLASS_NAME = Entity::registerAbstractClass(EntityClassInfo::make<AbstractCinemaMap>());
String const& AuxiliaryCinemaMap::CLASS_NAME =
    Entity::registerAbstractClass(EntityClassInfo::make<AuxiliaryCinemaMap>());

::Vector AbstractCinemaMap::evalOutput(ChannelData&) const { return {}; }

EntityHolder<IMap> AbstractCinemaMap::getMapVariation(MapVariation, SharedPtr<VirtualTexData>) const {
  return EntityHolder<IMap>(const_cast<AbstractCinemaMap&>(*this));
}

void AbstractCinemaMap::detachFromRenderContext(MaterialPool*) { mDetached = true; }

AuxiliaryCinemaMap::~AuxiliaryCinemaMap() {
  if (mPool && !mDetached) mPool->removeAuxiliaryMap(this);
}

// Clearing the pointer keeps the destructor and a later registerWithPool from using a pool that
// may be gone.
void AuxiliaryCinemaMap::detachFromRenderContext(MaterialPool* pool) {
  AbstractCinemaMap::detachFromRenderContext(pool);
  mPool = nullptr;
}

void AuxiliaryCinemaMap::registerWithPool(EntityHolder<AuxiliaryCinemaMap> const& map) {
  if (map->mPool) map->mPool->addAuxiliaryMap(map);
}

}
