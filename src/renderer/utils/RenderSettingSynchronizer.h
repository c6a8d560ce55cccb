#pragma once

#include "cinema/Description.h"
#include "nubrixcore/Settings.h"
#include "utils/ContainerWrapper.h"

// Between the core's settings and the parameters and description of the renderer's node.
namespace Kestal::Nubrix {

namespace RenderSettingSynchronizer {
void setupDescriptionBounds(Description&);
void initPropertyDescription(Description&, int coreId, int containerId);
void resetNodeToDefaults(GeListNode&);
int getTypeFromCustomGuiId(int guiId);
bool storeInContainer(Property const&, ContainerWrapper, int id, int kind);
}

Property geDataToProperty(WrappedGeData const&, PropertyType);
template<class T> T reinterpret(GeData const&, PropertyType);    // for Property
template<class T> T reinterpret(Property const&, int hostKind);  // for GeData
template<> Property reinterpret<Property>(GeData const&, PropertyType);
template<> GeData reinterpret<GeData>(Property const&, int hostKind);
BaseContainer reinterpretVec2Array(Property const&);
Property reinterpretVec2Array(int id, ConstContainerWrapper, PropertyType);

namespace AdditionalSettings {
constexpr int CLEAR_FRAME_BUFFER = 1001;                      // "c4d.clearFB"
ArrayView<PropertyDescriptor const> getAdditionalSettings();  // settings that only the plug-in has
}

}
