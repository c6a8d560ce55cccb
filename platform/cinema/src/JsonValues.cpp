/*
 * Turns parsed JSON into parameter values, with helpers for base64, in-memory streams and the
 * lists that a node owns. ReadValue chooses by the kind of the JSON value: plain kinds are
 * converted on the spot, while objects go to ReadTypedValue, where a key names the type, and on to
 * ReadCustom or, for nested containers, ReadEntries. Links are looked up in mIds, so nodes have to
 * be in it before values that name them are read. A failing reader returns false, its callers pass
 * that on, and mError keeps the first message.
 */
#include "cinema/src/JsonValues.h"

#include <algorithm>
#include <span>

#include "cinema/BaseList2D.h"
#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/DocumentJson.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/nodes/LayerList.h"

// Gives an empty string when a step fails. Close comes before Detach, so that the buffer is
// complete when it is taken over; the block is then copied and freed here.
std::string WriteInMemory(std::function<Bool(HyperFile&)> const& write) {
  MemoryFileStruct* memory = MemoryFileStruct::Alloc();
  HyperFile* file = HyperFile::Alloc();
  Filename name;
  name.SetMemoryWrite(memory);
  void* data = nullptr;
  Int64 size = 0;
  std::string bytes;
  if (file->Open(FourCC("cust"), name, FILEOPEN::Write) && write(*file) && file->Close() && memory->Detach(data, size))
    bytes.assign(static_cast<char const*>(data), size_t(size));
  HostFree(data);
  HyperFile::Free(file);
  MemoryFileStruct::Free(memory);
  return bytes;
}

Bool ReadFromMemory(std::string const& bytes, std::function<Bool(HyperFile&)> const& read) {
  Filename name;
  name.SetMemoryRead(bytes.data(), Int64(bytes.size()));
  HyperFile* file = HyperFile::Alloc();
  Bool const done = file->Open(FourCC("cust"), name, FILEOPEN::Read) && read(*file);
  file->Close();
  HyperFile::Free(file);
  return done;
}

// Returns false in any case, so that a reader can fail in one statement. Later messages are
// dropped, as the first is closest to the cause.
Bool JsonValueReader::Fail(JsonValue const& at, String const& text) {
  if (mError.IsEmpty()) mError = "line " + IntToString(at.GetLine()) + ": " + text;
  return false;
}

Bool JsonValueReader::IsNumber(JsonValue const& value) {
  return value.GetKind() == JsonValue::Integer || value.GetKind() == JsonValue::Real;
}

// A value of kind None succeeds and leaves node null: an empty link. Otherwise the id must be
// known and its node belong to the family; node is set only then.
Bool JsonValueReader::FindNode(JsonValue const& id, BaseList2D*& node, Int32 family) {
  node = nullptr;
  if (id.GetKind() == JsonValue::None) return true;
  if (id.GetKind() != JsonValue::Text) return Fail(id, "A node is named by its id, a text.");
  auto const found = mIds.find(id.GetText().ToUtf8());
  if (found == mIds.end()) return Fail(id, "No node has the id \"" + id.GetText() + "\".");
  if (!found->second->IsInstanceOf(family))
    return Fail(id, "The node \"" + id.GetText() + "\" is of the wrong kind here.");
  node = found->second;
  return true;
}

Bool JsonValueReader::ReadVector(JsonValue const& value, Vector& v) {
  if (value.GetCount() != 3 || !IsNumber(value.At(0)) || !IsNumber(value.At(1)) || !IsNumber(value.At(2)))
    return Fail(value, "A list of three numbers is expected here.");
  v = {value.At(0).GetFloat(), value.At(1).GetFloat(), value.At(2).GetFloat()};
  return true;
}
// The order is offset, x, y, z. Entries after the fourth are ignored, and a bad vector leaves
// those before it already set in m.
Bool JsonValueReader::ReadMatrix(JsonValue const& value, Matrix& m) {
  if (value.GetCount() < 4) return Fail(value, "A matrix is a list of four vectors.");
  return ReadVector(value.At(0), m.offset) && ReadVector(value.At(1), m.xAxis) && ReadVector(value.At(2), m.yAxis) &&
         ReadVector(value.At(3), m.zAxis);
}

Bool JsonValueReader::ReadValue(JsonValue const& value, GeData& data) {
  switch (value.GetKind()) {
    case JsonValue::Switch:
      data = Int32(value.GetBool());
      return true;
    case JsonValue::Integer:
      // Int32 if the number survives the round trip: 7 becomes an Int32, 3000000000 an Int64.
      data = Int32(value.GetInt()) == value.GetInt() ? GeData(Int32(value.GetInt())) : GeData(value.GetInt());
      return true;
    case JsonValue::Real:
      data = value.GetFloat();
      return true;
    case JsonValue::Text:
      data = value.GetText();
      return true;
    case JsonValue::List: {
      Vector v;
      if (!ReadVector(value, v)) return false;
      data = v;
      return true;
    }
    case JsonValue::Object:
      return ReadTypedValue(value, data);
    default:
      return Fail(value, "A value is missing here.");
  }
}

Bool JsonValueReader::ReadTypedValue(JsonValue const& value, GeData& data) {
  if (JsonValue const* file = value.Find("file")) return data = Filename(file->GetText()), true;
  // Numerator and denominator, the latter 1 if absent: [3, 25] is 0.12 seconds.
  if (JsonValue const* time = value.Find("time"))
    return data = BaseTime(time->At(0).GetFloat(), time->At(1).GetFloat(1)), true;
  // A plain small number would come out of ReadValue as an Int32; this form keeps the 64-bit type.
  if (JsonValue const* number = value.Find("int64"))
    return data = Int64(std::strtoll(number->GetText().ToUtf8().c_str(), nullptr, 10)), true;
  if (JsonValue const* link = value.Find("link")) {
    BaseList2D* target = nullptr;
    if (!FindNode(*link, target, NodeType::ListNode)) return false;
    data = GeData(static_cast<C4DAtom*>(target));
    return true;
  }
  if (JsonValue const* content = value.Find("container")) {
    JsonValue const* id = value.Find("id");
    BaseContainer container(id ? Int32(id->GetInt()) : 0);
    if (!ReadEntries(*content, container)) return false;
    data = container;
    return true;
  }
  if (JsonValue const* type = value.Find("custom")) return ReadCustom(value, Int32(type->GetInt()), data);
  return Fail(value, "This kind of value is not known.");
}

Bool JsonValueReader::ReadCustom(JsonValue const& value, Int32 type, GeData& data) {
  JsonValue const* content = value.Find("data");
  data = GeData::MakeDefault(type);
  // Points into data, so what is read below lands in the result. Without "data" the default value
  // stands.
  CustomDataType* custom = data.GetCustomData(type);
  if (!custom) return Fail(value, "The data type " + IntToString(type) + " is not known.");
  if (!content) return true;
  JsonValue const& list = *content;
  // The class of the default value settles the format; types with no form of their own end in
  // ReadStream.
  if (auto* gradient = dynamic_cast<Gradient*>(custom)) return ReadGradient(list, *gradient);
  if (auto* curve = dynamic_cast<SplineData*>(custom)) return ReadCurve(list, *curve);
  if (auto* nodes = dynamic_cast<InExcludeData*>(custom)) {
    for (Int32 i = 0; i < list.GetCount(); ++i) {
      BaseList2D* node = nullptr;
      // An entry is [id, flags]; one with an empty link is skipped.
      if (!FindNode(list.At(i).At(0), node, NodeType::ListNode)) return false;
      if (node) nodes->InsertObject(node, Int32(list.At(i).At(1).GetInt()));
    }
    return true;
  }
  if (auto* scale = dynamic_cast<UnitScaleData*>(custom))
    return scale->SetUnitScale(list.At(0).GetFloat(1), DOCUMENT_UNIT(list.At(1).GetInt(3))), true;
  if (auto* priority = dynamic_cast<PriorityData*>(custom)) {
    for (Int32 i = 0; i < list.GetCount(); ++i) priority->SetValue(i, Int32(list.At(i).GetInt()));
    return true;
  }
  if (auto* date = dynamic_cast<DateTimeData*>(custom)) {
    auto const part = [&](Int32 i) { return Int32(list.At(i).GetInt()); };
    date->Set({part(0), part(1), part(2), part(3), part(4), part(5)}, true, true);
    return true;
  }
  // Older documents hold them as a stream.
  if (auto* layers = dynamic_cast<LayerList*>(custom); layers && list.GetKind() == JsonValue::List)
    return ReadLayers(list, *layers, nullptr);
  return ReadStream(list, type, *custom);
}

Bool JsonValueReader::ReadGradient(JsonValue const& list, Gradient& gradient) {
  // A default gradient may bring knots of its own, which would mix with those read.
  gradient.FlushKnots();
  for (Int32 i = 0; i < list.GetCount(); ++i) {
    JsonValue const& source = list.At(i);
    // An entry is [position, colour, brightness, bias, interpolation]. The last three may be left
    // out: [0.5, [1, 0, 0]] gets brightness 1, bias 0.5 and interpolation 3.
    GradientKnot knot{.position = source.At(0).GetFloat(), .index = i};
    if (!ReadVector(source.At(1), knot.colour)) return false;
    knot.brightness = source.At(2).GetFloat(1);
    knot.bias = source.At(3).GetFloat(0.5);
    knot.interpolation = Int32(source.At(4).GetInt(3));
    gradient.InsertKnot(knot);
  }
  return true;
}
Bool JsonValueReader::ReadCurve(JsonValue const& list, SplineData& curve) {
  curve.FlushKnots();
  for (Int32 i = 0; i < list.GetCount(); ++i) {
    JsonValue const& source = list.At(i);
    SplineKnot knot;
    knot.position = {source.At(0).GetFloat(), source.At(1).GetFloat(), 0};
    // Entries are [x, y, left, right, interpolation]. Tangents can be missing only from the end,
    // so a right one needs a left one before it.
    if (source.GetCount() > 2 && !ReadVector(source.At(2), knot.leftTangent)) return false;
    if (source.GetCount() > 3 && !ReadVector(source.At(3), knot.rightTangent)) return false;
    knot.interpolation = CustomSplineKnotInterpolation(source.At(4).GetInt(1));
    curve.InsertKnot(knot);
  }
  return true;
}
// Layers of a layer shader look like nodes.
Bool JsonValueReader::ReadLayers(JsonValue const& list, LayerList& layers, LayerShaderLayer* folder) {
  for (Int32 i = 0; i < list.GetCount(); ++i) {
    JsonValue const& source = list.At(i);
    JsonValue const *type = source.Find("type"), *name = source.Find("name"), *parameters = source.Find("params"),
                    *children = source.Find("children");
    // The layer has to exist before its parameters are set and before its children name it as
    // their folder.
    LayerShaderLayer* const layer =
        layers.Append(type ? Int32(type->GetInt()) : 0, name ? name->GetText() : String(), folder);
    if (!layer) return Fail(source, "There is no such kind of layer here.");
    for (Int32 k = 0; parameters && k < parameters->GetCount(); ++k) {
      JsonValue const& value = parameters->At(k);
      DescID id;
      GeData data;
      if (!ReadId(value, parameters->GetKey(k), id) || !ReadValue(value, data)) return false;
      if (!layer->SetParameter(id[0].id, data))
        return Fail(value, "This kind of layer has no such parameter " + IntToString(id[0].id) + ".");
    }
    if (children && !ReadLayers(*children, layers, layer)) return false;
  }
  return true;
}
// A container that stands here in full, or the whole stream as a text.
Bool JsonValueReader::ReadStream(JsonValue const& content, Int32 type, CustomDataType& custom) {
  std::string bytes;
  NodeCore::MarkerMap nodes;
  if (content.GetKind() == JsonValue::Object) {
    BaseContainer container;
    if (!ReadEntries(content, container)) return false;
    // ReadData expects a stream, so the container is written to one, behind a level of 0 that the
    // reading below takes off first.
    bytes = WriteInMemory([&](HyperFile& file) { return file.WriteInt32(0) && file.WriteContainer(container); });
    // Links pass through the stream as markers; this map leads them back to the nodes.
    for (auto const& [id, node] : mIds) nodes.emplace(node->GetMarker(), node);
  } else if (!JsonText::FromBase64(content.GetText().ToUtf8(), bytes)) {
    return Fail(content, "This is no base64 text.");
  }
  NodeCore::LinkScope const links(nodes);
  Bool const done = ReadFromMemory(bytes, [&](HyperFile& file) {
    Int32 level = 0;
    return file.ReadInt32(&level) && FindCustomDataType(type)->ReadData(&custom, &file, level);
  });
  return done || Fail(content, "The data of type " + IntToString(type) + " cannot be read.");
}

// "903" or "903.1000", a component
Bool JsonValueReader::ReadId(JsonValue const& at, String const& text, DescID& id) {
  std::string const written = text.ToUtf8();
  char* end = nullptr;
  // In "903.1000" end stops at the point, and the second call reads 1000 into another level of the
  // id.
  id = DescID(Int32(std::strtoll(written.c_str(), &end, 10)));
  if (end != written.c_str() && *end == '.') id.Push({Int32(std::strtoll(end + 1, &end, 10))});
  // There must be a number at the start and nothing after the last one, so "x" and "903x" fail.
  return (end != written.c_str() && *end == 0) || Fail(at, "\"" + text + "\" is no parameter id; ids are numbers.");
}

Bool JsonValueReader::ReadEntries(JsonValue const& source, BaseContainer& container) {
  if (source.GetKind() != JsonValue::List && source.GetKind() != JsonValue::Object)
    return Fail(source, "Parameters stand in braces, as \"ID\": VALUE.");
  if (source.GetKind() == JsonValue::List) {
    // The list form may repeat an id. Old entries are removed in a pass of their own, because
    // removing them in the second loop would also take out earlier entries of this list: with ids
    // 5 and 5, both have to stay.
    for (Int32 i = 0; i < source.GetCount(); ++i)
      while (container.Remove(Int32(source.At(i).At(0).GetInt()))) {}
    for (Int32 i = 0; i < source.GetCount(); ++i) {
      GeData data;
      if (!ReadValue(source.At(i).At(1), data)) return false;
      container.Append(Int32(source.At(i).At(0).GetInt()), data);
    }
    return true;
  }
  for (Int32 i = 0; i < source.GetCount(); ++i) {
    DescID id;
    GeData data;
    if (!ReadId(source.At(i), source.GetKey(i), id) || !ReadValue(source.At(i), data)) return false;
    // Replaces a value already under the id; ids that the source doesn't name keep theirs.
    container.SetData(id[0].id, data);
  }
  return true;
}

// GetBranchInfo may also report the host's lists. Those are recognised by their head and left out,
// as are entries without a head or a name.
std::vector<BranchEntry> GetOwnLists(BaseList2D const& node) {
  constexpr Int32 maximum = 32;
  BranchEntry all[maximum], ofHost[maximum];
  Int32 const count = node.GetBranchInfo(all, maximum, 0);
  Int32 const hostCount = NodeCore::HostBranches(&node, ofHost, maximum, 0);
  std::vector<BranchEntry> own;
  for (BranchEntry const& each : std::span(all, std::size_t(count)))
    if (each.head && each.name &&
        std::ranges::find(ofHost, ofHost + hostCount, each.head, &BranchEntry::head) == ofHost + hostCount)
      own.push_back(each);
  return own;
}

// A list may also be named after a type that belongs to no family.
Int32 GetFamilyOf(BranchEntry const& ownList) {
  // An unknown id and a type based directly on ListNode both give ListNode.
  NodeTypeInfo const* const named = FindNodeType(ownList.id);
  return named && named->base != NodeType::ListNode ? ownList.id : NodeType::ListNode;
}

std::string JsonText::ToBase64(void const* data, Int64 size) {
  constexpr char digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  auto* bytes = static_cast<UChar const*>(data);
  std::string text;
  for (Int64 i = 0; i < size; i += 3) {
    UInt32 group = 0;
    for (Int64 k = 0; k < 3; ++k) group = group << 8 | (i + k < size ? bytes[i + k] : 0);
    // With n bytes left, n + 1 digits are written and the rest is padding: the single byte 65
    // becomes "QQ==".
    for (Int64 k = 0; k < 4; ++k) text += i + k <= size ? digits[group >> (18 - 6 * k) & 63] : '=';
  }
  return text;
}

// Ends at the first '=' and ignores what follows. Other characters outside the alphabet, even a
// space or line break, give false, and bytes then holds what was decoded up to there.
Bool JsonText::FromBase64(std::string const& text, std::string& bytes) {
  UInt32 group = 0;
  Int32 bits = 0;
  bytes.clear();
  for (char c : text) {
    Int32 const digit = c >= 'A' && c <= 'Z'   ? c - 'A'
                        : c >= 'a' && c <= 'z' ? c - 'a' + 26
                        : c >= '0' && c <= '9' ? c - '0' + 52
                        : c == '+'             ? 62
                        : c == '/'             ? 63
                                               : -1;
    if (c == '=') break;
    if (digit < 0) return false;
    group = group << 6 | UInt32(digit);
    // A byte is ready once 8 bits are gathered: "QQ" gives 12 bits, of which the upper 8 are 65
    // and the last 4 are dropped.
    if ((bits += 6) >= 8) bytes += char(group >> (bits -= 8) & 255);
  }
  return true;
}
