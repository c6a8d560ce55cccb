#include "cinema/Json.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <unordered_set>

#include "cinema/HyperFile.h"

namespace {

constexpr Int32 kMaxDepth = 200;

void WriteText(std::string& out, std::string_view text) {
  constexpr char kHex[] = "0123456789abcdef";
  out += '"';
  for (char const c : text) {
    switch (c) {
      case '"':
        out += "\\\"";
        break;
      case '\\':
        out += "\\\\";
        break;
      case '\n':
        out += "\\n";
        break;
      case '\t':
        out += "\\t";
        break;
      case '\r':
        out += "\\r";
        break;
      default:
        if (UChar(c) >= 0x20)
          out += c;
        else
          out.append("\\u00") += {kHex[c >> 4], kHex[c & 15]};
    }
  }
  out += '"';
}

void WriteReal(std::string& out, Float value) {
  if (!std::isfinite(value)) value = 0;  // JSON has no word for it
  char text[32];
  std::string_view const number(text, std::size_t(std::to_chars(text, text + sizeof text, value).ptr - text));
  out += number;
  if (number.find_first_of(".e") == std::string_view::npos) out += ".0";  // 12 would be read as a whole number
}

}  // namespace

// One pass over the text. The first fault ends it; everything that called it returns false.
class JsonReader {
 public:
  JsonReader(char const* text, Int64 size) : mNext(text), mEnd(text + size) {}

  Bool ReadDocument(JsonValue& out) {
    if (mEnd - mNext >= 3 && std::string_view(mNext, 3) == "\xEF\xBB\xBF") mNext += 3;
    return SkipSpace() && ReadValue(out, 0) && SkipSpace() && (mNext == mEnd || Fail("unexpected text after the end"));
  }
  String GetError() const { return ("line " + std::to_string(mLine) + ": " + mError).c_str(); }

 private:
  Bool Fail(std::string message) {
    mError = std::move(message);
    return false;
  }
  char Peek() const { return mNext < mEnd ? *mNext : '\0'; }
  Bool Accept(char c) {
    if (mNext == mEnd || *mNext != c) return false;
    ++mNext;
    return true;
  }

  // spaces, lines and comments
  Bool SkipSpace() {
    while (mNext < mEnd) {
      std::string_view const rest(mNext, std::size_t(mEnd - mNext));
      if (rest[0] == ' ' || rest[0] == '\t' || rest[0] == '\r') {
        ++mNext;
      } else if (rest[0] == '\n') {
        ++mNext;
        ++mLine;
      } else if (rest.starts_with("//")) {
        mNext += std::min(rest.find('\n'), rest.size());
      } else if (rest.starts_with("/*")) {
        std::size_t const end = rest.find("*/", 2);
        if (end == std::string_view::npos) return Fail("a comment does not end");
        mLine += Int32(std::count(mNext, mNext + end, '\n'));
        mNext += end + 2;
      } else {
        break;
      }
    }
    return true;
  }

  Bool ReadValue(JsonValue& out, Int32 depth) {
    out = {};
    out.mLine = mLine;
    char const first = Peek();
    if (mNext == mEnd) return Fail("the text ends too early");
    if (first == '{') return ReadMembers(out, JsonValue::Object, '}', depth);
    if (first == '[') return ReadMembers(out, JsonValue::List, ']', depth);
    if (first == '"') {
      out.mKind = JsonValue::Text;
      return ReadText(out.mText);
    }
    if (first == '-' || (first >= '0' && first <= '9')) return ReadNumber(out);

    std::string_view const rest(mNext, std::size_t(mEnd - mNext));
    std::string_view const word =
        rest.substr(0, std::min(rest.find_first_not_of("abcdefghijklmnopqrstuvwxyz"), rest.size()));
    if (word != "true" && word != "false" && word != "null") return Fail("a value is missing or not understood");
    if (word != "null") {
      out.mKind = JsonValue::Switch;
      out.mInteger = word == "true";
    }
    mNext += word.size();
    return true;
  }

  Bool ReadMembers(JsonValue& out, JsonValue::Kind kind, char close, Int32 depth) {
    if (depth >= kMaxDepth) return Fail("more than 200 levels inside each other");
    out.mKind = kind;
    std::unordered_set<std::string> keys;
    ++mNext;
    while (true) {
      if (!SkipSpace()) return false;
      if (Accept(close)) return true;
      JsonValue::Member& member = out.mMembers.emplace_back();
      if (kind == JsonValue::Object) {
        if (Peek() != '"') return Fail("a key in quotes is missing");
        if (!ReadText(member.key)) return false;
        if (!keys.insert(member.key).second) return Fail("\"" + member.key + "\" is used twice");
        if (!SkipSpace()) return false;
        if (!Accept(':')) return Fail("a colon is missing after \"" + member.key + "\"");
        if (!SkipSpace()) return false;
      }
      if (!ReadValue(member.value, depth + 1) || !SkipSpace()) return false;
      if (Accept(',') || Peek() == close) continue;
      return Fail(mNext == mEnd ? "the text ends too early" : "a comma is missing");
    }
  }

  Bool ReadText(std::string& out) {
    ++mNext;
    while (mNext < mEnd && *mNext != '"') {
      char const c = *mNext++;
      if (UChar(c) < 0x20) return Fail("a text runs over the end of its line");
      if (c != '\\') {
        out += c;
      } else if (!ReadEscape(out)) {
        return false;
      }
    }
    if (!Accept('"')) return Fail("a text does not end");
    Bool const ascii = std::all_of(out.begin(), out.end(), [](char c) { return UChar(c) < 0x80; });
    return ascii || String::FromUtf8(out.data(), Int64(out.size())).ToUtf8() == out || Fail("a text is not in UTF-8");
  }

  Bool ReadEscape(std::string& out) {
    constexpr std::string_view kShort = "\"\\/bfnrt", kMeaning = "\"\\/\b\f\n\r\t";
    char const c = Peek();
    ++mNext;
    if (std::size_t const i = kShort.find(c); i != std::string_view::npos && c) {
      out += kMeaning[i];
      return true;
    }
    UInt32 unit = 0, low = 0;
    if (c != 'u' || !ReadHex(unit)) return Fail("an escape sequence is not understood");
    if (unit >= 0xD800 && unit < 0xDC00) {  // first half of a character beyond the first plane
      if (!Accept('\\') || !Accept('u') || !ReadHex(low) || low < 0xDC00 || low > 0xDFFF)
        return Fail("half a character is missing");
      unit = 0x10000 + ((unit - 0xD800) << 10) + (low - 0xDC00);
    }
    out += String::FromUtf32(&unit, 1).ToUtf8();
    return true;
  }

  Bool ReadHex(UInt32& out) {
    if (mEnd - mNext < 4) return false;
    auto const result = std::from_chars(mNext, mNext + 4, out, 16);
    if (result.ptr != mNext + 4) return false;
    mNext += 4;
    return true;
  }

  Bool ReadNumber(JsonValue& out) {
    std::string_view const rest(mNext, std::size_t(mEnd - mNext));
    std::string_view const number = rest.substr(0, std::min(rest.find_first_not_of("+-.eE0123456789"), rest.size()));
    char const* const end = number.data() + number.size();
    Bool const whole = number.find_first_of(".eE") == std::string_view::npos;
    out.mKind = whole ? JsonValue::Integer : JsonValue::Real;
    auto const result =
        whole ? std::from_chars(number.data(), end, out.mInteger) : std::from_chars(number.data(), end, out.mReal);
    if (result.ec == std::errc::result_out_of_range) return Fail("the number " + std::string(number) + " is too large");
    if (result.ec != std::errc() || result.ptr != end) return Fail("\"" + std::string(number) + "\" is no number");
    mNext = end;
    return true;
  }

  char const *mNext, *mEnd;
  Int32 mLine = 1;
  std::string mError;
};

Bool ParseJson(char const* utf8, Int64 size, JsonValue& out, String* error) {
  JsonReader reader(utf8 ? utf8 : "", utf8 ? size : 0);
  JsonValue value;
  if (reader.ReadDocument(value)) {
    out = std::move(value);
    return true;
  }
  if (error) *error = reader.GetError();
  return false;
}

Bool ReadJson(Filename const& name, JsonValue& out, String* error) {
  std::vector<UChar> bytes;
  if (ReadWholeFile(name, bytes))
    return ParseJson(reinterpret_cast<char const*>(bytes.data()), Int64(bytes.size()), out, error);
  if (error) *error = String("the file cannot be read: ") + name.GetString();
  return false;
}

std::string WriteJson(JsonValue const& value) {
  std::string out;
  // short lists stand on one line, everything else one member per line
  auto const isPlain = [](JsonValue const& each) {
    return each.GetKind() != JsonValue::List && each.GetKind() != JsonValue::Object;
  };
  auto const write = [&](auto const& self, JsonValue const& each, Int32 depth) -> void {
    switch (each.GetKind()) {
      case JsonValue::None:
        out += "null";
        return;
      case JsonValue::Switch:
        out += each.GetBool() ? "true" : "false";
        return;
      case JsonValue::Integer:
        out += std::to_string(each.GetInt());
        return;
      case JsonValue::Real:
        WriteReal(out, each.GetFloat());
        return;
      case JsonValue::Text:
        WriteText(out, each.GetText().ToUtf8());
        return;
      case JsonValue::List:
      case JsonValue::Object:
        break;
    }
    Bool const list = each.GetKind() == JsonValue::List;
    Bool oneLine = list;
    for (Int32 i = 0; i < each.GetCount() && oneLine; ++i) oneLine = isPlain(each.At(i));
    out += list ? '[' : '{';
    for (Int32 i = 0; i < each.GetCount(); ++i) {
      if (i > 0) out += oneLine ? ", " : ",";
      if (!oneLine) out.append("\n").append(std::size_t(2 * depth + 2), ' ');
      if (!list) {
        WriteText(out, each.GetKey(i).ToUtf8());
        out += ": ";
      }
      self(self, each.At(i), depth + 1);
    }
    if (!oneLine && each.GetCount() > 0) out.append("\n").append(std::size_t(2 * depth), ' ');
    out += list ? ']' : '}';
  };
  write(write, value, 0);
  return out + "\n";
}

// --- values ---

JsonValue::JsonValue() = default;
JsonValue::JsonValue(Kind kind) : mKind(kind) {}

JsonValue JsonValue::FromBool(Bool value) {
  JsonValue result(Switch);
  result.mInteger = value;
  return result;
}

JsonValue JsonValue::FromInt(Int64 value) {
  JsonValue result(Integer);
  result.mInteger = value;
  return result;
}

JsonValue JsonValue::FromFloat(Float value) {
  JsonValue result(Real);
  result.mReal = value;
  return result;
}

JsonValue JsonValue::FromText(String const& value) {
  JsonValue result(Text);
  result.mText = value.ToUtf8();
  return result;
}

JsonValue::Kind JsonValue::GetKind() const { return mKind; }
Int32 JsonValue::GetLine() const { return mLine; }
Bool JsonValue::GetBool(Bool preset) const { return mKind == Switch || mKind == Integer ? mInteger != 0 : preset; }

Int64 JsonValue::GetInt(Int64 preset) const {
  if (mKind == Real && std::abs(mReal) < 9.2e18) return Int64(mReal);
  return mKind == Integer || mKind == Switch ? mInteger : preset;
}

Float JsonValue::GetFloat(Float preset) const {
  return mKind == Real ? mReal : mKind == Integer ? Float(mInteger) : preset;
}

String JsonValue::GetText() const { return String::FromUtf8(mText.data(), Int64(mText.size())); }
Int32 JsonValue::GetCount() const { return Int32(mMembers.size()); }

JsonValue const& JsonValue::At(Int32 index) const {
  static JsonValue const kNone;
  return index >= 0 && index < GetCount() ? mMembers[index].value : kNone;
}

String JsonValue::GetKey(Int32 index) const {
  return index >= 0 && index < GetCount()
             ? String::FromUtf8(mMembers[index].key.data(), Int64(mMembers[index].key.size()))
             : String();
}

JsonValue const* JsonValue::Find(char const* key) const {
  if (mKind != Object) return nullptr;
  for (Member const& member : mMembers)
    if (member.key == key) return &member.value;
  return nullptr;
}

void JsonValue::Append(JsonValue const& value) {
  if (mKind == None) mKind = List;
  if (mKind == List) mMembers.push_back({{}, value});
}

void JsonValue::Set(char const* key, JsonValue const& value) {
  if (mKind == None) mKind = Object;
  if (mKind != Object) return;
  for (Member& member : mMembers)
    if (member.key == key) {
      member.value = value;
      return;
    }
  mMembers.push_back({key, value});
}
