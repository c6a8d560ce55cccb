// Gives every parameter that a user sees and can change another value, and every menu each of its entries, in scenes
// where that should matter, and lists those that leave all pictures as they were. `bench_Controls sun` looks only at
// nodes whose name contains that word. `REASONS` names what the scenes lack for other parameters to matter.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "QuietConsole.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/GuiTypes.h"
#include "cinema/Host.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/PanelKeys.h"
#include "plugin/PluginIds.h"

namespace {

constexpr int WIDTH = 60, HEIGHT = 40;

struct Reason {
  Int32 first, last;  // ids
  char const* text;
};
constexpr Reason REASONS[] = {
    {900, 999, "names and layers"},
    {2129, 2129, "the window"},
    {2133, 2133, "the light, without which all else is still"},
    {2141, 2143, "kept for cores with light caches"},
    {2146, 2146, "kept for cores with light caches"},
    {2161, 2164, "displacement"},
    {2166, 2169, "interactive renders"},
    {2175, 2175, "displacement"},
    {2313, 2313, "the camera has its own"},
    {2404, 2418, "kept for cores with light caches"},
    {2503, 2503, "longer renders"},
    {2514, 2514, "render passes"},
    {2601, 2601, "the camera has its own"},
    {2620, 2621, "each of the two ends the other"},
    {2646, 2646, "both sizes of glare, which are alike when new"},
    {2662, 2668, "curves that are drawn"},
    {2712, 2712, "a second render"},
    {2801, 2804, "Team Render"},
    {2913, 2918, "limits beyond these scenes"},
    {2921, 2924, "speed"},
    {2925, 2929, "older documents, and those of other renderers"},
    {2931, 2933, "longer renders"},
    {2941, 2941, "kept: the core chooses by itself"},
    {2944, 2944, "uneven skies"},
    {2971, 2974, "interactive renders"},
    {2981, 2985, "kept for cores with photons"},
    {3025, 3025, "regions that are drawn"},
    {4050, 4099, "the viewport"},
    {4207, 4207, "caustics"},
    {4220, 4240, "render passes, and conversion by a button"},
    {6121, 6121, "the switch before it"},
    {6126, 6126, "another unit for the same value"},
    {6135, 6136, "the viewport, and caustics"},
    {6230, 6230, "lists"},
    {7003, 7003, "the viewport"},
    {7014, 7014, "the switch before it"},
    {7030, 7035, "a sun in view"},
    {7130, 7130, "lists"},
    {4890, 4890, "strong reflections of rough things"},
    {9013, 9013, "depth of field"},
    {9017, 9017, "a choice for the number beside it"},
    {9044, 9044, "tone mapping"},
    {11060, 11080, "lists"},
    {11105, 11115, "corners with a size"},
    {11221, 11221, "a texture"},
    {11280, 11280, "lists"},
    {11331, 11331, "a texture"},
    {11510, 11510, "images seen from close by"},
    {11542, 11546, "regions that are switched on"},
    {11551, 11552, "the host's materials, and numbers"},
    {11562, 11562, "several files"},
    {11614, 11614, "a look-up table"},
    {11811, 11832, "a texture for each side"},
    {12301, 12332, "ranges: there is nothing random without them"},
    {15420, 15420, "textures that apply inside"},
    {18121, 18230, "a photograph behind it"},
    {20005, 20005, "displacement"},
    {20502, 20502, "displacement"},
    {20702, 20706, "a sheen that is not black"},
    {21109, 21109, "another name for the same value"},
    {23005, 23005, "values above 100 %"},
    {23021, 23025, "a base without a texture"},
    {990010, 990010, "the viewport"},
    {1001068, 1001069, "the host's own textures"},
};

// A scene around the node whose parameters change: a material, a shader in one, an object, a tag or the render
// settings. A node may have several scenes; it is enough when a parameter shows in one of them.
struct Scene {
  std::string name, subject;  // the node and its id in the document; none: the render settings
  std::string materials, objects;
  std::string settings;  // further render settings
};

std::string makeMaterial(std::string const& id, Int32 type, std::string const& rest = "") {
  return "{\"id\": \"" + id + "\", \"type\": " + std::to_string(type) + rest + "}";
}
std::string makeObject(std::string const& type, std::string const& place, std::string const& material) {
  return "{\"type\": " + type + ", " + place + R"(, "tags": [{"type": 5616, "material": ")" + material + "\"}]}";
}

// A ball and a cube of the material on a checkered floor, behind glass and before a mirror, under a lamp and a sky.
std::string const SURROUNDINGS =
    makeObject("5168", R"("params": {"1230": 1200.0, "1231": 1200.0})", "checker") + ", " +
    makeObject("5159", R"("pos": [0, 100, 260], "params": {"1100": [700, 200, 20]})", "mirror") +
    R"(, {"type": 1053478, "params": {"21001": 0, "21101": [0.3, 0.4, 0.6]}})";
std::string const LAMP =
    R"(, {"type": 1032104, "pos": [-250, 400, -200], "rot": [-0.9, -0.9, 0], "params": {"6032": 120.0, "6033": 120.0}})";
std::string const CAMERA = R"({"id": "camera", "type": 5103, "pos": [0, 160, -420], "rot": [0, -0.15, 0])";
std::string const BODIES =
    ", " + makeObject("5159", R"("pos": [0, 120, -150], "params": {"1100": [60, 240, 5]})", "glass") + ", " +
    makeObject("5160", R"("pos": [-70, 60, 0], "params": {"1110": 60.0})", "subject") + ", " +
    makeObject("5159", R"("pos": [80, 50, 30], "rot": [0.5, 0, 0], "params": {"1100": [100, 100, 100]})", "subject");
// A colourful picture for shaders that change one; "inner" is its name.
std::string const INNER = R"(, "shaders": [{"id": "inner", "type": 5833, "params": {"1000": {"file": ")" SOURCE_DIR
                          R"(/examples/first.png"}}}])";
std::string const WHITE = makeMaterial("subject", Kestal::Nubrix::MaterialType::General);

std::vector<Scene> makeScenes() {
  using namespace Kestal::Nubrix;
  std::vector<Scene> scenes;
  for (
      char const* const settings :
      {"", R"(, "2312": true, "2302": 0.5, "2313": 480.0, "2511": true)",
       R"(, "2620": true, "2604": 4.0, "2630": true, "2631": true, "2632": 3.0, "2633": 0.1, "2636": 5.0, "2646": true)"})
    scenes.push_back({"render settings", "", WHITE, BODIES + LAMP, settings});
  std::pair<char const*, Int32> const MATERIALS[] = {
      {"general material", MaterialType::General}, {"physical material", MaterialType::Physical},
      {"light material", MaterialType::Light},     {"skin material", MaterialType::Skin},
      {"volume material", MaterialType::Volume},   {"shadow catcher", MaterialType::ShadowCatcher}};
  for (auto const& [name, type] : MATERIALS)
    scenes.push_back({name, "subject", makeMaterial("subject", type), BODIES + LAMP});
  scenes.push_back({"volume material", "subject",
                    makeMaterial("subject", MaterialType::Volume,
                                 R"(, "params": {"15110": [0.5, 0.6, 0.9], "15120": 50.0, "15210": [0.8, 0.8, 0.8],
                                                 "15310": [0.1, 0.2, 0.1], "15320": 200.0})"),
                    BODIES + LAMP});
  scenes.push_back(
      {"physical material", "subject",
       makeMaterial("subject", MaterialType::Physical,
                    R"(, "params": {"20302": 0.8, "20208": 0.3, "20220": 0.7, "20810": 50.0}, "set": {"20005": true})"),
       BODIES + LAMP});

  // On the colour, where a picture lies below those that change one.
  struct {
    char const* name;
    Int32 type;
    char const* params;
  } const SHADERS[] = {
      {"bitmap shader", ShaderType::Bitmap, R"("11520": {"file": ")" SOURCE_DIR R"(/examples/first.png"})"},
      {"ambient occlusion", ShaderType::AmbientOcclusion, ""},
      {"wire shader", ShaderType::Wire, ""},
      {"colour mix", ShaderType::ColorMix, R"("11704": 0.5)"},
      {"output shader", ShaderType::Output, R"("11601": {"link": "inner"})"},
      {"mixture", ShaderType::Mixture, R"("23003": 0.5, "23011": [0.7, 0.4, 0.2], "23022": {"link": "inner"})"},
      {"triplanar shader", ShaderType::Triplanar, R"("11812": {"link": "inner"})"},
      {"UVW randomizer", ShaderType::UvwRandomizer, R"("12302": {"link": "inner"})"},
      {"sky shader", ShaderType::Sky, ""},
      {"round edges", ShaderType::RoundEdges, ""},
      {"normal shader", ShaderType::Normal, ""}};
  for (auto const& [name, type, params] : SHADERS) {
    bool const isRelief = type == ShaderType::RoundEdges || type == ShaderType::Normal;
    std::string const use = isRelief ? R"("4108": true, "4850": 1.0, "4851")" : R"("4301")";
    scenes.push_back(
        {name, "shader",
         makeMaterial("subject", MaterialType::General,
                      ", \"params\": {" + use + R"(: {"link": "shader"}}, "shaders": [{"id": "shader", "type": )" +
                          std::to_string(type) + ", \"params\": {" + params + "}" + INNER + "}]"),
         BODIES + LAMP});
  }
  auto const addObject = [&](char const* name, Int32 type, char const* rest) {
    scenes.push_back({name, "subject object", WHITE,
                      BODIES + ", {\"id\": \"subject object\", \"type\": " + std::to_string(type) + rest + "}"});
  };
  addObject("light object", ObjectType::Light,
            R"(, "pos": [60, 170, 80], "rot": [2.9, -0.3, 0], "params": {"6032": 120.0, "6033": 120.0})");
  addObject("sun object", ObjectType::Sun, R"(, "params": {"7004": 0.01}, "set": {"7021": 2.6, "7022": 0.7})");
  addObject("sky object", ObjectType::Sky, R"(, "params": {"21010": 0.02})");
  scenes.push_back({"camera tag", "camera", WHITE, BODIES + LAMP});
  return scenes;
}

BaseDocument* open(Scene const& scene) {
  bool const isCamera = scene.subject == "camera";
  std::string const json = R"({ "cinema": 1, "materials": [ )" + scene.materials + R"(,
    {"id": "checker", "type": 1032100, "params": {"4301": {"link": "c"}}, "shaders": [{"id": "c", "type": 5800, "params": {"1002": 9, "1003": 9}}]},
    {"id": "glass", "type": 1032100, "params": {"4101": false, "4104": true}},
    {"id": "mirror", "type": 1032100, "params": {"4101": false, "4103": true, "4541": 100.0}} ],
    "objects": [ )" + SURROUNDINGS +
                           scene.objects + ", " + CAMERA + (isCamera ? R"(, "tags": [{"type": 1032177}])" : "") +
                           R"(} ],
    "render": [ {"active": true, "params": {"5300": 1030480}, "videoPosts": [{"type": 1030480, "params": {"2501": 4)" +
                           scene.settings + R"(}}]} ],
    "camera": "camera" })";
  ::String error;
  BaseDocument* const document = ParseDocument(json.c_str(), &error);
  if (!document) {
    std::fprintf(stderr, "%s: %s\n%s\n", scene.name.c_str(), error.ToUtf8().c_str(), json.c_str());
    std::exit(1);
  }
  return document;
}

BaseList2D* findSubject(BaseDocument& document, Scene const& scene) {
  if (scene.subject.empty()) return document.GetActiveRenderData()->GetFirstVideoPost();
  if (scene.subject == "subject") return document.GetFirstMaterial();
  if (scene.subject == "shader") return document.GetFirstMaterial()->GetFirstShader();
  BaseObject* const object = document.FindObject(scene.subject.c_str());
  return scene.subject == "camera" ? static_cast<BaseList2D*>(object->GetFirstTag()) : object;
}

// A value that is not the one there, and what a reader is told of it.
struct Change {
  DescID id;
  GeData value;
  std::string name, text;
  bool isTexture = false;
};
using Changes = std::vector<Change>;

void apply(BaseList2D& node, Change const& change) {
  if (!change.isTexture) {
    node.SetParameter(change.id, change.value, DESCFLAGS_SET::UserInteraction);
    return;
  }
  constexpr Int32 CHECKER = 5800;
  BaseShader* const shader = BaseShader::Alloc(CHECKER);
  node.InsertShader(shader);
  node.SetParameter(change.id, GeData(shader), DESCFLAGS_SET::UserInteraction);
}

using Picture = std::vector<Float32>;
Picture render(Scene const& scene, Changes const& changes) {
  BaseDocument* document = open(scene);
  for (Change const& change : changes) apply(*findSubject(*document, scene), change);
  MultipassBitmap* bitmap = MultipassBitmap::Alloc(WIDTH, HEIGHT, ColourMode::RgbaFloat);
  RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                 RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, nullptr);
  Picture picture(4 * WIDTH * HEIGHT);
  for (int y = 0; y < HEIGHT; ++y) bitmap->GetLine(0, y, WIDTH, &picture[4 * WIDTH * y]);
  MultipassBitmap::Free(bitmap);
  BaseDocument::Free(document);
  return picture;
}

// What the panel offers once the changes are made; switches that open a group come apart from the rest.
struct Offer {
  Changes changes, openers;
};
Offer readPanel(Scene const& scene, Changes const& made) {
  BaseDocument* document = open(scene);
  BaseList2D& node = *findSubject(*document, scene);
  for (Change const& change : made) apply(node, change);
  Description description;
  node.GetDescription(&description);
  Offer offer;
  std::set<Int32> hiddenGroups;
  BaseContainer* entry = nullptr;
  DescID id, group;
  for (description.BrowseInit(); description.GetNext(&entry, id, group);) {
    bool const isHidden = entry->GetBool(DESC_HIDE) || (group.GetDepth() && hiddenGroups.contains(group[0].id));
    if (isHidden) {
      hiddenGroups.insert(id[0].id);
      continue;
    }
    if (entry->GetBool(DescKey::TakesShaders) && node.GetEnabling(id, {}, DESCFLAGS_ENABLE(0), entry))
      offer.changes.push_back({id, {}, entry->GetString(DescKey::Name).ToUtf8(), "a texture", true});
    GeData value;
    if (!node.GetParameter(id, value) || !node.GetEnabling(id, value, DESCFLAGS_ENABLE(0), entry)) continue;

    auto const add = [&](GeData const& other, std::string const& text) {
      offer.changes.push_back({id, other, entry->GetString(DescKey::Name).ToUtf8(), text});
    };
    BaseContainer const* const choices = entry->FindContainer(DescKey::Choices);
    BaseContainer const* const former = entry->FindContainer(PanelKey::FormerChoices);
    Int32 const type = id[0].dataType;
    if (choices && choices->DataAt(0)) {
      for (Int32 i = 0; choices->DataAt(i); ++i)
        if (Int32 const choice = choices->IdAt(i);
            choice != value.GetInt32() && (!former || former->GetType(choice) == DataType::None))
          add(choice, choices->DataAt(i)->GetString().ToUtf8());
    } else if (type == DataType::Switch) {
      bool const opens = entry->FindCustomData(DescKey::Switches, 1000486) && !value.GetBool();
      (opens ? offer.openers : offer.changes)
          .push_back({id, !value.GetBool(), entry->GetString(DescKey::Name).ToUtf8(), value.GetBool() ? "off" : "on"});
    } else if (type == DataType::Integer || type == DataType::Real) {
      auto const get = [&](Int32 key, Float preset) {
        return type == DataType::Real ? entry->GetFloat(key, preset) : Float(entry->GetInt32(key, Int32(preset)));
      };
      Float const now = type == DataType::Real ? value.GetFloat() : value.GetInt32();
      Float const low = std::max(get(DescKey::Minimum, -1e9), get(DESC_MINSLIDER, -1e9));
      Float const high = std::min(get(DescKey::Maximum, 1e9), get(DESC_MAXSLIDER, 1e9));
      Float other = high < 1e9 && low > -1e9
                        ? (now < (low + high) / 2 ? low + 0.8 * (high - low) : low + 0.2 * (high - low))
                        : std::clamp(now * 2 + 1, low, high);
      if (type == DataType::Integer) other = std::round(other);
      add(type == DataType::Real ? GeData(other) : GeData(Int32(other)), std::to_string(other));
    } else if (type == DataType::Colour || type == DataType::Vector) {
      add(value.GetVector() == Vector(0.9, 0.2, 0.1) ? Vector(0.1, 0.3, 0.9) : Vector(0.9, 0.2, 0.1), "another colour");
    }
  }
  BaseDocument::Free(document);
  return offer;
}

char const* findReason(Int32 id) {
  for (Reason const& reason : REASONS)
    if (id >= reason.first && id <= reason.last) return reason.text;
  return nullptr;
}

// Whether a change shows in any of a node's scenes.
struct Outcome {
  std::string text;
  bool isShown = false;
};
using Outcomes = std::map<std::pair<Int32, std::string>, Outcome>;

// All that the panel offers, and below each switch what that opens.
void compare(Scene const& scene, Changes const& made, std::set<Int32>& known, Outcomes& outcomes) {
  constexpr size_t DEEPEST = 2;
  Offer const offer = readPanel(scene, made);

  Picture const before = render(scene, made);
  auto const isShown = [&](Changes with, Picture const& without, Change const& change) {
    with.push_back(change);
    return render(scene, with) != without;
  };
  // How a texture mixes shows only where there is one: it stands a little before in the panel.
  auto const isShownWithTexture = [&](Change const& change) {
    constexpr Int32 FARTHEST = 6;
    Int32 const id = change.id[0].id;
    for (Change const& texture : offer.changes) {
      Int32 const distance = id - texture.id[0].id;
      if (!texture.isTexture || distance <= 0 || distance > FARTHEST) continue;
      Changes with = made;
      with.push_back(texture);
      if (isShown(with, render(scene, with), change)) return true;
    }
    return false;
  };

  std::set<Int32> now;
  for (Change const& change : offer.changes) {
    Int32 const id = change.id[0].id;
    if (known.contains(id)) continue;
    now.insert(id);
    Outcome& outcome = outcomes[{id, change.text}];
    outcome.text = change.name + " (" + std::to_string(id) + "), " + change.text +
                   (made.empty() ? "" : ", with " + made.back().name);
    if (outcome.isShown || findReason(id)) continue;
    outcome.isShown = isShown(made, before, change) || isShownWithTexture(change);
  }
  known.merge(now);
  for (Change const& opener : offer.openers) {
    if (made.size() >= DEEPEST || !known.insert(opener.id[0].id).second) continue;
    Changes with = made;
    with.push_back(opener);
    compare(scene, with, known, outcomes);
  }
}

}

int main(int argc, char** argv) {
  quietenConsole();
  HostOptions options;
  options.noInterface = true;
  Host* const host = Host::Start(options);
  if (!host->Attach(CinemaPluginEntry, SOURCE_DIR)) return 1;
  host->Launch();

  std::map<std::string, Outcomes> nodes;
  for (Scene const& scene : makeScenes()) {
    if (argc > 1 && scene.name.find(argv[1]) == std::string::npos) continue;
    std::set<Int32> known;
    compare(scene, {}, known, nodes[scene.name]);
  }
  int all = 0, explained = 0, idle = 0;
  for (auto const& [name, outcomes] : nodes)
    for (auto const& [change, outcome] : outcomes) {
      ++all;
      if (findReason(change.first)) {
        ++explained;
      } else if (!outcome.isShown) {
        ++idle;
        std::printf("%s: %s\n", name.c_str(), outcome.text.c_str());
      }
    }
  std::printf("%d changes tried, %d of them left out with a reason, %d show nothing\n", all, explained, idle);
  std::fflush(stdout);
  std::_Exit(0);
}
