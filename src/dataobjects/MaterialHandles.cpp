/*
 * Defines the base class of the material handles and instantiates the EntityClass template for
 * each concrete handle. The base is registered by hand through the initialiser of its class name,
 * while the handles depend on the explicit instantiations below. A handle type added to the header
 * needs a line of its own here.
 */
#include "dataobjects/MaterialHandles.h"

namespace Kestal {

namespace Nubrix {

// The initialiser does the registering; the reference then names the string that the registration
// returned.
String const& IMaterialHandle::CLASS_NAME = registerAbstractClass(EntityClassInfo::make<IMaterialHandle>());
StringView IMaterialHandle::getClassName() const { return CLASS_NAME; }
// Starts a new object and carries nothing over from this one.
EntityHolder<Entity> IMaterialHandle::createInstance() const { return makeEntity<IMaterialHandle>(); }

}

// As a whole, so that every class is registered once the library is loaded.
template class EntityClass<Nubrix::NativeMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::PhysicalMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::LayeredMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::RaySwitcherMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::HairMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::SkinMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::ShadowCatcherMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::UnsupportedMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::ParticleMtlHandle, Nubrix::IMaterialHandle>;
template class EntityClass<Nubrix::EmissiveMtlHandle, Nubrix::IMaterialHandle>;

}
