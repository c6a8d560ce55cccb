#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "cinema/Filename.h"

// A value of a JSON file, with its members. Documents have millions of them, so a value takes 16 bytes and its text or
// members stand elsewhere.
class JsonValue {
 public:
  enum Kind : UChar { None, Switch, Integer, Real, Text, List, Object };
  JsonValue() = default;
  JsonValue(Kind);  // List or Object: empty one
  JsonValue(JsonValue const&);
  JsonValue(JsonValue&&) noexcept;
  JsonValue& operator=(JsonValue) noexcept;
  ~JsonValue();
  static JsonValue FromBool(Bool);
  static JsonValue FromInt(Int64);
  static JsonValue FromFloat(Float);
  static JsonValue FromText(String const&);
  Kind GetKind() const;
  Int32 GetLine() const;  // line in the source, for messages
  Bool GetBool(Bool preset = false) const;
  Int64 GetInt(Int64 preset = 0) const;
  Float GetFloat(Float preset = 0) const;
  String GetText() const;
  Int32 GetCount() const;
  JsonValue const& At(Int32) const;
  String GetKey(Int32) const;                    // members in source order; past the end: None
  JsonValue const* Find(char const* key) const;  // null when absent
  void Append(JsonValue);
  void Set(char const* key, JsonValue);

 private:
  friend class JsonReader;
  using Members = std::vector<JsonValue>;  // an object's are key, value, key, value…
  std::string_view TextView() const;
  Bool HasMembers() const { return (mKind == List || mKind == Object) && mContent.members; }
  Members& EditMembers();

  Kind mKind = None;
  Int32 mLine = 0;
  union {
    Int64 integer;  // also Switch
    Float real;
    std::string* text;  // null: empty; so are the members
    Members* members;
  } mContent{0};
};
constexpr Int32 mostJsonLevels = 1000;  // of lists and objects inside each other
// error: "line 12: …"; refuses a key used twice
Bool ParseJson(char const* utf8, Int64 size, JsonValue& out, String* error = nullptr);
Bool ReadJson(Filename const&, JsonValue& out, String* error = nullptr);
std::string WriteJson(JsonValue const&);  // empty: too many levels to be read again
