#include "cinema/src/nodes/ParameterTable.h"
void RegisterShaders() {}
void RegisterNoiseShader() {}
void RegisterLayerShader() {}
void RegisterForeignNodes() {}
