// The hair object and its material; what they answer while rendering stands in HairLibrary.cpp.
#include "cinema/HairLibrary.h"
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "cinema/Registration.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;

// A new hair object starts with 16 strands of 4 segments, 20 long. None of these values reaches
// GetVirtualObjects below, which builds the same marker whatever they hold.
constexpr Parameter hairParameters[] = {
    I(1190, 1, "Render Hair", "Off|On"),
    I(1031, 0),
    I(990001, 16, "Strands"),
    I(990002, 4, "Segments"),
    Length(990003, 20, "Length"),
    L(990004, NodeType::Object, "Grows On"),
};

// The back light repeats the colour block under ids of its own, with no fixed offset between the
// two: 3141 corresponds to 3156, but 3001 to 3157. A counterpart has to be looked up, not
// computed, and 3008 has none. Of the three sections only the first starts switched on.
constexpr Parameter hairMaterialParameters[] = {
    // Colour
    B(1500, true, "Colour").Section(),
    P(3139, Parameter::Gradient, "Colour"),
    R(3141, 1, "Brightness"),
    Shader(3001, "Texture"),
    I(3105, 1),
    R(3104, 1),
    R(3002, 0),
    R(3003, 0),
    R(3004, 0),
    Shader(3000, "Roots"),
    I(3145, 1),
    R(3144, 1),
    B(3149, true, "Tips"),
    Shader(3146),
    I(3143, 1),
    R(3142, 1),
    Shader(3007, "Tint"),
    R(3008, 0.1),
    I(3148, 1),
    R(3107, 1),
    B(3150, false, "Surface"),
    B(3181, true),
    B(3151, true),
    B(3152, true),
    I(3153, 1),
    R(3154, 1),
    // Back light
    B(1515, false, "Backlight Colour").Section(),
    P(3155, Parameter::Gradient, "Colour"),
    R(3156, 1, "Brightness"),
    Shader(3157, "Texture"),
    I(3158, 1),
    R(3159, 1),
    R(3161, 0),
    R(3162, 0),
    R(3163, 0),
    Shader(3164, "Roots"),
    I(3165, 1),
    R(3166, 1),
    B(3167, true, "Tips"),
    Shader(3168),
    I(3169, 1),
    R(3170, 1),
    Shader(3171, "Tint"),
    I(3172, 1),
    R(3173, 1),
    B(3174, false, "Surface"),
    B(3182, true),
    B(3175, true),
    B(3176, true),
    I(3177, 1),
    R(3178, 1),
    // Highlight
    C(3186, 1, "Specular Colour"),
    R(3109, 0.6, "Primary Strength"),
    R(3113, 0.5, "Primary Sharpness"),
    Shader(3130, "Primary Texture"),
    R(3119, 0.8, "Secondary Strength"),
    R(3120, 0.3, "Secondary Sharpness"),
    Shader(3131, "Secondary Texture"),
    R(3188, 0.9),
    // Transparency
    B(1516, false, "Transparency").Section(),
    P(3140, Parameter::Gradient, "Transparency"),
    R(3137, 1, "Brightness"),
    B(3213, false),
    Shader(3183, "Texture"),
    I(3184, 1),
    R(3185, 1),
    // Thickness
    Length(3009, 1, "Thickness at Root"),
    Length(3010, 0.1, "Thickness at Tip"),
    R(3012, 0),
    Shader(3013, "Thickness texture"),
};

class HairData : public ObjectData {
 public:
  // No strands are built here: the result is a null object with a single marker under it. The
  // caller takes over the group, and the marker with it.
  BaseObject* GetVirtualObjects(BaseObject* object, HierarchyHelp*) override {
    // What is built depends on no parameter, so an existing cache is returned without a test for
    // changes.
    if (object->GetCache()) return object->GetCache();
    BaseObject* group = BaseObject::Alloc(Onull);
    // A null marker stands for either failed allocation, so one test covers both. The group must
    // then be freed here, as nothing else owns it yet.
    PolygonObject* marker = group ? PolygonObject::Alloc(1, 1) : nullptr;
    if (!marker) {
      BaseList2D::Free(group);
      return nullptr;
    }
    marker->SetName("__hair_dummy_ignore__");  // renderers know it by this name
    marker->InsertUnder(group);
    return group;
  }
};
}

void RegisterHair() {
  RegisterHostNode({.type = NodeType::Hair,
                    .base = NodeType::Object,
                    .name = "Hair",
                    .info = PluginInfo::Object::Generator,
                    .parameters = hairParameters,
                    .alloc = Make<HairData>,
                    .create = Create<HairObject>});
  // Unlike the hair object, the material is registered without alloc and create.
  RegisterHostNode({.type = NodeType::HairMaterial,
                    .base = NodeType::Material,
                    .name = "Hair Material",
                    .parameters = hairMaterialParameters});
}
