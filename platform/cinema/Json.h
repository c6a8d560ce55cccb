#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "cinema/Filename.h"

// a value of a JSON file, with its members
class JsonValue {
 public:
  enum Kind { None, Switch, Integer, Real, Text, List, Object };
  JsonValue();
  JsonValue(Kind);  // List or Object: empty one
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
  void Append(JsonValue const&);
  void Set(char const* key, JsonValue const&);

 private:
  friend class JsonReader;
  struct Member;

  Kind mKind = None;
  Int32 mLine = 0;
  Int64 mInteger = 0;  // also Switch
  Float mReal = 0;
  std::string mText;
  std::vector<Member> mMembers;  // of a List without keys
};
struct JsonValue::Member {
  std::string key;
  JsonValue value;
};
// error: "line 12: …"; refuses a key used twice
Bool ParseJson(char const* utf8, Int64 size, JsonValue& out, String* error = nullptr);
Bool ReadJson(Filename const&, JsonValue& out, String* error = nullptr);
std::string WriteJson(JsonValue const&);
