#include "cinema/src/nodes/ParameterTable.h"
void RegisterLayerShader() {}
void RegisterForeignNodes() {}
