/*
 * Gives material nodes their shared behaviour in the host: first values, reading and copying,
 * message handling, parameter access and the layout of the panel. A change message or an edit of
 * the preview raises a counter, which is stored among the parameters so that it is saved with them
 * and Read finds it again. Read also keeps the level of the stored node until the document event,
 * when links resolve and a derived class can upgrade old data. Writes of parameters pass through
 * SetDParameter, which compares old and new texture links before the base stores anything.
 */
#include "plugin/MaterialPlugin.h"

#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeTypes.h"
#include "cinema/VolumeData.h"
#include "gui/ExtendedDescription.h"
#include "kestal/Environment.h"
#include "materials/nodesystem/PortMessage.h"
#include "plugin/MaterialConversion.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginIds.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"
#include "utils/DocumentUtils.h"
#include "utils/PanelEntries.h"

using namespace CommonMaterial;

// Filled by registerMaterial, which adds an id once; it has room for 32 kinds of material.
Kestal::StaticStack<int, 32> BaseNubrixMaterial::mRegisteredMaterials;

namespace {

// The counter sits in a container of its own inside the parameters, under this same id whatever
// the kind of the material.
constexpr Int32 COUNTER_CONTAINER = Kestal::Nubrix::MaterialType::General, COUNTER = 1;

// The type test comes before the cast, so callers may pass null or an atom of another kind and get
// null.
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
  // The cast to this class holds because registerMaterial enters only ids whose node class derives
  // from it.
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
// Message turns this 1 into the second entry of its PORT_KINDS.
int BaseNubrixMaterial::getPorts(ContainerWrapper) const { return 1; }
void BaseNubrixMaterial::upgradeInDocument(BaseMaterial&, Int32) {}
bool BaseNubrixMaterial::getGlPreviewColorAndAlpha(BaseMaterial*, BaseDocument*, NubrixChannelProperties&,
                                                   NubrixChannelProperties&) const {
  // Success with both channels left as they came: bakeGlPreview then bakes its own starting colour
  // and opacity. False would make it report a failure.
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
  // Results 0 and 2 both count as an image for the host; with another result it gets false.
  return result == 0 || result == 2;
}
Bool BaseNubrixMaterial::HasEditorTransparency(BaseMaterial* material) {
  BaseContainer const* const container = getParameters(material);
  return container && container->GetBool(OpacityOn);
}

// --- Life in the document

Bool BaseNubrixMaterial::Init(GeListNode* node) {
  // A derived class's DEFAULTS are already in the container when this runs, so a value set below
  // wins over a default with the same id.
  mIdentity = Kestal::generateUuidAsString();
  mUpdateCounter = 0;
  BaseContainer* const container = getParameters(node);
  if (!container) return true;
  // Exponent 6 means 64 pixels. It holds until the next change message or choice of size lets
  // updateGlPreviewSize work it out.
  container->SetInt32(TextureExponent, SmallestExponent);
  container->SetFloat(PreviewSize, 3);
  container->SetBool(PreviewSwitch, true);
  container->SetData(Preview, GeData::MakeDefault(Kestal::Nubrix::CustomType::MaterialPreview));
  for (Int32 const id : {VisibleToCamera, VisibleInReflections, VisibleInRefractions, VisibleToOtherRays,
                         VisibleInAlpha, RenderElementsShowBehind})
    container->SetBool(id, true);
  container->SetInt32(RenderElementsShow, Behind);
  return true;
}

Bool BaseNubrixMaterial::Read(GeListNode* node, HyperFile*, Int32 level) {
  // Only noted here, because links need not resolve yet; documentEvent uses it up.
  mStoredLevel = level;
  BaseContainer* const container = getParameters(node);
  if (!container) return true;
  // A file without the counter leaves the present value as it is.
  if (BaseContainer const* const counters = container->FindContainer(COUNTER_CONTAINER))
    mUpdateCounter = counters->GetInt32(COUNTER, mUpdateCounter);
  constexpr Int32 ABSENT = -1;  // in files from before this parameter
  // The choice is clamped to 0 or more when set, so -1 can only mean that it is missing. The old
  // exponent then becomes the choice: 9 stays a fixed 512 pixels, also after later updates.
  if (container->GetInt32(ViewportTexture, ABSENT) == ABSENT)
    container->SetInt32(ViewportTexture, container->GetInt32(TextureExponent));
  return true;
}

// The copy takes over identity and counter in place of its own, so it carries the same marks as
// its source. The cast needs a destination of this class.
Bool BaseNubrixMaterial::CopyTo(NodeData* dest, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) {
  if (!dest) return false;
  auto* const copy = static_cast<BaseNubrixMaterial*>(dest);
  copy->mUpdateCounter = mUpdateCounter;
  copy->mIdentity = mIdentity;
  return true;
}

// Previews and renders see by the counter that the material changed.
void BaseNubrixMaterial::storeUpdateCounters(GeListNode* node) {
  BaseContainer* const container = getParameters(node);
  if (!container) return;
  // Looked up anew after it is made, so that the number goes into the container the parameters
  // hold and not into the temporary.
  if (!container->FindContainer(COUNTER_CONTAINER)) container->SetContainer(COUNTER_CONTAINER, {});
  container->FindContainer(COUNTER_CONTAINER)->SetInt32(COUNTER, mUpdateCounter);
}

void BaseNubrixMaterial::documentEvent(GeListNode* node, Int32 event) {
  // The level is set only by Read, so a newly made material, or one already upgraded, stops here
  // when another document is merged.
  if (!mStoredLevel || (event != DocumentEvent::Loaded && event != DocumentEvent::Merged)) return;
  Int32 const level = *mStoredLevel;
  // Cleared before the upgrade, so that an event sent during it cannot start a second one.
  mStoredLevel.reset();
  upgradeInDocument(*static_cast<BaseMaterial*>(node), level);
}

// --- Messages

Bool BaseNubrixMaterial::Message(GeListNode* node, Int32 type, void* data) {
  switch (type) {
    case NodeMessage::GeometryChanged:
    case NodeMessage::Changed:
      // The order matters: the raised counter is stored first, then -1 has the texture size worked
      // out again from the stored choice. Both helpers accept a missing container, so a null node
      // does no harm here.
      ++mUpdateCounter;
      storeUpdateCounters(node);
      updateGlPreviewSize(getParameters(node), -1);
      return true;
    case NodeMessage::DocumentInfo:
      if (node && data) documentEvent(node, static_cast<DocumentInfoData*>(data)->type);
      break;
    case NodeMessage::CheckUpdate:
      // Ends the wait for a replacement that processLinkChange began when a texture was removed.
      // The next texture put into the empty slot sets its number again.
      for (TexturedNumber const& number : getTexturedNumbers())
        if (data && static_cast<DescriptionCheck*>(data)->id[0].id == number.texture) mTextureRemoved = false;
      break;
    case NodeMessage::Command:
      if (node && data) convertMaterial(*this, *getMaterial(), static_cast<DescriptionCommand*>(data)->id[0].id);
      break;
    case NodeMessage::Created:
      if (node && data) {
        ::String const prefix = "Nubrix ", name = getMaterial()->GetName();
        // A name of 12 characters that starts with the prefix of 7 keeps its last 5. The name is
        // made unique afterwards, since the shortened one may clash with another in the document.
        Int64 const length = prefix.GetLength();
        if (name.SubStr(0, length) == prefix) getMaterial()->SetName(name.SubStr(length, name.GetLength() - length));
        Kestal::Nubrix::ensureUniqueMaterialName(*getMaterial(), static_cast<BaseDocument*>(data));
      }
      break;
    case NodeMessage::LinkCheck: {
      auto* const check = static_cast<LinkCheckData*>(data);
      if (!check) return false;
      // The verdict travels in the result field; the returned true only says that the message was
      // answered.
      check->result = isLinkAllowedImpl(getMaterial(), check->id[0].id, static_cast<GeListNode*>(check->element));
      return true;
    }
    case NodeMessage::PreviewPrepare:
      return !data || preparePreviewDocument(*static_cast<MatPreviewPrepareScene*>(data));
    case NodeMessage::PreviewParameter:
      if (data) *static_cast<Int32*>(data) = Preview;
      return data != nullptr;
    case NodeMessage::PreviewObject:
      return data && renderPreviewInfo(*static_cast<MatPreviewObjectInfo*>(data));
    case NodeMessage::PreviewImage:
      return node && data && renderPreview(*getMaterial(), *static_cast<MatPreviewGenerateImage*>(data));
    case Kestal::Nubrix::NodeSystem::PORTS_MESSAGE:
      if (auto* const ports = static_cast<BaseContainer*>(data)) {
        constexpr Int32 PORT_KINDS[] = {1000, 1001};
        int const kind = getPorts(ports);
        // A kind other than 0 or 1 leaves the container's id as it was, which also keeps the index
        // inside the table.
        if (kind == 0 || kind == 1) ports->SetId(PORT_KINDS[kind]);
      }
      return true;
    case NodeMessage::MarkMaterials:
      // With data, links to the old material are moved to its replacement. Without data this is a
      // step of the circle search that isLinkAllowedImpl starts.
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
  BaseContainer const* const container = getParameters(node);
  // The preview value is put together on request from the settings and the count of changes, not
  // simply read from the container.
  if (id[0].id == Preview && container)
    return GetDParameterPreview(*container, &value, flags, Preview, getShownChanges(), getMaterial());
  return MaterialData::GetDParameter(node, id, value, flags);
}

Bool BaseNubrixMaterial::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  BaseContainer* const container = getParameters(node);
  // Writing either id counts as the user's choice; the exponent for the host is derived from it. A
  // choice of 20 is stored as 14, while 3 is stored as 3 but gives exponent 6. The Set flag marks
  // the value as stored, so that the raw number does not replace the derived one.
  if (container && (id[0].id == TextureExponent || id[0].id == ViewportTexture)) {
    Int32 const choice = std::clamp(value.GetInt32(), 0, LargestExponent);
    container->SetInt32(ViewportTexture, choice);
    updateGlPreviewSize(container, choice);
    flags |= DESCFLAGS_SET::Set;
  }
  if (container && id[0].id == Preview) {
    ++mUpdateCounter;
    storeUpdateCounters(node);
    return SetDParameterPreview(*container, value, flags, Preview);
  }
  // Must run before the base call below, because it compares the link still in the container with
  // the new one.
  for (TexturedNumber const& number : getTexturedNumbers())
    if (id[0].id == number.texture) processLinkChange(node, value, number);
  return MaterialData::SetDParameter(node, id, value, flags);
}

// Own preview settings unlock size and scene rendering; the switch also needs scene rendering to
// be off. hideSwitchedGroups asks here too.
bool BaseNubrixMaterial::isEnabled(Int32 id, BaseContainer const& c) const {
  switch (id) {
    case PreviewSize:
    case RenderAsScene:
      return c.GetBool(OwnPreviewSettings);
    case PreviewSwitch:
      return c.GetBool(OwnPreviewSettings) && !c.GetBool(RenderAsScene);
  }
  return true;
}

// --- Description

namespace {

void listConversions(Description& description, Kestal::Stack<BaseNubrixMaterial::ConversionOption> const& options) {
  Kestal::Nubrix::PanelEntries const entries(description);
  if (options.empty()) return entries.hide(ConversionGroup);
  BaseContainer names;
  for (int i = 0; i < options.size(); ++i) {
    ::String name;
    Converter::ConvertString(options[i].name, name);
    // The index is the value of the choice, so a new order of the options changes what a stored
    // choice means.
    names.SetString(i, name);
  }
  entries.setChoices(ConversionChoice, names);
}

void addSeparators(Description& description, Kestal::Stack<Int32> const& groups) {
  constexpr Int32 FIRST = 30000;
  for (int i = 0; i < groups.size(); ++i) {
    BaseContainer line = Description::GetDefaults(DataType::Separator);
    for (Int32 const key : {DescKey::Animate, DescKey::ScaleH, DescKey::OwnLine}) line.SetBool(key, false);
    // Three groups get the ids 30000 to 30002; a material's own parameters must stay clear of this
    // range.
    description.AddParameter(DescID({FIRST + i, DataType::Separator, 0}), line, groups[i]);
  }
}

}

Bool BaseNubrixMaterial::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  if (!node || !description->LoadDescription(node->GetType())) return false;
  // Needs the loaded description, as do the steps after it. The groups it answers get their
  // separators last.
  Kestal::Stack<Int32> const separated = hideSwitchedGroups(node, *description);
  listConversions(*description, getConversionOptions());
  addSeparators(*description, separated);
  Kestal::Nubrix::handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return MaterialData::GetDDescription(node, description, flags);
}

// A group with a switch is shown while that is on. Answers the groups whose switch only sets them apart.
Kestal::Stack<Int32> BaseNubrixMaterial::hideSwitchedGroups(GeListNode* node, Description& description) {
  constexpr Int32 SEPARATES = 0x62706D64;
  Kestal::Stack<Int32> separated;
  BaseContainer const* const container = getParameters(node);
  Kestal::Nubrix::PanelEntries const entries(description);
  for (auto const& [id, group, entry] : entries.getSwitches()) {
    // Without parameters the group is shown. Otherwise its switch must be on and also enabled: one
    // that is on but disabled by isEnabled still hides its group.
    if (entry->GetBool(SEPARATES))
      separated.push_back(group);
    else
      entries.show(group, !container || (container->GetBool(id) && isEnabled(id, *container)));
  }
  return separated;
}
