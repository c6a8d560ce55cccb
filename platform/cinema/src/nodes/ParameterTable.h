#pragma once

#include <span>

#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"

// One parameter of a host node: its value when new and what its description says. Written with the functions below.
struct Parameter {
  enum Kind : UChar {
    Switch,
    Integer,
    Real,
    Vector,
    Colour,
    Text,
    File,
    Link,
    Time,
    Container,
    Gradient,
    Curve,
    List,
    Unit,
    Priority,
    LayerList,
    Profile,
    Note
  };
  Int32 id = 0;
  Kind kind = Switch;
  Float x = 0, y = 0, z = 0;
  char const* name = nullptr;     // null: a value that is only kept, and not shown
  char const* choices = nullptr;  // "Flat|Sector|Solid", from 0; "3=Solid" sets a number
  char const* unit = nullptr;     // DescKey::Unit
  Int32 accepts = 0;              // family that a link takes
  Bool stored = true;             // false: a new node has no such entry
  Bool isSection = false;         // a switch with a group of its name, for all that follow up to the next one
  Bool isHeading = false;         // the same without a switch: no parameter

  constexpr Parameter Absent() const {
    Parameter absent = *this;
    absent.stored = false;
    return absent;
  }
  constexpr Parameter In(char const* shownUnit) const {
    Parameter measured = *this;
    measured.unit = shownUnit;
    return measured;
  }
  constexpr Parameter Section() const {
    Parameter section = *this;
    section.isSection = true;
    return section;
  }
};

// The columns of the tables: letter, id, value, name.
namespace Table {
constexpr Parameter B(Int32 id, Bool on, char const* name = nullptr) {
  return {.id = id, .kind = Parameter::Switch, .x = Float(on), .name = name};
}
constexpr Parameter I(Int32 id, Int32 value, char const* name = nullptr, char const* choices = nullptr) {
  return {.id = id, .kind = Parameter::Integer, .x = Float(value), .name = name, .choices = choices};
}
constexpr Parameter R(Int32 id, Float value, char const* name = nullptr) {
  return {.id = id, .kind = Parameter::Real, .x = value, .name = name};
}
// Stored in radians and centimetres.
constexpr Parameter Angle(Int32 id, Float value, char const* name) { return R(id, value, name).In("degree"); }
constexpr Parameter Length(Int32 id, Float value, char const* name) { return R(id, value, name).In("length"); }
constexpr Parameter V(Int32 id, Float x, Float y, Float z, char const* name = nullptr) {
  return {.id = id, .kind = Parameter::Vector, .x = x, .y = y, .z = z, .name = name};
}
constexpr Parameter C(Int32 id, Float r, Float g, Float b, char const* name = nullptr) {
  return {.id = id, .kind = Parameter::Colour, .x = r, .y = g, .z = b, .name = name};
}
constexpr Parameter C(Int32 id, Float grey, char const* name = nullptr) { return C(id, grey, grey, grey, name); }
constexpr Parameter L(Int32 id, Int32 family, char const* name = nullptr) {
  return {.id = id, .kind = Parameter::Link, .name = name, .accepts = family};
}
constexpr Parameter Shader(Int32 id, char const* name = nullptr) { return L(id, NodeType::Shader, name); }
constexpr Parameter Heading(Int32 number, char const* name) {
  return {.id = number, .name = name, .stored = false, .isHeading = true};
}
// A line of text below what it is about: no parameter.
constexpr Parameter Note(Int32 number, char const* text) {
  return {.id = number, .kind = Parameter::Note, .name = text, .stored = false};
}
// Every other kind: its default is that of its type; a gradient runs from black to white.
constexpr Parameter P(Int32 id, Parameter::Kind kind, char const* name = nullptr) {
  return {.id = id, .kind = kind, .name = name};
}
}

struct HostNode {
  Int32 type = 0, base = 0;
  char const* name = "";
  Int32 info = 0;
  std::span<Parameter const> parameters = {};
  NodeAllocator alloc = nullptr;
  BaseList2D* (*create)() = nullptr;
};

template<class T> BaseList2D* Create() { return new T; }
template<class T> NodeData* Make() { return new T; }

// Registers the type with a description made from its table.
void RegisterHostNode(HostNode const&);

BaseContainer MakeDefaults(std::span<Parameter const>);

// One per source of this folder, in the order in which the types are registered.
void RegisterDocumentTypes();
void RegisterRenderSettings();
void RegisterObjects();
void RegisterPrimitives();
void RegisterSplines();
void RegisterGenerators();
void RegisterLights();
void RegisterCameras();
void RegisterHair();
void RegisterTags();
void RegisterStandardMaterial();
void RegisterShaders();
void RegisterBitmapShader();
void RegisterFilterShader();
void RegisterNoiseShader();
void RegisterLayerShader();
void RegisterForeignNodes();
void RegisterSceneNodes();
