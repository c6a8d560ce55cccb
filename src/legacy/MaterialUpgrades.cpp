/*
 * Converts the parameters of materials from old documents in place, in each material's own
 * container. The emission warnings work in two stages: one call per material fills a shared list,
 * a later call reports its entries and empties it. A brightness ends up in the colour, the level
 * or an inserted shader, depending on the texture and the document's colour handling. Most links
 * are resolved against the material's document, or the active one if it has none.
 */
#include <algorithm>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "legacy/Legacy.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/shaders/ColorMixParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::Legacy {

namespace {

constexpr double SMALLEST = 2.220446049250313e-16;

double getLargest(::Vector const& c) { return std::max({c.x, c.y, c.z}); }

// By link: a material may go before the user hears of it.
Kestal::Stack<BaseLink> gFormerLamps;

// The first sky or renderer link that uses the material decides. Assignments and links must
// already be in place, or a use is missed.
bool isForEnvironment(BaseMaterial& material, BaseDocument& document) {
  // A sky wears it.
  constexpr Int32 ASSIGNMENTS = 200000029, ASSIGNMENTS_TYPE = 200000027;
  GeData value;
  material.GetParameter(DescID(ASSIGNMENTS), value);
  if (auto const* const assignments = static_cast<MaterialAssignData const*>(value.GetCustomData(ASSIGNMENTS_TYPE)))
    for (Int32 i = 0; i < assignments->GetCount(); ++i) {
      BaseTag* const tag = assignments->GetTag(i, &document);
      if (tag && tag->GetObject() && tag->GetObject()->GetType() == Osky) return true;
    }
  // Or render settings name it.
  using namespace RenderParameters;
  for (RenderData* settings = document.GetFirstRenderData(); settings; settings = settings->GetNext()) {
    BaseVideoPost* renderer = settings->GetFirstVideoPost();
    while (renderer && renderer->GetType() != VideoPostType::Renderer) renderer = renderer->GetNext();
    if (!renderer) continue;
    for (Int32 const id : {EnvironmentMaterial, CameraMaterial, ReflectionMaterial, RefractionMaterial})
      if (renderer->GetDataInstance()->GetLink(id, &document) == &material) return true;
  }
  return false;
}

// Puts a colour-mix shader, which has the old brightness, between a channel and its texture.
void keepBrightnessInShader(BaseMaterial& material, BaseShader& texture, ColorChannel const& channel) {
  // Allocation comes first: if it fails, the channel still has its old values and nothing is half
  // converted.
  BaseShader* const mix = BaseShader::Alloc(ShaderType::ColorMix);
  if (!mix) return;
  BaseContainer& c = *material.GetDataInstance();
  BaseContainer& mixed = *mix->GetDataInstance();
  mixed.SetVector(ColorMixParameter::Color.color, c.GetVector(channel.color));
  mixed.SetFloat(ColorMixParameter::ColorLevel, c.GetFloat(channel.level, 1));
  mixed.SetFloat(ColorMixParameter::Color.amount, c.GetFloat(channel.amount, 1));
  mixed.SetInt32(ColorMixParameter::Color.mode, c.GetInt32(channel.mode));
  // The shader applies these now. Left as they were, the channel would apply them a second time.
  c.SetFloat(channel.level, 1);
  c.SetFloat(channel.amount, 1);
  c.SetInt32(channel.mode, 0);

  // A node can be in one list at a time, so the texture leaves the material before it goes under
  // the new shader. The material then owns the mix, and the mix the texture.
  texture.Remove();
  material.InsertShader(mix);
  mix->InsertShader(&texture);
  mixed.SetLink(ColorMixParameter::Color.texture, &texture);
  c.SetLink(channel.texture, mix);
}

}

void materialEmissionNotification(BaseMaterial& material) {
  // Without the main thread or a user interface, the warning goes to the log at once and the list
  // stays untouched.
  if (!GeIsMainThread() || !getNubrixPlugin()->isUiAllowed()) {
    logInfo("WARNING: material " + material.GetName() +
            " contains emission slot which is no longer supported for Nubrix Material, use Nubrix Light Material "
            "instead.");
    return;
  }
  BaseLink link;
  link.SetLink(&material);
  gFormerLamps.push_back(link);
}

void showMaterialEmissionNotification() {
  // An early return keeps the list, so a later call can still show it.
  if (gFormerLamps.empty() || !GeIsMainThread() || !getNubrixPlugin()->isUiAllowed()) return;
  constexpr int FORMER_LAMPS = 10002;  // has a text that explains them
  logMessage(ErrorMsg{.code = FORMER_LAMPS}, true);
  for (BaseLink const& link : std::exchange(gFormerLamps, {})) {
    // Captured by value, because the button may be pressed after this loop has ended. The link is
    // resolved again then, and a deleted material gives null.
    auto const find = [link] { return static_cast<BaseMaterial*>(link.ForceGetLink()); };
    auto const select = [find] {
      BaseMaterial* const material = find();
      if (material && material->GetDocument()) material->GetDocument()->SetActiveMaterial(material);
    };
    BaseMaterial* const material = find();
    if (!material) continue;
    String const name = Converter::convertString(material->GetName());
    reportWarning("Material \"" + name +
                      "\" contains legacy Emission slot that will be rendered only as self "
                      "illumination.",
                  {.code = FORMER_LAMPS, .buttons = {{select, "Select material"}}});
  }
}

void convertMaterialPreviewOverride(BaseMaterial& material) {
  using namespace CommonMaterial;
  BaseContainer& c = *material.GetDataInstance();
  constexpr double USUAL_SIZE = 3;
  // One value off its default is enough: a size of 5 turns the switch on. Missing values count as
  // defaults and leave it alone.
  if (c.GetFloat(PreviewSize, USUAL_SIZE) != USUAL_SIZE || !c.GetBool(PreviewSwitch, true) || c.GetBool(RenderAsScene))
    c.SetBool(OwnPreviewSettings, true);
}

void convertLegacyBrightnessToLevel(BaseMaterial& material, ColorChannel const& channel, bool colorManaged,
                                    bool multiplyOnly) {
  BaseContainer& c = *material.GetDataInstance();
  BaseDocument* const document = material.GetDocument() ? material.GetDocument() : GetActiveDocument();
  ::Vector const color = c.GetVector(channel.color) * c.GetFloat(channel.level, 1);

  if (auto* const texture = static_cast<BaseShader*>(c.GetLink(channel.texture, document, NodeType::Shader))) {
    // A colour up to white has room for the brightness.
    constexpr float WHITE = 1.001f;
    // Colour 0.5 at level 1.5 gives 0.75 and is stored with level 1. Colour 0.8 at level 2 gives
    // 1.6, which needs the shader unless the caller asks for multiplication only. The margin above
    // 1 absorbs rounding.
    if (!multiplyOnly && float(getLargest(color)) >= WHITE) return keepBrightnessInShader(material, *texture, channel);
    c.SetVector(channel.color, color);
    c.SetFloat(channel.level, 1);
    return;
  }

  // The same light from the brightest colour that can be shown. Linear colours are scaled as before.
  if (!colorManaged || !hasDisplayColors(InitRenderStruct(document))) return;
  ::Vector const light = TransformColor(color, SrgbToLinear);
  // The largest component becomes the level, and the colour is divided by it. Grey 0.5 at level 1
  // is about 0.214 as light, so it becomes white at level 0.214. Black keeps its stored colour and
  // gets level 0, which avoids a division by zero.
  double const level = getLargest(light);
  if (level > SMALLEST) c.SetVector(channel.color, TransformColor(light * (1 / level), LinearToSrgb));
  c.SetFloat(channel.level, level > SMALLEST ? level : 0);
}

void maskPropagationUpgrade(BaseMaterial& material) {
  using namespace CommonMaterial;
  BaseContainer& c = *material.GetDataInstance();
  c.SetInt32(RenderElementsShow, c.GetBool(RenderElementsShowBehind, true) ? Behind : ThisSurfaceOnly);
}

void keepSubsurfaceColor(BaseMaterial& material) {
  using namespace GeneralMaterial;
  BaseContainer& c = *material.GetDataInstance();
  if (!c.GetBool(DiffuseOn) || !c.GetBool(VolumeOn) || c.GetInt32(VolumeMode) != VolumeIsSubsurface) return;
  BaseDocument* const document = material.GetDocument() ? material.GetDocument() : GetActiveDocument();
  ::Vector const color = c.GetVector(Diffuse.color);
  // A texture or unequal components mean that the surface had a colour of its own, which must
  // stay.
  if (color != ::Vector(color.x, color.x, color.x) || c.GetLink(Diffuse.texture, document)) return;

  // Its grey becomes part of the level, which is an amount of light.
  bool const isShown = hasDisplayColors(InitRenderStruct(document));
  // Shown grey 0.5 is about 0.214 as light; with levels 1 and 0.8 the new level is about 0.171.
  double const grey = isShown ? TransformColor(color, SrgbToLinear).x : color.x;
  double const level = c.GetFloat(Diffuse.level, 1) * c.GetFloat(Subsurface.level, 1);
  c.SetVector(Diffuse.color, c.GetVector(Subsurface.color));
  c.SetFloat(Diffuse.level, level * grey);
  // Without a subsurface texture, the diffuse amount and mode stay as they are. With one, both
  // channels link to the same shader.
  if (!c.GetLink(Subsurface.texture, document)) return;
  for (Int32 ColorChannel::*const id : {&ColorChannel::texture, &ColorChannel::amount, &ColorChannel::mode})
    c.SetData(Diffuse.*id, GeData(c.GetData(Subsurface.*id)));
}

void disableEnvironmentBlackEmission(BaseMaterial& material) {
  using namespace GeneralMaterial;
  BaseContainer& c = *material.GetDataInstance();
  BaseDocument* const document = material.GetDocument();
  // There is no fallback to the active document here, as the search must cover the one that the
  // material belongs to.
  if (!document || !c.GetBool(EmissionOn) || c.GetLink(Emission.texture, document)) return;
  // A missing level reads as 0 and so counts as black.
  bool const isBlack = getLargest(c.GetVector(Emission.color) * c.GetFloat(Emission.level)) <= 0;
  if (isBlack && isForEnvironment(material, *document)) c.SetBool(EmissionOn, false);
}

}
