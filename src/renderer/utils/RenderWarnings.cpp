#include "renderer/utils/RenderWarnings.h"

#include "cinema/BaseMaterial.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "foundation/Guarded.h"
#include "foundation/StringUtils.h"
#include "materials/PhysicalMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/Multipass.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/materials/UsedMaterials.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

namespace {

// Of the host's list of layers.
constexpr Int32 LAYER_KIND = 1000, POST_EFFECTS = 12;

// The renderer's passes, whatever they show, come to the host as its post effects.
bool takesPasses(RenderData const& settings) {
  for (MultipassEntry const* layer = settings.GetFirstMultipass(); layer; layer = layer->GetNext())
    if (!layer->HasBits(NodeBit::Disabled) && layer->GetData().GetInt32(LAYER_KIND) == POST_EFFECTS) return true;
  return false;
}

// Empty: they are not.
String getReasonForLostPasses(RenderData const& settings, bool isShown) {
  bool const isSaving = settings.GetData().GetBool(RenderSettingsParameter::SavesPasses);
  if (isSaving && !takesPasses(settings))
    return "the host's list of layers lacks \"Post Effects\", which stands for all of them";
  if (!isSaving && !isShown) return "\"Save Multi-Pass Image\" is off in the render settings";
  return {};
}

bool isWatched(RenderSession const& session) { return !session.isInteractive() && !session.isPreview(); }

enum Problem { LostPasses, SolidTranslucency, Darkness, Exposure, ProblemCount };

// Some hosts render a film as many single frames: a frame says nothing that one before it has said.
struct LastProblem {
  String text;
  BaseTime frame;
};
Guarded<LastProblem[ProblemCount]> gLastProblems;

// An empty text: there is no such problem.
void report(Problem problem, VideoPostStruct const& call, String const& text) {
  String const name = Converter::convertString(call.document->GetDocumentName().GetString());
  LastProblem const now{text.empty() ? String() : name + "\n" + text, call.document->GetTime()};
  LastProblem last = now;
  {
    auto const problems = gLastProblems.access();
    std::swap((*problems)[problem], last);
  }
  if (!text.empty() && (now.text != last.text || now.frame <= last.frame)) reportWarning(text);
}

// Light goes through to the other side of a surface only if there is nothing between the two.
bool isSolidTranslucency(BaseMaterial& material) {
  using namespace PhysicalMaterialParameter;
  BaseContainer const& c = *material.GetDataInstance();
  return material.IsInstanceOf(MaterialType::Physical) && c.GetBool(TranslucencyOn) && !c.GetBool(ThinWalled) &&
         c.GetFloat(TranslucencyFraction.value) > 0;
}

}

void RenderWarnings::warnOfLostPasses(RenderSession const& session, VideoPostStruct const& call, bool isShown) {
  if (!isWatched(session) || call.netContext) return;
  GeListHead const* const passes = Multipass::NubrixMultipassHook::getActiveMultipassHead(*call.document);
  RenderData const* const settings = call.document->GetActiveRenderData();
  bool const hasPasses = Multipass::PassInterfaceIterator(passes).nextInterface();
  String const reason = hasPasses && settings ? getReasonForLostPasses(*settings, isShown) : String();
  report(LostPasses, call, reason.empty() ? reason : "The render passes are not saved: " + reason);
}

void RenderWarnings::warnOfSolidTranslucency(RenderSession const& session) {
  if (!isWatched(session)) return;
  VideoPostStruct const& call = *session.frameData.videoPostStruct;
  UsedMaterials used;
  used.collect(&call);
  Stack<String> names;
  for (BaseMaterial* material = call.document->GetFirstMaterial(); material; material = material->GetNext())
    if (used.contains(material) && isSolidTranslucency(*material))
      names.push_back(Converter::convertString(material->GetLabel()));
  String const text = "Translucency needs \"Thin wall\". Without it no light comes through ";
  report(SolidTranslucency, call, names.empty() ? String() : text + Str::listToStr(names, L", ", L" and "));
}

bool RenderWarnings::warnOfDarkness(RenderSession const& session) {
  IFrameBuffer const& frameBuffer = session.core->getFrameBuffer();
  if (!isWatched(session)) return true;
  if (!frameBuffer.hasImage()) return false;

  // Volumes may glow in a scene without light.
  auto const isBlack = [&] {
    constexpr int BEAUTY = -1, PLAIN = 0;
    for (Rgb const& pixel : frameBuffer.readPreview(BEAUTY, 1, PLAIN, frameBuffer.getRegion()).pixels)
      if (pixel.r + pixel.g + pixel.b > 0) return false;
    return true;
  };
  bool const hasLight = session.core->getStats().getValue(StatId::Lights) > 0 || session.frameData.getLights().size();
  String problem;
  if (!hasLight && isBlack())
    problem = "The picture is black, since the scene has no light: add a lamp, a sun or a sky";
  report(Darkness, *session.frameData.videoPostStruct, problem);
  return true;
}

void RenderWarnings::warnOfExposure(RenderSession const& session) {
  IFrameBuffer const& frameBuffer = session.core->getFrameBuffer();
  if (!isWatched(session) || !frameBuffer.hasImage()) return;
  constexpr int BEAUTY = -1, STEP = 4, EXPOSED = 0x43;  // without effects, which take time
  constexpr float WHITE = 0.95f, BLACK = 0.003f, NEARLY_ALL = 0.98f;
  auto const pixels = frameBuffer.readPreview(BEAUTY, STEP, EXPOSED, frameBuffer.getRegion()).pixels;
  int white = 0, black = 0, all = 0;
  for (Rgb const& pixel : pixels) {
    ++all;
    white += std::min({pixel.r, pixel.g, pixel.b}) > WHITE;
    black += std::max({pixel.r, pixel.g, pixel.b}) < BLACK;
  }
  bool const hasLight = session.core->getStats().getValue(StatId::Lights) > 0 || session.frameData.getLights().size();
  bool const isPhotographic = session.settings->get(Setting::PhotographicExposure).toBool();
  String problem;
  if (float(white) > NEARLY_ALL * float(all))
    problem = String("Nearly all of the picture is white: ") +
              (isPhotographic ? String("lower \"ISO\", raise \"F-number\" or \"Shutter speed\"")
                              : String("lower \"Exposure\" in the render settings")) +
              ", or dim the lights";
  if (float(black) > NEARLY_ALL * float(all) && hasLight)
    problem = String("Nearly all of the picture is black: ") +
              (isPhotographic ? String("raise \"ISO\", lower \"F-number\" or \"Shutter speed\", or raise")
                              : String("raise \"Exposure\" in the render settings, or")) +
              " the power of the lights";
  report(Exposure, *session.frameData.videoPostStruct, problem);
}

}
