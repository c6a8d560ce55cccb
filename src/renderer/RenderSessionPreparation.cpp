// What happens between the host's ray objects and the core's render: settings, camera, materials, geometry.
#include "app/Plugin.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/ContainerConverter.h"
#include "conversion/ObjectConverter.h"
#include "gui/GlobalPreferences.h"
#include "nubrix/utils/VDPool.h"
#include "nubrixcore/Conf.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginInfo.h"
#include "renderer/Hair.h"
#include "renderer/RayObjectHasher.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderRequests.h"
#include "renderer/RenderSessionParts.h"
#include "renderer/materials/AwaitedImages.h"
#include "renderer/materials/MaterialOverride.h"
#include "renderer/utils/PictureMemory.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "renderer/utils/WelzlCalculator.h"
#include "tags/CompositingTag.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

namespace {

// Host values of the global-illumination menus to the core's methods.
int getGiMethod(int hostValue) {
  // Host values 1 to 3 share method 1, which is also the fallback for values outside the table: 4
  // gives 2, 5 gives 3, and -1 or 6 gives 1.
  constexpr int METHODS[] = {0, 1, 1, 1, 2, 3};
  return hostValue >= 0 && hostValue < 6 ? METHODS[hostValue] : 1;
}

// An explicit primary method takes its secondary method along. Only the value 42, which is also
// the default for a missing entry, hands the choice to the preset.
void updateGlobalIllumination(ISettings& settings, BaseContainer const& c) {
  constexpr int PRESETS = 42;
  int const primary = c.GetInt32(RenderParameters::PrimaryGi, PRESETS);
  if (primary != PRESETS) {
    settings.set(Setting::PrimaryGi, getGiMethod(primary));
    settings.set(Setting::SecondaryGi, getGiMethod(c.GetInt32(RenderParameters::SecondaryGi, 0)));
    return;
  }
  // Preset 2 fixes the primary method and reads the secondary one from its own parameter. Presets
  // 0 and 1 are themselves the primary method and have no secondary one. Another value leaves both
  // settings as they were.
  switch (int const preset = c.GetInt32(RenderParameters::GiPreset, 2)) {
    case 2:
      settings.set(Setting::PrimaryGi, 1);
      settings.set(Setting::SecondaryGi, getGiMethod(c.GetInt32(RenderParameters::PresetSecondaryGi, 1)));
      break;
    case 0:
    case 1:
      settings.set(Setting::PrimaryGi, preset);
      settings.set(Setting::SecondaryGi, 0);
      break;
  }
}

// Has to run after the node's settings and updateGlobalIllumination, whose values it overrides.
// Time and noise limits are switched off, so that only a pass limit, if one is set, brings the
// render to rest.
void applyInteractiveSettings(SynchronizedSettings& settings, BaseContainer const& c) {
  settings.set(Setting::Interactive, true);
  settings.set(Setting::LightSolver, 1);
  settings.set(Setting::CachePrecompute, false);
  settings.set(Setting::KeepHistory, false);
  settings.set(Setting::DenoiseMode, 0);
  settings.set(AdditionalSettings::CLEAR_FRAME_BUFFER, false);
  settings.set(Setting::PassLimit, c.GetInt32(RenderParameters::InteractivePassLimit, 0));
  settings.set(Setting::TimeLimit, 0);
  settings.set(Setting::NoiseLimit, 0.f);
  // The methods chosen by updateGlobalIllumination stay in force unless this switch replaces both.
  if (c.GetBool(RenderParameters::InteractivePathTracing)) {
    settings.set(Setting::PrimaryGi, 1);
    settings.set(Setting::SecondaryGi, 1);
  }
  settings.set(Setting::RefreshInterval, 0);
  settings.scaleFromContainer(Setting::GiSamples, 1);
  settings.scaleFromContainer(Setting::CacheLiveDensity, 0.1f);
  settings.scaleFromContainer(Setting::CacheLiveSize, 0.6f);
  settings.set(Setting::CacheReuse, 0);
  if (c.GetBool(RenderParameters::InteractiveEveryPass)) settings.set(Setting::InteractiveScale, 0);
  settings.set(Setting::NoiseCheckInterval, 100000);
}

String getFrameText(BaseDocument& document) {
  constexpr Int32 FRAMES = FourCC("ffrm");
  return Converter::convertString(FormatNumber(GeData(document.GetTime()), FRAMES, document.GetFps()));
}

// A render of the host's interactive region stops early by itself.
void applyRegionLimits(ISettings& settings) {
  auto limit = [&](int id, int maximum) {
    int const value = settings.get(id).toInt();
    // Zero stands for no limit and so has to become the maximum too. With a maximum of 10, both 0
    // and 50 become 10, while 4 stays.
    if (value == 0 || value > maximum) settings.set(id, maximum);
  };
  settings.set(Setting::CachePrecompute, false);
  limit(Setting::PassLimit, 10);
  limit(Setting::TimeLimit, 10000);
}

// They come with the document, perhaps from somebody else: what is saved by itself, and where, stays as the user's
// preferences say.
void applyStringOptions(ISettings& settings, String const& options) {
  constexpr int BAD_OPTION = 2;
  constexpr int OF_THE_USER[] = {Setting::AutosaveOn, Setting::AutosaveFolder, Setting::AutosaveInterval,
                                 Setting::AutosaveCount, Setting::AutosaveOldRenders};
  // The protected values are remembered, the options applied without a filter, and the values then
  // put back. This works however an option line names or writes a setting.
  Property chosen[std::size(OF_THE_USER)];
  std::ranges::transform(OF_THE_USER, chosen, [&](int id) { return settings.get(id); });
  // A line that cannot be parsed is reported and skipped; the others still take effect.
  for (StringView line : StringView(options).explode(L"\n"))
    if (!Conf::parseLine(line, settings))
      reportError("Invalid string option: " + String(line), {.link = Core::getHelpLink(BAD_OPTION)});

  bool isChanged = false;
  for (size_t i = 0; i < std::size(OF_THE_USER); ++i) {
    // An option that repeats the user's own value changes nothing and causes no warning.
    if (settings.get(OF_THE_USER[i]) == chosen[i]) continue;
    settings.set(OF_THE_USER[i], chosen[i]);
    isChanged = true;
  }
  if (isChanged) reportWarning("String options do not change what is saved by itself: the preferences do.");
}

void applyMaterialOverride(MaterialPool& pool, BaseDocument* document, BaseContainer const& c) {
  BaseList2D* const material = c.GetBool(RenderParameters::OverrideOn)
                                   ? c.GetLink(RenderParameters::OverrideMaterial, document, NodeType::Material)
                                   : nullptr;
  // The override is cleared explicitly when it is off or its link finds no material, because the
  // pool would otherwise keep the one set for an earlier frame.
  if (!material) return pool.setMaterialOverride(nullptr, {}, nullptr);

  Flags<MaterialOverrideFlag> kept;
  auto keep = [&](int parameter, MaterialOverrideFlag flag) {
    if (c.GetBool(parameter)) kept = kept | flag;
  };
  keep(RenderParameters::OverrideDisplacement, MaterialOverrideFlag::KeepDisplacement);
  keep(RenderParameters::OverrideLights, MaterialOverrideFlag::KeepLightMaterials);
  keep(RenderParameters::OverrideGlass, MaterialOverrideFlag::KeepGlassMaterials);
  keep(RenderParameters::OverrideForeign, MaterialOverrideFlag::KeepForeignMaterials);
  ExcludedNodes nodes;
  ContainerConverter::toExcludedNodes(nodes, document, c, RenderParameters::OverrideList,
                                      RenderParameters::OverrideMode, RenderParameters::OverrideChildren);
  pool.setMaterialOverride(static_cast<BaseMaterial*>(material), kept, &nodes);
}

bool hasId(BaseTag const* tag, uint32_t id) { return tag && CompositingTag::GetObjectBufferIDs(tag).ids.contains(id); }

}

RenderRegionDescription::RenderRegionDescription(VideoPostStruct const& call) {
  RayParameters const& ray = call.vd->GetRayParameters();
  imageWidth = ray.width;
  imageHeight = ray.height;
  top = ray.top;
  left = ray.left;
  bottom = ray.bottom;
  right = ray.right;
  BaseDraw* view = call.document ? call.document->GetRenderBaseDraw() : nullptr;
  // Without a document or a view the frame size is left as it was initialised; the image size and
  // region above are already set.
  if (!view) return;
  Int32 l, t, r, b;
  // Where no user interface is allowed, the plain frame of the view is used instead of its safe
  // frame.
  if (getNubrixPlugin()->isUiAllowed())
    view->SafeFrameRect(&l, &t, &r, &b);
  else
    view->FrameRect(&l, &t, &r, &b);
  // The right and bottom edges belong to the frame, hence the added one: 0 to 1919 makes a width
  // of 1920.
  frameWidth = r - l + 1;
  frameHeight = b - t + 1;
}

void RenderSession::prepareVolumeData() {
  materialPool.getSharedTls().init(frameData);
  materialPool.getSharedTls().setCurrentThreadId(AdditionalRenderingThreadId::Preparation);
}

void RenderSession::prepareRayObjects() {
  // In an interactive session the handler is given the frame data and takes over from here; the
  // host's ray objects below are read only for other renders.
  if (isInteractive()) {
    frameData.interactive = true;
    interactiveHandler.onFrameDataReady(&frameData);
    return;
  }
  VideoPostStruct const& call = *frameData.videoPostStruct;
  // One counter serves objects and lights alike, so it has to outlive both loops.
  SiblingPositions positions;
  for (int i = 0, count = VolumeData::GetObjectCount(call.vd); i < count; ++i)  // handle = the host's number
    frameData.addRayObject(ManualRayObject(VolumeData::GetObject(call.vd, i), &positions));
  for (int i = 0; i < call.vd->GetLightCount(); ++i)
    if (RayLight* light = call.vd->GetLight(i)) frameData.addRayLight(ManualRayLight(light, &positions));
  // Comes last, when the objects and lights of the frame have all been added.
  if (call.document) RayObjectHasher().assignHashes(frameData, *call.document);
}

// Both preparations run behind one pair of handlers: an exception leaves the result at Failed,
// after the user and the host have been told. The changes collected in the frame data are flushed
// in that case too.
int RenderSession::prepareScene() {
  frameBufferHandler.waitForReaders();
  SynchronizedSettings::Reading const reading;
  int result = RenderResult::Failed;
  try {
    result = isPreview() ? preparePreviewScene() : prepareNormalScene();
  } catch (std::bad_alloc const&) { endOutOfMemory(); } catch (std::exception const& failure) {
    endFailed(failure.what());
  }
  frameData.flushChanges();
  return result;
}

int RenderSession::prepareNormalScene() {
  using PropertyCategory = SynchronizedSettings::PropertyCategory;
  VideoPostStruct& call = *frameData.videoPostStruct;
  BaseContainer const& c = *frameData.settings;
  if (call.thread && call.thread->TestBreak()) return RenderResult::UserBreak;
  // True for each render that is not interactive and for the first preparation of an interactive
  // one. Later updates skip what has to be set up once, such as the mask, the post-processing and
  // the memory check.
  bool const first = !isInteractiveUpdate();
  bool const exports = exportPath.has_value();
  if (exports) call.vd->ReportProgress(0.25);

  // Settings: the mirror of the node, the preferences, and what is computed from several parameters.
  if (first) {
    settings->reset();
    settings->update(Flags(PropertyCategory::Ordinary) | PropertyCategory::PostProcessing);
  } else {
    // Post-processing is left out, so an interactive update keeps the values in force instead of
    // going back to those of the node.
    settings->update(PropertyCategory::Ordinary);
  }
  // Has to follow the update above, which would overwrite these values with those of the node.
  if (TeamRender::TeamRenderHandler::isTrClient(call)) {
    settings->set(Setting::GrowRefreshInterval, false);
    settings->set(Setting::CachePrecompute, false);
    settings->set(Setting::NoiseCheckInterval, 0);
  }
  updateGlobalSettings(call.vd->GetThreadCount());
  updateGlobalIllumination(*settings, c);
  settings->set(Setting::LightSolver, int(c.GetInt32(RenderParameters::Solver, 2) != 0));
  settings->set(Setting::DirectLighting, int(c.GetInt32(RenderParameters::DirectLight, 2) != 0));
  settings->set(Setting::NoiseStopAllowed, !c.GetBool(RenderParameters::NoiseStopOff));
  settings->set(Setting::UnsupportedAsDefault, bool(c.GetBool(RenderParameters::UnsupportedAsDefault)));
  settings->set(Setting::RandomSeed, c.GetInt32(RenderParameters::NewNoisePerFrame, 1));
  setRenderStampFromVpData();
  settings->set(Setting::SceneName, Converter::convertString(call.document->GetDocumentName().GetString()));
  settings->set(Setting::FrameText, getFrameText(*call.document));
  settings->set(Setting::ExtraText, "");
  settings->scaleFromContainer(Setting::DisplacementWorldSize, float(materialPool.getSceneScale()));
  // The parameter counts thousands, and the product has to fit into an int: the default of 5000
  // becomes 5,000,000, and the largest accepted value, 2,147,483, becomes 2,147,483,000. Negative
  // input becomes 0.
  constexpr int MOST_THOUSANDS = std::numeric_limits<int>::max() / 1000;
  int const photons = std::clamp(c.GetInt32(RenderParameters::CausticPhotons, 5000), 0, MOST_THOUSANDS);
  settings->set(Setting::CausticPhotons, photons * 1000);
  // Stands after the general settings because both branches replace some of them.
  if (isInteractive()) {
    applyInteractiveSettings(*settings, c);
    core->getFrameBuffer().setFullFrame(core->getFrameBuffer().getRegion(), true);
  } else {
    if (Int32(call.renderFlags) & Int32(RENDERFLAGS::InteractiveRegion)) applyRegionLimits(*settings);
    settings->set(Setting::CacheReuse, c.GetInt32(RenderParameters::CacheReuse, 0));
    // When the old picture is kept, nothing is precomputed, whatever the node asks for.
    if (!settings->get(AdditionalSettings::CLEAR_FRAME_BUFFER).toBool()) settings->set(Setting::CachePrecompute, false);
  }

  // Scene: mask, environment, camera, frame buffer
  if (first) {
    constexpr int ONLY_SELECTED = 5021, SELECTED_OBJECTS = 3;
    // The host's own option to render only the selection takes precedence over the mask chosen in
    // the plug-in's settings.
    if (call.render && call.render->GetRenderData().GetBool(ONLY_SELECTED))
      setMask(SELECTED_OBJECTS, 0, nullptr);
    else
      setMask(c.GetInt32(RenderParameters::MaskType, 0), c.GetInt32(RenderParameters::MaskId, 0), nullptr);
    materialPool.determineC4DHandledMaterials(&call);
    sky.reset();
  }
  sky.setup(core->getScene(), materialPool, frameData);
  // Can be asked only after the sky has been set up for this frame.
  settings->set(Setting::EnvironmentCaustics, sky.getEnvironmentFlag());
  // The camera comes before the frame buffer, the memory check and the animation, which take its
  // region and its motion blur.
  cameraHandler.updateCamera(call, *settings);
  // The document may have been edited since it was copied, and soon will be: the copy is asked once, then the document.
  if (first) {
    cameraHandler.updatePostProcessing(*call.document, *settings);
    lightMix.initialize(*call.document, *settings);
  } else {
    lightMix.lightsWereRead();
  }
  // Read before initialize changes it, since the memory check needs the former size as well as the
  // new one.
  Pixel const formerSize = core->getFrameBuffer().getSize();
  frameBufferHandler.initialize(call, cameraHandler.getRegion());
  // An export is let through because it renders no picture, and an interactive update because its
  // first preparation has passed the check.
  if (first && !exports && !hasMemoryForPicture(*core, formerSize, !isInteractive())) return RenderResult::Failed;
  if (!cameraHandler.getMotionBlur().geometryBlur) settings->set(Setting::CausticTemporalBlend, 1.f);
  // Applied after the node and the values computed from it, so that an option has the last word
  // over them.
  if (String const options = Converter::convertString(c.GetString(RenderParameters::StringOptions)); !options.empty()) {
    applyStringOptions(*settings, options);
    // The post-processing properties were read from the settings before the options were applied
    // and would otherwise still hold the older values.
    cameraHandler.getPostProcessing().updateAllFromSettings(*settings);
  }
  if (isGlobalSession() || isInteractiveViewport()) scheduleFollowing();
  // Only a client for a single image needs this step; if it cannot be initialised, the frame fails
  // before materials and geometry are prepared.
  if (TeamRender::TeamRenderHandler::isSingleImageClient(call) && !teamRenderHandler.initializeClient(*this, c))
    return RenderResult::Failed;
  animationPool.initializeFrame(frameData, cameraHandler.getMotionBlur(), isInteractive());

  // Materials
  applyMaterialOverride(materialPool, call.document, c);
  materialPool.prepareObjectMaterials(frameData);
  if (exports) call.vd->ReportProgress(0.5);

  // Geometry
  Hair::generateGeometry(frameData);
  bool const multithreaded = c.GetBool(RenderParameters::PrepareOnAllProcessors, true);
  if (isInteractive()) {
    // Zero is success for these calls. Anything else, such as a break by the user, ends the
    // preparation and is handed on as its result.
    if (int const result = objectPool->UpdateGeometryInteractive(frameData)) return result;
    objectPool->UpdateLightsInteractive(frameData);
  } else if (int const result = objectPool->UpdateGeometry(frameData, nullptr, multithreaded)) {
    return result;
  }
  if (materialPool.samplesHostShaders()) frameData.moveGeometry();
  if (int const result = animationPool.fillAnimationData(frameData, cameraHandler)) return result;
  if (exports) call.vd->ReportProgress(0.75);

  // Images were read meanwhile. What is exported only names their files.
  AwaitedImages& images = materialPool.getImages();
  // An interactive render waits only briefly, so that an edit is not held up by slow files. A
  // final render needs all its images, and a wait that was broken off counts as a break by the
  // user.
  if (isInteractive())
    images.waitBriefly(call.thread);
  else if (!exports && !images.waitForAll(call.thread))
    return RenderResult::UserBreak;
  return RenderResult::Ok;
}

void RenderSession::afterSequence(VideoPostStruct const& call) {
  if (!isGlobalSession() || !isInitialised()) return;
  CameraPostProcessingProperties& shown = cameraHandler.getPostProcessing();
  // Remembers the settings' change count when post-processing was disabled for the sequence; -1
  // says that there is no such count.
  mFilmChanges = shown.isDisabled() ? int64_t(settings->getChangeCount()) : -1;
  if (shown.isDisabled()) {
    shown.enableAfterAnimation();
    scheduleFollowing();
  }

  // Who stops a render before its scene is prepared keeps the former picture. It shows the document's values, and
  // whoever changes them changes the document.
  if (shown.loaded) return;
  SynchronizedSettings::Reading const reading;
  // The same three steps as in the first preparation, in the same order: the camera and light mix
  // read the settings that the update has just filled.
  settings->update(SynchronizedSettings::PropertyCategory::PostProcessing);
  cameraHandler.updatePostProcessing(*call.document, *settings);
  lightMix.initialize(*call.document, *settings);
  scheduleFollowing();
}

int RenderSession::preparePreviewScene() {
  using namespace CommonMaterial;
  VideoPostStruct& call = *frameData.videoPostStruct;

  // The global preferences apply unless the material brings preview settings of its own; then both
  // values come from the material.
  bool fullScene = GlobalPreferences::getValue(GlobalPreferences::PreviewFullScene).GetBool();
  double size = GlobalPreferences::getValue(GlobalPreferences::PreviewPasses).GetFloat();
  BaseContainer const* const material = renderContainer.FindContainer(RenderRequest::Material);
  if (material && material->GetBool(OwnPreviewSettings)) {
    fullScene = material->GetBool(RenderAsScene);
    size = material->GetFloat(PreviewSize, 3);
  }
  // A reduced preview takes a tenth of the size but at most 1, a normal one at most 100, and
  // neither goes below 0.1. A size of 3 stays 3 or is reduced to 0.3; a size of 20 is reduced to
  // 1.
  size = renderContainer.GetBool(RenderRequest::Reduced) ? std::min(size * 0.1, 1.0) : std::min(size, 100.0);
  size = std::max(size, 0.1);
  if (fullScene) {
    // The size serves as the pass limit here. The fraction is cut off, so 0.3 would give no pass
    // at all without the lower bound of one.
    frameData.settings->SetInt32(RenderParameters::PassLimit, std::max(1, int(size)));
    return prepareNormalScene();
  }

  // From here the size is also the default scale of the object, unless the request names a scale
  // of its own.
  double const scale = renderContainer.GetFloat(RenderRequest::Scale, size);
  settings->reset();
  settings->set(Setting::UnsupportedAsDefault, false);
  constexpr int PASSES = 10;  // of so small a picture cost hardly more than its preparation
  // A size of 3 gives 30 passes, and the smallest size, 0.1, gives one.
  settings->set(Setting::PassLimit, std::max(1, int(PASSES * size)));
  frameBufferHandler.initialize(call, RenderRegionDescription(call));

  // The previewed object, scaled around the origin: the core places its own camera and lights around it.
  ExcludedNodes previewed;
  // Inclusive and still empty: if neither spelling of the object's name is found, nothing is
  // previewed and no points are collected.
  previewed.inclusive = true;
  BaseObject* object = call.document->FindObject("Object");
  if (!object) object = call.document->FindObject("object");
  if (object) ObjectConverter::collectPreviewObjects(object, previewed);
  Stack<Pos> points;
  int const count = VolumeData::GetObjectCount(call.vd);
  for (int i = 0; i < count; ++i) {
    RayObject const* ray = VolumeData::GetObject(call.vd, i);
    // A ray object counts if the generator at the top of its hierarchy is previewed, so the parts
    // a generator creates are measured with it.
    if (!ray || !ray->link || !previewed.contains(getTopGenerator(ray->link))) continue;
    for (int p = 0; p < ray->pointCount; ++p) points.push_back(Converter::toPos(ray->points[p]));
  }
  GeometryUtils::Sphere const sphere = GeometryUtils::getMinimalSphere(points);
  Vector const centre(sphere.centre.x, sphere.centre.y, sphere.centre.z);
  // The right factor acts first: the centre moves to the origin and the result is scaled. With the
  // centre at x = 10 and a scale of 2, a point at x = 12 ends at x = 4.
  Matrix const normalise = MatrixScale(Vector(scale, scale, scale)) * MatrixMove(-centre);
  // The whole scene is moved, not only the previewed object, so the objects keep their places
  // relative to each other. The texture matrices go along, or projected textures would slide over
  // the surfaces, and their inverses are renewed to match.
  for (int i = 0; i < count; ++i) {
    RayObject* ray = VolumeData::GetObject(call.vd, i);
    if (!ray) continue;
    ray->transformation = normalise * ray->transformation;
    for (int t = 0; t < ray->textureCount; ++t) {
      TexData& texture = *ray->textures[t];
      texture.matrix = normalise * texture.matrix;
      texture.inverse = ~texture.matrix;
    }
  }

  IRenderingCore::MtlSceneConfig config;
  config.mode = 0;
  // Scaled like the points: a sphere of radius 5 at a scale of 2 is handed on as 10.
  config.radius = float(sphere.radius * scale);
  config.forward = {0, 0, 1};
  config.up = {0, 1, 0};
  config.axisConvention = 1;
  settings->set(Setting::RefreshInterval, 1000);
  if (!setPreviewConfig(config)) return RenderResult::Failed;

  updateGlobalSettings(call.vd->GetThreadCount());
  materialPool.determineC4DHandledMaterials(&call);
  materialPool.prepareObjectMaterials(frameData);
  // The list limits the geometry to the previewed object, and the work stays on one thread.
  int const result = objectPool->UpdateGeometry(frameData, &previewed, false);
  // Brings the inverse matrices in line with the transformations changed above. This also happens
  // when the geometry reported an error, as the result is returned only afterwards.
  for (int i = 0; i < count; ++i)
    if (RayObject* ray = VolumeData::GetObject(call.vd, i)) ray->inverse = ~ray->transformation;
  return result;
}

// Needs frame data with a video post call and settings. The objects matter only for the type
// Selected; without them the document's present selection is taken.
void RenderSession::setMask(int type, uint32_t value, Stack<BaseObject*> const* objects) {
  if (!core) return;
  // The order gives the numbers used by callers: prepareNormalScene passes 3 for the selected
  // objects.
  enum { None, IncludeList, ExcludeList, Selected, BufferId };
  BaseDocument* document = frameData.videoPostStruct->document;
  BaseContainer const& c = *frameData.settings;
  ExcludedNodes mask;
  switch (type) {
    case IncludeList:
    case ExcludeList:
      ContainerConverter::toExcludedNodes(mask, document, c, RenderParameters::MaskList, RenderParameters::MaskType,
                                          RenderParameters::MaskChildren);
      // The type decides between including and excluding, whatever the conversion of the list has
      // put there.
      mask.inclusive = type == IncludeList;
      break;
    case Selected: {
      Stack<BaseObject*> chosen;
      if (objects) {
        chosen = *objects;
      } else {
        // A host object, which has to be given back through AtomArray::Free once the selection has
        // been copied.
        AtomArray* selection = AtomArray::Alloc();
        document->GetActiveObjects(*selection);
        for (int i = 0; i < selection->GetCount(); ++i) chosen.push_back(static_cast<BaseObject*>(selection->At(i)));
        AtomArray::Free(selection);
      }
      ContainerConverter::toExcludedNodes(mask, chosen, true);
      mask.inclusive = true;
      break;
    }
    case BufferId: {
      // An object is entered under its top object, while the buffer id is looked up on its own
      // compositing tag. Without a tag it never matches.
      auto const add = [&](auto const& shown) {
        if (hasId(shown.getCompositingTag(), value)) mask.insert(OpaqueHandle(shown.getTopObject()));
      };
      // Objects that have no ray object in this frame are passed over.
      for (auto const& [handle, object] : frameData.getObjects())
        if (object.getRayObject()) add(object);
      for (auto const& [handle, light] : frameData.getLights()) add(light);
      mask.inclusive = true;
      break;
    }
  }
  core->getScene().setMask(mask, !c.GetBool(RenderParameters::ClearFrameBuffer));
}

void RenderSession::setRenderStampFromVpData() {
  if (frameData.settings)
    setRenderStamp(Converter::convertString(frameData.settings->GetString(RenderParameters::RenderStamp)));
}

// The first letter switches the stamp: "E" on, "D" off.
void RenderSession::setRenderStamp(String const& text) {
  // "Enote" switches the stamp on with the text "note", and "Dnote" switches it off but still
  // stores "note". A text with neither letter in front is stored whole, with the stamp off.
  bool const on = StringView(text).startsWith(L"E");
  bool const hasSwitch = on || StringView(text).startsWith(L"D");
  String const stamp(StringView(text).substr(hasSwitch ? 1 : 0));
  // The version token is replaced at this point, so the setting holds the finished number.
  settings->set(Setting::RenderStamp, replaceNubrixToken(stamp, "bpn", PRODUCT_VERSION));
  settings->set(Setting::RenderStampOn, on);
}

}
