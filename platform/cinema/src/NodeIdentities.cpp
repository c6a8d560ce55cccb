/*
 * Makes markers that come out the same whenever the same document is read, from ids, from text or
 * from a hash of what a node says of itself. A marker is handled as two 64-bit words. Take gives a
 * marker to a node only if no other has it, and Derive hashes the marker of the node above, so
 * parents need theirs first.
 */
#include "cinema/src/NodeIdentities.h"

#include <array>
#include <bit>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"

namespace {

using Words = std::array<UInt64, 2>;

GeMarker FromWords(Words const& words) {
  GeMarker marker;
  void const* bytes = nullptr;
  Int32 size = 0;
  marker.GetBytes(bytes, size);
  std::memcpy(const_cast<void*>(bytes), words.data(), sizeof words);  // filled in place
  return marker;
}
Words ToWords(GeMarker const& marker) {
  Words words;
  void const* bytes = nullptr;
  Int32 size = 0;
  marker.GetBytes(bytes, size);
  std::memcpy(words.data(), bytes, sizeof words);
  return words;
}

// Derived markers depend on each step here; any change gives nodes other identities than before.
struct Hash {
  UInt64 value = 0xcbf29ce484222325;

  void AddByte(UChar byte) { value = (value ^ byte) * 0x100000001b3; }
  void Add(UInt64 number) {
    // The lowest byte goes first, whatever the byte order of the machine.
    for (Int32 i = 0; i < 8; ++i) AddByte(UChar(number >> 8 * i));
  }
  void Add(String const& text) {
    for (char const letter : text.ToUtf8()) AddByte(UChar(letter));
  }
};

}

GeMarker NodeIdentities::FromId(String const& id) {
  Hash hash;
  hash.Add(id);
  // The second word is 0 here and at least 1 in Derive, so the two kinds cannot meet.
  return FromWords({hash.value, 0});
}

String NodeIdentities::ToText(GeMarker const& marker) {
  Words const words = ToWords(marker);
  char text[40];
  std::snprintf(text, sizeof text, "%llx-%llx", (unsigned long long)words[0], (unsigned long long)words[1]);
  return text;
}

Bool NodeIdentities::FromText(String const& text, GeMarker& marker) {
  std::string const all = text.ToUtf8();
  char const *from = all.data(), *const end = from + all.size();
  Words words{};
  for (Int32 i = 0; i < 2; ++i) {
    auto const [behind, fault] = std::from_chars(from, end, words[i], 16);
    // The first number must end at a hyphen and the second at the end of the text: "1a-2" gives
    // 0x1a and 2, "1a" and "1a-2x" fail.
    if (fault != std::errc() || (i == 0 ? behind == end || *behind != '-' : behind != end)) return false;
    from = behind + 1;
  }
  marker = FromWords(words);
  // All zero is refused, though `marker` has been written by then.
  return words != Words();
}

Bool NodeIdentities::Take(BaseList2D& node, GeMarker const& marker) {
  // On false the node keeps the marker it had.
  if (!mTaken.insert(marker).second) return false;
  NodeCore::SetMarker(node, marker);
  return true;
}

void NodeIdentities::Derive(BaseList2D& node, JsonValue const& source) {
  Hash hash;
  BaseList2D const* const above = NodeCore::AsNode(NodeCore::Above(&node));
  // The document's own marker is left out, so it has no influence on those of its nodes.
  if (above && above->GetType() != NodeType::Document)
    for (UInt64 const word : ToWords(above->GetMarker())) hash.Add(word);
  hash.Add(UInt64(node.GetType()));

  // Many go without a name: those are told apart by where they stand.
  if (JsonValue const* const name = source.Find("name")) {
    hash.Add(name->GetText());
  } else if (JsonValue const* const place = source.Find("pos")) {
    // Adding 0.0 turns -0.0 into 0.0; their bits differ, but the place is the same.
    for (Int32 i = 0; i < place->GetCount(); ++i) hash.Add(std::bit_cast<UInt64>(place->At(i).GetFloat() + 0.0));
  }
  UInt64& alike = mAlike[hash.value];
  // Nodes with equal hash h get h-1, h-2 and so on in the order of the calls, passing over those
  // already taken.
  while (!Take(node, FromWords({hash.value, ++alike}))) {}
}
