// Projects textures from three sides, for objects whose texture coordinates are bad or missing.
#include "cinema/ShaderSampling.h"
#include "materials/maps/C4DUvwAttachingMap.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "plugin/PluginRegister.h"
#include "plugin/ShaderPlugin.h"
#include "tintora/TriplanarMap.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

// Builds a TriplanarMap from three colour channels, one per side, plus a blend value and a
// placement. makeMap reads the container into the map's data and passes the result through
// C4DUvwAttachingMap; importShader goes the other way and fills a new shader from an existing map.
// Both rely on one order of sides, X, Y, Z, in SIDES, in the inputs and in the projected axes.
// initializeExternalRender serves the host's own renderer, with side X only.
constexpr Int32 OneForAll = 11801, Space = 11851, Reference = 11852, Size = 11853, Offset = 11854, Rotation = 11855;
constexpr ColorChannel SideX(11811), SideY(11821), SideZ(11831);
constexpr ColorChannel const* SIDES[] = {&SideX, &SideY, &SideZ};
constexpr ColorMapIdSet BLEND{.colorId = 11841, .shaderId = 11842, .slotType = MapSlotType::TextureTimesColor};
enum SpaceChoice { OwnSpace = 0, WorldSpace = 1, ReferenceSpace = 2 };

class TriplanarShader final : public NubrixShaderPlugin<TriplanarShader, ShaderType::Triplanar> {
 public:
  static constexpr Default DEFAULTS[] = {{OneForAll, true},
                                         {SideX.level, 1.0},
                                         {SideY.level, 1.0},
                                         {SideZ.level, 1.0},
                                         {SideX.color, ::Vector(1, 0, 0)},
                                         {SideY.color, ::Vector(0, 1, 0)},
                                         {SideZ.color, ::Vector(0, 0, 1)},
                                         {SideX.amount, 1.0},
                                         {SideY.amount, 1.0},
                                         {SideZ.amount, 1.0},
                                         {BLEND.colorId, 0.5},
                                         {Size, 100.0}};

  static Bool registerPlugin() { return registerShader("xtriplanarshader", 0); }
  int defaultSubshaderId() const override { return SideX.texture; }
  bool looksAtSurface() const override { return true; }
  bool takesColors() const override { return true; }

  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    // Compares ids as a range, from the colour of Y to the mode of Z, so the channels' ids must
    // stay in that order; a new parameter numbered in between would be disabled along with them.
    if (id >= SideY.color && id <= SideZ.mode) return !c.GetBool(OneForAll);
    if (id == Reference) return c.GetInt32(Space) == ReferenceSpace;
    return BaseNubrixShader::isEnabled(id, c);
  }

  EntityHolder<IMap> makeMap(Inputs& inputs) override {
    BaseContainer const& c = inputs.parameters;
    auto const map = makeEntity<TriplanarMap>();
    TriplanarMap::Data& data = map->data;
    using Axis = TriplanarMap::Axis;
    // Each triple ends with the axis that its side faces, X, Y and Z in turn, and its first two
    // entries span the plane of the texture. The order must match the inputs below, or sides would
    // get each other's textures.
    data.projectedAxes = TriplanarMap::Axes{
        {{{Axis::Z, Axis::Y, Axis::X}}, {{Axis::X, Axis::Z, Axis::Y}}, {{Axis::NegX, Axis::Y, Axis::Z}}}};
    data.inputs = StaticArray<ColorOrMap, 3>{
        {inputs.getSlot(toIds(SideX)), inputs.getSlot(toIds(SideY)), inputs.getSlot(toIds(SideZ))}};
    data.singleInput = bool(c.GetBool(OneForAll, true));
    // The blend is a weight and no colour: converted, a 0.5 could reach the core as another
    // number.
    data.blend = inputs.getSlot(BLEND, ShaderFlag::NoColorConversion);

    // Where the textures lie
    data.size = float(c.GetFloat(Size));
    data.offset = vectorCast<Dir>(c.GetVector(Offset));
    data.rotation = vectorCast<Dir>(c.GetVector(Rotation));
    Int32 const space = c.GetInt32(Space);
    // For the core a reference is world space plus a matrix, so a reference object that is not
    // found leaves plain world space. With any other choice the space keeps its default.
    if (space == WorldSpace || space == ReferenceSpace) data.space = TriplanarMap::Space::World;
    BaseObject* const reference =
        space == ReferenceSpace ? c.GetObjectLink(Reference, inputs.request.document) : nullptr;
    if (reference) data.reference = Converter::toAffineTm(reference->GetMg());
    return C4DUvwAttachingMap::attach(*inputs.request.pool, map);
  }

  // The host has no sides to project on.
  Int32 initializeExternalRender(BaseShader* shader, InitRenderStruct const& init) override {
    mExternalMap = initializeExternalMixBlock(shader, init, toIds(SideX));
    return InitRenderResult::Ok;
  }

  static BaseShader* importShader(EntityHolder<TriplanarMap> const& map, BaseDocument* document,
                                  ImportSettings const& settings) {
    BaseShader* const shader = BaseShader::Alloc(PLUGIN_ID);
    if (!shader) return nullptr;
    TriplanarMap::Data const& data = map->data;

    // One texture for all sides is written once.
    StaticArray<ColorOrMap, 3> const inputs = data.inputs.get();
    // Three plain colours do not count as shared, since their maps are null; each side is then
    // written in full.
    bool const isShared = inputs[0].map && inputs[1].map == inputs[0].map && inputs[2].map == inputs[0].map;
    for (int i = 0; i < 3; ++i) {
      C4DColorMixedMapSlot slot(isShared && i > 0 ? ColorOrMap(inputs[i].color) : inputs[i]);
      importMixedMapSlot(*shader, document, settings, slot, toIds(*SIDES[i]));
    }
    // Linear and scalar, the counterpart of makeMap reading the blend without colour conversion.
    importMixedMapSlot(*shader, document, settings, C4DColorMixedMapSlot(data.blend.get()), BLEND,
                       Flags(MixedMapSlotImportFlag::Linear) | MixedMapSlotImportFlag::Scalar);

    // With a settings.scale of 1 and a document scale of 10 the factor is 0.1, so a size of 1000
    // is stored as 100. Size and offset are lengths and take it; the rotation must not.
    double const scale = settings.scale / getDocumentToMmUnitScale(document);
    BaseContainer& c = *shader->GetDataInstance();
    // Has to be on for a shared map even if the core's own flag is off, since Y and Z were written
    // above without their texture.
    c.SetBool(OneForAll, data.singleInput.get() || isShared);
    c.SetFloat(Size, data.size.get() * scale);
    c.SetVector(Offset, vectorCast<::Vector>(data.offset.get()) * scale);
    c.SetVector(Rotation, vectorCast<::Vector>(data.rotation.get()));
    c.SetInt32(Space, data.space.get() == TriplanarMap::Space::Local ? OwnSpace : WorldSpace);
    return shader;
  }
};

}

template<> void registerNode<ShaderType::Triplanar>() { getPluginRegister().registerNubrixPlugin<TriplanarShader>(); }

}
