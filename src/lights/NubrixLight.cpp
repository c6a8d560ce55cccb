/*
 * Runs the light object: it keeps the settings in the node's container, works out shape, area and
 * colour from them and builds the host light that stands for it. An edit passes through
 * SetDParameter and then Message, which keeps the two intensities in step. Reads of the colour
 * come through GetDParameter to resolveColorProperty, which first settles what Read left pending
 * from an older file. mInForeignCache links GetVirtualObjects, resolveColorProperty and Execute:
 * while it is set, the object's display colour can tint the light.
 */
#include "lights/NubrixLight.h"

#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/Colour.h"
#include "cinema/Description.h"
#include "cinema/HostDialogs.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/ContainerConverter.h"
#include "gui/ExtendedDescription.h"
#include "kestal/FileUtils.h"
#include "lights/HostLight.h"
#include "lights/LightParameters.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderVP.h"
#include "renderer/tr/AssetHelper.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace LightParameter;

namespace {

constexpr Int32 DISK_LEVEL = 3;
constexpr Int32 GENERATOR_WITH_EXECUTION = 0x8004;
constexpr Int32 EXPRESSION_PRIORITY = 3000;
constexpr Int32 COLOR_COMPONENTS = 1000;  // and the next two: sub-ids of x, y, z
// A change to one of these can alter the surface, so Message recomputes the intensity;
// GetDDescription hides all but Kind.
constexpr Int32 SHAPE_IDS[] = {Kind, FlatShape, SectorShape, SolidShape, Radius, Length, SizeX, SizeY, SizeZ, Opening};
constexpr double CENTIMETRE = 0.01;
constexpr float PI = std::numbers::pi_v<float>;
constexpr double LUMENS_PER_WATT = 683, LUX_PER_UNIT = LUMENS_PER_WATT * double(PI);

constexpr Default DEFAULTS[] = {{Kind, Flat},
                                {FlatShape, Rectangle},
                                {SectorShape, Cap},
                                {SolidShape, Sphere},
                                {Radius, 25.0},
                                {Length, 100.0},
                                {SizeX, 50.0},
                                {SizeY, 50.0},
                                {SizeZ, 50.0},
                                {Opening, DefaultOpening},
                                {Segments, 30},
                                {UseRgb, true},
                                {Color, ::Vector(1, 1, 1)},
                                {Temperature, 4500.0},
                                {Intensity, 50.0},
                                {Unit, 0},
                                {UnitIntensity, 50.0},
                                {VisibleDirectly, true},
                                {VisibleInReflections, true},
                                {VisibleThroughRefractions, true},
                                {VisibleSurface, true},
                                {ShowInViewport, true},
                                {Caustics, true},
                                {EvenSurface, true},
                                {Unsampled, false},
                                {ListMode, 1},
                                {ListWithChildren, true}};

// A bit is set while its switch turns the other over. UseRgb on sets UseTemperature off, which
// sets UseRgb on again; there the bit is found and the chain ends.
enum GuardBit { MirrorsRgb = 1, MirrorsTemperature = 2 };

double* getComponent(::Vector& color, Int32 subId) {
  double* const components[] = {&color.x, &color.y, &color.z};
  Int32 const index = subId - COLOR_COMPONENTS;
  return index >= 0 && index < 3 ? components[index] : nullptr;
}

// What one unit of the renderer's intensity is in the unit that the user chose.
double getUnitFactor(Int32 unit, double area) {
  // Units 1 and 2 grow with the area, in square metres, and are 0 without one, so a caller must
  // check before dividing. Unit 3 is the same for any size. A square of 50 by 50 cm has 0.25
  // square metres, which makes unit 1 about 2145.7 * 0.25 = 536.4.
  switch (unit) {
    case 1:
      return LUX_PER_UNIT * area;
    case 2:
      return LUMENS_PER_WATT * area;
    case 3:
      return LUX_PER_UNIT;
  }
  return 1;
}

bool hasSegments(int shape) { return shape != Rectangle && shape != Cube; }
bool hasDirectionality(int shape) { return shape != Sphere && shape != Cylinder; }

}

// The kind chooses which stored shape is read, so a Solid with SolidShape 22 is a Cylinder
// whatever FlatShape holds. No container or an unknown kind gives Rectangle.
int lightType(ConstContainerWrapper const& container) {
  if (!container) return Rectangle;
  switch (container->GetInt32(Kind)) {
    case Flat:
      return container->GetInt32(FlatShape, Rectangle);
    case Sector:
      return container->GetInt32(SectorShape, Cap);
    case Solid:
      return container->GetInt32(SolidShape, Sphere);
  }
  return Rectangle;
}

Bool NubrixLight::registerPlugin() {
  return NubrixNodePlugin::registerPlugin("onubrixlight", DISK_LEVEL, GENERATOR_WITH_EXECUTION, "light.png");
}

ConstContainerWrapper NubrixLight::getContainer() const {
  auto* const object = static_cast<BaseObject*>(GetNode());
  return object ? object->GetDataInstance() : nullptr;
}

bool NubrixLight::isDirectionalityEnabled(ConstContainerWrapper const& container) {
  return hasDirectionality(lightType(container));
}

// --- Life in the document

Bool NubrixLight::Init(GeListNode* node) {
  mGuardBits = 0;
  mOutlineKey = HashBuilder().value;
  mOutline.clear();
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (!container) return false;

  setDefaults(*container, DEFAULTS);
  mInForeignCache = false;
  return true;
}

void NubrixLight::Free(GeListNode*) { mOutline.clear(); }

Bool NubrixLight::CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS flags, AliasTrans* trans) {
  auto* const copy = static_cast<NubrixLight*>(dest);
  copy->mInForeignCache = mInForeignCache;
  // A copy made before the old colour is settled has to settle it itself, so the pending state
  // goes along.
  if (copy != this) {
    copy->mPendingFileLevel = mPendingFileLevel;
    copy->mPendingLegacyColor = mPendingLegacyColor;
  }
  return ObjectData::CopyTo(dest, source, destNode, flags, trans);
}

// Files before level 2 kept the colour in the parameter only, level 2 only in the object's display colour.
Bool NubrixLight::Read(GeListNode* node, HyperFile* file, Int32 level) {
  Bool const wasRead = ObjectData::Read(node, file, level);
  mPendingFileLevel = level;
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (!container) return false;

  // Files of level 0 get false here instead of the default true that Init gives a new light.
  if (level <= 0) container->SetBool(EvenSurface, false);
  if (level <= 1) {
    auto& object = *static_cast<BaseObject*>(node);
    ObjectColorProperties display;
    object.GetColorProperties(&display);
    display.colour = container->GetVector(Color, {1, 1, 1});
    display.mode = 0;
    object.SetColorProperties(&display);
    // Kept as well, because resolveColorBackwardCompatibility sets the display colour once more,
    // when the document has loaded or when the colour is asked for sooner.
    mPendingLegacyColor = display.colour;
  }
  mIsLevel2 = level == 2;
  return wasRead;
}

// Settles the colour of an older file. From level 1 and below the pending parameter colour goes
// into the display colour; from level 2 the display colour goes into the parameter. Afterwards
// both hold the same colour.
void NubrixLight::resolveColorBackwardCompatibility() {
  if (!mPendingLegacyColor && !mPendingFileLevel) return;
  std::lock_guard const guard(mColorLock);
  auto* const object = static_cast<BaseObject*>(GetNode());
  if (!object) return;
  ObjectColorProperties display;
  object->GetColorProperties(&display);
  if (mPendingLegacyColor) {
    display.colour = *mPendingLegacyColor;
    // With mode 0 resolveColorProperty does not multiply by the display colour.
    display.mode = 0;
    object->SetColorProperties(&display);
    mPendingLegacyColor = {};
  } else if (mPendingFileLevel && *mPendingFileLevel == 2) {
    object->GetDataInstance()->SetVector(Color, display.colour);
    mPendingFileLevel = {};
  }
}

bool NubrixLight::v3LegacyCheck() {
  resolveColorBackwardCompatibility();
  return mIsLevel2;
}

Bool NubrixLight::Message(GeListNode* node, Int32 type, void* data) {
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (type == NodeMessage::PostSet) {
    auto const* const set = static_cast<DescriptionPostSet*>(data);
    if (!container || !set || !set->id) return false;
    Int32 const id = (*set->id)[0].id;
    double const factor = getUnitFactor(container->GetInt32(Unit), getSurfaceArea());
    // The figure in the user's unit is kept and the renderer's follows from it. With unit 1 and 50
    // by 50 cm, 1000 becomes 1000 / 536.4 = 1.86; doubling SizeX doubles the area and halves this
    // to 0.93.
    if (id == UnitIntensity || std::ranges::find(SHAPE_IDS, id) != std::end(SHAPE_IDS)) {
      // An emitter without surface has no such intensity: the renderer's stays.
      if (factor > 0) container->SetFloat(Intensity, container->GetFloat(UnitIntensity, 50) / factor);
      return true;
    }
    // The other way round: the renderer's intensity is kept. Intensity 2 in unit 2 on 0.25 square
    // metres shows as 2 * 683 * 0.25 = 341.5.
    if (id == Intensity || id == Unit) {
      container->SetFloat(UnitIntensity, container->GetFloat(Intensity, 50) * factor);
      return true;
    }
  }
  if (type == NodeMessage::DocumentInfo && data) {
    Int32 const event = static_cast<DocumentInfoData*>(data)->type;
    if (event == DocumentEvent::Loaded || event == DocumentEvent::Merged) resolveColorBackwardCompatibility();
  }
  constexpr int FILES[] = {ProfileFile};
  if (node && AssetHelper(*node).handleMessage(type, data, container, FILES)) return true;
  return ObjectData::Message(node, type, data);
}

// --- Parameters

Bool NubrixLight::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  ConstContainerWrapper const container = getContainer();
  if (!node || !container || !description->LoadDescription(PLUGIN_ID)) return false;
  PanelEntries const entries(*description);
  // All entries of the list but Kind start hidden, so the steps below need to name just what the
  // chosen shape uses: a Cap shows SectorShape, Radius and Opening.
  for (Int32 const id : SHAPE_IDS)
    if (id != Kind) entries.hide(id);
  Int32 const kind = container->GetInt32(Kind);
  entries.show(kind == Solid ? SolidShape : kind == Sector ? SectorShape : FlatShape);

  auto const showAll = [&](std::initializer_list<Int32> ids) {
    for (Int32 const id : ids) entries.show(id);
  };
  switch (lightType(container)) {
    case Rectangle:
      showAll({SizeX, SizeY});
      break;
    case Disc:
    case Sphere:
      showAll({Radius});
      break;
    case Cap:
      showAll({Radius, Opening});
      break;
    case Cube:
      showAll({SizeX, SizeY, SizeZ});
      break;
    case Cylinder:
      showAll({Radius, Length});
      break;
  }
  handleExtendedDescription(description);
  flags |= DESCFLAGS_DESC::Loaded;
  return true;
}

bool NubrixLight::isEnabled(Int32 id, BaseContainer const& c) const {
  int const shape = lightType(c);
  switch (id) {
    case Segments:
      return hasSegments(shape);
    case Directionality:
      return hasDirectionality(shape);
    case TwoSided:
      return c.GetInt32(Kind) == Flat;
    case EvenSurface:
      return (hasDirectionality(shape) && c.GetFloat(Directionality) > 0) ||
             (c.GetBool(UseProfile) && c.GetFilename(ProfileFile).IsSet());
  }
  return true;
}

Bool NubrixLight::GetDParameter(GeListNode*, DescID const& id, GeData& value, DESCFLAGS_GET& flags) {
  // The resolved colour can differ from what the container holds, so it is answered here. For the
  // rest the Got flag stays unset and the host reads the parameter itself.
  if (id[0].id != Color) return true;
  ::Vector color = resolveColorProperty();
  if (id.GetDepth() > 1) {
    double const* const component = getComponent(color, id[1].id);
    value = component ? *component : 0.0;
  } else {
    value = color;
  }
  flags |= DESCFLAGS_GET::Got;
  return true;
}

Bool NubrixLight::SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) {
  auto* const object = static_cast<BaseObject*>(node);
  ContainerWrapper const container(object);
  if (!container) return true;

  // Either the RGB colour or the temperature is on; each switch turns the other over.
  auto const mirror = [&](Int32 other, GuardBit guard) {
    if (mGuardBits & guard) return;
    mGuardBits |= guard;
    object->SetParameter(other, Int32(!value.GetInt32()));
    mGuardBits &= ~guard;
  };
  switch (id[0].id) {
    case Color: {
      ObjectColorProperties display;
      object->GetColorProperties(&display);
      display.colour = value.GetVector();
      if (id.GetDepth() > 1) {
        // A change of one component starts from the resolved colour, so the other two keep the
        // values that the panel shows.
        display.colour = resolveColorProperty();
        if (double* const component = getComponent(display.colour, id[1].id)) *component = value.GetFloat();
      }
      display.mode = 0;
      object->SetColorProperties(&display);
      container->SetVector(Color, display.colour);
      mInForeignCache = false;
      flags |= DESCFLAGS_SET::Set;
      break;
    }
    case UseRgb:
      mirror(UseTemperature, MirrorsRgb);
      break;
    case UseTemperature:
      mirror(UseRgb, MirrorsTemperature);
      break;
    case ProfileFile:
      container->SetFilename(ProfileFile, makeIesPathRelative(value.GetFilename()));
      // The Set flag keeps the host from storing the path as given over the relative one.
      flags |= DESCFLAGS_SET::Set;
      break;
  }
  return true;
}

// Files below the document's folder are stored relative to it; others may be copied there.
Filename NubrixLight::makeIesPathRelative(Filename const& file) const {
  BaseDocument const* const document = GetNode() ? GetNode()->GetDocument() : nullptr;
  // Without a saved document there is no folder to be relative to, so the path stays as given.
  if (!file.IsSet() || !document || !document->GetDocumentPath().IsSet()) return file;
  Io::Path path, folder;
  Converter::convertPath(file, path);
  Converter::convertPath(document->GetDocumentPath(), folder);
  if (!path.isAbsolute()) return file;

  folder = folder.normalized();
  // The closing slash matters: without it D:/scenes/a.ies would count as inside D:/scene.
  String inFolder = folder.genericStr();
  if (!StringView(inFolder).endsWith(L"/")) inFolder << L'/';  // a drive has it already
  bool isInside = StringView(path.normalized().genericStr()).startsWith(inFolder);
  // The user is asked only about a file that exists outside the folder. A refusal or a failed copy
  // leaves the path absolute.
  if (!isInside && Io::fileExists(path) &&
      QuestionDialog(::String("This .ies file is not in the project search path.\n"
                              "Do you want to create a copy at the project location?"))) {
    Io::Path const profiles = folder / Io::Path("ies"), copy = profiles / Io::Path(path.getFileName());
    isInside = (Io::directoryExists(profiles) || Io::createDirs(profiles)) && Io::copyFile(path, copy, true);
    if (isInside)
      path = copy;
    else
      GeOutString("Could not copy the .ies file into the ies asset folder!", 0);
  }
  if (!isInside) return file;
  // For a document in D:/scene, D:/scene/ies/a.ies becomes ies/a.ies.
  Filename relative;
  Converter::convertPath(path.normalized().getRelativeTo(folder), relative);
  return relative;
}

// --- Colour and size

// Copies shone in the display colour of what copies them, clones in white.
static ::Vector getFormerColor(BaseObject const& light) {
  ObjectColorProperties display;
  light.GetColorProperties(&display);
  BaseObject const* maker = light.GetCacheParent();
  // Climbs from the light through the objects whose cache holds it. A Cloner gives white at once;
  // otherwise the climb stops at the first object with a mode other than 0, or at the topmost, and
  // takes its display colour. With no such parent the light's own is used.
  while (maker) {
    if (maker->GetType() == NodeType::Cloner) return {1, 1, 1};
    maker->GetColorProperties(&display);
    maker = display.mode == 0 ? maker->GetCacheParent() : nullptr;
  }
  return display.colour;
}

::Vector NubrixLight::resolveColorProperty() {
  resolveColorBackwardCompatibility();
  auto* const object = static_cast<BaseObject*>(GetNode());
  if (!object) return {1, 1, 1};
  // Set for old documents that relied on it.
  if (BaseVideoPost* const post = RenderVP::find(object->GetDocument());
      post && post->GetDataInstance()->GetBool(RenderParameters::LightsInDisplayColour))
    return getFormerColor(*object);
  ObjectColorProperties display;
  object->GetColorProperties(&display);
  ::Vector const color = object->GetDataInstance()->GetVector(Color, {1, 1, 1});
  // The product goes component by component: (1, 0.5, 0.5) with a display colour of (0.5, 1, 1)
  // gives (0.5, 0.5, 0.5).
  return mInForeignCache && display.mode != 0 ? color * display.colour : color;
}

Rgb NubrixLight::getColor() const {
  ConstContainerWrapper const container = getContainer();
  if (!container) return {1, 1, 1};
  // The temperature wins over the colour parameter, so a tint has no effect then.
  if (container->GetBool(UseTemperature)) return getTemperatureColor(container->GetFloat(Temperature, 4500));
  GeData value;
  // GetParameter leads to GetDParameter and so to the resolved colour; resolveColorProperty is not
  // const and cannot be called directly from here.
  if (!GetNode()->GetParameter(Color, value)) return {1, 1, 1};
  bool const isDisplay = hasDisplayColors(InitRenderStruct(GetNode()->GetDocument()));
  return Converter::toRgb(changeColorSpace(value.GetVector(), isDisplay, false));
}

Rgb NubrixLight::getMultipliedColor() const {
  ConstContainerWrapper const container = getContainer();
  Rgb const color = getColor();
  float const intensity = container ? float(container->GetFloat(Intensity, 1)) : 1;
  return {color.r * intensity, color.g * intensity, color.b * intensity};
}

double NubrixLight::getSurfaceArea() const {
  ConstContainerWrapper const container = getContainer();
  if (!container) return 0;
  // Sizes are taken as centimetres; the area comes out in square metres, as getUnitFactor expects.
  auto const get = [&](Int32 id) { return container->GetFloat(id) * CENTIMETRE; };
  double const r = get(Radius), w = get(SizeX), h = get(SizeY), d = get(SizeZ);
  switch (lightType(container)) {
    case Rectangle:
      return w * h;
    case Disc:
      return PI * r * r;
    case Cap:
      // The part of a sphere within half the opening around the axis: 90 degrees and a radius of
      // 25 cm give 0.0625 * 6.283 * (1 - 0.7071) = 0.115. An opening of 180 degrees gives the half
      // sphere, 2 * PI * r * r.
      return r * r * (2 * PI * (1 - std::cos(float(container->GetFloat(Opening)) / 2)));
    case Sphere:
      return 4 * PI * r * r;
    case Cube:
      return 2 * (w * h + h * d + d * w);
    case Cylinder:
      return 2 * PI * r * get(Length);
  }
  // A shape without a formula counts as one square metre, which keeps the unit factor above 0.
  return 1;
}

void NubrixLight::GetExcludedNodes(ExcludedNodes& nodes, BaseContainer const* other) const {
  ConstContainerWrapper const container = other ? ConstContainerWrapper(other) : getContainer();
  if (container)
    ContainerConverter::toExcludedNodes(nodes, GetNode()->GetDocument(), container, List, ListMode, ListWithChildren);
}

// --- The host light that stands for this one in the viewport and in the host's render

Bool NubrixLight::AddToExecution(BaseObject* object, PriorityList* list) {
  if (list) list->Add(object, EXPRESSION_PRIORITY, {});
  return true;
}

// A generator that colours what it makes hands its colour on once; from then on it is the light's own.
EXECUTIONRESULT NubrixLight::Execute(BaseObject* object, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) {
  if (priority == EXPRESSION_PRIORITY && mInForeignCache) {
    // The colour is worked out before the flag is cleared, so a tint is still in it. Storing it
    // also sets display mode 0, so that the tint is not applied twice.
    object->SetParameter(Color, resolveColorProperty(), DESCFLAGS_SET::Force);
    mInForeignCache = false;
  }
  return EXECUTIONRESULT::Ok;
}

BaseObject* NubrixLight::GetVirtualObjects(BaseObject* object, HierarchyHelp* help) {
  if (!object->NeedsNewCache(help) && !object->IsDirty(Dirty::Data)) return object->GetCache(help);
  // This comes before getColor, whose result depends on the flag. Instances and arrays do not set
  // it, and once it is true the generator is not looked up again.
  if (BaseObject const* const generator = mInForeignCache ? nullptr : object->GetCacheParent())
    mInForeignCache = generator->GetType() != Oinstance && generator->GetType() != Oarray;

  ConstContainerWrapper const container = getContainer();
  if (!container) return nullptr;
  constexpr double DARKEST = 1e-4;
  ::Vector color = Converter::toVector(getColor());
  // A colour shorter than 0.0001 is replaced by a very dark grey, so the host light does not get
  // plain black.
  if (color.GetSquaredLength() < DARKEST * DARKEST) color = {DARKEST, DARKEST, DARKEST};
  BaseObject* const light = allocHostLight(*this, PLUGIN_ID, color, container->GetBool(ShowInViewport));
  if (!light) return nullptr;

  namespace Host = HostLightParameter;
  constexpr Int32 AREA_SIZES[] = {Host::Width, Host::Height, Host::Depth};
  BaseContainer& target = *light->GetDataInstance();
  // A 0 among the sizes leaves that size of the host light alone. Cap has no row here, as it
  // becomes a spot light below.
  constexpr struct {
    Int32 shape, hostShape, sizes[3];
  } AREA_LIGHTS[] = {{Rectangle, 1, {SizeX, SizeY, 0}},
                     {Disc, 0, {Radius, Radius, 0}},
                     {Sphere, 2, {Radius, Radius, Radius}},
                     {Cube, 4, {SizeX, SizeY, SizeZ}},
                     {Cylinder, 3, {Radius, Radius, Length}}};
  int const shape = lightType(container);
  for (auto const& area : AREA_LIGHTS) {
    if (area.shape != shape) continue;
    target.SetInt32(Host::Kind, Host::Area);
    target.SetInt32(Host::AreaShape, area.hostShape);
    for (int i = 0; i < 3; ++i)
      if (area.sizes[i]) target.SetFloat(AREA_SIZES[i], container->GetFloat(area.sizes[i]));
  }
  // Only flat lights have two sides to choose from, and the host's switch has the opposite sense.
  if (shape == Rectangle || shape == Disc) target.SetBool(Host::OneSided, !container->GetBool(TwoSided));
  if (shape == Cap) {
    target.SetInt32(Host::Kind, Host::Spot);
    target.SetFloat(Host::ConeAngle, container->GetFloat(Opening));
  }
  return light;
}

}
