#pragma once

#include "conversion/scene/definitions/Animation.h"
#include "foundation/Function.h"

namespace Conversion {

// Makes a new material of a node, with all that it takes from the node and the shaders below; null: there was no
// memory.
using MaterialMaker = Kestal::Function<BaseMaterial*(BaseList2D&)>;
enum class KeySources { NodeAndShaders, Shaders };

// Takes the animation of a node and its shaders over to the material that was made of it. Conversions calculate, so
// what the animation changes is seen from what they make of the node at each key: that becomes a key of the material.
// Curves that change nothing there count as lost.
void convertKeys(BaseList2D& source, KeySources, BaseMaterial& made, MaterialMaker const& make, Animation& losses);

}
