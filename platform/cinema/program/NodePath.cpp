/*
 * Turns the text of the command line into nodes and parameter values, and back into text for a
 * dump. FindNode resolves the part before the last slash; SetParameter and HasOneOf cut their
 * argument into such a path and a numeric ID, then write or test the parameter. A value is read
 * according to the type the node reports, so the text alone never decides it. Failure comes back
 * as null or false, mostly with the reason in `error`, which must be empty on entry. Looking up a
 * renderer can change the document, even when it is only for a test.
 */
#include "cinema/program/NodePath.h"

#include <charconv>
#include <cstdio>
#include <optional>
#include <vector>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/RenderData.h"
#include "cinema/src/ParameterGuide.h"

namespace {

// Where several materials share the name, the first in the document's list wins.
BaseMaterial* FindMaterial(BaseDocument* document, String const& name) {
  BaseMaterial* material = document->GetFirstMaterial();
  while (material && !(material->GetName() == name)) material = material->GetNext();
  return material;
}

// The whole text must be the number: "12x", " 12", "+12" and a value too large for T all give
// nothing.
template<class T> std::optional<T> ReadNumber(std::string const& text) {
  T value{};
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return value;
}

// Takes "1,2,3" apart from the front, erasing each number with its comma. "1,2" fails because the
// third part is empty, "1,2,3,4" because "4" is left over.
std::optional<GeData> ReadVector(std::string text) {
  Vector value;
  for (Float* part : {&value.x, &value.y, &value.z}) {
    std::size_t const comma = std::min(text.find(','), text.size());
    auto const number = ReadNumber<Float>(text.substr(0, comma));
    if (!number) return {};
    *part = *number;
    text.erase(0, comma + 1);
  }
  return text.empty() ? std::optional<GeData>(value) : std::nullopt;
}

std::optional<GeData> ReadInteger(std::string const& text) {
  if (text == "true" || text == "on") return GeData(Int32(1));
  if (text == "false" || text == "off") return GeData(Int32(0));
  auto const number = ReadNumber<Int32>(text);
  return number ? std::optional<GeData>(*number) : std::nullopt;
}

std::optional<GeData> ReadAs(Int32 type, std::string const& text) {
  switch (type) {
    case DataType::Integer:
    case DataType::Switch:
      return ReadInteger(text);
    case DataType::Integer64:
      if (auto const number = ReadNumber<Int64>(text)) return GeData(*number);
      return {};
    case DataType::Real:
      if (auto const number = ReadNumber<Float>(text)) return GeData(*number);
      return {};
    case DataType::Colour:
    case DataType::Vector:
      return ReadVector(text);
    case DataType::Time:
      if (auto const seconds = ReadNumber<Float>(text)) return GeData(BaseTime(*seconds));
      return {};
    case DataType::String:
      return GeData(String(text.c_str()));
    case DataType::Filename:
      return GeData(Filename(text.c_str()));
    default:
      return {};
  }
}

// The type that the node stores or describes; None when it knows nothing of the parameter.
Int32 TypeOf(BaseList2D& node, Int32 id) {
  GeData value;
  if (node.GetParameter(DescID(id), value) && value.GetType() != DataType::None) return value.GetType();
  return ParameterGuide().Find(node, id).dataType;
}

// Meant for reading, not for SetParameter: a time ends in " s", which ReadNumber refuses, and the
// quotes round a string would become part of it.
std::string TextOf(GeData const& value) {
  char text[128];
  switch (value.GetType()) {
    case DataType::Integer:
    case DataType::Integer64:
      return std::to_string(value.GetInt64());
    case DataType::Real:
      std::snprintf(text, sizeof text, "%.9g", value.GetFloat());
      return text;
    case DataType::Time:
      std::snprintf(text, sizeof text, "%.6g s", value.GetTime().Get());
      return text;
    case DataType::Vector: {
      Vector const v = value.GetVector();
      std::snprintf(text, sizeof text, "%.9g,%.9g,%.9g", v.x, v.y, v.z);
      return text;
    }
    case DataType::String:
      return "\"" + value.GetString().ToUtf8() + "\"";
    case DataType::Filename:
      return value.GetFilename().GetString().ToUtf8();
    case DataType::Link: {
      BaseList2D* const target = value.GetLink(nullptr);
      return target ? "-> " + target->GetLabel().ToUtf8() : "-> nothing";
    }
    default:
      return "(type " + std::to_string(value.GetType()) + ")";
  }
}

}  // namespace

BaseVideoPost* FindRenderer(RenderData* settings, Int32 engine) {
  if (!settings) return nullptr;
  if (engine == 0) engine = settings->GetDataInstance()->GetInt32(RDATA_RENDERENGINE);
  BaseVideoPost* post = settings->GetFirstVideoPost();
  while (post && post->GetType() != engine) post = post->GetNext();
  // With engine still 0 the settings name none, so nothing is allocated.
  if (post || engine == 0) return post;
  post = BaseVideoPost::Alloc(engine);
  // From here on the settings hold the new post, so the next search finds it instead of adding a
  // second.
  if (post) settings->InsertVideoPost(post);
  return post;
}

BaseList2D* FindNode(BaseDocument* document, std::string const& path, Int32 engine, std::string& error) {
  BaseList2D* node = nullptr;
  std::size_t const slash = std::min(path.find('/'), path.size());
  std::string const kind = path.substr(0, slash);
  // Split at the first slash, so a name may contain more: "object/A/B" looks for "A/B". Without a
  // slash the name is empty.
  String const name = path.substr(std::min(slash + 1, path.size())).c_str();
  if (!document)
    error = "no document is open";
  else if (kind == "render" && name.IsEmpty())
    node = document->GetActiveRenderData();
  else if (kind == "renderer" && name.IsEmpty())
    node = FindRenderer(document->GetActiveRenderData(), engine);
  else if (kind == "object")
    node = document->FindObject(name);
  else if (kind == "material")
    node = FindMaterial(document, name);
  // Keeps a reason given above, and also one that the caller left in `error`.
  if (!node && error.empty()) error = "there is no " + path;
  return node;
}

bool SetParameter(BaseDocument* document, std::string const& assignment, Int32 engine, std::string& error) {
  std::size_t const equals = assignment.find('=');
  // The last slash before the first equals sign: in "object/A/B/903=x/y=z" the path is
  // "object/A/B", the ID 903 and the value "x/y=z".
  std::size_t const slash = assignment.rfind('/', equals);
  auto const id = equals != std::string::npos && slash != std::string::npos
                      ? ReadNumber<Int32>(assignment.substr(slash + 1, equals - slash - 1))
                      : std::nullopt;
  if (!id) {
    error = "\"" + assignment + "\" is not PATH/ID=VALUE";
    return false;
  }
  BaseList2D* const node = FindNode(document, assignment.substr(0, slash), engine, error);
  if (!node) return false;

  std::string const text = assignment.substr(equals + 1);
  Int32 const type = TypeOf(*node, *id);
  if (type == DataType::None) {
    error = assignment.substr(0, slash) + " has no parameter " + std::to_string(*id);
    return false;
  }
  std::optional<GeData> const value = ReadAs(type, text);
  if (!value) {
    error = "parameter " + std::to_string(*id) + " cannot be \"" + text + "\"";
    return false;
  }
  return node->SetParameter(DescID(*id), *value);
}

// Numbers and times count only above zero, so -1 is off like 0.
static bool IsOn(GeData const& value) {
  if (value.GetType() == DataType::String) return !value.GetString().IsEmpty();
  return value.GetType() == DataType::Time ? value.GetTime().Get() > 0 : value.GetFloat() > 0;
}

// Stops at the first parameter that is on, so later entries are not even parsed. A malformed entry
// or an absent node before that ends the search with its own error.
bool HasOneOf(BaseDocument* document, std::string const& need, Int32 engine, std::string& error) {
  std::size_t const end = std::min(need.find('='), need.size());
  for (std::size_t start = 0; start < end;) {
    // Bounded by `end`, so commas in the reason do not split it.
    std::size_t const comma = std::min(need.find(',', start), end), slash = need.rfind('/', comma);
    std::string const path = need.substr(start, comma - start);
    // In "renderer/2501,2502" the search backwards for the second entry finds the slash of the
    // first, at 8, before `start` at 14; the comparison refuses it.
    auto const id =
        slash > start && slash < comma ? ReadNumber<Int32>(need.substr(slash + 1, comma - slash - 1)) : std::nullopt;
    if (!id) {
      error = "\"" + path + "\" is not PATH/ID";
      return false;
    }
    BaseList2D* const node = FindNode(document, need.substr(start, slash - start), engine, error);
    if (!node) return false;
    GeData value;
    // A parameter that the node cannot give counts as off.
    if (node->GetParameter(DescID(*id), value) && IsOn(value)) return true;
    start = comma + 1;
  }
  // Without an equals sign this is empty.
  error = need.substr(std::min(end + 1, need.size()));
  return false;
}

std::string DumpNode(BaseList2D& node) {
  std::string text = node.GetName().ToUtf8() + " (type " + std::to_string(node.GetType()) + ")\n";
  BaseContainer const& parameters = *node.GetDataInstance();
  // DataAt gives null past the last entry, which ends the loop.
  for (Int32 i = 0; GeData const* value = parameters.DataAt(i); ++i)
    text += "  " + std::to_string(parameters.IdAt(i)) + " = " + TextOf(*value) + "\n";
  return text;
}
