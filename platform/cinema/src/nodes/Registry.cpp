// Registers the host's own node types from their tables, once, before anything else asks for a type.
#include <deque>
#include <mutex>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/GeResource.h"
#include "cinema/NodeRegistry.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
// The valueType is what a node stores and what its default is made of, the descriptionType what
// the panel entry and its DescID carry. They part where one stored type is shown in two ways: a
// switch is stored as an Integer, a colour as a Vector.
struct KindRecord {
  Int32 valueType, descriptionType;
};
// Indexed by p.kind directly, so the rows must stand in the order of the kinds. A row put in
// elsewhere gives all kinds after it the wrong types.
constexpr KindRecord kindRecords[] = {
    {DataType::Integer, DataType::Switch},
    {DataType::Integer, DataType::Integer},
    {DataType::Real, DataType::Real},
    {DataType::Vector, DataType::Vector},
    {DataType::Vector, DataType::Colour},
    {DataType::String, DataType::String},
    {DataType::Filename, DataType::Filename},
    {DataType::Link, DataType::Link},
    {DataType::Time, DataType::Time},
    {DataType::Container, DataType::Container},
    {1000481, 1000481},      // gradient
    {1009060, 1009060},      // curve
    {1009290, 1009290},      // include and exclude list
    {200000275, 200000275},  // unit scale
    {1009369, 1009369},      // priority
    {1011131, 1011131},      // layers of the layer shader
    {200000266, 200000266},  // colour profile
    {DataType::None, DataType::StaticText},
};

// Serves both MakeEntry and MakeDefaults, so that the default in the panel and the value of a new
// node are the same.
GeData MakeValue(Parameter const& p) {
  switch (p.kind) {
    case Parameter::Switch:
    case Parameter::Integer:
      // The cast makes this an integer value; x itself is the number that a Real takes as it is.
      return Int32(p.x);
    case Parameter::Real:
      return p.x;
    case Parameter::Vector:
    case Parameter::Colour:
      return Vector(p.x, p.y, p.z);
    // Runs from black at 0 to white at 1. The value is made from the temporary gradient before
    // that is freed.
    case Parameter::Gradient: {
      Gradient* gradient = Gradient::Alloc();
      gradient->InsertKnot({.colour = {0, 0, 0}, .position = 0, .index = 0});
      gradient->InsertKnot({.colour = {1, 1, 1}, .position = 1, .index = 1});
      GeData value(kindRecords[p.kind].valueType, *gradient);
      Gradient::Free(gradient);
      return value;
    }
    // Kinds without a case start with the default of their value type, whatever x, y and z hold.
    default:
      return GeData::MakeDefault(kindRecords[p.kind].valueType);
  }
}

// "Flat|Sector|8=Solid" as number -> label
BaseContainer MakeChoices(std::string_view list) {
  BaseContainer choices;
  Int32 number = 0;
  while (!list.empty()) {
    // Without another bar, find gives npos and substr stops at the end, so the last label needs no
    // bar after it.
    std::string label(list.substr(0, list.find('|')));
    // Takes the bar away, too. The last label has none, and removing more than is left would be
    // undefined.
    list.remove_prefix(std::min(list.size(), label.size() + 1));
    // A label may set its number, and those after it count on from there:
    // "Flat|Sector|8=Solid|Round" gives 0, 1, 8 and 9. atoi stops at the equals sign.
    if (std::size_t const equals = label.find('='); equals != label.npos) {
      number = std::atoi(label.c_str());
      label.erase(0, equals + 1);
    }
    choices.SetString(number++, label.c_str());
  }
  return choices;
}

// Starts from the defaults of the description type and overwrites only what the table row says.
BaseContainer MakeEntry(Parameter const& p) {
  BaseContainer entry = Description::GetDefaults(kindRecords[p.kind].descriptionType);
  // A parameter without a name still gets one from its id, such as "Value 42", and is hidden
  // below.
  String const name = p.name ? String(p.name) : "Value " + IntToString(p.id);
  entry.SetString(DescKey::Name, name);
  entry.SetString(DescKey::ShortName, name);
  if (!p.name) entry.SetBool(DESC_HIDE, true);
  if (p.kind != Parameter::Link && p.kind != Parameter::LayerList && p.kind != Parameter::Note)
    entry.SetData(DESC_DEFAULT, MakeValue(p));
  if (p.unit) entry.SetString(DescKey::Unit, p.unit);
  if (p.choices) entry.SetContainer(DescKey::Choices, MakeChoices(p.choices));
  // Shaders have a flag of their own; for another type the key of the container is the accepted
  // type. Zero adds neither.
  if (p.accepts == NodeType::Shader) {
    entry.SetBool(DescKey::TakesShaders, true);
  } else if (p.accepts) {
    BaseContainer accepted;
    accepted.SetString(p.accepts, "");
    entry.SetContainer(DescKey::Accept, accepted);
  }
  return entry;
}

// Where every object is, turned and how large: below what it has of its own.
void AddCoordinates(Description& description) {
  // The start is used for x, y and z alike: a scale of 1, 1, 1, the others 0, 0, 0.
  struct Row {
    Int32 id;
    char const *name, *unit;
    Float start;
  };
  constexpr Row Rows[] = {{903, "Position", "length", 0}, {904, "Rotation", "degree", 0}, {905, "Scale", "", 1}};
  // Same form as the sections in Describe, 1000000 plus an id, so an object's section with the id
  // 903 would share this group.
  DescID const group({1000903, DataType::Group, NodeType::Object});
  BaseContainer bar = Description::GetDefaults(DataType::Group);
  bar.SetString(DescKey::Name, "Coordinates");
  bar.SetBool(DescKey::Last, true);
  bar.SetBool(DescKey::Open, true);
  description.AddParameter(group, bar, {});
  for (Row const& row : Rows) {
    BaseContainer entry = Description::GetDefaults(DataType::Vector);
    entry.SetString(DescKey::Name, row.name);
    entry.SetString(DescKey::ShortName, row.name);
    entry.SetString(DescKey::Unit, row.unit);
    entry.SetData(DESC_DEFAULT, Vector(row.start, row.start, row.start));
    description.AddParameter({{row.id, DataType::Vector, NodeType::Object}}, entry, group);
  }
}

// Fills a description of its own, hands it to AddDescription and frees it. The order of the table
// is the order in the panel.
void Describe(HostNode const& node) {
  Description* description = Description::Alloc();
  if (!description) return;
  DescID const group({GroupOfFamily(node.base), DataType::Group, node.type});
  BaseContainer groupEntry = Description::GetDefaults(DataType::Group);
  groupEntry.SetString(DescKey::Name, node.name);
  description->AddParameter(group, groupEntry, DescID());
  // The group that takes the next parameters. Each section or heading replaces it, and it holds
  // until the next one.
  DescID around = group;
  for (Parameter const& p : node.parameters) {
    BaseContainer entry = MakeEntry(p);
    // Both open a group: id 7 gives 1000007. A heading is nothing more, so its entry is dropped; a
    // section also keeps its parameter, whose entry names the group that it switches.
    if (p.isSection || p.isHeading) {
      constexpr Int32 FirstSection = 1000000, IdData = 1000486;
      around = DescID({FirstSection + p.id, DataType::Group, node.type});
      BaseContainer section = Description::GetDefaults(DataType::Group);
      section.SetString(DescKey::Name, p.name);
      section.SetString(DescKey::Symbol, "section" + IntToString(p.id));
      description->AddParameter(around, section, DescID());
      if (p.isHeading) continue;
      DescIDData switched;
      switched.id = around;
      entry.SetData(DescKey::Switches, GeData(IdData, switched));
    }
    // The parameter of a section goes into the node's main group, else it would lie inside the
    // group that it switches.
    description->AddParameter({{p.id, kindRecords[p.kind].descriptionType, node.type}}, entry,
                              p.isSection ? group : around);
  }
  // Only the type Object itself passes here, not the types based on it.
  if (node.type == NodeType::Object) AddCoordinates(*description);
  if (BaseContainer* root = description->GetParameterI(1000491))
    root->SetString(DescKey::Symbol, "host" + IntToString(node.type));
  AddDescription(node.type, *description);
  Description::Free(description);
}

// Choices count from 0, so the 2 of the first row means Default and the 0 of Use Colour means Off.
constexpr Parameter objectParameters[] = {
    Table::I(901, 2, "Visible in Editor", "On|Off|Default"),
    Table::B(906, true, "Enabled"),
    Table::I(907, 0, "Use Colour", "Off|Automatic|On|Layer"),
    Table::C(908, 1, "Display Colour"),
    Table::B(990010, false),
};
constexpr Parameter shaderParameters[] = {Table::R(1001068, 0), Table::R(1001069, 0)};  // bitmaps blur by them

void RegisterFamilies() {
  RegisterHostNode({.type = NodeType::Object,
                    .base = NodeType::ListNode,
                    .name = "Object",
                    .parameters = objectParameters,
                    .create = Create<BaseObject>});
  RegisterHostNode({.type = NodeType::Tag, .base = NodeType::ListNode, .name = "Tag", .create = Create<BaseTag>});
  RegisterHostNode(
      {.type = NodeType::Material, .base = NodeType::ListNode, .name = "Material", .create = Create<BaseMaterial>});
  RegisterHostNode({.type = NodeType::Shader,
                    .base = NodeType::ListNode,
                    .name = "Shader",
                    .parameters = shaderParameters,
                    .create = Create<BaseShader>});
}
}

// A parameter that is not stored is still described, but a new node has no value under its id.
BaseContainer MakeDefaults(std::span<Parameter const> parameters) {
  BaseContainer defaults;
  for (Parameter const& p : parameters)
    if (p.stored) defaults.Append(p.id, MakeValue(p));
  return defaults;
}

void RegisterHostNode(HostNode const& node) {
  // A deque, because push_back leaves the elements before it where they are; a vector could move
  // them and break the pointers. It has no lock of its own.
  static std::deque<BaseContainer> defaults;  // the records point into it
  defaults.push_back(MakeDefaults(node.parameters));
  RegisterNodeType({.type = node.type,
                    .base = node.base,
                    .name = node.name,
                    .info = node.info,
                    .alloc = node.alloc,
                    .create = node.create,
                    .defaults = &defaults.back()});
  Describe(node);
}

void RegisterHostNodeTypes() {
  // The calls below come back here through the registry: on this thread they go on, others wait.
  static std::recursive_mutex mutex;
  static std::atomic<Bool> done{false};
  // Read and written only under the mutex, so it needs no atomic.
  static Bool running = false;
  // The quick way once all is registered. The acquire pairs with the release at the end, so
  // whoever sees true sees the registered types as well.
  if (done.load(std::memory_order_acquire)) return;
  std::lock_guard const lock(mutex);
  // Others that waited for the lock find done set. Running is for the same thread coming back from
  // one of the calls below: it must return, or it would register everything again without end.
  if (done || running) return;
  running = true;

  RegisterFamilies();
  RegisterDocumentTypes();
  RegisterRenderSettings();
  RegisterObjects();
  RegisterPrimitives();
  RegisterSplines();
  RegisterGenerators();
  RegisterLights();
  RegisterCameras();
  RegisterHair();
  RegisterTags();
  RegisterStandardMaterial();
  RegisterShaders();
  RegisterBitmapShader();
  RegisterFilterShader();
  RegisterNoiseShader();
  RegisterLayerShader();
  RegisterForeignNodes();
  RegisterSceneNodes();
  // Last, since any thread may pass without the lock from here on.
  done.store(true, std::memory_order_release);
}
