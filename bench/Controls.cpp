// Gives every parameter that a user sees and can change another value, and every menu each of its entries, in scenes
// where that should matter, and lists those that give no picture of their own. `bench_Controls sun` looks only at
// nodes whose name contains that word. `REASONS` names what the scenes lack for other parameters to matter.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "ControlReasons.h"
#include "ControlScenes.h"
#include "QuietConsole.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BasePlugin.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/GuiTypes.h"
#include "cinema/Host.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/PanelKeys.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/SceneSaverData.h"
#include "exchange/SaverTypes.h"
#include "plugin/PluginIds.h"
#include "utils/CustomTypes.h"

namespace CustomType = Kestal::Nubrix::CustomType;

namespace {

constexpr int WIDTH = 60, HEIGHT = 40;

// The mesh file of the proxy's scene: a cube that turns.
void writeMesh(std::filesystem::path const& file) {
  constexpr Int32 RANGE = 19021, DOCUMENT = 2;
  ::String error;
  BaseDocument* document = ParseDocument(
      R"({"cinema": 1, "fps": 25, "range": [0, 10], "materials": [{"id": "m", "type": 1032100}],
          "objects": [{"type": 5159, "params": {"1100": [120, 120, 120]}, "keys": {"904": [[0, [0, 0, 0]], [10, [0.7, 0.7, 0]]]},
                       "tags": [{"type": 5616, "material": "m"}]}]})",
      &error);
  RetrievePrivateData request;
  FindPlugin(Kestal::Nubrix::SaverType::Proxy, PluginType::SceneSaver)->Message(NodeMessage::PrivateData, &request);
  auto* const saver = static_cast<BaseList2D*>(request.data);
  SaverStart start{document};
  saver->Message(NodeMessage::SaverStarts, &start);
  saver->SetParameter(DescID(RANGE), DOCUMENT);
  saver->GetNodeData<SceneSaverData>()->Save(saver, Filename(file.c_str()), document, SCENEFILTER::ProgressAllowed);
  BaseDocument::Free(document);
}

BaseDocument* open(Scene const& scene) {
  bool const isCamera = scene.subject == "camera";
  std::string const json = R"({ "cinema": 1, "range": [0, 30], "frame": )" + std::to_string(scene.frame) +
                           R"(, "materials": [ )" + scene.materials + R"(,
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
  enum Kind { Value, Entry, Texture, Material } kind = Value;
};
using Changes = std::vector<Change>;

void apply(BaseList2D& node, Change const& change) {
  GeData value = change.value;
  if (change.kind == Change::Texture) {
    constexpr Int32 CHECKER = 5800;
    BaseShader* const shader = BaseShader::Alloc(CHECKER);
    node.InsertShader(shader);
    value = GeData(shader);
  } else if (change.kind == Change::Material) {
    BaseMaterial* last = node.GetDocument()->GetFirstMaterial();
    while (last->GetNext()) last = last->GetNext();
    value = GeData(last);
  }
  // Presets ask users whether they may replace what was edited, and nobody is here to answer.
  node.SetParameter(change.id, value, change.kind == Change::Entry ? DESCFLAGS_SET(0) : DESCFLAGS_SET::UserInteraction);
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
      offer.changes.push_back({id, {}, entry->GetString(DescKey::Name).ToUtf8(), "a texture", Change::Texture});
    BaseContainer const* const accepted = entry->FindContainer(DescKey::Accept);
    if (accepted && accepted->GetType(NodeType::Material) != DataType::None && id[0].dataType == DataType::Link &&
        node.GetEnabling(id, {}, DESCFLAGS_ENABLE(0), entry))
      offer.changes.push_back({id, {}, entry->GetString(DescKey::Name).ToUtf8(), "another material", Change::Material});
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
            choice != value.GetInt32() && (!former || former->GetType(choice) == DataType::None)) {
          add(choice, choices->DataAt(i)->GetString().ToUtf8());
          offer.changes.back().kind = Change::Entry;
        }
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
    } else if (type == CustomType::Spline) {
      SplineData curve;
      curve.InsertKnot({.position = {0, 0.7, 0}});
      curve.InsertKnot({.position = {1, 0.1, 0}});
      add(GeData(type, curve), "another curve");
    } else if (type == CustomType::Gradient) {
      Gradient gradient;
      gradient.InsertKnot({.colour = {0.9, 0.2, 0.1}, .position = 0});
      gradient.InsertKnot({.colour = {0.1, 0.3, 0.9}, .position = 1, .index = 1});
      add(GeData(type, gradient), "another gradient");
    }
  }
  BaseDocument::Free(document);
  return offer;
}

// Whether a change gives a picture of its own in any of a node's scenes. By parameter, and the entry of its menu: other
// values are as good as each other.
struct Outcome {
  std::string text;
  bool isShown = false;
};
using Outcomes = std::map<std::pair<Int32, std::string>, Outcome>;

// All that the panel offers, and below each switch what that opens.
void compare(Scene const& scene, Changes const& made, std::set<Int32>& known, Outcomes& outcomes) {
  constexpr size_t DEEPEST = 2;
  Offer const offer = readPanel(scene, made);

  // Entries of a menu must differ from each other, too: by what was changed before, and the parameter.
  std::map<std::pair<Int32, Int32>, std::vector<Picture>> seen;
  auto const isShown = [&](Changes with, Change const& change) {
    auto& others = seen[{with.empty() ? 0 : with.back().id[0].id, change.id[0].id}];
    if (others.empty()) others.push_back(render(scene, with));
    with.push_back(change);
    Picture picture = render(scene, with);
    if (std::ranges::find(others, picture) != others.end()) return false;
    others.push_back(std::move(picture));
    return true;
  };
  // How a texture mixes shows only where there is one: it stands a little before in the panel.
  auto const isShownWithTexture = [&](Change const& change) {
    constexpr Int32 FARTHEST = 6;
    Int32 const id = change.id[0].id;
    for (Change const& texture : offer.changes) {
      Int32 const distance = id - texture.id[0].id;
      if (texture.kind != Change::Texture || distance <= 0 || distance > FARTHEST) continue;
      Changes with = made;
      with.push_back(texture);
      if (isShown(with, change)) return true;
    }
    return false;
  };

  // Below a switch, what is new there, and what has not shown before.
  std::set<Int32> const former = known;
  for (Change const& change : offer.changes) {
    Int32 const id = change.id[0].id;
    known.insert(id);
    std::pair const key(id, change.kind == Change::Value ? std::string() : change.text);
    if (former.contains(id) && !outcomes.contains(key)) continue;
    Outcome& outcome = outcomes[key];
    if (outcome.text.empty())
      outcome.text = change.name + " (" + std::to_string(id) + "), " + change.text +
                     (made.empty() ? "" : ", with " + made.back().name);
    if (outcome.isShown || findReason(id)) continue;
    outcome.isShown = isShown(made, change) || isShownWithTexture(change);
  }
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

  std::filesystem::path const mesh =
      std::filesystem::temp_directory_path() / ("controls-" + std::to_string(getpid()) + ".nbgeo");
  writeMesh(mesh);
  std::map<std::string, Outcomes> nodes;
  for (Scene const& scene : makeScenes(mesh.string())) {
    if (argc > 1 && scene.name.find(argv[1]) == std::string::npos) continue;
    std::set<Int32> known;
    compare(scene, {}, known, nodes[scene.name]);
  }
  std::filesystem::remove(mesh);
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
  std::printf("%d changes tried, %d of them left out with a reason, %d give no picture of their own\n", all, explained,
              idle);
  std::fflush(stdout);
  std::_Exit(0);
}
