/*
 * Looks at the document, its materials, the objects and the pixels of a render, and tells the user
 * why the picture may not be what they expect. The entry points rule out the renders that they do
 * not concern, work out a text and pass it to report(), which compares it with the last text for
 * the same kind of problem. An empty text goes there as well, because it clears what is
 * remembered. The buttons may be pressed long after the check, so their functions hold a
 * document's marker and look the document up again.
 */
#include "renderer/utils/RenderWarnings.h"

#include <algorithm>

#include "app/Plugin.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CommandData.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "foundation/Guarded.h"
#include "foundation/StringUtils.h"
#include "lights/LightChecks.h"
#include "materials/PhysicalMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/MaterialPool.h"
#include "renderer/Multipass.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/materials/MaterialSlot.h"
#include "renderer/materials/UsedMaterials.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"
#include "utils/RenderSettingsParameters.h"
#include "utils/TextureTagParameters.h"

namespace Kestal::Nubrix {

namespace {

// Of the host's list of layers.
constexpr Int32 LAYER_KIND = 1000, POST_EFFECTS = 12;

// Our render passes, whatever they show, come to the host as its post effects.
bool takesPasses(RenderData const& settings) {
  // A disabled layer does not count. One enabled layer of the right kind is enough, wherever it
  // stands in the list.
  for (MultipassEntry const* layer = settings.GetFirstMultipass(); layer; layer = layer->GetNext())
    if (!layer->HasBits(NodeBit::Disabled) && layer->GetData().GetInt32(LAYER_KIND) == POST_EFFECTS) return true;
  return false;
}

// Empty: they are not.
String getReasonForLostPasses(RenderData const& settings, bool isShown) {
  // Two of the four cases are fine: saving with a suitable layer, and not saving while the user
  // sees the passes. Passes that should be saved but have no layer are reported even if they are
  // shown.
  bool const isSaving = settings.GetData().GetBool(RenderSettingsParameter::SavesPasses);
  if (isSaving && !takesPasses(settings))
    return "the host's list of layers lacks \"Post Effects\", which stands for all of them";
  if (!isSaving && !isShown) return "\"Save Multi-Pass Image\" is off in the render settings";
  return {};
}

// warnOfWhiteness() does without this test, because it serves interactive renders too.
bool isWatched(RenderSession const& session) { return !session.isInteractive() && !session.isPreview(); }

// The values index gLastProblems, so ProblemCount has to stay last.
enum Problem { LostPasses, Endlessness, SolidTranslucency, SharedRelief, NoLight, Whiteness, Darkness, ProblemCount };

// Some hosts render a film as many single frames: a frame says nothing that one before it has said.
struct LastProblem {
  // The document's name and the message, or empty if the last check found nothing wrong.
  String text;
  BaseTime frame;
};
// Shared by all renders, one entry for each kind of problem, so that one kind does not make
// another speak again.
Guarded<LastProblem[ProblemCount]> gLastProblems;

// An empty text: there is no such problem.
void report(Problem problem, VideoPostStruct const& call, String const& text,
            Stack<ErrorMsg::UserCallback> buttons = {}) {
  // With the name in the text, the same message is said again for a document of another name.
  String const name = Converter::convertString(call.document->GetDocumentName().GetString());
  LastProblem const now{text.empty() ? String() : name + "\n" + text, call.document->GetTime()};
  LastProblem last = now;
  {
    // The swap stores the new state and fetches the former one under a single lock. The block ends
    // before the warning goes out, so the lock is not held meanwhile.
    auto const problems = gLastProblems.access();
    std::swap((*problems)[problem], last);
  }
  // Say frames 0, 1 and 2 have the same problem: only frame 0 speaks, since the text stays and the
  // time grows. A second render from frame 0 speaks again, as 0 <= 2. If frame 1 had been fine,
  // its empty text would make frame 2 speak.
  if (!text.empty() && (now.text != last.text || now.frame <= last.frame))
    reportWarning(text, {.buttons = std::move(buttons)});
}

// Light goes through to the other side of a surface only if there is nothing between the two.
bool isSolidTranslucency(BaseMaterial& material) {
  using namespace PhysicalMaterialParameter;
  BaseContainer const& c = *material.GetDataInstance();
  // A fraction counts only while translucency is switched on, and a fraction of 0 is no problem,
  // since no light is meant to get through.
  return material.IsInstanceOf(MaterialType::Physical) && c.GetBool(TranslucencyOn) && !c.GetBool(ThinWalled) &&
         c.GetFloat(TranslucencyFraction.value) > 0;
}

// Instances share a mesh, also once it is displaced, though each has another place in the projected picture.
bool hasProjectedRelief(ManualRayObject const& object, MaterialPool& pool) {
  RayObject const* const ray = object.getRayObject();
  // The loop does not run at all without a ray object or for an object that is no instance.
  // Textures without data, or whose material has no slot in the pool, are passed over.
  for (int i = 0; ray && ray->instance && i < ray->textureCount; ++i) {
    TexData const* const texData = VolumeData::GetTexData(ray, i);
    if (!texData || texData->projection != TextureProjection::CameraMapping) continue;
    MaterialPool::MaterialSlot const* const slot = pool.getMaterialSlot(texData->material);
    if (slot && slot->displacement.enabled.get()) return true;
  }
  return false;
}

// A share of the pixels read, which has to be exceeded: of 1000 pixels 981 are enough, 980 are
// not.
constexpr float NEARLY_ALL = 0.98f;

// Steps from one to the next. Interactive renders are looked at again and again.
constexpr int MANY_PIXELS = 4, FEW_PIXELS = 16;

// Of the pixels as the screen shows them, but for effects, which take time.
template<class Condition>
float getShare(RenderSession const& session, Condition const& isCounted, int step = MANY_PIXELS) {
  constexpr int BEAUTY = -1, EXPOSED = ReadFlag::Weighted | ReadFlag::ToneMapped | ReadFlag::Linear;
  IFrameBuffer const& frameBuffer = session.core->getFrameBuffer();
  auto const pixels = frameBuffer.readPreview(BEAUTY, step, EXPOSED, frameBuffer.getRegion()).pixels;
  // Without pixels this is 0 / 1 = 0, so an empty preview counts as neither white nor black.
  return float(std::count_if(pixels.begin(), pixels.end(), isCounted)) / std::max<float>(1, float(pixels.size()));
}

// The first is the value to set, the second the limit above which it is advised. An exposure of 0
// gets the advice; -4 does not, nor does -5, so whoever has followed the advice is not given it
// again.
constexpr float DAYLIGHT = -5, ENOUGH_FOR_DAYLIGHT = -4;  // exposures

// The type alone is not enough: isLightNode() has to accept the sun or sky as well. The first that
// passes ends the walk.
bool isLitByDay(BaseDocument& document) {
  for (Detail::C4DNodeIterator<BaseObject> object(document.GetFirstObject()); object; ++object)
    if (((*object)->IsInstanceOf(ObjectType::Sun) || (*object)->IsInstanceOf(ObjectType::Sky)) &&
        isLightNode(*object, nullptr, {}))
      return true;
  return false;
}

// The host's render into a view: any change of the document ends it.
bool isInView(VideoPostStruct const& call) {
  return !(Int32(call.renderFlags) & (Int32(RENDERFLAGS::ExternalRender) | Int32(RENDERFLAGS::PictureViewer)));
}

// The document whose renderer got the value; null when it was closed.
BaseDocument* setByUser(Optional<GeMarker> const& marker, Int32 parameter, GeData const& value) {
  // The marker may be unset, or its document closed since the warning, so the document is used
  // only once its renderer has been found.
  BaseDocument* const document = marker ? Converter::findDocumentByMarker(*marker) : nullptr;
  BaseVideoPost* const renderer = RenderVP::find(document);
  if (!renderer) return nullptr;
  UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
  // The undo has to come before the change, because it records the state that the user gets back.
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, renderer);
  renderer->SetParameter(DescID(parameter), value);
  EventAdd();
  return document;
}

// The core has read its limits already.
void limitFilm(Optional<GeMarker> const& marker, int passes) {
  BaseDocument const* const document = setByUser(marker, RenderParameters::PassLimit, GeData(Int32(passes)));
  if (!document) return;
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  Optional<GeMarker> const running = session->getDocumentMarker();
  // A restart makes sense only if the session still belongs to this document and the user started
  // the render. Otherwise the new limit just waits in the settings. The marker is set here, as
  // setByUser() returns null without one.
  bool const isSame = running && *running == *marker && GlobalRenderInterface::isStartedByUser();
  if (isSame && document == GetActiveDocument()) GlobalRenderInterface::startAgain();
}

// As the user would, also in the picture. Another one may have been rendered since.
void exposeForDaylight(Optional<GeMarker> const& marker, bool isInView) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  Optional<GeMarker> const shown = session->getDocumentMarker();
  // If the session still holds this document's picture, its own settings are changed, and the
  // document's renderer is not touched here.
  if (!isInView && shown && marker && *shown == *marker) return session->settings->set(Setting::Exposure, DAYLIGHT);
  BaseDocument const* const document = setByUser(marker, RenderParameters::Exposure, GeData(Float(DAYLIGHT)));
  // The change has ended the render in the view, so it is started anew. The command names no
  // document, hence the test that this one is active.
  if (isInView && document && document == GetActiveDocument()) CallCommand(HostCommand::RenderView);
}

}

void RenderWarnings::warnOfLostPasses(RenderSession const& session, VideoPostStruct const& call, bool isShown) {
  if (!isWatched(session) || call.netContext) return;
  GeListHead const* const passes = Multipass::NubrixMultipassHook::getActiveMultipassHead(*call.document);
  RenderData const* const settings = call.document->GetActiveRenderData();
  // The first interface found is proof enough. Without passes or active render data the reason
  // stays empty, which clears an earlier warning.
  bool const hasPasses = Multipass::PassInterfaceIterator(passes).nextInterface();
  String const reason = hasPasses && settings ? getReasonForLostPasses(*settings, isShown) : String();
  report(LostPasses, call, reason.empty() ? reason : "The render passes are not saved: " + reason);
}

// Does not look at the limits itself: the caller has to know that there are none.
void RenderWarnings::warnOfEndlessFilm(RenderSession const& session) {
  using namespace RenderSettingsParameter;
  constexpr int ENOUGH_PASSES = 100;
  VideoPostStruct const& call = *session.frameData.videoPostStruct;
  BaseContainer const settings = call.render ? call.render->GetRenderData() : BaseContainer();
  // A still has the same first and last frame, and without render data both times are equal too,
  // so neither counts as a film.
  bool const isFilm = settings.GetTime(LastFrame) > settings.GetTime(FirstFrame);
  // Returning here leaves the remembered problem untouched, unlike a report with an empty text.
  if (!isWatched(session) || !isFilm || !GlobalRenderInterface::isStartedByUser()) return;
  String const passes = toStr(ENOUGH_PASSES);
  report(Endlessness, call,
         "This film stays on its first picture until you stop it: the render settings have no limit of passes, time or "
         "noise",
         {{[marker = session.getDocumentMarker()] { limitFilm(marker, ENOUGH_PASSES); },
           "Start again with " + passes + " passes for each picture"}});
}

void RenderWarnings::warnOfSolidTranslucency(RenderSession const& session) {
  if (!isWatched(session)) return;
  VideoPostStruct const& call = *session.frameData.videoPostStruct;
  UsedMaterials used;
  used.collect(&call);
  Stack<String> names;
  // Walking the document's list instead of the used materials names them in the document's order.
  for (BaseMaterial* material = call.document->GetFirstMaterial(); material; material = material->GetNext())
    if (used.contains(material) && isSolidTranslucency(*material))
      names.push_back(Converter::convertString(material->GetLabel()));
  String const text = "Translucency needs \"Thin wall\". Without it no light comes through ";
  report(SolidTranslucency, call, names.empty() ? String() : text + Str::listToStr(names, L", ", L" and "));
}

void RenderWarnings::warnOfSharedRelief(RenderSession const& session) {
  if (!isWatched(session)) return;
  Stack<String> names;
  for (auto const& [handle, object] : session.frameData.getObjects()) {
    if (!hasProjectedRelief(object, session.materialPool)) continue;
    String const name = Converter::convertString(object.getTopObject()->GetLabel());
    // Many instances may share a top object or a label: three called "Tree" are named once.
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
  }
  String const text = "Render instances have the relief of the first one, wherever a camera projects it: ";
  report(SharedRelief, *session.frameData.videoPostStruct,
         names.empty() ? String() : text + Str::listToStr(names, L", ", L" and "));
}

// True also means that there is nothing to tell, so that the caller can stop asking.
bool RenderWarnings::warnOfDarkness(RenderSession const& session) {
  IFrameBuffer const& frameBuffer = session.core->getFrameBuffer();
  if (!isWatched(session)) return true;
  if (!frameBuffer.hasImage()) return false;

  // Volumes may glow in a scene without light.
  auto const isBlack = [&] {
    // Reads with a step of 1, not as coarsely as getShare(): a single pixel above zero shows that
    // something glows, and ends the search.
    constexpr int BEAUTY = -1, PLAIN = 0;
    for (Rgb const& pixel : frameBuffer.readPreview(BEAUTY, 1, PLAIN, frameBuffer.getRegion()).pixels)
      if (pixel.r + pixel.g + pixel.b > 0) return false;
    return true;
  };
  // Either source is enough: the lights that the core counts or those in the frame's data.
  bool const hasLight = session.core->getStats().getValue(StatId::Lights) > 0 || session.frameData.getLights().size();
  String problem;
  // The order matters for speed: the whole picture is read only if there is no light.
  if (!hasLight && isBlack())
    problem = "The picture is black, since the scene has no light: add a lamp, a sun or a sky";
  report(NoLight, *session.frameData.videoPostStruct, problem);
  return true;
}

bool RenderWarnings::warnOfWhiteness(RenderSession const& session) {
  if (session.isPreview()) return true;
  // Too early: before the first pass is done there is nothing to judge.
  if (session.core->getStats().getPassCount() == 0 || !session.core->getFrameBuffer().hasImage()) return false;
  VideoPostStruct const& call = *session.frameData.videoPostStruct;
  bool const isPhotographic = session.settings->get(Setting::PhotographicExposure).toBool();
  // The darkest channel decides, so strong colours are not white: (1, 0.2, 0.2) has a minimum of
  // 0.2.
  auto const isWhite = [](Rgb const& pixel) { return std::min({pixel.r, pixel.g, pixel.b}) > 0.95f; };
  float const white = getShare(session, isWhite, session.isInteractive() ? FEW_PIXELS : MANY_PIXELS);
  // Photographic exposure goes by ISO, F-number and shutter speed, so advice on "Exposure" would
  // not help there.
  bool const isExposedForRooms =
      !isPhotographic && session.settings->get(Setting::Exposure).toFloat() > ENOUGH_FOR_DAYLIGHT;
  // The walk through the scene comes last, after the cheap tests. With 60% white, an exposure of 0
  // and a sun, the advice on daylight is given; without the sun a final render says nothing, since
  // 0.6 is below NEARLY_ALL.
  if (white >= 0.5f && isExposedForRooms && isLitByDay(*call.document)) {
    String const value = toStr(int(DAYLIGHT));
    // Whether the render is in a view is worked out now and captured as a value, so the button
    // needs nothing of the host's call.
    report(
        Whiteness, call,
        "Much of the picture is white: daylight needs a lower \"Exposure\" in the render settings, with a Nubrix Sun "
        "about " +
            value,
        {{[marker = session.getDocumentMarker(), isInView = isInView(call)] { exposeForDaylight(marker, isInView); },
          "Set Exposure to " + value}});
  } else if (session.isInteractive()) {
    return false;  // the next edit may bring the sun
  } else {
    String const advice = isPhotographic ? String("lower \"ISO\", raise \"F-number\" or \"Shutter speed\"")
                                         : String("lower \"Exposure\" in the render settings");
    report(Whiteness, call,
           white > NEARLY_ALL ? "Nearly all of the picture is white: " + advice + ", or dim the lights" : String());
  }
  return true;
}

void RenderWarnings::warnOfUnderexposure(RenderSession const& session) {
  if (!isWatched(session) || !session.core->getFrameBuffer().hasImage()) return;
  bool const hasLight = session.core->getStats().getValue(StatId::Lights) > 0 || session.frameData.getLights().size();
  bool const isPhotographic = session.settings->get(Setting::PhotographicExposure).toBool();
  // Here the brightest channel decides: a dark blue of (0, 0, 0.01) still counts as something to
  // see.
  float const black = getShare(session, [](Rgb const& pixel) {
    return std::max({pixel.r, pixel.g, pixel.b}) < 0.003f;
  });
  String problem;
  // A black picture without light is left to warnOfDarkness(), as more exposure would not help it.
  if (black > NEARLY_ALL && hasLight)
    problem = String("Nearly all of the picture is black: ") +
              (isPhotographic ? String("raise \"ISO\", lower \"F-number\" or \"Shutter speed\", or raise")
                              : String("raise \"Exposure\" in the render settings, or")) +
              " the power of the lights";
  report(Darkness, *session.frameData.videoPostStruct, problem);
}

}
