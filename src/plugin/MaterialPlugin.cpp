#include "plugin/MaterialPlugin.h"

#include <bit>

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/HostDialogs.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeTypes.h"
#include "cinema/VolumeData.h"
#include "conversion/Converter.h"
#include "kestal/Environment.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialConversion.h"
#include "plugin/MaterialParameters.h"

using namespace CommonMaterial;

Kestal::StaticStack<int, 32> BaseNubrixMaterial::mRegisteredMaterials;

namespace {

constexpr Int32 COUNTER_CONTAINER = 1032100, COUNTER = 1;
constexpr Int32 SMALLEST_EXPONENT = 6, LARGEST_EXPONENT = 14;

BaseContainer* getContainer(GeListNode* node) {
  return node ? static_cast<BaseList2D*>(node)->GetDataInstance() : nullptr;
}

BaseMaterial* toMaterial(C4DAtom* atom) {
  return atom && atom->IsInstanceOf(NodeType::Material) ? static_cast<BaseMaterial*>(atom) : nullptr;
}

}

// --- Registry

bool BaseNubrixMaterial::isNubrixMaterialPluginId(int id) {
  return std::ranges::find(mRegisteredMaterials, id) != mRegisteredMaterials.end();
}
bool BaseNubrixMaterial::isNubrixMaterial(BaseMaterial* material) {
  return material && isNubrixMaterialPluginId(material->GetType());
}
bool BaseNubrixMaterial::isNubrixMaterial(C4DAtom* atom) { return isNubrixMaterial(toMaterial(atom)); }
BaseNubrixMaterial* BaseNubrixMaterial::nubrixMaterialCast(BaseMaterial* material) {
  return isNubrixMaterial(material) ? material->GetNodeData<BaseNubrixMaterial>() : nullptr;
}
BaseNubrixMaterial* BaseNubrixMaterial::nubrixMaterialCast(C4DAtom* atom) {
  return nubrixMaterialCast(toMaterial(atom));
}

// --- What materials may answer otherwise

bool BaseNubrixMaterial::isGlassMaterial() const { return false; }
bool BaseNubrixMaterial::emitsLight() const { return false; }
bool BaseNubrixMaterial::isLinkAllowed(int, BaseList2D&) const { return true; }
void BaseNubrixMaterial::getSubmaterials(Kestal::Nubrix::SubmaterialList&, bool) const {}
int BaseNubrixMaterial::getGlPreviewSize(BaseMaterial*, int, int) const { return 256; }
int BaseNubrixMaterial::getPorts(ContainerWrapper) const { return 1; }
bool BaseNubrixMaterial::getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties&,
                                                   NubrixChannelProperties&) const {
  return true;
}
Kestal::Nubrix::DisplacementMaterialData BaseNubrixMaterial::buildDisplacement(BaseMaterial*,
                                                                               Kestal::Nubrix::MaterialPool*,
                                                                               BaseThread*) const {
  return {};
}

// --- The host's own render shows these materials black and closed

Int32 BaseNubrixMaterial::GetRenderInfo(BaseMaterial*) {
  constexpr Int32 OWN_SHADING = 0x4000000;
  return OWN_SHADING;
}
void BaseNubrixMaterial::CalcSurface(BaseMaterial*, VolumeData* vd) { vd->colour = {}; }
void BaseNubrixMaterial::CalcAlpha(BaseMaterial*, VolumeData* vd) { vd->alpha = {}; }

Bool BaseNubrixMaterial::InitGLImage(BaseMaterial* material, BaseDocument* document, BaseThread* thread,
                                     BaseBitmap* bitmap, Int32 colourSpace, Bool linear) {
  int const result = renderGlPreviewImage(material, document, thread, bitmap, colourSpace, linear);
  return result == 0 || result == 2;
}
Bool BaseNubrixMaterial::HasEditorTransparency(BaseMaterial* material) {
  BaseContainer const* const container = getContainer(material);
  return container && container->GetBool(OpacityOn);
}

// --- Life in the document

Bool BaseNubrixMaterial::Init(GeListNode* node) {
  mIdentity = Kestal::generateUuidAsString();
  mUpdateCounter = 0;
  BaseContainer* const container = getContainer(node);
  if (!container) return true;
  container->SetInt32(TextureExponent, SMALLEST_EXPONENT);
  container->SetFloat(DisplayValue, 3);
  container->SetBool(DisplaySwitch, true);
  constexpr Int32 PREVIEW_DATA = 1011153;
  container->SetData(Preview, GeData::MakeDefault(PREVIEW_DATA));
  for (Int32 const id : RaySwitches) container->SetBool(id, true);
  container->SetInt32(Option, FirstOption);
  return true;
}

Bool BaseNubrixMaterial::Read(GeListNode* node, HyperFile*, Int32) {
  BaseContainer* const container = getContainer(node);
  if (!container) return true;
  if (BaseContainer const* const counters = container->FindContainer(COUNTER_CONTAINER))
    mUpdateCounter = counters->GetInt32(COUNTER, mUpdateCounter);
  if (!container->GetType(TextureSize)) container->SetInt32(TextureSize, container->GetInt32(TextureExponent));
  return true;
}

Bool BaseNubrixMaterial::CopyTo(NodeData* dest, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) {
  if (!dest) return false;
  auto* const copy = static_cast<BaseNubrixMaterial*>(dest);
  copy->mUpdateCounter = mUpdateCounter;
  copy->mIdentity = mIdentity;
  return true;
}

// Previews and renders see by the counter that the material changed.
void BaseNubrixMaterial::storeUpdateCounters(GeListNode* node) {
  BaseContainer* const container = getContainer(node);
  if (!container) return;
  if (!container->FindContainer(COUNTER_CONTAINER)) container->SetContainer(COUNTER_CONTAINER, {});
  container->FindContainer(COUNTER_CONTAINER)->SetInt32(COUNTER, mUpdateCounter);
}

void BaseNubrixMaterial::updateGlPreviewSize(ContainerWrapper const& container, int choice) {
  if (!container) return;
  enum { AsStored = -1, AutomaticSmall = 0, AutomaticLarge = 1 };
  if (choice == AsStored) choice = container->GetInt32(TextureSize);
  Int32 exponent = choice;
  if (choice == AutomaticSmall || choice == AutomaticLarge) {
    constexpr int DEPTH = 4;
    int const largest = 1 << (choice == AutomaticSmall ? 8 : LARGEST_EXPONENT);
    int const size = std::clamp(getGlPreviewSize(getMaterial(), largest, DEPTH), 1, 1 << LARGEST_EXPONENT);
    exponent = std::bit_width(unsigned(size - 1));  // the next power of two
  }
  container->SetInt32(TextureExponent, std::clamp(exponent, SMALLEST_EXPONENT, LARGEST_EXPONENT));
}

// --- Messages

Bool BaseNubrixMaterial::Message(GeListNode* node, Int32 type, void* data) {
  constexpr Int32 PORT_QUERY = 1041199;
  switch (type) {
    case NodeMessage::GeometryChanged:
    case NodeMessage::Changed:
      ++mUpdateCounter;
      storeUpdateCounters(node);
      updateGlPreviewSize(getContainer(node), -1);
      return true;
    case NodeMessage::Command:
      if (node && data) convertMaterial(*this, *getMaterial(), static_cast<DescriptionCommand*>(data)->id[0].id);
      break;
    case NodeMessage::Created:
      if (node && data) {
        ::String const prefix = "Nubrix ", name = getMaterial()->GetName();
        Int64 const length = prefix.GetLength();
        if (name.SubStr(0, length) == prefix) getMaterial()->SetName(name.SubStr(length, name.GetLength() - length));
        Kestal::Nubrix::ensureUniqueMaterialName(*getMaterial(), static_cast<BaseDocument*>(data));
      }
      break;
    case NodeMessage::LinkCheck: {
      auto* const check = static_cast<LinkCheckData*>(data);
      if (!check) return false;
      check->result = isLinkAllowedImpl(getMaterial(), check->id[0].id, static_cast<GeListNode*>(check->element));
      return true;
    }
    case PORT_QUERY:
      if (auto* const ports = static_cast<BaseContainer*>(data)) {
        constexpr Int32 PORT_KINDS[] = {1000, 1001};
        int const kind = getPorts(ports);
        if (kind == 0 || kind == 1) ports->SetId(PORT_KINDS[kind]);
      }
      return true;
    case NodeMessage::MarkMaterials:
      if (data)
        translateSubmaterial(getMaterial(), *static_cast<MarkMaterials*>(data));
      else
        markSubmaterials();
      return true;
  }
  return MaterialData::Message(node, type, data);
}

// --- Parameters

Bool BaseNubrixMaterial::GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  BaseContainer const* const container = getContainer(node);
  if (id[0].id == Preview && container)
    return GetDParameterPreview(*container, &value, flags, Preview, mUpdateCounter, getMaterial());
  return MaterialData::GetDParameter(node, id, value, flags);
}

Bool BaseNubrixMaterial::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  BaseContainer* const container = getContainer(node);
  if (container && (id[0].id == TextureExponent || id[0].id == TextureSize)) {
    Int32 const choice = std::clamp(value.GetInt32(), 0, LARGEST_EXPONENT);
    container->SetInt32(TextureSize, choice);
    updateGlPreviewSize(container, choice);
    flags |= DESCFLAGS_SET::Set;
  }
  if (container && id[0].id == Preview) {
    ++mUpdateCounter;
    storeUpdateCounters(node);
    return SetDParameterPreview(*container, value, flags, Preview);
  }
  return MaterialData::SetDParameter(node, id, value, flags);
}

Bool BaseNubrixMaterial::GetDEnabling(GeListNode* node, DescID const& id, GeData const&, DESCFLAGS_ENABLE,
                                      BaseContainer const*) {
  BaseContainer const* const container = getContainer(node);
  if (!container) return true;
  switch (id[0].id) {
    case DisplayValue:
    case DisplayExclusive:
      return container->GetBool(DisplayOn);
    case DisplaySwitch:
      return container->GetBool(DisplayOn) && !container->GetBool(DisplayExclusive);
  }
  return true;
}

// Groups with a switch are shown while it is on; materials that can be converted offer the ways.
Bool BaseNubrixMaterial::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!node || !description->LoadDescription(node->GetType())) return false;
  BaseContainer const* const container = getContainer(node);
  constexpr Int32 SEPARATES = 0x62706D64, DESCID_DATA = 1000486, FIRST_SEPARATOR = 30000;
  struct Toggled {
    Int32 target;
    bool isHidden;
  };
  Kestal::Stack<Toggled> toggled;
  Kestal::Stack<Int32> separated;
  BaseContainer* entry;
  DescID id, group;
  description->BrowseInit();
  while (description->GetNext(&entry, id, group)) {
    if (entry->GetInt32(DescKey::Gui) != DataType::Switch) continue;
    auto const* const switched = static_cast<DescIDData const*>(entry->FindCustomData(DescKey::Switches, DESCID_DATA));
    if (!switched) continue;
    Int32 const target = switched->id[0].id;
    if (entry->GetBool(SEPARATES)) {
      separated.push_back(target);
      continue;
    }
    bool const isOn = !container || (container->GetBool(id[0].id) && GetDEnabling(node, id, {}, {}, entry));
    toggled.push_back({target, !isOn});
  }
  description->BrowseEnd();

  for (Toggled const& toggle : toggled)
    if (BaseContainer* const target = description->GetParameterI(toggle.target))
      target->SetBool(DESC_HIDE, toggle.isHidden);

  auto const options = getConversionOptions();
  if (options.empty()) {
    if (BaseContainer* const conversions = description->GetParameterI(ConversionGroup))
      conversions->SetBool(DESC_HIDE, true);
  } else if (BaseContainer* const choice = description->GetParameterI(ConversionChoice)) {
    BaseContainer names;
    for (int i = 0; i < options.size(); ++i) {
      ::String name;
      Converter::ConvertString(options[i].name, name);
      names.SetString(i, name);
    }
    choice->SetContainer(DescKey::Choices, names);
  }

  for (int i = 0; i < separated.size(); ++i) {
    BaseContainer line = Description::GetDefaults(DataType::Separator);
    for (Int32 const key : {DescKey::Animate, DescKey::ScaleH, DescKey::OwnLine}) line.SetBool(key, false);
    description->AddParameter(DescID({FIRST_SEPARATOR + i, DataType::Separator, 0}), line, separated[i]);
  }
  flags |= DESCFLAGS_DESC::Loaded;
  return MaterialData::GetDDescription(node, description, flags);
}
