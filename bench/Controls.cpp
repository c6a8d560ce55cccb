// Gives every parameter that a user sees another value, and every menu each of its entries, in scenes where that should
// matter, and lists those that give no picture of their own, or could not be tried. `bench_Controls sun` looks only at
// nodes whose name contains that word. `REASONS` names what the scenes lack for other parameters to matter; others have
// a tool tip that says why they don't.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <thread>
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

// A picture is 4 * 60 * 40 = 9600 numbers. Nearly every change costs at least one render, so the
// size weighs directly on how long a run takes.
constexpr int WIDTH = 60, HEIGHT = 40;

// The mesh file of the proxy's scene: a cube that turns.
void writeMesh(std::filesystem::path const& file) {
  // The range is the document's own, frames 0 to 10, over which the keys turn the cube. The
  // proxy's scenes at frames 4 and 14 count on that: one lies within it, the other behind it.
  constexpr Int32 RANGE = 19021, DOCUMENT = 2;
  ::String error;
  BaseDocument* document = ParseDocument(
      R"({"cinema": 1, "fps": 25, "range": [0, 10], "materials": [{"id": "m", "type": 1032100}],
          "objects": [{"type": 5159, "params": {"1100": [120, 120, 120]}, "keys": {"904": [[0, [0, 0, 0]], [10, [0.7, 0.7, 0]]]},
                       "tags": [{"type": 5616, "material": "m"}]}]})",
      &error);
  // The plugin hands out its settings node through this message. It must be registered by then, so
  // `main` launches the host before it calls this function.
  RetrievePrivateData request;
  FindPlugin(Kestal::Nubrix::SaverType::Proxy, PluginType::SceneSaver)->Message(NodeMessage::PrivateData, &request);
  auto* const saver = static_cast<BaseList2D*>(request.data);
  SaverStart start{document};
  saver->Message(NodeMessage::SaverStarts, &start);
  saver->SetParameter(DescID(RANGE), DOCUMENT);
  saver->GetNodeData<SceneSaverData>()->Save(saver, Filename(file.c_str()), document, SCENEFILTER::ProgressAllowed);
  BaseDocument::Free(document);
}

// Parses the scene afresh at each call, so that no change carries over from one picture to the
// next. The caller frees the document.
BaseDocument* open(Scene const& scene) {
  bool const isCamera = scene.subject == "camera";
  // The order counts: the scene's materials come first, for `findSubject`, and "checker" comes
  // last, for `apply`. There is one video post, which is the subject of scenes for the render
  // settings.
  std::string const json = R"({ "cinema": 1, "range": [0, 30], "frame": )" + std::to_string(scene.frame) +
                           R"(, "materials": [ )" + scene.materials + R"(,
    {"id": "glass", "type": 1032100, "params": {"4101": false, "4104": true}},
    {"id": "mirror", "type": 1032100, "params": {"4101": false, "4103": true, "4541": 100.0}},
    {"id": "checker", "type": 1032100, "params": {"4301": {"link": "c"}}, "shaders": [{"id": "c", "type": 5800, "params": {"1002": 9, "1003": 9}}]} ],
    "objects": [ )" + SURROUNDINGS +
                           scene.objects + ", " + CAMERA +
                           (isCamera ? R"(, "tags": [{"type": 1032177)" + scene.rest + "}]" : "") +
                           R"(} ],
    "render": [ {"active": true, "params": {"5300": 1030480}, "videoPosts": [{"type": 1030480, "params": {"2501": 4)" +
                           scene.settings + R"(}}]} ],
    "camera": "camera" })";
  ::String error;
  BaseDocument* const document = ParseDocument(json.c_str(), &error);
  if (!document) {
    // A scene that can't be read is a mistake in its text, so the whole text is printed beside the
    // error, and the run ends with 1.
    std::fprintf(stderr, "%s: %s\n%s\n", scene.name.c_str(), error.ToUtf8().c_str(), json.c_str());
    std::exit(1);
  }
  return document;
}

// The node belongs to this document and is gone when that is freed, so each document needs its own
// search.
BaseList2D* findSubject(BaseDocument& document, Scene const& scene) {
  if (scene.subject.empty()) return document.GetActiveRenderData()->GetFirstVideoPost();
  if (scene.subject == "subject") return document.GetFirstMaterial();
  if (scene.subject == "shader") return document.GetFirstMaterial()->GetFirstShader();
  BaseObject* const object = document.FindObject(scene.subject.c_str());
  // For the camera the tag is meant and not the object; `open` gives it just that one.
  return scene.subject == "camera" ? static_cast<BaseList2D*>(object->GetFirstTag()) : object;
}

// A value that is not the one there, and what a reader is told of it.
struct Change {
  DescID id;
  // Empty for a texture, a material, an object or a list: such values point to nodes, and `apply`
  // finds or makes them in the document at hand.
  GeData value;
  // `name` is the label in the panel. `text` tells the entries of a menu apart, and is part of the
  // key under which their outcome is kept.
  std::string name, text;
  enum Kind { Value, Entry, Texture, Material, Object, List } kind = Value;
};
using Changes = std::vector<Change>;

// Changes one parameter of a node in an open document. The value is taken as it is for plain
// values and menu entries, and made here for the other kinds.
void apply(BaseList2D& node, Change const& change) {
  GeData value = change.value;
  if (change.kind == Change::Texture) {
    constexpr Int32 CHECKER = 5800;
    BaseShader* const shader = BaseShader::Alloc(CHECKER);
    constexpr Int32 COLUMNS = 1002, ROWS = 1003;
    for (Int32 const id : {COLUMNS, ROWS}) shader->GetDataInstance()->SetFloat(id, 7);
    // The shader must be in the node's own list before it is linked, so that it belongs to the
    // document and is freed with it.
    node.InsertShader(shader);
    value = GeData(shader);
  } else if (change.kind == Change::Material) {
    // The last material is "checker", since `open` puts it behind all others. It differs from the
    // subject, which comes first.
    BaseMaterial* last = node.GetDocument()->GetFirstMaterial();
    while (last->GetNext()) last = last->GetNext();
    value = GeData(last);
  } else if (change.kind == Change::Object || change.kind == Change::List) {
    // The floor is part of `SURROUNDINGS` and so is in all scenes.
    BaseObject* const object = node.GetDocument()->FindObject("floor");
    InExcludeData list;
    if (object) list.InsertObject(object, 0);
    value = change.kind == Change::Object ? GeData(object) : GeData(InExcludeData::ID, list);
  }
  // Presets ask users whether they may replace what was edited, and nobody is here to answer.
  node.SetParameter(change.id, value, change.kind == Change::Entry ? DESCFLAGS_SET(0) : DESCFLAGS_SET::UserInteraction);
}

using Picture = std::vector<Float32>;
// Makes a new document, applies the changes and renders it. The result holds the raw numbers, four
// to a pixel and row after row, so that two pictures can be compared with ==.
Picture render(Scene const& scene, Changes const& changes) {
  BaseDocument* document = open(scene);
  // The order must be kept, as a later change may be to a parameter that only an earlier one
  // opened.
  for (Change const& change : changes) apply(*findSubject(*document, scene), change);
  MultipassBitmap* bitmap = MultipassBitmap::Alloc(WIDTH, HEIGHT, ColourMode::RgbaFloat);
  // The document is rendered itself and not as a copy, which is fine because it was opened for
  // this one picture.
  RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                 RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, nullptr);
  Picture picture(4 * WIDTH * HEIGHT);
  // Row y starts at 4 * 60 * y, so row 1 starts at number 240.
  for (int y = 0; y < HEIGHT; ++y) bitmap->GetLine(0, y, WIDTH, &picture[4 * WIDTH * y]);
  MultipassBitmap::Free(bitmap);
  BaseDocument::Free(document);
  return picture;
}

// What the panel offers once the changes are made.
struct Offer {
  Changes changes;
  std::map<Int32, std::string> visible;  // all parameters but those whose tips say that they do nothing, by their ids
};
// Looks for fixed words in the tip, in the same case. A tip that is worded otherwise doesn't
// count, and its parameter is tried like the rest.
bool saysWhy(String const& tip) {
  std::string const text = tip.ToUtf8();
  for (char const* const words : {"changes nothing", "changes no picture", "Kept only", "Kept for"})
    if (text.find(words) != std::string::npos) return true;
  return false;
}
// Opens the scene, makes the changes and goes through the panel, choosing one or more other values
// for each parameter that is enabled.
Offer readPanel(Scene const& scene, Changes const& made) {
  BaseDocument* document = open(scene);
  BaseList2D& node = *findSubject(*document, scene);
  for (Change const& change : made) apply(node, change);
  // As at the desk, meshes and smoke are read beside the rest, and their panels offer nothing before.
  constexpr Int32 PLAY = 17013, STEP_SIZE = 17202;
  bool const isMesh = node.GetType() == Kestal::Nubrix::ObjectType::Proxy,
             isSmoke = node.GetType() == Kestal::Nubrix::ObjectType::VolumeGrid;
  DescID const awaited(isMesh ? PLAY : STEP_SIZE);
  // Sleeps for at most 200 times 10 ms, about two seconds. Other nodes leave after the first pass,
  // which they need too. If the file isn't there by then, the panel is read as it stands.
  for (int i = 0; i < 200; ++i) {
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    if (!(isMesh || isSmoke) || node.GetEnabling(awaited, {}, DESCFLAGS_ENABLE(0), nullptr)) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  Description description;
  node.GetDescription(&description);
  Offer offer;
  std::set<Int32> hiddenGroups;
  BaseContainer* entry = nullptr;
  DescID id, group;
  for (description.BrowseInit(); description.GetNext(&entry, id, group);) {
    // A hidden entry leaves its id behind, so that what is in it is hidden too, and so on down
    // through groups within groups. This counts on a group coming before its contents.
    bool const isHidden = entry->GetBool(DESC_HIDE) || (group.GetDepth() && hiddenGroups.contains(group[0].id));
    if (isHidden) {
      hiddenGroups.insert(id[0].id);
      continue;
    }
    Int32 const type = id[0].dataType;
    constexpr Int32 NO_VALUES[] = {DataType::Group, DataType::Button, DataType::Separator, DataType::StaticText};
    if (std::ranges::find(NO_VALUES, type) != std::end(NO_VALUES) || saysWhy(entry->GetString(PanelKey::Tip))) continue;
    // Noted before asking whether it is enabled: a parameter that is greyed out in all scenes then
    // has a name but no outcome, and `main` reports that it can't be tried.
    offer.visible[id[0].id] = entry->GetString(DescKey::Name).ToUtf8();
    // A parameter may give several changes. A number that takes shaders gets a texture here and
    // another number further down.
    if (entry->GetBool(DescKey::TakesShaders) && node.GetEnabling(id, {}, DESCFLAGS_ENABLE(0), entry))
      offer.changes.push_back({id, {}, entry->GetString(DescKey::Name).ToUtf8(), "a texture", Change::Texture});
    BaseContainer const* const accepted = entry->FindContainer(DescKey::Accept);
    if (accepted && accepted->GetType(NodeType::Material) != DataType::None && id[0].dataType == DataType::Link &&
        node.GetEnabling(id, {}, DESCFLAGS_ENABLE(0), entry))
      offer.changes.push_back({id, {}, entry->GetString(DescKey::Name).ToUtf8(), "another material", Change::Material});
    GeData value;
    // Without a value of its own the node is taken to have the type's default, so that there is
    // something to differ from.
    if (!node.GetParameter(id, value)) value = GeData::MakeDefault(type);
    if (!node.GetEnabling(id, value, DESCFLAGS_ENABLE(0), entry)) continue;

    // The kind stays `Value` unless the caller sets it on the last change afterwards.
    auto const add = [&](GeData const& other, std::string const& text) {
      offer.changes.push_back({id, other, entry->GetString(DescKey::Name).ToUtf8(), text});
    };
    BaseContainer const* const choices = entry->FindContainer(DescKey::Choices);
    BaseContainer const* const former = entry->FindContainer(PanelKey::FormerChoices);
    // An empty list of choices counts as none, and the parameter is then treated by its type.
    if (choices && choices->DataAt(0)) {
      for (Int32 i = 0; choices->DataAt(i); ++i)
        // The number beside it says what "Custom" is.
        if (Int32 const choice = choices->IdAt(i);
            choice != value.GetInt32() &&
            (choices->DataAt(i)->GetString() != "Custom" || !entry->GetInt32(DescKey::Shows)) &&
            (!former || former->GetType(choice) == DataType::None)) {
          // As an `Entry`, each choice gets an outcome of its own, and `apply` sets it without the
          // flag for a user's action.
          add(choice, choices->DataAt(i)->GetString().ToUtf8());
          offer.changes.back().kind = Change::Entry;
        }
    } else if (type == DataType::Switch) {
      add(!value.GetBool(), value.GetBool() ? "off" : "on");
    } else if (type == DataType::Integer || type == DataType::Real) {
      // 1e9 either way stands for no limit; it still fits into an Int32, to which the preset is
      // turned for whole numbers.
      auto const get = [&](Int32 key, Float preset) {
        return type == DataType::Real ? entry->GetFloat(key, preset) : Float(entry->GetInt32(key, Int32(preset)));
      };
      Float const now = type == DataType::Real ? value.GetFloat() : value.GetInt32();
      // The narrower of the parameter's limits and the slider's is used.
      Float const low = std::max(get(DescKey::Minimum, -1e9), get(DESC_MINSLIDER, -1e9));
      Float const high = std::min(get(DescKey::Maximum, 1e9), get(DESC_MAXSLIDER, 1e9));
      // With both limits, the value goes to the other half: from 0 to 1, a value of 0 becomes 0.73
      // and one of 0.8 becomes 0.2. Otherwise it is doubled and 0.7 added, so that 0 moves as
      // well: 0 becomes 0.7 and 1 becomes 2.7.
      Float other = high < 1e9 && low > -1e9
                        ? (now < (low + high) / 2 ? low + 0.73 * (high - low) : low + 0.2 * (high - low))
                        : std::clamp(now * 2 + 0.7, low, high);
      // A whole number from 0 to 1 still changes: 0 gives 0.73 and so 1, while 1 gives 0.2 and so
      // 0.
      if (type == DataType::Integer) other = std::round(other);
      add(type == DataType::Real ? GeData(other) : GeData(Int32(other)), std::to_string(other));
    } else if (type == DataType::Colour || type == DataType::Vector) {
      // The second colour is for parameters that already have the first.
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
    } else if (type == DataType::Filename) {
      add(Filename(SOURCE_DIR "/tests/pictures/fixtures/quarters.png"), "another file");
    } else if (type == DataType::String) {
      add(::String("other"), "another text");
    } else if (type == DataType::Time) {
      add(BaseTime(1), "another time");
    } else if (type == InExcludeData::ID || (accepted && accepted->GetType(NodeType::Object) != DataType::None)) {
      // The floor is filled in by `apply`: alone for a link, within a list for the type that holds
      // several.
      add({}, "another object");
      offer.changes.back().kind = type == InExcludeData::ID ? Change::List : Change::Object;
    }
  }
  // The offer outlives this document, and the changes that need a node name only its kind, so they
  // can be applied to the next one.
  BaseDocument::Free(document);
  return offer;
}

// Whether a change gives a picture of its own in any of a node's scenes. By parameter, and the entry of its menu: other
// values are as good as each other.
struct Outcome {
  std::string text;
  // Once true it stays so for all further scenes of the node, and the change isn't rendered again
  // for itself.
  bool isShown = false;
};
// The key is the parameter's id and the text of the change, which is empty for plain values. Two
// scenes may thus choose different numbers for one parameter and still share its outcome.
struct Outcomes : std::map<std::pair<Int32, std::string>, Outcome> {
  std::map<Int32, std::string> visible;
};

// All that the panel offers, and what a change makes it offer beside that. True: something shows.
bool compare(Scene const& scene, Changes const& made, std::set<Int32>& known, Outcomes& outcomes) {
  // Counts the changes in `made`. At three, the changes offered are still tried, but what they
  // would open is no longer looked at.
  constexpr size_t DEEPEST = 3;
  Offer const offer = readPanel(scene, made);
  outcomes.visible.insert(offer.visible.begin(), offer.visible.end());
  bool isAnyShown = false;

  // Entries of a menu must differ from each other, too: by what is beside them, and the parameter.
  enum Beside { Nothing, WhatIsBefore, WhatIsAround };
  std::map<std::pair<Beside, Int32>, std::vector<Picture>> seen;
  auto const isShown = [&](Changes with, Change const& change, Beside beside = Nothing) {
    // Each parameter has its own list for each choice of neighbours, which starts with the picture
    // before the change. With entries B and C beside the present A, B is compared with A, and C
    // with A and B.
    auto& others = seen[{beside, change.id[0].id}];
    if (others.empty()) others.push_back(render(scene, with));
    with.push_back(change);
    Picture picture = render(scene, with);
    // Compares each number exactly, so it relies on equal scenes giving equal pictures. With noise
    // that varies from run to run, every change would seem to matter.
    if (std::ranges::find(others, picture) != others.end()) return false;
    others.push_back(std::move(picture));
    return true;
  };
  // How a texture mixes shows only where there is one, a colour, and not all of it: they stand beside it in the panel.
  auto const isShownWithNeighbours = [&](Change const& change, Beside beside) {
    constexpr Int32 FARTHEST = 6;
    Changes with = made;
    bool hasTexture = false;
    for (Change const& other : offer.changes) {
      // `before` is positive if the other has the lower id. Seen from id 15, one with id 9 is 6
      // before and is taken both times; one with id 16 is behind, and is taken only for
      // `WhatIsAround`. A distance of 0 leaves out the parameter's own changes.
      Int32 const before = change.id[0].id - other.id[0].id, distance = std::abs(before), type = other.id[0].dataType;
      bool const isColor = type == DataType::Colour || type == DataType::Vector,
                 isAmount = other.name.find("mix amount") != std::string::npos || other.name == "Mix amount";
      if (distance == 0 || distance > FARTHEST || (beside == WhatIsBefore && before < 0) ||
          (other.kind != Change::Texture && !isColor && !isAmount))
        continue;
      with.push_back(other);
      hasTexture |= other.kind == Change::Texture;
    }
    // Without a texture among the neighbours, nothing is rendered and the answer is no.
    return hasTexture && isShown(with, change, beside);
  };

  // Below another change, what is new there, and what beside it has not shown before.
  constexpr Int32 FAR = 60;
  // What was known before this level. It is empty only at the top, where `main` passes an empty
  // set, so wherever an id is found in it, `made` has a last change to measure from.
  std::set<Int32> const former = known;
  // All ids of this level are entered before any of them is followed, so that a level below
  // doesn't take its neighbours for something new.
  for (Change const& change : offer.changes) known.insert(change.id[0].id);
  for (Change const& change : offer.changes) {
    Int32 const id = change.id[0].id;
    std::pair const key(id, change.kind == Change::Value ? std::string() : change.text);
    // A parameter from further up is tried again only if it has an outcome and lies near the
    // latest change. After a change to 4301, 4350 is 49 away and gets another try, while 4400 is
    // 99 away and doesn't.
    if (former.contains(id) && (!outcomes.contains(key) || std::abs(id - made.back().id[0].id) > FAR)) continue;
    Outcome& outcome = outcomes[key];
    // The text of the first try is kept, with only the latest of the changes made before it.
    if (outcome.text.empty())
      outcome.text = change.name + " (" + std::to_string(id) + "), " + change.text +
                     (made.empty() ? "" : ", with " + made.back().name);
    // From cheap to costly: the change alone, then with what is before it, then with all that is
    // around it. The first that shows ends the search. An id with a reason is not rendered, but
    // what it opens is still looked at below.
    if (!outcome.isShown && !findReason(id))
      outcome.isShown = isShown(made, change) || isShownWithNeighbours(change, WhatIsBefore) ||
                        isShownWithNeighbours(change, WhatIsAround);
    isAnyShown |= outcome.isShown;

    // A switch shows by itself or by what it opens.
    if (made.size() >= DEEPEST || former.contains(id)) continue;
    Changes with = made;
    with.push_back(change);
    Changes const opened = readPanel(scene, with).changes;
    // Opening a panel is cheaper than rendering, so nothing further is done unless it has an id
    // that no level has met yet.
    if (std::ranges::all_of(opened, [&](Change const& each) { return known.contains(each.id[0].id); })) continue;
    bool const opensSomething = compare(scene, with, known, outcomes);
    // A switch that changes no picture alone counts as shown if something below it does.
    outcomes[key].isShown |= opensSomething;
    isAnyShown |= opensSomething;
  }
  return isAnyShown;
}

}

// Tries all scenes, gathers the outcomes by the node's name, and prints those that stayed without
// a picture, then the sums.
int main(int argc, char** argv) {
  quietenConsole();
  HostOptions options;
  options.noInterface = true;
  Host* const host = Host::Start(options);
  if (!host->Attach(CinemaPluginEntry, SOURCE_DIR)) return 1;
  // The saver for the mesh and the renderer come from the plugin, so this must precede `writeMesh`
  // and all scenes.
  host->Launch();

  // The process id in the name keeps runs at the same time from writing to each other's file.
  std::filesystem::path const mesh =
      std::filesystem::temp_directory_path() / ("controls-" + std::to_string(getpid()) + ".nbgeo");
  writeMesh(mesh);
  std::map<std::string, Outcomes> nodes;
  for (Scene const& scene : makeScenes(mesh.string())) {
    if (argc > 1 && scene.name.find(argv[1]) == std::string::npos) continue;
    // New for each scene, so that each panel is gone through from the top; only the outcomes are
    // carried on.
    std::set<Int32> known;
    compare(scene, {}, known, nodes[scene.name]);
  }
  // Only now, because each render of a proxy's scene opens its document again and reads the file.
  std::filesystem::remove(mesh);
  int all = 0, explained = 0, idle = 0;
  for (auto const& [name, outcomes] : nodes) {
    std::set<Int32> tried;
    for (auto const& [change, outcome] : outcomes) {
      tried.insert(change.first);
      ++all;
      // The reason is asked for first, so a change with one counts as explained even if something
      // below it has shown.
      if (findReason(change.first)) {
        ++explained;
      } else if (!outcome.isShown) {
        ++idle;
        std::printf("%s: %s\n", name.c_str(), outcome.text.c_str());
      }
    }
    for (auto const& [id, label] : outcomes.visible) {
      // What is left was seen in a panel but never enabled, or is of a type for which `readPanel`
      // has no other value. It counts as one change in the sums.
      if (tried.contains(id)) continue;
      ++all;
      if (findReason(id)) {
        ++explained;
        continue;
      }
      ++idle;
      std::printf("%s: %s (%d) cannot be tried\n", name.c_str(), label.c_str(), id);
    }
  }
  std::printf("%d changes tried, %d of them left out with a reason, %d give no picture of their own\n", all, explained,
              idle);
  // `_Exit` doesn't write out what is still buffered, so the list could be lost without this. It
  // also skips the destructors of static objects. The result is 0 however many changes were
  // listed.
  std::fflush(stdout);
  std::_Exit(0);
}
