/*
 * Writes scenes as JSON text in pairs: one where a body comes about through generators and
 * instances, and one where plain copies stand in its place. A Way lists the steps from outside
 * inwards, a Body is the thing at their end, and ObjectWriter turns both into the two object
 * lists. A Namer adds what refers to the id "subject", which both lists give to the thing in
 * question. writeDocument then puts objects and namer into one whole document, so the two texts of
 * a pair differ in nothing but the objects.
 */
#pragma once

#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

// The scenes of bench_Pairs: an object or lamp comes about in some way, and something names it.
namespace {

struct Place {
  double x = 0, y = 0, z = 0;
  Place operator+(Place const& o) const { return {x + o.x, y + o.y, z + o.z}; }
};

// What an object of a document has: parameters, tags and children, each as the members of its list.
struct Body {
  std::string name, type, params, tags, children;
  bool isInfinite = false;  // shines on the whole scene: instances show no such thing
  bool isSingle = false;    // copies add nothing
};

// Positions are cut to whole numbers, so places must be whole: 0.9 would become 0. What is passed
// as more goes in unchanged behind the children and has to begin with a comma.
std::string write(Body const& body, Place const& place, std::string const& id = "", std::string const& more = "") {
  auto const number = [](double value) { return std::to_string(int(value)); };
  return "{" + (id.empty() ? "" : "\"id\": \"" + id + "\", ") + "\"type\": " + body.type + ", \"pos\": [" +
         number(place.x) + ", " + number(place.y) + ", " + number(place.z) + "], \"params\": {" + body.params +
         "}, \"tags\": [" + body.tags + "], \"children\": [" + body.children + "]" + more + "}";
}

// --- ways for things to come about ---

enum class Step { Group, Array, Clones, RenderClones, UnnumberedClones, Instance, RenderInstance, MultiInstance };
// Where params ends in a key and a colon, makeStep supplies the value: the distance for
// generators, the link for instances.
struct StepInfo {
  char const* name;
  char const* type;
  char const* params;
};
// Indexed by the number of a Step, so the rows must stand in the order of that enumeration.
constexpr StepInfo STEPS[] = {{"group", "5140", ""},
                              {"array", "5150", R"("990001": 2, "990002": )"},
                              {"cloner", "1018544", R"("1025": 0, "990001": 2, "990002": )"},
                              {"cloner of render instances", "1018544", R"("1025": 1, "990001": 2, "990002": )"},
                              {"cloner of unnumbered clones", "1018544", R"("1025": 2, "990001": 2, "990002": )"},
                              {"instance", "5126", R"("1002": 0, "1001": )"},
                              {"render instance", "5126", R"("1002": 1, "1001": )"},
                              {"multi-instance", "5126", R"("1002": 2, "1001": )"}};
constexpr int STEP_COUNT = int(std::size(STEPS));

// From the object that is named inwards to the thing itself.
struct Way {
  std::vector<Step> steps;
  bool isOriginalShown = false;  // of the innermost instance
  bool isSecond = false;         // another instance of the same original comes first

  std::string getName() const {
    std::string name;
    for (Step const step : steps) name += (name.empty() ? "" : " of ") + std::string(STEPS[int(step)].name);
    return name + (isOriginalShown ? ", its original shown" : "") + (isSecond ? ", the second one" : "");
  }
};

// Relies on the three kinds of instance standing last in Step; a new step that is no instance has
// to go before them.
bool isInstance(Step step) { return step >= Step::Instance; }
bool isGenerator(Step step) { return step != Step::Group && !isInstance(step); }

// A thing that lights the whole scene is left out wherever an instance or a render clone would
// have to show it.
bool canShow(std::vector<Step> const& steps, Body const& body) {
  return !body.isInfinite ||
         std::ranges::none_of(steps, [](Step step) { return isInstance(step) || step == Step::RenderClones; });
}

// The elements of multi-instances have places in the world, which no generator moves.
bool isPossible(std::vector<Step> const& steps) {
  // Walks inwards and keeps whether something outside would move the element. An array directly
  // around a multi-instance is refused, and so is a plain instance. Render instances and
  // multi-instances reset the flag, so an array of render instances of multi-instances would pass.
  bool isMoved = false;
  for (Step const step : steps) {
    if (step == Step::MultiInstance && isMoved) return false;
    isMoved = isInstance(step) ? step == Step::Instance : isMoved || isGenerator(step);
  }
  return true;
}

constexpr Place SUBJECT{-140, 60, 0}, ORIGINAL{160, 60, 120}, OTHER{0, 60, 160};
// The outer step spreads sideways and the inner ones upwards, so two generators give a grid:
// offsets 0, 0 and 90, 0 and 0, 70 and 90, 70.
Place getDistance(size_t depth) { return depth == 0 ? Place{90, 0, 0} : Place{0, 70, 0}; }

// Objects of a document: the thing as it comes about, named "subject", and the same with plain copies in its place.
struct Objects {
  std::string made, plain;
};

// Keeps references to the way and the body, which must outlive it. Each call of write adds
// originals to mBefore, so one writer serves for one scene.
class ObjectWriter {
 public:
  ObjectWriter(Way const& way, Body const& body) : mWay(way), mBody(body) {}

  Objects write(std::string const& tags, bool isSelected) {
    std::string const selected = isSelected ? ", \"selected\": true" : "";
    // Has to run before the result is put together, because makeStep collects the originals in
    // mBefore on its way.
    std::string const subject = makeStep(0, SUBJECT, SUBJECT, "subject", tags, selected);
    // What generators make of the original shows wherever that does.
    size_t original = mWay.steps.size();
    while (original > 0 && !isInstance(mWay.steps[original - 1])) --original;
    // At this point original is the depth just inside the innermost instance. For an instance of
    // an array it is 1, so makeCopies starts at the array and gives its two copies; without an
    // inner generator it gives one.
    std::string others;
    if (mWay.isSecond) others += makeCopies(original, OTHER) + ", ";
    if (mWay.isOriginalShown) others += makeCopies(original, ORIGINAL) + ", ";
    // Both lists give id, tags and selection to one object, so that a namer finds its target in
    // either.
    return {mBefore + subject, others + makeCopies(0, SUBJECT, "subject", tags, selected)};
  }

 private:
  // A group of all that the steps from this one on make.
  std::string makeCopies(size_t depth, Place const& place, std::string const& id = "", std::string const& tags = "",
                         std::string const& more = "") const {
    // One copy at the origin to begin with. Each generator doubles the list; groups and instances
    // leave it as it is, and so does a body whose copies add nothing.
    std::vector<Place> copies{{}};
    for (; depth < mWay.steps.size(); ++depth) {
      if (!isGenerator(mWay.steps[depth]) || mBody.isSingle) continue;
      // A separate list to walk over, since push_back may move the elements of the other.
      std::vector<Place> const once = copies;
      for (Place const& copy : once) copies.push_back(copy + getDistance(depth));
    }
    // The tags stand on the group and not on each copy, as in the other scene they stand on the
    // outermost object.
    Body group{"", "5140", "", tags, ""};
    for (Place const& copy : copies) group.children += (group.children.empty() ? "" : ", ") + ::write(mBody, copy);
    return ::write(group, place, id, more);
  }

  // Writes the step at this depth and, by recursion, all inside it. place is relative to the
  // parent, world is where the object stands in the scene; only multi-instances need the latter.
  // id, tags and more stay on this object and don't go down to the children.
  std::string makeStep(size_t depth, Place const& place, Place const& world, std::string const& id,
                       std::string const& tags = "", std::string const& more = "") {
    if (depth == mWay.steps.size()) {
      Body own = mBody;
      if (!tags.empty()) own.tags += (own.tags.empty() ? "" : ", ") + tags;
      return ::write(own, place, id, more);
    }
    Step const step = mWay.steps[depth];
    StepInfo const& info = STEPS[int(step)];
    Body object{"", info.type, info.params, tags, ""};
    if (!isInstance(step)) {
      if (isGenerator(step)) {
        Place const way = getDistance(depth);
        // Completes the open key of the step: 990002 becomes [90, 0, 0] at depth 0.
        object.params += "[" + std::to_string(int(way.x)) + ", " + std::to_string(int(way.y)) + ", 0]";
      }
      // Children stand at the origin of their parent, so their place in the world is the same.
      object.children = makeStep(depth + 1, {}, world, "");
      return ::write(object, place, id, more);
    }

    std::string const original = "original" + std::to_string(depth), link = R"({"link": ")" + original + "\"}";
    object.params += link;
    // True for the instance that has no other inside it. Only its original stands at a place of
    // its own and may be shown; outer ones stand at the origin.
    bool const isLast = std::none_of(mWay.steps.begin() + long(depth) + 1, mWay.steps.end(), isInstance);
    Place const stand = isLast ? ORIGINAL : Place();
    // Nested originals reach mBefore during this call, so the inner one is written before the
    // outer one that links to it.
    std::string const shown = makeStep(depth + 1, stand, stand, original);
    // Unless the original is to be seen, it goes into a group with renderMode 1, which keeps it
    // out of the picture while instances can still link to it.
    mBefore += isLast && mWay.isOriginalShown ? shown + ", "
                                              : R"({"type": 5140, "renderMode": 1, "children": [)" + shown + "]}, ";
    if (isLast && mWay.isSecond)
      mBefore += ::write({"", "5126", R"("1002": 1, "1001": )" + link, "", ""}, OTHER) + ", ";
    // An offset and three unit axes; the offset is measured in the world and not from the object.
    std::string const element = "[[" + std::to_string(int(world.x)) + ", " + std::to_string(int(world.y)) + ", " +
                                std::to_string(int(world.z)) + "], [1, 0, 0], [0, 1, 0], [0, 0, 1]]";
    std::string const elements = step == Step::MultiInstance ? ", \"instances\": [" + element + "]" : "";
    return ::write(object, place, id, more + elements);
  }

  Way const& mWay;
  Body const& mBody;
  std::string mBefore;
};

// --- what names things ---

// Rows of a document: "subject" is named. `layer`: the render pass whose picture counts, else the finished picture.
struct Namer {
  std::string name;
  // settings and renderData are put behind other members and so begin with a comma; passes,
  // objects and materials don't.
  std::string settings;  // of the renderer
  std::string tags;      // on the subject
  std::string passes, objects, materials;
  std::string renderData;
  bool isSelected = false;
  int layer = -1;
};

std::string const LIST = R"({"custom": 1009290, "data": [["subject", 0]]})";
std::string const KEY_LAMP = R"({"type": 5102, "pos": [150, 400, -300], "params": {"90001": 0.8, "90003": 2}})";

std::vector<Namer> makeObjectNamers() {
  // The first one names nothing, which shows whether the way alone changes the picture.
  std::vector<Namer> namers{{.name = "nothing"}};
  auto const add = [&](Namer const& namer) { namers.push_back(namer); };
  add({.name = "mask, only listed", .settings = R"(, "2460": 1, "2480": true, "2470": )" + LIST});
  add({.name = "mask, all but listed", .settings = R"(, "2460": 2, "2480": true, "2470": )" + LIST});
  add({.name = "mask, selected objects", .settings = R"(, "2460": 3)", .isSelected = true});
  add({.name = "only selected", .renderData = R"(, "5021": true)", .isSelected = true});
  std::string const hostBuffer = R"({"type": 5637, "params": {"1010": true, "1110": 7}})",
                    ownBuffer = R"({"type": 1036017, "params": {"15200": true, "15201": 7}})";
  add({.name = "mask, object buffer of the host's tag", .settings = R"(, "2460": 4, "2451": 7)", .tags = hostBuffer});
  add({.name = "mask, object buffer", .settings = R"(, "2460": 4, "2451": 7)", .tags = ownBuffer});
  // The mode is written as 0 or 1, and red is a material that writeDocument puts into each
  // document.
  for (int const isExcluding : {0, 1})
    add({.name = isExcluding ? "override, all but listed" : "override, only listed",
         .settings = R"(, "2203": true, "2204": {"link": "red"}, "2240": true, "2220": )" +
                     std::to_string(isExcluding) + R"(, "2230": )" + LIST});
  for (int const isExcluding : {0, 1}) {
    std::string const how = isExcluding ? ", all but listed" : ", only listed", mode = std::to_string(isExcluding);
    add({.name = "lamp" + how,
         .objects = R"({"type": 1032104, "pos": [150, 300, -250], "params": {"6010": 2, "6022": 20,
             "6030": 2.0, "6125": 3000.0, "6230": true, "6210": )" +
                    mode + R"(, "6220": )" + LIST + "}}"});
    add({.name = "glowing ball" + how,
         .objects = R"({"type": 5160, "pos": [150, 300, -250], "params": {"1110": 3}, "tags": [
             {"type": 5616, "material": "listing"}]})",
         .materials = R"({"type": 1035372, "id": "listing", "params": {"14110": 1500.0, "14280": true, "14260": )" +
                      mode + R"(, "14270": )" + LIST + "}}"});
    add({.name = "sun" + how,
         .objects = R"({"type": 1032153, "params": {"7004": 0.00003, "7022": 0.8, "7130": true, "7110": )" + mode +
                    R"(, "7120": )" + LIST + "}}"});
    // A material with the id ground replaces the grey one of writeDocument, so the shader colours
    // the floor below the subject.
    add({.name = "ambient occlusion" + how,
         .objects = KEY_LAMP,
         .materials = R"({"type": 1032100, "id": "ground", "params": {"4301": {"link": "occlusion"}}, "shaders": [
             {"type": 1034433, "id": "occlusion", "params": {"11006": 200, "11080": true, "11060": )" +
                      mode + R"(, "11070": )" + LIST + "}}]}"});
  }
  add({.name = "distance",
       .objects = KEY_LAMP,
       .materials = R"({"type": 1032100, "id": "ground", "params": {"4301": {"link": "distance"}}, "shaders": [
           {"type": 1055348, "id": "distance", "params": {"26052": true, "26051": )" +
                    LIST + "}}]}"});
  add({.name = "mask pass",
       .passes = R"({"type": 1033780, "params": {"10101": 14, "10830": 0, "10850": true, "10840": )" + LIST + "}}",
       .layer = 0});
  struct {
    char const* name;
    char const* tag;
  } const TAGS[] = {{"host's tag, not seen by the camera", R"({"type": 5637, "params": {"1002": false}})"},
                    {"host's tag, no shadow", R"({"type": 5637, "params": {"1000": false}})"},
                    {"tag, not seen by the camera", R"({"type": 1036017, "params": {"15010": false}})"},
                    {"tag, no shadow", R"({"type": 1036017, "params": {"15050": false}})"}};
  for (auto const& [name, tag] : TAGS) add({.name = name, .tags = tag});
  return namers;
}

std::vector<Namer> makeLampNamers() {
  // Its brackets stay open, so that the light mix can add two parameters before they are closed.
  std::string const pass = R"({"type": 1033780, "params": {"10101": 24, "10915": true, "10910": )" + LIST;
  return {{.name = "nothing"},
          {.name = "light pass", .passes = pass + "}}", .layer = 0},
          {.name = "light mix", .passes = pass + R"(, "10912": 3.0, "10913": [1, 0.5, 0]}})"}};
}

// The first entry matters: main tries ways of two steps only with the front of a list.
std::vector<Body> const OBJECTS = {
    {"cube", "5159", R"("1100": [60, 60, 60])", R"({"type": 5616, "material": "blue"})", ""},
    {"exact sphere", "5160", R"("1110": 35, "1113": true)", R"({"type": 5616, "material": "blue"})", ""},
    {"group", "5140", "", "",
     R"({"type": 5159, "params": {"1100": [40, 40, 40]}, "tags": [{"type": 5616, "material": "blue"}]},
        {"type": 5160, "pos": [0, 40, 0], "params": {"1110": 20}, "tags": [{"type": 5616, "material": "blue"}]})"}};

// Body has a position but no rotation, so a lamp that must be turned is a child in a group. The
// turn is a quarter, in radians.
std::string inGroup(std::string const& type, std::string const& params, std::string const& tags = "") {
  return "{\"type\": " + type + R"(, "rot": [0, -1.57, 0], "params": {)" + params + "}, \"tags\": [" + tags + "]}";
}
// The two flags at the end are isInfinite and isSingle. The sky has only the first, so its copies
// count.
std::vector<Body> const LAMPS = {
    {"lamp", "1032104", R"("6010": 2, "6022": 20, "6030": 10.0, "6125": 50.0)", "", ""},
    {"flat lamp in a group", "5140", "", "", inGroup("1032104", R"("6032": 20.0, "6033": 20.0, "6125": 100.0)")},
    {"glowing ball", "5160", R"("1110": 10)", R"({"type": 5616, "material": "glow"})", ""},
    {"host's lamp", "5102", R"("90001": 0.2)", "", ""},
    {"host's area lamp in a group", "5140", "", "",
     inGroup("5102", R"("90002": 8, "90001": 0.5, "100010": 20.0, "100011": 20.0)")},
    {"host's distant lamp in a group", "5140", "", "", inGroup("5102", R"("90002": 3, "90001": 0.2)")},
    {"Tarv's area lamp in a group", "5140", "", "",
     inGroup("5102", "", R"({"type": 1020441, "params": {"1095": 3, "1061": 1.0, "1022": 20.0, "1023": 20.0}})")},
    {"Tarv's lamp", "5102", R"("90001": 0.2)", R"({"type": 1020441, "params": {"1095": 0}})", ""},
    {"Tarv's parallel lamp in a group", "5140", "", "",
     inGroup("5102", R"("90001": 0.2)", R"({"type": 1020441, "params": {"1095": 2, "1011": false}})")},
    {"sun", "1032153", R"("7004": 0.00002, "7022": 0.8)", "", "", true, true},
    {"host's sun in a group", "5140", "", "", inGroup("5102", R"("90001": 0.0001)", R"({"type": 5678})"), true, true},
    {"sky", "1053478", R"("21001": 0, "21010": 0.3)", "", "", true},
    {"host's sky", "5105", "", R"({"type": 5616, "material": "glow"})", "", true, true},
    {"Tarv's dome", "5102", "", R"({"type": 1020441, "params": {"1095": 3, "1009": 2, "1035": true, "1036": 1}})", "",
     true, true}};

// Lamps under test get no key lamp, so that it doesn't light the scene beside them. That also
// leaves out a namer's own objects.
std::string writeDocument(std::string const& objects, Namer const& namer, int passes, bool hasKeyLamp) {
  std::string const lamp = !hasKeyLamp ? "" : ", " + (namer.objects.empty() ? KEY_LAMP : namer.objects);
  bool const hasGround = namer.materials.find("\"ground\"") != std::string::npos;
  // The size of 48 x 32 has to agree with WIDTH and HEIGHT in Pairs.cpp, which reads the picture
  // back. The number of passes goes into two parameters.
  return R"({"cinema": 1, "camera": "camera", "materials": [
      {"type": 1032100, "id": "red", "params": {"4300": [0.8, 0.1, 0.1]}},
      {"type": 1032100, "id": "blue", "params": {"4300": [0.1, 0.2, 0.8]}},
      {"type": 1035372, "id": "glow", "params": {"14110": 3.0}})" +
         std::string(hasGround ? "" : R"(, {"type": 1032100, "id": "ground", "params": {"4300": [0.6, 0.6, 0.6]}})") +
         (namer.materials.empty() ? "" : ", " + namer.materials) + R"(], "objects": [
      {"type": 5103, "id": "camera", "pos": [0, 260, -560], "rot": [0, -0.4, 0]},
      {"type": 5168, "params": {"1230": 900.0, "1231": 900.0}, "tags": [{"type": 5616, "material": "ground"}]}, )" +
         objects + lamp + R"(],
    "hooks": [{"type": 1037467, "params": {"10000": true}, "lists": {"CMultipass": [)" +
         namer.passes + R"(]}}],
    "render": [{"active": true, "params": {"5300": 1030480, "5008": 48, "5009": 32)" +
         namer.renderData + R"(},
      "videoPosts": [{"type": 1030480, "params": {"2931": false, "2166": )" +
         std::to_string(passes) + R"(, "2501": )" + std::to_string(passes) + namer.settings + "}}]}]}";
}

}
