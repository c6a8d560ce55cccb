/*
 * Builds the scenes in which bench_Controls changes parameters, as pieces of JSON text rather than
 * as documents. `open` in bench/Controls.cpp pastes the pieces of a `Scene` between its own text
 * and parses the whole, so each piece must bring just the commas and brackets that its place
 * needs. `findSubject` then finds the node to change by `subject`. Scenes of the same name share
 * their results: what has shown in an earlier one isn't rendered again in a later one.
 */
#pragma once

#include <string>
#include <tuple>
#include <utility>
#include <vector>

#include "cinema/Types.h"
#include "plugin/PluginIds.h"

// The scenes of bench_Controls.
namespace {

// A scene around the node whose parameters change: a material, a shader in one, an object, a tag or the render
// settings. A node may have several scenes; it is enough when a parameter shows in one of them.
struct Scene {
  // `findSubject` knows three words: "subject" is the first material of the document, "shader" the
  // first shader of that material, and "camera" the first tag of the camera. Any other word is
  // taken as the id of an object.
  std::string name, subject;  // the node and its id in the document; none: the render settings
  // `materials` comes first in its array and is followed by a comma, so it must hold at least one
  // material, and the one to change must lead. `objects` comes right after `SURROUNDINGS`, so it
  // starts with a comma and ends without one.
  std::string materials, objects;
  // Starts with a comma if it isn't empty, as it follows another parameter of the video post.
  std::string settings;  // further render settings
  int frame = 0;
  // Starts with a comma as well, and is used only when `subject` is "camera"; other scenes have no
  // such tag.
  std::string rest;  // of the camera's tag
};

// `rest` is pasted in before the closing brace and so starts with a comma. It may bring several
// fields, such as "params", "set" and "shaders".
std::string makeMaterial(std::string const& id, Int32 type, std::string const& rest = "") {
  return "{\"id\": \"" + id + "\", \"type\": " + std::to_string(type) + rest + "}";
}
// `place` holds whole fields without a comma at either end, and can't be empty, or two commas
// would meet. The tag links the material by its id, which must be among the materials of the same
// document.
std::string makeObject(std::string const& type, std::string const& place, std::string const& material) {
  return "{\"type\": " + type + ", " + place + R"(, "tags": [{"type": 5616, "material": ")" + material + "\"}]}";
}

// A ball and a cube of the material on a checkered floor, behind glass and before a mirror, under a lamp and a sky.
std::string const SURROUNDINGS =
    makeObject("5168", R"("id": "floor", "params": {"1230": 1200.0, "1231": 1200.0})", "checker") + ", " +
    makeObject("5159", R"("pos": [0, 100, 260], "params": {"1100": [700, 200, 20]})", "mirror") +
    R"(, {"type": 1053478, "params": {"21001": 0, "21101": [0.3, 0.4, 0.6]}})";
// Starts with a comma, so that it can follow `BODIES` or `SURROUNDINGS` directly.
std::string const LAMP =
    R"(, {"type": 1032104, "pos": [-250, 400, -200], "rot": [-0.9, -0.9, 0], "params": {"6032": 120.0, "6033": 120.0}})";
// The closing brace is left out on purpose: `open` adds the tag to this object, if there is one,
// and then closes it.
std::string const CAMERA = R"({"id": "camera", "type": 5103, "pos": [0, 160, -420], "rot": [0, -0.15, 0])";
// The ball and the second cube both link "subject", so each scene that uses them needs a material
// of that id, even where something else is changed. The id "other" is there for the distance
// shader, whose list names that cube.
std::string const BODIES =
    ", " + makeObject("5159", R"("pos": [0, 120, -150], "params": {"1100": [60, 240, 5]})", "glass") + ", " +
    makeObject("5160", R"("pos": [-70, 60, 0], "params": {"1110": 60.0})", "subject") + ", " +
    makeObject("5159", R"("id": "other", "pos": [80, 50, 30], "rot": [0.5, 0, 0], "params": {"1100": [100, 100, 100]})",
               "subject");
// A colourful picture for shaders that change one; "inner" is its name.
std::string const INNER = R"(, "shaders": [{"id": "inner", "type": 5833, "params": {"1000": {"file": ")" SOURCE_DIR
                          R"(/examples/first.png"}}}])";
// For scenes whose subject is not a material; it keeps the links of `BODIES` valid.
std::string const WHITE = makeMaterial("subject", Kestal::Nubrix::MaterialType::General);

// `mesh`: a file for the proxy, which moves from frame 0 to 10.
std::vector<Scene> makeScenes(std::string const& mesh) {
  using namespace Kestal::Nubrix;
  // The order matters only among scenes of one name, where the first to show a change also settles
  // the text by which it is reported.
  std::vector<Scene> scenes;
  for (
      char const* const settings :
      {"", R"(, "2312": true, "2302": 0.5, "2313": 480.0, "2511": true)", R"(, "2913": 2, "2914": 1, "2918": 0.5)",
       R"(, "2620": true, "2604": 4.0, "2630": true, "2631": true, "2632": 3.0, "2633": 0.1, "2636": 5.0, "2646": true)"})
    scenes.push_back({"render settings", "", WHITE, BODIES + LAMP, settings});
  // These have no parameters set, so changes are tried against what each type starts with. The
  // prepared scenes below share their names and add to the same results.
  std::pair<char const*, Int32> const MATERIALS[] = {
      {"general material", MaterialType::General}, {"physical material", MaterialType::Physical},
      {"light material", MaterialType::Light},     {"skin material", MaterialType::Skin},
      {"volume material", MaterialType::Volume},   {"shadow catcher", MaterialType::ShadowCatcher}};
  for (auto const& [name, type] : MATERIALS)
    scenes.push_back({name, "subject", makeMaterial("subject", type), BODIES + LAMP});
  // With values that let others matter; "relief" is a pattern.
  struct {
    char const* name;
    Int32 type;
    // Starts with a comma and must not bring "shaders" of its own, because `relief` is added
    // behind it and has that field.
    char const* rest;
  } const PREPARED[] = {
      {"general material", MaterialType::General,
       R"(, "params": {"4101": false, "4103": true, "4541": 100.0, "4511": 0.3, "4521": 0.7})"},
      {"physical material", MaterialType::Physical,
       R"(, "params": {"20302": 0.8, "20208": 0.3, "20220": 0.7, "20810": 50.0}, "set": {"20005": true})"},
      {"physical material", MaterialType::Physical,
       R"(, "params": {"20503": {"link": "relief"}, "20708": [0.9, 0.5, 0.3]}, "set": {"20005": true, "20007": true})"},
      {"volume material", MaterialType::Volume,
       R"(, "params": {"15110": [0.5, 0.6, 0.9], "15120": 50.0, "15210": [0.8, 0.8, 0.8], "15310": [0.1, 0.2, 0.1],
                       "15320": 200.0})"},
      {"volume material", MaterialType::Volume,
       R"(, "params": {"15110": [0.1, 0.6, 0.9], "15111": {"link": "relief"}, "15120": 10.0, "15410": 1, "15420": 1.0})"},
      {"shadow catcher", MaterialType::ShadowCatcher, R"(, "params": {"18131": 0, "18110": {"link": "relief"}})"},
      {"shadow catcher", MaterialType::ShadowCatcher,
       R"(, "params": {"18131": 0, "18110": {"link": "relief"}, "18121": 2})"},
      {"shadow catcher", MaterialType::ShadowCatcher,
       R"(, "params": {"18131": 1, "18100": {"link": "checker"}, "18102": 4})"},
      // Filled with a medium, lit from inside, cut by a picture, and covered with water
      {"general material", MaterialType::General,
       R"(, "params": {"4101": false, "4104": true, "4110": true, "4639": 60.0, "4630": [0.5, 0.7, 0.9],
                       "4680": [0.4, 0.4, 0.4]})"},
      {"general material", MaterialType::General,
       R"(, "params": {"4110": true, "4653": 1, "4692": 0.7, "4695": 20.0})"},
      {"volume material", MaterialType::Volume,
       R"(, "params": {"15110": [0.1, 0.6, 0.9], "15111": {"link": "relief"}, "15120": 10.0})"},
      {"skin material", MaterialType::Skin, R"(, "params": {"15071": [0.9, 0.5, 0.2], "15081": [0.9, 0.5, 0.2]})"},
      {"general material", MaterialType::General, R"(, "params": {"4107": true, "4751": {"link": "picture"}})"},
      {"general material", MaterialType::General,
       R"(, "params": {"4106": true, "4802": {"link": "picture"}, "4801": 30.0, "4810": true})"},
      {"physical material", MaterialType::Physical,
       R"(, "params": {"20313": true, "21308": 0.5, "20402": {"link": "picture"}}, "set": {"20013": true})"}};
  // Defines both "relief" and "picture", and goes into each prepared material whether that links
  // them or not. The links are to shaders within the same material.
  std::string const relief = R"(, "shaders": [{"id": "relief", "type": 5800, "params": {"1002": 5, "1003": 5}},
      {"id": "picture", "type": 5833, "params": {"1000": {"file": ")" SOURCE_DIR R"(/examples/first.png"}}}])";
  for (auto const& [name, type, rest] : PREPARED)
    scenes.push_back({name, "subject", makeMaterial("subject", type, rest + relief), BODIES + LAMP});
  // The same material is used twice, once with the settings as they are and once with two of them
  // changed.
  for (char const* const settings : {"", R"(, "2161": false, "2162": true)"})
    scenes.push_back({"render settings", "",
                      makeMaterial("subject", MaterialType::General,
                                   R"(, "params": {"4106": true, "4802": {"link": "relief"}, "4801": 30.0})" + relief),
                      BODIES + LAMP, settings});

  // Each text starts with the number of the type, because it is pasted behind "type": and may then
  // go on with further fields. The last is a number alone. `relief` follows in all three, so that
  // the first can link it.
  for (char const* const material : {R"(1032100, "params": {"4106": true, "4802": {"link": "relief"}, "4801": 30.0})",
                                     R"(1032100, "params": {"4101": false, "4104": true})", "1035372"})
    scenes.push_back({"render settings", "", R"({"id": "subject", "type": )" + std::string(material) + relief + "}",
                      BODIES + LAMP, R"(, "2203": true, "2204": {"link": "mirror"})"});
  // Here `glass` holds bare parameters, and the braces of "params" are added below. The setting
  // 2511 is turned on for both types.
  for (auto const& [name, type, glass] :
       {std::tuple("general material", MaterialType::General, R"("4101": false, "4104": true)"),
        std::tuple("physical material", MaterialType::Physical, R"("20302": 1.0, "20208": 0.0)")})
    scenes.push_back({name, "subject", makeMaterial("subject", type, std::string(R"(, "params": {)") + glass + "}"),
                      BODIES + LAMP, R"(, "2511": true)"});

  // On the colour, where a picture lies below those that change one.
  struct {
    char const* name;
    Int32 type;
    // Unlike `rest` above, this has neither a leading comma nor braces. Empty text is fine and
    // gives "params": {}.
    char const* params;
  } const SHADERS[] = {
      {"bitmap shader", ShaderType::Bitmap, R"("11520": {"file": ")" SOURCE_DIR R"(/examples/first.png"})"},
      {"bitmap shader", ShaderType::Bitmap,
       R"("11541": 1, "11543": 0.2, "11545": 0.5, "11546": 0.5, "11520": {"file": ")" SOURCE_DIR
       R"(/examples/first.png"})"},
      {"ambient occlusion", ShaderType::AmbientOcclusion, ""},
      {"wire shader", ShaderType::Wire, ""},
      {"wire shader", ShaderType::Wire, R"("11103": true, "11108": 8.0, "11107": 8.0, "11101": [0.9, 0.4, 0.2])"},
      {"colour mix", ShaderType::ColorMix, R"("11701": [0.8, 0.6, 0.4], "11704": 0.5)"},
      {"output shader", ShaderType::Output, R"("11601": {"link": "inner"})"},
      {"mixture", ShaderType::Mixture,
       R"("23003": 0.5, "23011": [0.7, 0.4, 0.2], "23014": 0.5, "23021": [0.5, 0.4, 0.2], "23024": 0.5, "23022": {"link": "inner"})"},
      {"mixture", ShaderType::Mixture, R"("23003": 0.5)"},
      {"triplanar shader", ShaderType::Triplanar, ""},
      {"triplanar shader", ShaderType::Triplanar, R"("11812": {"link": "inner"}, "11822": {"link": "inner"})"},
      {"UVW randomizer", ShaderType::UvwRandomizer, ""},
      {"UVW randomizer", ShaderType::UvwRandomizer,
       R"("12302": {"link": "inner"}, "12315": 1.0, "12318": 1.0, "12321": 0.0, "12322": 3.0)"},
      {"UVW randomizer", ShaderType::UvwRandomizer, R"("12302": {"link": "inner"}, "12315": 1.0, "12318": 1.0)"},
      {"UVW randomizer", ShaderType::UvwRandomizer,
       R"("12302": {"link": "inner"}, "12315": 1.0, "12318": 1.0, "12307": true, "12308": 0.3)"},
      {"UVW randomizer", ShaderType::UvwRandomizer,
       R"("12302": {"link": "inner"}, "12325": 0.3, "12326": 2.0, "12329": 3.0)"},
      {"sky shader", ShaderType::Sky, ""},
      {"round edges", ShaderType::RoundEdges, ""},
      {"round edges", ShaderType::RoundEdges, R"("11222": {"link": "inner"})"},
      {"normal shader", ShaderType::Normal, ""},
      {"normal shader", ShaderType::Normal, R"("11332": {"link": "inner"})"},
      {"normal shader", ShaderType::Normal, R"("11321": {"link": "inner"})"},
      {"distance shader", ShaderType::Distance,
       R"("26021": [0.6, 0.3, 0.2], "26031": [0.5, 0.7, 0.8], "26041": [0.3, 0.6, 0.2], "26024": 0.5, "26034": 0.5, "26044": 0.5, "26051": {"custom": 1009290, "data": [["other", 0]]})"},
      {"multi shader", ShaderType::Multi, R"("25102": {"link": "inner"})"},
      {"multi shader", ShaderType::Multi, R"("25011": 1)"},
      {"select shader", ShaderType::Select, R"("24101": {"link": "inner"})"},
      {"ray switch shader", ShaderType::RaySwitch, R"("11411": {"link": "inner"})"},
      {"tone-map control", ShaderType::TonemapControl, R"("11650": {"link": "inner"})"}};
  // The shader to change is the first and only one directly in the material, which is where
  // `findSubject` looks for "shader".
  for (auto const& [name, type, params] : SHADERS) {
    // These two types are linked at 4851, with 4108 turned on and 4850 at 1.0. The others are
    // linked at 4301.
    bool const isRelief = type == ShaderType::RoundEdges || type == ShaderType::Normal;
    // The text ends with a key and no colon; the link is added below. For a wire shader it becomes
    // "params": {"4301": {"link": "shader"}}.
    std::string const use = isRelief ? R"("4108": true, "4850": 1.0, "4851")" : R"("4301")";
    // `INNER` goes inside the shader's own braces, so the picture is a child of the shader, and
    // not a second shader of the material. It is there for each type, also where no parameter
    // links it. Only the tone-map control gets further settings.
    scenes.push_back(
        {name, "shader",
         makeMaterial("subject", MaterialType::General,
                      ", \"params\": {" + use + R"(: {"link": "shader"}}, "shaders": [{"id": "shader", "type": )" +
                          std::to_string(type) + ", \"params\": {" + params + "}" + INNER + "}]"),
         BODIES + LAMP, type == ShaderType::TonemapControl ? R"(, "2603": 1.0, "2630": true, "2604": 3.0)" : ""});
  }
  // Materials that hold others, of which there is one more for each link.
  std::string const links =
      ", " + makeMaterial("red", MaterialType::General, R"(, "params": {"4300": [0.8, 0.2, 0.1]})") + ", " +
      makeMaterial("blue", MaterialType::General, R"(, "params": {"4300": [0.1, 0.3, 0.8]})");
  // The ids "red", "blue" and "glass" must be among the document's materials: the first two come
  // from `links`, the last from `open`.
  struct {
    char const* name;
    Int32 type;
    char const* params;
  } const HOLDERS[] = {
      {"layered material", MaterialType::Layered,
       R"("12100": {"link": "red"}, "12101": {"link": "blue"}, "12150": 0.5, "12102": {"link": "glass"}, "12160": 0.5)"},
      {"select material", MaterialType::Select, R"("23101": {"link": "red"}, "23111": {"link": "blue"})"},
      {"ray switch material", MaterialType::RaySwitch, R"("16111": {"link": "red"}, "16141": {"link": "blue"})"},
      {"external material", MaterialType::External, R"("13100": {"link": "red"})"}};
  // `links` stands behind the holder, because the first material is the one that gets changed.
  for (auto const& [name, type, params] : HOLDERS)
    scenes.push_back({name, "subject",
                      makeMaterial("subject", type, std::string(", \"params\": {") + params + "}") + links,
                      BODIES + LAMP});
  // Hair replaces the ball and cubes here. It grows on "skull", takes its "fur" from a material
  // that stands behind the subject, and carries the subject through a tag like other objects.
  scenes.push_back({"hair material", "subject",
                    makeMaterial("subject", MaterialType::Hair, R"(, "params": {"22061": [0.6, 0.3, 0.2]})") +
                        R"(, {"id": "fur", "type": 1017730, "params": {"3009": 4.0, "3010": 2.0}})",
                    LAMP + R"(, {"id": "skull", "type": 5160, "pos": [0, 90, -60], "params": {"1110": 50.0}},
                     {"type": 1017305, "params": {"990001": 300, "990003": 50.0, "990004": {"link": "skull"}},
                      "tags": [{"type": 1017729, "params": {"1000": {"link": "fur"}}},
                               {"type": 5616, "material": "subject"}]})"});

  // Puts the object behind the bodies and leaves out `LAMP`, so that a light or sun under test
  // doesn't have that lamp beside it. The id "subject object" has a space, which keeps it apart
  // from the "subject" that `findSubject` takes for a material.
  auto const addObject = [&](char const* name, Int32 type, char const* rest) {
    scenes.push_back({name, "subject object", WHITE,
                      BODIES + ", {\"id\": \"subject object\", \"type\": " + std::to_string(type) + rest + "}"});
  };
  addObject("light object", ObjectType::Light,
            R"(, "pos": [60, 170, 80], "rot": [2.9, -0.3, 0], "params": {"6032": 120.0, "6033": 120.0})");
  addObject("sun object", ObjectType::Sun, R"(, "params": {"7004": 0.01}, "set": {"7021": 2.6, "7022": 0.7})");
  // The same place and turn as the first light, but without its two parameters 6032 and 6033, and
  // with 6120 on.
  addObject("light object", ObjectType::Light,
            R"(, "pos": [60, 170, 80], "rot": [2.9, -0.3, 0], "set": {"6120": true})");
  // The file is part of the sources, so the scene needs the source tree at the place where it was
  // built.
  addObject("light object", ObjectType::Light,
            R"(, "pos": [60, 170, 80], "rot": [2.9, -0.3, 0], "set": {"6160": true, "6161": {"file": ")" SOURCE_DIR
            R"(/tests/fuzz/seeds/IesFile/quadrant.ies"}})");
  // In the mirror, and before the camera.
  for (char const* const sun :
       {R"(, "params": {"7004": 0.01, "7002": 20.0}, "set": {"7021": 3.0, "7022": 0.2, "7013": true})",
        R"(, "params": {"7004": 0.01, "7002": 20.0}, "set": {"7021": 0.1, "7022": 0.12})"})
    addObject("sun object", ObjectType::Sun, sun);
  addObject("sky object", ObjectType::Sky, R"(, "params": {"21010": 0.02})");
  for (char const* const tag :
       {"", R"(, "set": {"9094": true, "9070": true, "9062": 3.0, "9063": 0.1, "9064": 5.0, "9065": 0.3})",
        R"(, "set": {"9096": true, "9074": true})",
        R"(, "set": {"9090": true, "9014": 50.0, "9091": true, "9045": true})",
        R"(, "set": {"9092": true, "9079": true, "9042": 4.0})"})
    scenes.push_back({"camera tag", "camera", WHITE, BODIES + LAMP, R"(, "2312": true, "2302": 0.5)", 0, tag});

  // For objects that read a file: they stand where the bodies would be, under the lamp, and the
  // bodies are left out. The empty text before `frame` is for `settings`, which comes first in
  // `Scene`.
  auto const addFile = [&](char const* name, Int32 type, std::string const& rest, int frame = 0) {
    scenes.push_back(
        {name, "subject object", WHITE,
         LAMP + R"(, {"id": "subject object", "pos": [0, 90, -60], "type": )" + std::to_string(type) + rest + "}", "",
         frame});
  };
  // Within what the file holds, and behind that.
  for (int const frame : {4, 14})
    addFile("proxy", ObjectType::Proxy, R"(, "set": {"17001": {"file": ")" + mesh + "\"}}", frame);
  // The word completes the name of the file, so "smoke" reads smoke.vdb from the fixtures. Both
  // scenes share a name, and a parameter needs to show in only one of the two grids.
  for (char const* const grid : {"smoke", "heat"})
    addFile("volume grid", ObjectType::VolumeGrid,
            std::string(R"(, "scale": [30, 30, 30], "set": {"17033": {"container": {"0": 1, "2": {"file": ")" SOURCE_DIR
                        "/tests/nubrixcore/fixtures/") +
                grid + ".vdb\"}}}}");
  return scenes;
}

}
