// Render settings of former versions, as far as their node alone tells what to do.
#include <algorithm>

#include "cinema/RenderData.h"
#include "legacy/FormerSettings.h"
#include "legacy/Legacy.h"
#include "renderer/RenderParameters.h"

namespace Kestal::Nubrix::Legacy {

namespace {

using namespace RenderParameters;
using namespace FormerSettings;

constexpr Int32 MANUAL = 0, AUTOMATIC = 2;                               // Solver
constexpr Int32 NO_GI = 0, PATH_TRACING = 1, CACHE = 4, BY_PRESET = 42;  // PrimaryGi, SecondaryGi
constexpr Int32 PRESET_NONE = 0, PRESET_DIRECT = 1, PRESET_FULL = 2;     // GiPreset
constexpr Int32 HIGH_QUALITY = 7;                                        // PixelFilter
constexpr Int32 ADAPTIVE = 2;                                            // DirectLight

bool has(BaseContainer const& c, Int32 id) { return c.GetType(id) != DataType::None; }
bool hasText(BaseContainer const& c, Int32 id) { return c.GetType(id) == DataType::String; }

// A choice that is gone becomes another one.
void replaceChoice(BaseContainer& c, Int32 id, std::initializer_list<Int32> former, Int32 present) {
  if (has(c, id) && std::ranges::find(former, c.GetInt32(id)) != former.end()) c.SetInt32(id, present);
}

void resetFormerCache(BaseContainer& c) {
  constexpr Int32 FORMER_CACHE = 3;
  if (c.GetInt32(SecondaryGi, CACHE) != FORMER_CACHE) return;
  c.SetInt32(SecondaryGi, CACHE);
  for (Int32 const id : CacheOptions) c.Remove(id);
}

// The stamp's switch is its first letter.
void joinStampWithSwitch(BaseContainer& c) {
  if (!hasText(c, RenderStamp)) return;
  c.SetString(RenderStamp, ::String(c.GetBool(StampSwitch) ? "E" : "D") + c.GetString(RenderStamp));
  c.Remove(StampSwitch);
}

void switchBloomWhereSeen(BaseContainer& c) {
  bool const wasOn = !hasText(c, BloomGlare) && c.GetBool(BloomGlare);
  c.SetBool(BloomGlare, wasOn || c.GetFloat(BloomIntensity) > 0 || c.GetFloat(BloomThreshold) > 0);
}

void choosePreset(BaseContainer& c) {
  Int32 const primary = c.GetInt32(PrimaryGi, PATH_TRACING), secondary = c.GetInt32(SecondaryGi, PATH_TRACING);
  c.SetInt32(PrimaryGi, BY_PRESET);
  if (primary == NO_GI) return c.SetInt32(GiPreset, PRESET_NONE);
  if (secondary == NO_GI) return c.SetInt32(GiPreset, PRESET_DIRECT);
  c.SetInt32(GiPreset, PRESET_FULL);
  c.SetInt32(PresetSecondaryGi, secondary == PATH_TRACING ? PATH_TRACING : CACHE);
}

void dropToneMappingText(BaseContainer& c) {
  if (hasText(c, ToneMapping)) c.Remove(ToneMapping);
}

void renumberSamplers(BaseContainer& c) {
  constexpr Int32 PRESENT[] = {0, 6, 4, 4, 4, 1, 4, 2, 3}, OTHER = 4;
  Int32 const former = c.GetInt32(SamplerKind);
  c.SetInt32(SamplerKind, former >= 0 && former < std::ssize(PRESENT) ? PRESENT[former] : OTHER);
}

void forgetPresentMedia(BaseContainer& c) {
  if (!c.GetBool(LegacyMedia)) c.Remove(LegacyMedia);
}

// The switch used to say where caustics are left out.
void invertCausticsInReflections(BaseContainer& c) {
  if (has(c, CausticsInReflections)) c.SetBool(CausticsInReflections, !c.GetBool(CausticsInReflections));
}

void turnSharpFilterIntoChoice(BaseContainer& c) {
  if (c.GetBool(SharpFilter)) c.SetInt32(PixelFilter, HIGH_QUALITY);
}

void keepGlareAdvanced(BaseContainer& c) {
  if (c.GetBool(BloomGlare)) c.SetBool(AdvancedGlare, true);
}

// Triangles of the same size have smaller numbers now.
void refineDisplacement(BaseContainer& c) {
  if (c.GetBool(HasFinerDisplacement)) return;
  constexpr double FACTOR = 1.5, SMALLEST_PIXELS = 0.01, SMALLEST_SIZE = 0.0001;
  c.SetFloat(DisplacementPixels, std::max(c.GetFloat(DisplacementPixels, 3) / FACTOR, SMALLEST_PIXELS));
  c.SetFloat(DisplacementWorldSize, std::max(c.GetFloat(DisplacementWorldSize, 1.5) / FACTOR, SMALLEST_SIZE));
  c.SetBool(HasFinerDisplacement, true);
}

void replaceGoneSolvers(BaseContainer& c) {
  replaceChoice(c, Solver, {1, 3, 4, 5}, AUTOMATIC);
  for (Int32 const id : {PrimaryGi, SecondaryGi}) replaceChoice(c, id, {2, 3}, PATH_TRACING);
}

// What changed after a level, in the order of time: settings of that level and older ones take the step.
struct Step {
  int level;
  void (*apply)(BaseContainer&);
};
constexpr Step STEPS[] = {
    {0, resetFormerCache},
    {0, joinStampWithSwitch},
    {1, [](BaseContainer& c) { c.SetBool(CamerasPostProcess, true); }},
    {2, [](BaseContainer& c) { replaceChoice(c, Solver, {MANUAL}, AUTOMATIC); }},
    {4, switchBloomWhereSeen},
    {5, choosePreset},
    {6, dropToneMappingText},
    {7, renumberSamplers},
    {8, [](BaseContainer& c) { c.SetBool(PrepareOnAllProcessors, true); }},
    // Media, colours of lights and grouped displacement: FormerBehaviour chooses what fits the document's own nodes.
    {10, forgetPresentMedia},
    {11, [](BaseContainer& c) { c.Remove(LightsInDisplayColour); }},
    {12, [](BaseContainer& c) { c.Remove(GroupDisplacementMode); }},
    {13, invertCausticsInReflections},
    {14, turnSharpFilterIntoChoice},
    {15, [](BaseContainer& c) { c.Remove(HasFinerDisplacement); }},  // the number had another meaning
    {16, keepGlareAdvanced},
    {17, refineDisplacement},
    {18, [](BaseContainer& c) { replaceChoice(c, DirectLight, {1}, ADAPTIVE); }},
    {19, replaceGoneSolvers},
};

}

void convertRenderVP(BaseVideoPost& renderer, int level) {
  for (Step const& step : STEPS)
    if (level <= step.level) step.apply(*renderer.GetDataInstance());
}

}
