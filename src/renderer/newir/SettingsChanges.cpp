/*
 * Takes edits of the render settings from the user's document to the rendered copy in two halves.
 * On the main thread findEdit compares the document with what it saw last and packs the
 * differences, with cloned shaders, into a SettingsEdit. On the render thread apply puts these
 * into the copy and calls the interrupt before edits that the running core must not meet. The mask
 * waits for applyMask, which needs the updated scene.
 */
#include "renderer/newir/SettingsChanges.h"

#include <algorithm>

#include "cinema/AtomArray.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/ContainerConverter.h"
#include "conversion/scene/Conversion.h"
#include "renderer/MaterialPool.h"
#include "renderer/Multipass.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/StartChecks.h"

namespace Kestal::Nubrix {

namespace {

// The texture's offsets of the four environments
constexpr Int32 EnvironmentOffsetU = 3001, EnvironmentOffsetV = 3002, CameraOffsetU = 3006, CameraOffsetV = 3007,
                ReflectionOffsetU = 3011, ReflectionOffsetV = 3012, RefractionOffsetU = 3016, RefractionOffsetV = 3017;

using namespace RenderParameters;
// Those that the render follows, at the price of an interruption. Post-processing comes beside them.
constexpr Int32 FOLLOWED[] = {
    // Global illumination
    GiPreset, PresetSecondaryGi, PrimaryGi, SecondaryGi, GiSamples, MaxSampleIntensity, LightSamples, LightSolver,
    LightSampling, EnvironmentSampling, DirectLight, Caustics, CausticsInReflections, EnvironmentCaustics,
    CausticElements, CacheReuse, CacheDensity, CacheSize, CacheQuality, CacheStrictness, CacheMode, CacheFiltering,
    // Materials and objects
    OverrideOn, OverrideDisplacement, OverrideGlass, OverrideLights, OverrideForeign, OverrideMaterial, OverrideList,
    OverrideMode, OverrideChildren, MaskType, MaskId, MaskList, MaskChildren, ClearFrameBuffer, ConvertForeignNodes,
    DisplacementByScreenSize, DisplacementPixels, DisplacementInWorldSize, DisplacementWorldSize, AutoBump,
    // Camera
    DepthOfField, FocusDistance, Aperture, Blades, BladeRotation, ApertureImage, CenterBias, Vignetting, Anisotropy,
    InteractiveMotionBlur, InteractiveMotionCopy, CameraBlur, ObjectBlur, MotionSegments, GeometrySegments, FrameOffset,
    // Environment
    EnvironmentOn, EnvironmentMaterial, EnvironmentProjection, EnvironmentOffsetU, EnvironmentOffsetV,
    EnvironmentLengthU, EnvironmentLengthV, CameraOn, CameraMaterial, CameraProjection, CameraOffsetU, CameraOffsetV,
    CameraLengthU, CameraLengthV, ReflectionOn, ReflectionMaterial, ReflectionProjection, ReflectionOffsetU,
    ReflectionOffsetV, ReflectionLengthU, ReflectionLengthV, RefractionOn, RefractionMaterial, RefractionProjection,
    RefractionOffsetU, RefractionOffsetV, RefractionLengthU, RefractionLengthV, VolumeOn, VolumeMaterial,
    // Sampling
    NewNoisePerFrame, SamplesPerPass, InteractivePassLimit, AdaptiveGroups, InteractivePathTracing, RouletteStart,
    MaxRayDepth, MaxTransparencyDepth, MaxVolumeDepth, RayEpsilon, ClampDirect, RoughenAfterDiffuse, SamplerKind,
    BvhQuality, AdaptiveSampling, Adaptivity, AdaptiveInterval, InteractiveScale, InteractiveEveryPass, RenderStamp,
    StampInWindow, PixelFilter, FilterWidth};

// Compared with the stored number of MaskType, so the order is fixed: NoMask is 0 and
// SelectedObjects 3.
enum MaskMode { NoMask, IncludeList, ExcludeList, SelectedObjects, BufferId };

Stack<BaseObject*> getSelection(BaseDocument const& document) {
  AtomArray selected;
  document.GetActiveObjects(selected);
  Stack<BaseObject*> objects;
  for (Int32 i = 0; i < selected.GetCount(); ++i) objects.push_back(static_cast<BaseObject*>(selected.At(i)));
  // Sorted by address, so the same objects selected in another order compare as equal.
  std::ranges::sort(objects);
  return objects;
}

void renewForeignMaterials(BaseDocument& copy, MaterialPool& pool) {
  for (BaseMaterial* material = copy.GetFirstMaterial(); material; material = material->GetNext())
    if (Conversion::Factory::convertType(*material)) pool.markDependenciesDirty(*material);
}

// Values that are not equal as they stand may still mean the same: links are compared by the node
// they lead to, in- and exclusion lists by content. Whatever is neither counts as different.
bool isSame(GeData const& a, GeData const& b, BaseDocument& document) {
  if (a == b) return true;
  if (a.GetBaseLink() || b.GetBaseLink()) return a.GetLink(nullptr) == b.GetLink(nullptr);
  auto const *const list = static_cast<InExcludeData const*>(a.GetCustomData(InExcludeData::ID)),
                    *const other = static_cast<InExcludeData const*>(b.GetCustomData(InExcludeData::ID));
  return list && other && ContainerConverter::compareInExcludeData(*list, *other, &document);
}

// A value without a type stands for a setting that is absent; its entry is removed, so that no old
// value stays behind.
void store(BaseContainer& container, Int32 id, GeData const& value) {
  if (value.GetType())
    container.SetData(id, value);
  else
    container.Remove(id);
}

}

// --- main thread ---

void SettingsChanges::rememberDocument(BaseDocument& user) {
  *this = {};
  // Run for what it remembers: the copy starts from this state, so the returned edit is dropped
  // and the next look finds later changes alone.
  findEdit(user, false);
  mMaskedBy = mSelection;
}

SettingsEdit SettingsChanges::findEdit(BaseDocument& user, bool linksMayDiffer) {
  SettingsEdit edit;
  RenderData* const renderData = user.GetActiveRenderData();
  BaseVideoPost* const renderer = RenderVP::find(&user);
  if (!renderData || !renderer) return edit;

  if (renderer->GetDataInstance()->GetInt32(MaskType) == SelectedObjects)
    if (Stack<BaseObject*> selection = getSelection(user); !(selection == mSelection))
      edit.selection = mSelection = std::move(selection);
  if (BaseTime const time = user.GetTime(); !(time == mTime)) edit.time = mTime = time;

  uint32_t const dirtySum = renderData->GetDirty(Dirty::Data) + renderer->GetDirty(Dirty::Data);
  uint32_t const shaderDirty = renderer->GetHDirty(HDirty::Shaders);
  // Two render settings can have the same sum of counters, say 12, so the node itself is compared,
  // too; another one brings its settings and shaders along.
  bool const isOther = std::exchange(mRenderData, renderData) != renderData;
  // The exchange stands first in this condition, as in the next, so that short-circuiting cannot
  // skip it and leave an old counter behind.
  bool const shadersChanged = std::exchange(mShaderDirty, shaderDirty) != shaderDirty || isOther;
  if (std::exchange(mDirtySum, dirtySum) != dirtySum || shadersChanged || linksMayDiffer)
    StartChecks::narrowPixelFilter(edit.settings.emplace(*renderer->GetDataInstance()));  // as it is at the start
  if (!shadersChanged) return edit;
  Stack<SettingsEdit::CopiedShader>& shaders = edit.shaders.emplace();
  for (BaseShader* shader = renderer->GetFirstShader(); shader; shader = shader->GetNext()) {
    // Cloned and matched on this thread, while the user's shader can be read; afterwards the
    // pointer to it serves as a key.
    NodePtr<BaseShader> copy(shader->GetClone(COPYFLAGS::NoAnimation | COPYFLAGS::NoPreview));
    if (!copy) continue;
    IrLinkTranslator::Branches branches;
    IrLinkTranslator::constructBranchesMap(branches, *shader, *copy);
    shaders.push_back({shader, std::move(copy), std::move(branches)});
  }
  return edit;
}

// --- render thread ---

void SettingsChanges::apply(SettingsEdit&& edit, RenderedCopy& copy, RenderSession& session,
                            Interrupt const& interrupt) {
  BaseVideoPost* const renderer = session.frameData.videoPost;
  if (!renderer) return;
  if (edit.selection) {
    interrupt();
    mMaskedBy = std::move(*edit.selection);
  }
  // Compared with the copy's own time, so a move to the time it already has costs no interruption.
  if (edit.time && !(copy.document->GetTime() == *edit.time)) {
    interrupt();
    copy.document->SetTime(*edit.time);
  }
  // Shaders go before the settings, whose links are translated with the records that applyShaders
  // renews.
  if (edit.shaders) {
    interrupt();
    applyShaders(std::move(*edit.shaders), *renderer, copy, session.materialPool);
  }
  if (!edit.settings) return;

  BaseContainer const& settings = *edit.settings;
  BaseContainer& rendered = *renderer->GetDataInstance();
  for (Int32 id : FOLLOWED) {
    // Translated before comparing, because the rendered container holds links to copies; a link to
    // the user's node would look different every time.
    GeData const value = copy.links.translateData(settings.GetData(id));
    if (isSame(value, rendered.GetData(id), *copy.document)) continue;
    // Called for each setting that differs, so three changes mean three calls and the function has
    // to bear repetition.
    interrupt();
    store(rendered, id, value);
    if (id == ConvertForeignNodes) renewForeignMaterials(*copy.document, session.materialPool);
  }
  // The exposure follows beside the render, but a lens blurs, too.
  bool const hasDepthOfField = session.core->getScene().getCameraData().depthOfField.get();
  MotionBlurProperties const& motion = session.cameraHandler.getMotionBlur();
  bool const showsMotion =
      motion.cameraBlur || motion.geometryBlur || Multipass::NubrixMultipassHook::showsVelocity(*copy.document);
  // A new shutter value interrupts when motion shows, a new f-number when the lens blurs. This has
  // to come before the loop below, since a value stored there no longer differs.
  for (auto const& [id, blurs] : {std::pair(FNumber, hasDepthOfField), {Shutter, showsMotion}})
    if (blurs && !(settings.GetData(id) == rendered.GetData(id))) interrupt();
  for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties())
    if (row.settingsId > 0) store(rendered, row.settingsId, settings.GetData(row.settingsId));
}

void SettingsChanges::applyShaders(Stack<SettingsEdit::CopiedShader>&& shaders, BaseVideoPost& renderer,
                                   RenderedCopy& copy, MaterialPool& pool) {
  // The pool and the records let go of the old shaders before these are freed, so that neither is
  // left with dangling pointers.
  pool.removeShaders(renderer);
  copy.links.removeBranchesRecords(renderer);
  while (BaseShader* shader = renderer.GetFirstShader()) BaseList2D::Free(shader);
  // Null puts the first shader at the head; each next one goes behind the one before, which keeps
  // the user's order. The renderer's node owns them from then on.
  BaseShader* last = nullptr;
  for (SettingsEdit::CopiedShader& copied : shaders) {
    BaseShader* const shader = copied.copy.release();
    copy.links.updateTrackedRecords(*copied.user, *shader, copied.branches);
    copy.links.appendNodeForTranslation(*shader, copied.branches);
    renderer.InsertShader(shader, last);
    last = shader;
  }
}

void SettingsChanges::applyMask(RenderedCopy const& copy, RenderSession& session) {
  BaseContainer const& settings = *session.frameData.settings;
  Int32 const mode = settings.GetInt32(MaskType);
  // Leaving a mask calls setMask once more to clear it: of the modes 3, 0, 0 the first two reach
  // the session, the third is skipped.
  bool const hadMask = std::exchange(mHasMask, mode != NoMask);
  if (!hadMask && mode == NoMask) return;
  Stack<BaseObject*> selection;
  if (mode == SelectedObjects)
    for (BaseObject* user : mMaskedBy) {
      // The user's pointer is just looked up, not followed; an object without a copy drops out of
      // the mask.
      auto const known = copy.links.records.forward.find(user);
      if (known != copy.links.records.forward.end()) selection.push_back(static_cast<BaseObject*>(known->second));
    }
  session.setMask(mode, settings.GetInt32(MaskId), &selection);
}

}
