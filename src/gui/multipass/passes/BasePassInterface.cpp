/*
 * Holds the catalogue of render passes as a constant table, along with the behaviour that pass
 * families inherit or override. Each row ties a type to its core element, category, name and
 * switches, and to a static interface object. Once initialize has indexed the rows by type,
 * getPassInfo leads from the number stored in a node to its row, and from there to the interface.
 * When a render starts, buildPass turns a node into data for the core, with fillSharedPassValues
 * doing the part common to all kinds.
 */
#include "gui/multipass/passes/BasePassInterface.h"

#include <array>

#include "gui/multipass/passes/PassFamilies.h"
#include "plugin/PluginIds.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix::Multipass {

namespace {

using Category = RenderPassCategory;
using Element = RenderElementType;
using Type = RenderPassType;

// One object for each pair of type and family, initialized at compile time. The table can
// therefore hold its address as a constant, with no dependence on the order of start-up.
template<Type type, class Family> constinit Family INTERFACE{type};

// Types that share a family still get separate objects: Direct and Indirect both use
// ComponentsPassInterface, but getType returns 1 for one and 3 for the other.
template<Type type, class Family = BasePassInterface>
constexpr BasePassInfo row(Category category, Element element, char const* name, Flags<PassFlag> flags = {}) {
  return {type, element, category, name, flags, &INTERFACE<type, Family>};
}

constexpr PassFlag DENOISE = PassFlag::Denoise, MAIN_VALUE = PassFlag::MainValue;

// The order of the rows is that of the list and is independent of the type numbers. The numbers
// must be unique and run without a gap from 0 to the number of rows less one, now 0 to 33 for 34
// rows, because the index by type has just as many places.
constexpr BasePassInfo PASSES[] = {
    row<Type::Beauty>(Category::Other, Element::Beauty, "Beauty", PassFlag::BuiltIn),

    row<Type::Direct, ComponentsPassInterface>(Category::Basic, Element::Components, "Direct", DENOISE),
    row<Type::Emission, ComponentsPassInterface>(Category::Basic, Element::Components, "Emission"),
    row<Type::Indirect, ComponentsPassInterface>(Category::Basic, Element::Components, "Indirect", DENOISE),
    row<Type::Reflect, ComponentsPassInterface>(Category::Basic, Element::Components, "Reflect", DENOISE),
    row<Type::Refract, ComponentsPassInterface>(Category::Basic, Element::Components, "Refract", DENOISE),
    row<Type::Translucency, ComponentsPassInterface>(Category::Basic, Element::Components, "Translucency", DENOISE),
    row<Type::Volumetrics, ComponentsPassInterface>(Category::Basic, Element::Components, "Volumetrics", DENOISE),

    row<Type::NormalsDiscrepancy>(Category::Geometry, Element::NormalsDiscrepancy, "NormalsDiscrepancy"),
    row<Type::NormalsDotProduct>(Category::Geometry, Element::NormalsDotProduct, "NormalsDotProduct"),
    row<Type::NormalsGeometry, NormalPassInterface>(Category::Geometry, Element::Normals, "NormalsGeometry"),
    row<Type::NormalsShading, NormalPassInterface>(Category::Geometry, Element::Normals, "NormalsShading"),
    row<Type::PrimitiveCoords>(Category::Geometry, Element::PrimitiveCoords, "PrimitiveCoords"),
    row<Type::UvwCoords, UvwPassInterface>(Category::Geometry, Element::UvwCoords, "UvwCoords"),
    row<Type::Velocity, VelocityPassInterface>(Category::Geometry, Element::Velocity, "Velocity"),
    row<Type::WorldPosition>(Category::Geometry, Element::WorldPosition, "WorldPosition"),
    row<Type::ZDepth, DepthPassInterface>(Category::Geometry, Element::ZDepth, "ZDepth", MAIN_VALUE),

    row<Type::SamplingFocus, SamplingFocusInterface>(Category::Info, Element::SamplingFocus, "SamplingFocus"),
    row<Type::RenderStamp>(Category::Info, Element::RenderStamp, "RenderStamp"),

    row<Type::Id, IdPassInterface>(Category::Mask, Element::Id, "ID", MAIN_VALUE),
    row<Type::Mask, MaskPassInterface>(Category::Mask, Element::Map, "Mask", MAIN_VALUE),
    row<Type::WireColor, WireColorPassInterface>(Category::Mask, Element::Map, "WireColor", MAIN_VALUE),

    row<Type::Albedo>(Category::Shading, Element::Albedo, "Albedo"),
    row<Type::Alpha>(Category::Shading, Element::Alpha, "Alpha"),
    row<Type::BloomGlare>(Category::Shading, Element::BloomGlare, "BloomGlare"),
    row<Type::Components, ComponentsPassInterface>(Category::Shading, Element::Components, "Components", DENOISE),
    row<Type::VirtualBeauty, VirtualBeautyPassInterface>(Category::Shading, Element::Beauty, "VirtualBeauty"),
    row<Type::RawComponent, RawComponentsPassInterface>(Category::Shading, Element::RawComponent, "RawComponent",
                                                        DENOISE),
    row<Type::Shadows>(Category::Shading, Element::Shadows, "Shadows", DENOISE),
    row<Type::SourceColor, SourceColorPassInterface>(Category::Shading, Element::SourceColor, "SourceColor", DENOISE),
    row<Type::Caustics, CausticsPassInterface>(Category::Shading, Element::Caustics, "Caustics", DENOISE),

    row<Type::LightMix, LightMixPassInterface>(Category::LightMix, Element::LightMix, "LightMix"),
    row<Type::LightSelect, LightSelectPassInterface>(Category::LightMix, Element::LightSelect, "LightSelect", DENOISE),

    row<Type::Texmap, TexmapPassInterface>(Category::Other, Element::Map, "Texmap", Flags(DENOISE) | MAIN_VALUE),
};
// These two stay outside the table: -1 and 999 do not fit its index, and getAllPasses must not
// list them.
constexpr BasePassInfo INVALID = row<Type::Invalid>(Category::Other, Element::Beauty, "Invalid");
constexpr BasePassInfo FOLDER = row<Type::Folder>(Category::Other, Element::Beauty, "Folder");

std::array<BasePassInfo const*, std::size(PASSES)> gPassOfType{};

// What the user calls the pass, or else its kind.
::String getName(GeListNode const* node, BasePassInfo const& info) {
  ::String const name = node ? static_cast<BaseList2D const*>(node)->GetName() : ::String();
  return name.IsEmpty() ? ::String(info.name) : name;
}

// In the order of RenderPassCategory from Basic = 0, which serves as the index.
constexpr char const* CATEGORY_NAMES[] = {"Basic", "Geometry", "Info", "Mask", "Shading", "LightMix", "Other"};

}

void BasePassInterface::initialize() {
  for (BasePassInfo const& pass : PASSES) gPassOfType[size_t(pass.type)] = &pass;
}

ArrayView<BasePassInfo const> BasePassInterface::getAllPasses() { return PASSES; }

BasePassInfo const& BasePassInterface::getPassInfo(RenderPassType type) {
  // Asked before the range check, since 999 lies beyond the table and would come out as invalid.
  if (type == Type::Folder) return FOLDER;
  // As an unsigned number -1 becomes 4294967295, so a single comparison turns away negative types
  // as well as those that are too large. The entries are null until initialize has run.
  return uint32_t(type) < std::size(PASSES) ? *gPassOfType[size_t(type)] : INVALID;
}

::String BasePassInterface::getPassCategoryName(RenderPassCategory category) {
  return uint32_t(category) < std::size(CATEGORY_NAMES) ? CATEGORY_NAMES[size_t(category)] : "Invalid";
}

PassNode BasePassInterface::createPassNode(RenderPassType type) {
  PassNode node(BaseObject::Alloc(HiddenType::Pass));
  // The caller gets the null and has to check for it.
  if (!node) return node;
  node->SetName(getPassInfo(type).name);
  // Set as a parameter, so it takes the node's own path for parameters and not a direct write to
  // the container.
  node->SetParameter(DescID(PassParameter::Type), GeData(Int32(type)));
  return node;
}

void BasePassInterface::fillSharedPassValues(GeListNode const* node, RenderElementData& element) {
  ConstContainerWrapper const c = getParameters(node);
  // No parameters and no stored type both lead to the invalid row, whose element is Beauty.
  BasePassInfo const& info = getPassInfo(c ? RenderPassType(c->GetInt32(PassParameter::Type, -1)) : Type::Invalid);
  if (c) {
    // Without the filter for a folder, all that it holds goes without.
    bool isFiltered = true;
    // Starts at the pass itself and goes up through all folders. A pass with the filter on, inside
    // a folder with it off, ends up without; a parent that has no such value counts as on.
    for (GeListNode const* each = node; each; each = each->GetUp())
      if (ConstContainerWrapper const own = getParameters(each))
        isFiltered &= bool(own->GetBool(PassParameter::Filter, true));
    element.filter = isFiltered;
    // Only for kinds that have the switch. A node that changed its kind may still hold a value
    // from before, which must not reach the core.
    if (info.flags.has(PassFlag::Denoise)) element.switchA = c->GetBool(PassParameter::Denoise);
    if (info.flags.has(PassFlag::MainValue)) element.switchD = c->GetBool(PassParameter::MainValue);
  }
  element.elementType = info.elementType;
  element.name = Converter::convertString(getName(node, info));

  // What blooms belongs to the tone-mapped picture.
  if (info.type == Type::BloomGlare) element.switchB = element.switchC = true;
}

ConstContainerWrapper BasePassInterface::getParameters(GeListNode const* node) {
  // The host gives a node's parameters only where it may be changed.
  return node ? static_cast<BaseList2D*>(const_cast<GeListNode*>(node))->GetDataInstance() : nullptr;
}

BasePassInterface::DescriptionResource BasePassInterface::getDescription() const { return {1033778, "multipass_base"}; }

// Overrides call this first and then add their own values, so that the filter is on by default for
// them too.
void BasePassInterface::loadDefaults(ContainerWrapper c) const { c->SetBool(PassParameter::Filter, true); }

RenderElementData BasePassInterface::buildShared(GeListNode const* node) {
  RenderElementData element;
  fillSharedPassValues(node, element);
  return element;
}

Optional<RenderElementData> BasePassInterface::buildPass(GeListNode const* node, PassInitializationData const&) const {
  return buildShared(node);
}

FrameChannelCopier BasePassInterface::createCopier(GeListNode const* node) const {
  constexpr int POST_EFFECT_BUFFER = 111;
  // Without a node the copier bears the name from the catalogue.
  return FrameChannelCopier(getName(node, getPassInfo(getType())), POST_EFFECT_BUFFER, hasAlpha());
}

}
