/*
 * Holds a volume's settings and keeps them in step with the grids in its files.
 * getLoadedGridsAndUpdate starts the loading, waits for it if asked, and has chooseGrids write a
 * grid for each role into the container once files have been read. The panel shows these grids as
 * lists, and a choice is stored both as a place and as a name, so that it survives a change of
 * files. Changes that the views show mark mFrameCache as invalid. registerPlugin has to run first,
 * because it sets up the loaders and the scheduler that background jobs use.
 */
#include "exchange/volumegrid/VolumeGridObject.h"

#include <algorithm>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/Description.h"
#include "cinema/MainLoop.h"
#include "cinema/NetRender.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/SplineConverter.h"
#include "dialogs/WebAddresses.h"
#include "exchange/ViewportDisplay.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "gui/ExtendedDescription.h"
#include "gui/HsvGradientGui.h"
#include "kestal/Environment.h"
#include "kestal/MainThread.h"
#include "kestal/Str.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"
#include "utils/Defaults.h"
#include "utils/DocumentUtils.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

using namespace VolumeGridParameter;

// Shared by all volumes, from registerPlugin to unregisterPlugin. fitScale borrows its scheduler,
// so it needs this to be set.
AutoPtr<WeakFutureCache<VolumePointCloudKey, VolumeGridObject::PointCloudData>> VolumeGridObject::mPointCloudLoader;

namespace {

using GridRole = VolumeGridObject::GridRole;

constexpr Int32 DISK_LEVEL = 1, GENERATOR = 0x4004;  // whose cache is a polygon object
constexpr ::Vector WHITE{1, 1, 1}, GREY{0.5, 0.5, 0.5}, YELLOW{1, 1, 0}, RED{1, 0, 0};

// Init writes these into the container. Emission and absorption start switched on and scattering
// off; chooseGrids may swap emission for scattering once it knows the grids. Grids have no default
// here, since their names come from the files.
constexpr Default DEFAULTS[] = {{Animate, true},
                                {AnimationMode, 0},
                                {AnimationOffset, 0.0},
                                {AnimationSpeed, 1.0},
                                {Preview, Box},
                                {PointDensity, 0.25},
                                {Interpolation, 1},
                                {StepScale, 1.0},
                                {MotionBlur, Simple},
                                {VelocityScale, 1.0},

                                {Emission, true},
                                {EmissionTint, WHITE},
                                {UseEmissionTint, true},
                                {EmissionMapping, 0},
                                {EmissionMultiplier, 1.0},
                                {EmissionTemperature, 3600.0},
                                {EmissionScale, 1.0},

                                {Absorption, true},
                                {AbsorptionTint, WHITE},
                                {UseAbsorptionTint, true},
                                {AbsorptionMultiplier, 1.0},
                                {AbsorptionScale, 1.0},

                                {Scattering, false},
                                {ScatteringTint, WHITE},
                                {UseScatteringTint, true},
                                {ScatteringMultiplier, 1.0},
                                {MeanCosine, 0.0},
                                {MultipleScattering, true},
                                {ScatteringScale, 1.0}};

// Where a role's grid is chosen: its place in the list, and its name, which holds.
struct GridParameters {
  GridRole role;
  Int32 index, name;
};
// getCurrentGridIndex and setCurrentGridByIndex pick rows with int(role), so the order has to be
// that of GridRole, as in the ROLES table of VolumeGridMedium.cpp.
constexpr GridParameters GRIDS[] = {{GridRole::Scattering, ScatteringGrid, ScatteringGridName},
                                    {GridRole::Absorption, AbsorptionGrid, AbsorptionGridName},
                                    {GridRole::Emission, EmissionGrid, EmissionGridName},
                                    {GridRole::Velocity, VelocityGrid, VelocityGridName}};

// Null tells the callers that the entry is not a grid list. The ids of the names are not searched,
// so they give null as well.
GridParameters const* findGridParameters(Int32 indexId) {
  auto const found = std::ranges::find(GRIDS, indexId, &GridParameters::index);
  return found == std::end(GRIDS) ? nullptr : &*found;
}

// Where a name occurs twice the first one wins, which is why getCurrentGridIndex tries the stored
// place before it searches.
Optional<int> findExactly(String const& name, Stack<VolumeGridMediumParams::SelectedGrid> const& choices) {
  for (int i = 0; i < choices.size(); ++i)
    if (choices[i].name == name) return i;
  return {};
}

GeData getSimpleGradient(::Vector const& first, ::Vector const& last) {
  Gradient gradient;
  gradient.InsertKnot({.colour = first, .position = 0});
  gradient.InsertKnot({.colour = last, .position = 1});
  return GeData(CustomType::Gradient, gradient);
}

// An item's position becomes the number that the entry stores. Callers count on this when they use
// a stored number as an index.
void setItemsInDropdownList(Stack<String> const& items, Int32 id, Description& description) {
  BaseContainer labels;
  for (int i = 0; i < items.size(); ++i) {
    ::String label;
    Converter::ConvertString(items[i], label);
    labels.SetString(i, label);
  }
  PanelEntries(description).setChoices(id, labels);
}

// After these the viewport has something else to show.
constexpr bool isShownInViews(Int32 id) {
  // Works with ranges of ids and so leans on their order: a new entry between a role's switch and
  // its scale counts as shown in the views, one behind the scale does not.
  return (id >= Animate && id <= UseNearestFile) || id == Preview || id == PointDensity || id == FlipYz ||
         (id >= Emission && id <= EmissionScale) || (id >= Absorption && id <= AbsorptionScale) ||
         (id >= Scattering && id <= ScatteringScale);
}

}

// --- Registration

Bool VolumeGridObject::registerPlugin() {
  LoadedSequence::startup();
  mPointCloudLoader = makeAutoPtr<WeakFutureCache<VolumePointCloudKey, PointCloudData>>(TaskPriority::Normal);
  return NubrixNodePlugin::registerPlugin("onubrixvolumegrid", DISK_LEVEL, GENERATOR, "volume.png");
}

void VolumeGridObject::unregisterPlugin() {
  // In the reverse order of registerPlugin.
  mPointCloudLoader = nullptr;
  LoadedSequence::shutdown();
}

// --- Life in the document

Bool VolumeGridObject::Init(GeListNode* node) {
  // Read a corner's number as three bits, one for each axis. The four corners of a side share one
  // bit: 1, 5, 7 and 3 all have the lowest one set, 0, 2, 6 and 4 have it clear. The cube's eight
  // points must be placed by the same numbering.
  constexpr PolygonCorners SIDES[] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {1, 5, 7, 3},
                                      {0, 2, 6, 4}, {0, 4, 5, 1}, {2, 3, 7, 6}};
  ContainerWrapper const container(static_cast<BaseList2D*>(node));
  if (!container) return false;
  setDefaults(*container, DEFAULTS);
  // If there is no default spline the curves stay unset and the object is still created.
  if (Expected<GeData> const line = getDefaultSpline())
    for (Int32 const id : {EmissionCurve, AbsorptionCurve, ScatteringCurve}) container->SetData(id, *line);
  container->SetData(EmissionGradient, getSimpleGradient(YELLOW, RED));
  // The same colour at both ends makes an even gradient.
  for (Int32 const id : {AbsorptionGradient, ScatteringGradient}) container->SetData(id, getSimpleGradient(GREY, GREY));

  mCube.reset(PolygonObject::Alloc(8, Int32(std::size(SIDES))));
  mDisplayTag = ViewportDisplay::makeWireTag();
  // Has to come before the polygons are copied, which writes into the cube. Returning false
  // refuses the node.
  if (!mCube || !mDisplayTag) return false;
  std::ranges::copy(SIDES, mCube->EditPolygons());
  setBBoxSize({});
  // No names are stored yet, so the first files that are read get the default grids.
  mGridSelection = GridSelection::ChooseAfresh;
  return true;
}

Bool VolumeGridObject::Message(GeListNode* node, Int32 type, void* data) {
  // Messages about assets are finished here and reach neither the buttons below nor the base
  // class.
  if (handleAssetMessage(*node, type, data)) return true;
  Int32 id = 0;
  // A pressed button arrives as Command, a changed value as PostSet. Both end up as one id, and 0
  // means that the message was about something else.
  if (type == NodeMessage::Command && data) id = static_cast<DescriptionCommand*>(data)->id[0].id;
  if (type == NodeMessage::PostSet && data) id = (*static_cast<DescriptionPostSet*>(data)->id)[0].id;
  if (id) {
    switch (id) {
      case ChooseFiles:
        openFileDialogAndLoadFiles();
        break;
      case Reload:
        forceReloadData();
        break;
      case Help:
        openInBrowser(String(WebAddress::Product) + L"/link/ONUBRIXVOLUMEGRID");
        break;
      case AutoEmissionScale:
        fitScale(GridRole::Emission);
        break;
      case AutoAbsorptionScale:
        fitScale(GridRole::Absorption);
        break;
      case AutoScatteringScale:
        fitScale(GridRole::Scattering);
        break;
    }
    // Runs after the value has been stored, so views that rebuild see the new one. The base class
    // still gets the message.
    if (isShownInViews(id)) mFrameCache.isInvalid = true;
  }
  return ObjectData::Message(node, type, data);
}

// --- Grids

std::vector<int> VolumeGridObject::getFetchedFrames() const {
  NetRenderService* const service = GetGlobalNetRenderService();
  // Narrowing the load to some frames is meant for net rendering; elsewhere the list stays empty.
  if (!service || !service->GetActive()) return {};
  BaseDocument* const document = getObject()->GetDocument();
  SampleInterpolation const shown = getSampleInterpolationWithPaths(document).value.get();
  if (!shown.isValid()) return {};
  // Where one file is shown without a second, its frame is listed twice: 12 gives 12 and 12. The
  // files that pass while the shutter is open are added below, as motion blur needs them too.
  std::vector<int> frames{shown.firstSample(), shown.secondSample().value_or(shown.firstSample())};
  for (PassingFile const& passing : findPassingFiles(document, getShutter(document)))
    frames.push_back(passing.file.frame);
  return frames;
}

bool VolumeGridObject::hasChosenGrids(OpenVdbGridSet const& grids) const {
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  // Velocity may be left without a name, as many volumes have none. For the other roles an empty
  // name has to be among the choices like any other, so an object without stored names usually
  // fails here.
  return std::ranges::all_of(GRIDS, [&](GridParameters const& grid) {
    Stack<SelectedGrid> const& choices = grids.getGridNames(grid.role);
    String const name = Converter::convertString(parameters.GetString(grid.name));
    return (grid.role == GridRole::Velocity && name.empty()) || findExactly(name, choices);
  });
}

// A frame's own files may lack a grid that others have: then all are needed to know it.
OpenVdbGridSet const* VolumeGridObject::getLoadedGridsAndUpdate(bool wait) {
  // Without waiting, the result may be null while the files are still being read, and callers have
  // to be ready for that.
  mSequence.load(getDocumentPath(), getFetchedFrames());
  if (wait) mSequence.wait();
  OpenVdbGridSet const* grids = mSequence.tryGetGrid();
  // A partial set that lacks a stored name proves nothing about the other files. Choosing from it
  // could replace a good choice, so the whole sequence is loaded first.
  if (grids && grids->isPartial() && !hasChosenGrids(*grids)) {
    mSequence.load(getDocumentPath());
    if (wait) mSequence.wait();
    grids = mSequence.tryGetGrid();
  }
  // chooseGrids sets the selection to Current, so this happens once after new files and not at
  // each call. Files that could not be read leave the stored choices alone.
  if (grids && grids->wasRead() && mGridSelection != GridSelection::Current) chooseGrids(*grids);
  return grids;
}

void VolumeGridObject::chooseGrids(OpenVdbGridSet const& grids) {
  BaseContainer& parameters = *getObject()->GetDataInstance();
  for (GridParameters const& grid : GRIDS) {
    Optional<SelectedGrid> previous;
    String const name = Converter::convertString(parameters.GetString(grid.name));
    // Other selections ignore the stored name and go straight to the default grid.
    if (mGridSelection == GridSelection::KeepWhatIsThere && !name.empty()) previous = SelectedGrid{1, name};
    // The result is optional because 0 is a valid place, so "not found" cannot be told by the
    // number.
    Optional<int> const same = previous ? findExactly(name, grids.getGridNames(grid.role)) : Optional<int>();
    setCurrentGridByIndex(grids, grid.role, same ? *same : grids.getDefaultGridNameIndex(previous, grid.role));
  }
  // Without a grid of heat it is smoke, which is white and does not glow.
  if (mGridSelection == GridSelection::SuitNewVolume && getCurrentGridIndex(GridRole::Emission) == 0) {
    // Place 0 for emission is taken to mean that no grid was found. This is done for SuitNewVolume
    // alone, so that switches set by the user survive other reloads.
    parameters.SetBool(Emission, false);
    parameters.SetBool(Scattering, true);
  }
  // Velocity based blur has nothing to work with if the files hold no velocities, so it goes back
  // to Simple.
  bool const hasVelocity = !grids.getGridNames(GridRole::Velocity).empty();
  if (!hasVelocity && parameters.GetInt32(MotionBlur) == VelocityBased) parameters.SetInt32(MotionBlur, Simple);
  // Comes after the tests above, which still read the old selection.
  mGridSelection = GridSelection::Current;
  mFrameCache.isInvalid = true;
}

// 0 also while nobody knows the grids.
int VolumeGridObject::getCurrentGridIndex(GridRole role) const {
  OpenVdbGridSet const* const grids = mSequence.tryGetGrid();
  if (!grids) return 0;
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  GridParameters const& grid = GRIDS[int(role)];
  String const name = Converter::convertString(parameters.GetString(grid.name));
  Stack<SelectedGrid> const& choices = grids->getGridNames(role);
  int const index = parameters.GetInt32(grid.index);
  // The place counts if the name there still agrees, which keeps grids of equal names apart.
  // Otherwise the name decides: with "density" stored at 2 and now found at 1, the result is 1. A
  // name that is gone gives 0.
  if (index >= 0 && index < choices.size() && choices[index].name == name) return index;
  return findExactly(name, choices).value_or(0);
}

void VolumeGridObject::setCurrentGridByIndex(OpenVdbGridSet const& grids, GridRole role, int index) {
  Stack<SelectedGrid> const& choices = grids.getGridNames(role);
  // Place and name are written together below, since getCurrentGridIndex compares them. With no
  // choices at all an empty name and 0 are stored.
  if (index < 0 || index >= choices.size()) index = 0;
  ::String name;
  if (!choices.empty()) Converter::ConvertString(choices[index].name, name);
  BaseContainer& parameters = *getObject()->GetDataInstance();
  parameters.SetString(GRIDS[int(role)].name, name);
  parameters.SetInt32(GRIDS[int(role)].index, index);
}

VolumeGridObject::SelectedGrid VolumeGridObject::getCurrentGrid(GridRole role) const {
  OpenVdbGridSet const* const grids = mSequence.tryGetGrid();
  int const index = getCurrentGridIndex(role);
  // Index 0 in an empty list lands here too. Kind 0 stands for an even value without a grid.
  if (!grids || index >= grids->getGridNames(role).size()) return {0, "constant"};
  return grids->getGridNames(role)[index];
}

// Reads the whole grid, which takes a while.
void VolumeGridObject::fitScale(GridRole role) {
  SelectedGrid const grid = getCurrentGrid(role);
  // An even value needs no file: its largest value is 1, and the scale is set at once.
  if (grid.kind == 0) return setScale(role, getAutoScale(role, 1));
  SampleInterpolationWithPaths const files = getSampleInterpolationWithPaths(getObject()->GetDocument());
  // The nearer of the two files is read: an amount of 0.3 takes the first, 0.5 already the second.
  bool const isFirst = files.value.get().amount() < 0.5f;
  // The object may be deleted while the job runs, so the job holds a link and not a pointer.
  BaseLink self;
  self.SetLink(getObject());
  // Runs on a worker thread and therefore gets copies of the path and the name instead of reading
  // the object.
  auto findLargest = [path = isFirst ? files.firstSamplePath.get() : files.secondSamplePath.get(), name = grid.name,
                      self, role] {
    // Remains 1 if the file cannot be read, and the scale is then set from that.
    float largest = 1;
    try {
      largest = OpenVdbFile(path, {name}).getMaxValue(0);
    } catch (OpenVdbException const&) {}
    // The document may be changed on the main thread only, so the result is handed over there and
    // the link is resolved anew.
    executeInMainThread([self, role, largest] {
      BaseList2D* const node = self.ForceGetLink();
      if (!node) return;  // deleted meanwhile
      auto* const volume = node->GetNodeData<VolumeGridObject>();
      volume->setScale(role, volume->getAutoScale(role, largest));
    });
    return largest;
  };
  // One job is held for each role, so fitting one role leaves the jobs of the others in place.
  mScaleJobs[int(role)] = startJob<float>(*mPointCloudLoader->scheduler, TaskPriority::Normal, findLargest, {});
}

void VolumeGridObject::setScale(GridRole role, float scale) {
  // Picked with int(role), so the order is that of GridRole. Velocity has no scale.
  constexpr Int32 SCALES[] = {ScatteringScale, AbsorptionScale, EmissionScale};
  BaseObject& object = *getObject();
  UndoHandle undo(object, UndoHandle::Mode::OwnGroup);
  // The undo has to be recorded before the value changes, or it would keep the new one.
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &object);
  object.SetParameter(DescID(SCALES[int(role)]), GeData(Float(scale)));
  mFrameCache.isInvalid = true;
  EventAdd();
}

float VolumeGridObject::getAutoScale(GridRole role, float largest) const {
  constexpr float WHITE_HEAT = 0.00036653498f, LEAST = 1e-6f;
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  // With emission mapped as heat, brightness grows with the fourth power of the temperature, so
  // the largest value is turned into a brightness first. With a largest value of 1 and 3600
  // degrees that is about 1.32 to the fourth power, or 3.03, and the scale becomes about 0.33.
  if (role == GridRole::Emission && parameters.GetInt32(EmissionMapping) == 0)
    largest = std::pow(largest * float(parameters.GetFloat(EmissionTemperature)) * WHITE_HEAT, 4.f);
  // A largest value of 4 gives 0.25, which brings it to 1. An empty grid with 0 gives a million
  // instead of a division by zero.
  return 1 / std::max(largest, LEAST);
}

// --- The panel

bool VolumeGridObject::previewModeIsPointCloud() const {
  return getObject()->GetDataInstance()->GetInt32(Preview) == PointCloud;
}

Bool VolumeGridObject::GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) {
  // The description has to be loaded before the steps below can change its entries.
  if (!node || !description || !description->LoadDescription(node->GetType())) return false;
  handleExtendedDescription(description);
  updateUiWithAvailableGrids(*description);
  updateGradientsUi(*description);
  flags |= DESCFLAGS_DESC::Loaded;
  return ObjectData::GetDDescription(node, description, flags);
}

void VolumeGridObject::updateUiWithAvailableGrids(Description& description) {
  // Updating may write new choices into the container, so it is left to the main thread, and
  // without waiting, so that the panel does not block. Other threads take what is already there.
  OpenVdbGridSet const* const grids = GeIsMainThread() ? getLoadedGridsAndUpdate(false) : mSequence.tryGetGrid();
  for (GridParameters const& grid : GRIDS) {
    Stack<String> names;
    if (grids)
      for (SelectedGrid const& choice : grids->getGridNames(grid.role)) names.push_back(Str::toLower(choice.name));
    // Keeps the list from being empty; this text is a label and is not stored as a name.
    if (names.empty()) names.push_back("No grids available");
    setItemsInDropdownList(names, grid.index, description);
  }
  Stack<String> blurs{"Disabled", "Simple"};
  // A stored velocity mode stays in the list while the grids are unknown or lack velocities;
  // otherwise the panel would have no label for it.
  bool const isKept = getObject()->GetDataInstance()->GetInt32(MotionBlur) == VelocityBased;
  if (isKept || (grids && !grids->getGridNames(GridRole::Velocity).empty())) blurs.push_back("Velocity based");
  setItemsInDropdownList(blurs, MotionBlur, description);
}

void VolumeGridObject::updateGradientsUi(Description& description) const {
  constexpr Float BAR_SCALE = 1000;
  BaseContainer const& parameters = *getObject()->GetDataInstance();
  PanelEntries const entries(description);
  // Mapping 0 is heat, where the colours come from the temperature and the bar shows those instead
  // of the gradient.
  entries.set(EmissionGradient, HsvGradientGui::BLACKBODY, parameters.GetInt32(EmissionMapping) == 0);
  entries.set(EmissionGradient, HsvGradientGui::BLACKBODY_SCALE, parameters.GetFloat(EmissionScale, 1) * BAR_SCALE);
}

Bool VolumeGridObject::GetDParameter(GeListNode* node, DescID const& id, GeData& data, DESCFLAGS_GET& flags) {
  if (!node) return false;
  // The flag tells the host that the value has been supplied here, so it does not take the one in
  // the container.
  auto give = [&](GeData const& value) {
    data = value;
    flags |= DESCFLAGS_GET::Got;
    return true;
  };
  Int32 const first = id[0].id;
  // Gives the place that holds for the present files, which may differ from the stored one.
  if (GridParameters const* const grid = findGridParameters(first))
    return give(GeData(getCurrentGridIndex(grid->role)));
  // Also true for files that could not be read, as long as the loader has finished with a set of
  // grids.
  if (first == IsLoaded) return give(GeData(mSequence.tryGetGrid() != nullptr));
  // The stored switch is left as it is and counts again once a sequence is loaded.
  if (first == Animate && !hasAnimation()) return give(GeData(false));
  if (first == Information) return give(GeData(mFrameCache.information));
  if (first == Sequence) {
    BaseContainer files;
    mSequence.getFiles().storeSequence(files);
    return give(GeData(files));
  }
  return ObjectData::GetDParameter(node, id, data, flags);
}

Bool VolumeGridObject::SetDParameter(GeListNode* node, DescID const& id, GeData const& data, DESCFLAGS_SET& flags) {
  if (!node) return false;
  Int32 const first = id[0].id;
  GridParameters const* const grid = findGridParameters(first);
  if (grid) {
    // Choices wait for files that are away.
    OpenVdbGridSet const* const grids = getLoadedGridsAndUpdate(true);
    // The number means a place in the list of the loaded files. Without readable files it has no
    // meaning and is dropped, and the old name stays.
    if (grids && grids->wasRead()) setCurrentGridByIndex(*grids, grid->role, data.GetInt32());
    mFrameCache.isInvalid = true;
  } else if (first == Sequence) {
    GeData files = data;
    // New files bring their own grids, so the old choices are not kept.
    if (files.FindContainer()) setFiles(FileSequenceStorage(*files.FindContainer()), GridSelection::ChooseAfresh);
  } else if (first == IsLoaded) {
    // Setting it to true blocks until the files are loaded; false changes nothing.
    if (data.GetBool()) getLoadedGridsAndUpdate(true);
  } else {
    return ObjectData::SetDParameter(node, id, data, flags);
  }
  flags |= DESCFLAGS_SET::Set;
  return true;
}

bool VolumeGridObject::isEnabled(Int32 id, BaseContainer const& parameters) const {
  // Leans on ChooseFiles having the lowest id of the volume's own entries.
  bool const isOfHost = id < ChooseFiles;  // its name and its place, which wait for no file
  if (isOfHost || id == ChooseFiles || id == Reload || id == Help || id == Information) return true;
  OpenVdbGridSet const* const grids = mSequence.tryGetGrid();
  if (!grids || mSequence.getFiles().getSequence().empty()) return false;
  // The set exists but its files could not be read: the grid lists are locked, so that the stored
  // names are kept, while other settings stay open.
  if (findGridParameters(id) && !grids->wasRead()) return false;

  // A role's entries follow its switches.
  struct Role {
    // A role owns the ids after isOn up to and including last. Those from firstOfCurve on need
    // usesCurve as well.
    Int32 isOn, last, usesTint, tint, texture, firstOfCurve;
    bool usesCurve;
  };
  // Emission uses the curve with mapping 0 (heat) and 2, but not with 1, which is direct.
  Role const roles[] = {{Emission, AutoEmissionScale, UseEmissionTint, EmissionTint, EmissionTexture, EmissionCurve,
                         parameters.GetInt32(EmissionMapping) != 1},
                        {Absorption, AutoAbsorptionScale, UseAbsorptionTint, AbsorptionTint, AbsorptionTexture,
                         AbsorptionCurve, parameters.GetBool(UseAbsorptionCurve)},
                        {Scattering, AutoScatteringScale, UseScatteringTint, ScatteringTint, ScatteringTexture,
                         ScatteringCurve, parameters.GetBool(UseScatteringCurve)}};
  for (Role const& role : roles) {
    // The switch itself is left out, so it can still be turned on while its role is off.
    if (id <= role.isOn || id > role.last) continue;
    if (!parameters.GetBool(role.isOn)) return false;
    if (id == role.tint || id == role.texture) return parameters.GetBool(role.usesTint);
    // Has to come before the general rule below, which would leave the temperature open in
    // mappings that do not use it.
    if (id == EmissionTemperature) return parameters.GetInt32(EmissionMapping) == 0;
    return id < role.firstOfCurve || role.usesCurve;
  }
  switch (id) {
    case Animate:
    case AnimationMode:
    case AnimationOffset:
    case AnimationSpeed:
    case UseNearestFile:
      return hasAnimation();
    case PointDensity:
      return parameters.GetInt32(Preview) == PointCloud;
    // Needs both the mode and a grid to choose from, whereas the scale below asks for the mode
    // alone.
    case VelocityGrid:
      return parameters.GetInt32(MotionBlur) == VelocityBased && !grids->getGridNames(GridRole::Velocity).empty();
    case VelocityScale:
      return parameters.GetInt32(MotionBlur) == VelocityBased;
  }
  return true;
}

}
