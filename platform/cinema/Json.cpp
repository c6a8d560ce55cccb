/*
 * Turns JSON text into a tree of values and back. The reader goes over the bytes once, calling
 * itself for lists and objects, and the first fault stops it with the current line in the message.
 * Beyond strict JSON it takes comments, a byte order mark and a comma before a closing bracket. A
 * value owns its text or members through a union, so its kind must match the pointer in it.
 */
#include "cinema/Json.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <utility>

#include "cinema/HyperFile.h"

namespace {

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
        // Stops before the line break, so that the next round counts it; without one, the comment
        // reaches to the end of the text.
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
    if (first == '"') return ReadText(out);
    if (first == '-' || (first >= '0' && first <= '9')) return ReadNumber(out);

    std::string_view const rest(mNext, std::size_t(mEnd - mNext));
    // The whole run of small letters is compared, so nulls is refused and not read as null with an
    // s left over.
    std::string_view const word =
        rest.substr(0, std::min(rest.find_first_not_of("abcdefghijklmnopqrstuvwxyz"), rest.size()));
    if (word != "true" && word != "false" && word != "null") return Fail("a value is missing or not understood");
    if (word != "null") {
      out.mKind = JsonValue::Switch;
      out.mContent.integer = word == "true";
    }
    mNext += word.size();
    return true;
  }

  // Members of all levels still open share mOpen, and this call owns what lies from first on. In
  // [1,[2,3]] the outer list starts at 0 and pushes 1; the inner one starts at 1, pushes 2 and 3
  // and takes them off again before it is pushed itself. A value is read into a local, because
  // mOpen may move its elements when it grows.
  Bool ReadMembers(JsonValue& out, JsonValue::Kind kind, char close, Int32 depth) {
    if (depth >= mostJsonLevels)
      return Fail("more than " + std::to_string(mostJsonLevels) + " levels inside each other");
    out.mKind = kind;
    std::size_t const first = mOpen.size();
    ++mNext;
    while (true) {
      if (!SkipSpace()) return false;
      // Asked before each member, so an empty list passes and so does a comma before the end: [1,]
      // has one member.
      if (Accept(close)) break;
      if (kind == JsonValue::Object) {
        if (Peek() != '"') return Fail("a key in quotes is missing");
        JsonValue& key = mOpen.emplace_back();
        key.mLine = mLine;
        if (!ReadText(key) || !SkipSpace()) return false;
        if (!Accept(':')) return Fail("a colon is missing after \"" + std::string(key.TextView()) + "\"");
        if (!SkipSpace()) return false;
      }
      JsonValue value;
      if (!ReadValue(value, depth + 1)) return false;
      Int32 const lastLine = mLine;
      if (!SkipSpace()) return false;
      mOpen.push_back(std::move(value));
      if (Accept(',') || Peek() == close) continue;
      if (mNext == mEnd) return Fail("the text ends too early");
      mLine = lastLine;  // where it belongs
      return Fail("a comma is missing");
    }

    auto const begin = mOpen.begin() + std::ptrdiff_t(first);
    if (begin == mOpen.end()) return true;
    out.mContent.members = new JsonValue::Members(std::move_iterator(begin), std::move_iterator(mOpen.end()));
    mOpen.erase(begin, mOpen.end());
    return kind == JsonValue::List || CheckKeys(*out.mContent.members);
  }

  Bool CheckKeys(JsonValue::Members const& members) {
    std::vector<JsonValue const*> keys;
    for (std::size_t i = 0; i < members.size(); i += 2) keys.push_back(&members[i]);
    auto const textOf = [](JsonValue const* key) { return key->TextView(); };
    std::ranges::stable_sort(keys, {}, textOf);
    auto const twice = std::ranges::adjacent_find(keys, {}, textOf);
    if (twice == keys.end()) return true;
    mLine = twice[1]->mLine;
    return Fail("\"" + std::string(twice[1]->TextView()) + "\" is used twice");
  }

  Bool ReadText(JsonValue& out) {
    out.mKind = JsonValue::Text;
    mText.clear();
    ++mNext;
    while (mNext < mEnd && *mNext != '"') {
      char const c = *mNext++;
      // Raw tabs and line breaks are refused and must be escaped; that is also why mLine needs no
      // counting inside a text.
      if (UChar(c) < 0x20) return Fail("a text runs over the end of its line");
      if (c != '\\') {
        mText += c;
      } else if (!ReadEscape(mText)) {
        return false;
      }
    }
    if (!Accept('"')) return Fail("a text does not end");
    // Text beyond ASCII must come back from String unchanged; plain ASCII skips that cost.
    Bool const ascii = std::ranges::all_of(mText, [](char c) { return UChar(c) < 0x80; });
    if (!ascii && String::FromUtf8(mText.data(), Int64(mText.size())).ToUtf8() != mText)
      return Fail("a text is not in UTF-8");
    if (!mText.empty()) out.mContent.text = new std::string(mText);
    return true;
  }

  Bool ReadEscape(std::string& out) {
    // Both strings run in step: n is at position 5 of the first, and position 5 of the second is
    // the line break.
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
      // Each half carries ten bits: D83D and DE00 give 0x10000 + 0xF400 + 0x200 = 0x1F600.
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

  // Takes every character that could belong to a number and demands that from_chars uses them all,
  // so 1-2 fails as a whole. A point or exponent makes it Real, even 1e3. A whole number beyond 64
  // bits is an error and is not rounded into a Real.
  Bool ReadNumber(JsonValue& out) {
    std::string_view const rest(mNext, std::size_t(mEnd - mNext));
    std::string_view const number = rest.substr(0, std::min(rest.find_first_not_of("+-.eE0123456789"), rest.size()));
    char const* const end = number.data() + number.size();
    Bool const whole = number.find_first_of(".eE") == std::string_view::npos;
    out.mKind = whole ? JsonValue::Integer : JsonValue::Real;
    auto const result = whole ? std::from_chars(number.data(), end, out.mContent.integer)
                              : std::from_chars(number.data(), end, out.mContent.real);
    if (result.ec == std::errc::result_out_of_range) return Fail("the number " + std::string(number) + " is too large");
    if (result.ec != std::errc() || result.ptr != end) return Fail("\"" + std::string(number) + "\" is no number");
    mNext = end;
    return true;
  }

  char const *mNext, *mEnd;
  Int32 mLine = 1;
  JsonValue::Members mOpen;  // of lists and objects whose end is still to come
  std::string mText;
  std::string mError;
};

// Reads into a value of its own, so out keeps its former content on failure. A null pointer counts
// as an empty text, which fails.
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
  Bool isTooDeep = false;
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
    // The outermost container has depth 0, so 1000 levels pass and one more drops the whole
    // result; ReadMembers draws the same line.
    isTooDeep |= depth >= mostJsonLevels;
    if (isTooDeep) return;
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
  return isTooDeep ? std::string() : out + "\n";
}

// --- values ---

JsonValue::JsonValue(Kind kind) : mKind(kind) {}

// The pointer copied by the initializer still belongs to other; a text or members of its own
// replace it here, level by level. Without that, both destructors would delete the same block.
JsonValue::JsonValue(JsonValue const& other) : mKind(other.mKind), mLine(other.mLine), mContent(other.mContent) {
  if (mKind == Text && mContent.text) mContent.text = new std::string(*mContent.text);
  if (HasMembers()) mContent.members = new Members(*mContent.members);
}

// The source becomes None, so its destructor leaves alone the pointer it still holds.
JsonValue::JsonValue(JsonValue&& other) noexcept
    : mKind(std::exchange(other.mKind, None)), mLine(other.mLine), mContent(other.mContent) {}

// The argument is already a copy or a moved value, and after the swap it takes the former content
// away with it. So a value can be assigned one of its own members.
JsonValue& JsonValue::operator=(JsonValue other) noexcept {
  std::swap(mKind, other.mKind);
  std::swap(mLine, other.mLine);
  std::swap(mContent, other.mContent);
  return *this;
}

JsonValue::~JsonValue() {
  if (mKind == Text) delete mContent.text;
  if (mKind == List || mKind == Object) delete mContent.members;
}

JsonValue JsonValue::FromBool(Bool value) {
  JsonValue result(Switch);
  result.mContent.integer = value;
  return result;
}

JsonValue JsonValue::FromInt(Int64 value) {
  JsonValue result(Integer);
  result.mContent.integer = value;
  return result;
}

JsonValue JsonValue::FromFloat(Float value) {
  JsonValue result(Real);
  result.mContent.real = value;
  return result;
}

JsonValue JsonValue::FromText(String const& value) {
  JsonValue result(Text);
  if (!value.IsEmpty()) result.mContent.text = new std::string(value.ToUtf8());
  return result;
}

JsonValue::Kind JsonValue::GetKind() const { return mKind; }
Int32 JsonValue::GetLine() const { return mLine; }
Bool JsonValue::GetBool(Bool preset) const {
  return mKind == Switch || mKind == Integer ? mContent.integer != 0 : preset;
}

Int64 JsonValue::GetInt(Int64 preset) const {
  // Cuts towards zero: 2.9 gives 2. The limit lies just under 2^63, from where on the conversion
  // is undefined; larger values and NaN end in the preset.
  if (mKind == Real && std::abs(mContent.real) < 9.2e18) return Int64(mContent.real);
  return mKind == Integer || mKind == Switch ? mContent.integer : preset;
}

Float JsonValue::GetFloat(Float preset) const {
  return mKind == Real ? mContent.real : mKind == Integer ? Float(mContent.integer) : preset;
}

std::string_view JsonValue::TextView() const {
  return mKind == Text && mContent.text ? std::string_view(*mContent.text) : std::string_view();
}

String JsonValue::GetText() const {
  std::string_view const text = TextView();
  return String::FromUtf8(text.data(), Int64(text.size()));
}

Int32 JsonValue::GetCount() const {
  return HasMembers() ? Int32(mContent.members->size() / (mKind == Object ? 2 : 1)) : 0;
}

// Outside the range, or for a kind without members, one shared None comes back, so At(5).GetInt(7)
// then gives 7. In an object, member 1 is element 3.
JsonValue const& JsonValue::At(Int32 index) const {
  static JsonValue const kNone;
  if (index < 0 || index >= GetCount()) return kNone;
  return (*mContent.members)[mKind == Object ? 2 * std::size_t(index) + 1 : std::size_t(index)];
}

String JsonValue::GetKey(Int32 index) const {
  return mKind == Object && index >= 0 && index < GetCount() ? (*mContent.members)[2 * std::size_t(index)].GetText()
                                                             : String();
}

// Compares the keys one after another. The pointer leads into the member vector and is void once
// that grows.
JsonValue const* JsonValue::Find(char const* key) const {
  if (mKind != Object || !mContent.members) return nullptr;
  for (std::size_t i = 0; i < mContent.members->size(); i += 2)
    if ((*mContent.members)[i].TextView() == key) return &(*mContent.members)[i + 1];
  return nullptr;
}

// Call only on a List or Object: for other kinds the union holds no members pointer.
JsonValue::Members& JsonValue::EditMembers() {
  if (!mContent.members) mContent.members = new Members;
  return *mContent.members;
}

// A None turns into a list with the first value; on other kinds the value is dropped without a
// word.
void JsonValue::Append(JsonValue value) {
  if (mKind == None) mKind = List;
  if (mKind == List) EditMembers().push_back(std::move(value));
}

// A None turns into an object, and other kinds ignore the call. A known key keeps its place and
// gets the new value, so keys stay unique as the reader demands.
void JsonValue::Set(char const* key, JsonValue value) {
  if (mKind == None) mKind = Object;
  if (mKind != Object) return;
  if (JsonValue const* const former = Find(key)) {
    const_cast<JsonValue&>(*former) = std::move(value);
    return;
  }
  Members& members = EditMembers();
  members.push_back(FromText(key));
  members.push_back(std::move(value));
}
