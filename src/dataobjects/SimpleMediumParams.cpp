/*
 * Registers the abstract base of the medium parameters and instantiates the entity class of the
 * simple medium.
 */
#include "dataobjects/SimpleMediumParams.h"

namespace Kestal {

String const& Nubrix::IMediumParams::CLASS_NAME =
    Entity::registerAbstractClass(EntityClassInfo::make<Nubrix::IMediumParams>());

template class EntityClass<Nubrix::SimpleMediumParams, Nubrix::IMediumParams>;

}
