#pragma once

#include "conversion/PhysicalConversion.h"
#include "dataobjects/IMaterialHandle.h"
#include "plugin/MaterialPlugin.h"

// The buttons of a material that make another kind of material from it.
void convertMaterial(BaseNubrixMaterial&, BaseMaterial&, Int32 command);

// A new material from what the core gets of this one, changed on the way; null when nothing can be made of it.
using CoreMaterial = Kestal::EntityHolder<Kestal::Nubrix::IMaterialHandle>;
BaseMaterial* remakeThroughCore(BaseMaterial&, Kestal::Function<CoreMaterial(CoreMaterial const&)> const& change);
// The physical material that looks like this general one.
BaseMaterial* remakeAsPhysicalMaterial(BaseMaterial&, Kestal::Nubrix::ConversionReport&);

// What is no part of the look, and the same in every material: the name, the id, which rays see it.
void copyIdentity(BaseMaterial& from, BaseMaterial& to);
