#pragma once

#include <functional>
#include <string>
#include <unordered_map>

#include "cinema/CustomData.h"
#include "cinema/Json.h"
#include "cinema/Vector.h"

class LayerList;
class LayerShaderLayer;

// The bytes that this writes into a file; none when it fails.
std::string WriteInMemory(std::function<Bool(HyperFile&)> const& write);
Bool ReadFromMemory(std::string const& bytes, std::function<Bool(HyperFile&)> const& read);

// Turns the values of a JSON document into those of nodes. Every operation answers false after it has noted the first
// fault with its line.
class JsonValueReader {
 public:
  explicit JsonValueReader(String& error) : mError(error) {}

 protected:
  Bool Fail(JsonValue const& at, String const& text);
  static Bool IsNumber(JsonValue const& value);
  Bool FindNode(JsonValue const& id, BaseList2D*& node, Int32 family);
  Bool ReadVector(JsonValue const& value, Vector& v);
  Bool ReadMatrix(JsonValue const& value, Matrix& m);
  Bool ReadValue(JsonValue const& value, GeData& data);
  Bool ReadTypedValue(JsonValue const& value, GeData& data);
  Bool ReadCustom(JsonValue const& value, Int32 type, GeData& data);
  Bool ReadGradient(JsonValue const& list, Gradient& gradient);
  Bool ReadCurve(JsonValue const& list, SplineData& curve);
  Bool ReadLayers(JsonValue const& list, LayerList& layers, LayerShaderLayer* folder);
  Bool ReadStream(JsonValue const& content, Int32 type, CustomDataType& custom);
  Bool ReadId(JsonValue const& at, String const& text, DescID& id);
  Bool ReadEntries(JsonValue const& source, BaseContainer& container);

  String& mError;
  std::unordered_map<std::string, BaseList2D*> mIds;  // nodes by the id that the document gives them
};
