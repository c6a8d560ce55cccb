#pragma once

#include "materials/utils/C4DColorMixedMapSlot.h"
#include "materials/utils/MaterialImporter.h"

// The way from core slots to the parameters of host nodes, the reverse of C4DColorMixedMapSlot. Main thread only.
namespace Kestal::Nubrix {

struct DisplacementMaterialData;

enum class MixedMapSlotImportFlag : int {
  Linear = 1,  // data, no colour for the eye
  Scalar = 2   // the parameter is a single number
};

// Writes a colour or number and, where the slot has a map, the shader that stands for it. With an `enableId`, that
// switch is turned on when the slot is not the default one.
void importMixedMapSlot(BaseList2D& node, BaseDocument*, ImportSettings const&, C4DColorMixedMapSlot const&,
                        ColorMapIdSet const&, Flags<MixedMapSlotImportFlag> = {}, int enableId = 0,
                        C4DColorMixedMapSlot const& defaultSlot = {});

// Without a map only the switch is written.
void importBumpSlot(BaseList2D& node, BaseDocument*, ImportSettings const&, BumpData const&, int enableId, int shaderId,
                    int strengthId);

// `scale` turns lengths of the core into those of the document.
void importDisplacementSlot(BaseList2D& node, BaseDocument*, ImportSettings const&, DisplacementMaterialData const&,
                            double scale, int enableId, DisplacementIdSet const&);

// Links a new shader, which then belongs to the node; null clears the link.
void linkShader(BaseList2D& node, int linkId, BaseShader*);

}
