#pragma once

#include "materials/utils/DynamicTableController.h"

// Parameters of the layered material: a base, and layers over it in a table with these columns.
namespace Kestal::Nubrix::LayeredMaterialParameter {

constexpr int LAYERS = 10;
constexpr Int32 Base = 12100, Table = 12120;
constexpr DescGeneratedIdGroup Enabled{12155,           10, LAYERS, DataType::Switch, "NUBRIX_LAYERED_LAYER_ENABLED_",
                                       "Layer enabled "},
    Material{12101, 1, LAYERS, DataType::Link, "NUBRIX_LAYERED_LAYER_MATERIAL_", "Material "},
    Amount{12150, 10, LAYERS, DataType::Real, "NUBRIX_LAYERED_LAYER_VALUE_", "Layer amount "},
    MaskEnabled{12156, 10, LAYERS, DataType::Switch, "NUBRIX_LAYERED_LAYER_MASK_ENABLED_", "Mask enabled "},
    Mask{12151, 10, LAYERS, DataType::Link, "NUBRIX_LAYERED_LAYER_MASK_", "Mask "};

}
