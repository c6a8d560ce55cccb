/*
 * Holds the tree of layers behind a layer shader, and edits, stores, copies and compares it. One
 * table per kind of layer drives it all: it gives a new layer its defaults, decides which ids can
 * be set, and fixes the order in which values stand in a file. Each layer owns its next sibling
 * and its first child, so dropping an owner drops everything behind it. Reading and writing walk
 * the tree in the same order and have to be changed together. The custom data class only passes
 * the host's calls on to the list.
 */
#include "cinema/src/nodes/LayerList.h"

#include "cinema/HyperFile.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
// Kinds count from 1, so kind 2 is the second entry of the table of kinds. The first child has an
// id but no place in a container: GetParameter answers it from the tree.
constexpr Int32 folderKind = 1, shaderKind = 2, gradientKind = 6, firstChildId = 2003;
constexpr Int32 activeId = 1000, secondSwitchId = 1001, flagsId = 1002;
// The mark is written after each count; reading takes it from the stream without comparing it. The
// depth limit bounds the recursion when a file nests folders.
constexpr Int32 listMark = 3, maximumLayerDepth = 100;

// These come on top of what the kind holds. ReadLayer and WriteLayers handle them by name, as they
// stand before and after the kind's own values in the stream.
constexpr Parameter everyLayer[] = {B(activeId, true), B(secondSwitchId, false), I(flagsId, 0)};

// What the kinds hold, in the order in which they are stored.
constexpr Parameter folder[] = {I(2000, 1), R(2001, 1), B(2002, true)};
constexpr Parameter shader[] = {I(2000, 1), R(2001, 1), Shader(2002)};
constexpr Parameter contrast[] = {R(2000, 0), R(2001, 0), R(2002, 1)};
constexpr Parameter hsl[] = {R(2000, 0), R(2001, 0), R(2002, 0), B(2003, false)};
// The order of entries matters, not the ids: here the real number 2001 is stored before the
// integer 2000. Sorting the entries would make existing files unreadable.
constexpr Parameter posterize[] = {R(2001, 0.1), I(2000, 5)};
constexpr Parameter colorize[] = {I(2000, 0), P(2001, Parameter::Gradient), B(2002, false), B(2003, false)};
constexpr Parameter limits[] = {R(2000, 0), R(2001, 1)};
constexpr Parameter distorter[] = {I(2000, 0), R(2001, 0.1), I(2006, 0), B(2005, false),
                                   R(2002, 5), R(2003, 1),   R(2004, 1)};
constexpr Parameter transform[] = {R(2000, 0), B(2001, false), B(2002, false), V(2003, 1, 1, 1), V(2004, 0, 0, 0)};
// The position is the kind minus one, so a new kind can only go at the end. The same limits serve
// kinds 7 and 8.
constexpr std::span<Parameter const> kinds[] = {folder,   shader, contrast, hsl,       posterize,
                                                colorize, limits, limits,   distorter, transform};

// Callers take an empty span to mean that there is no such kind, so a known kind needs at least
// one parameter.
std::span<Parameter const> ParametersOf(Int32 kind) {
  return kind >= 1 && kind <= Int32(std::size(kinds)) ? kinds[kind - 1] : std::span<Parameter const>();
}

template<class T> Bool ReadInto(HyperFile& file, Bool (HyperFile::*read)(T*), Int32 id, BaseContainer& to) {
  T value{};
  if (!(file.*read)(&value)) return false;
  to.SetData(id, value);
  return true;
}

// The value goes into the container only after it was read. A link is read into the one that the
// container already holds, so the layer's defaults must be in place first.
Bool ReadParameter(HyperFile& file, Parameter const& p, BaseContainer& to) {
  switch (p.kind) {
    case Parameter::Switch: {
      Bool on = false;
      if (!file.ReadBool(&on)) return false;
      to.SetBool(p.id, on);
      return true;
    }
    case Parameter::Integer:
      return ReadInto(file, &HyperFile::ReadInt32, p.id, to);
    case Parameter::Real:
      return ReadInto(file, &HyperFile::ReadFloat, p.id, to);
    case Parameter::Vector:
      return ReadInto(file, &HyperFile::ReadVector, p.id, to);
    case Parameter::Link:
      return file.ReadLink(to.GetBaseLink(p.id));
    // A gradient travels inside a container of its own, under id 1. WriteParameter wraps it in the
    // same way.
    case Parameter::Gradient: {
      BaseContainer holder;
      if (!file.ReadContainer(&holder, true)) return false;
      to.SetData(p.id, holder.GetData(1));
      return true;
    }
    default:
      return false;
  }
}

Bool WriteParameter(HyperFile& file, Parameter const& p, BaseContainer const& from) {
  switch (p.kind) {
    case Parameter::Switch:
      return file.WriteBool(from.GetBool(p.id));
    case Parameter::Integer:
      return file.WriteInt32(from.GetInt32(p.id));
    case Parameter::Real:
      return file.WriteFloat(from.GetFloat(p.id));
    case Parameter::Vector:
      return file.WriteVector(from.GetVector(p.id));
    case Parameter::Link:
      return file.WriteLink(from.GetBaseLink(p.id));
    case Parameter::Gradient: {
      BaseContainer holder;
      holder.SetData(1, from.GetData(p.id));
      return file.WriteContainer(holder);
    }
    default:
      return false;
  }
}

class LayerListClass : public CustomDataTypeClass {
 public:
  Int32 GetId() override { return LayerList::type; }
  CustomDataType* AllocData() override { return new LayerList; }
  void FreeData(CustomDataType* data) override { delete data; }
  Bool CopyData(CustomDataType const* from, CustomDataType* to, AliasTrans* trans) override {
    static_cast<LayerList*>(to)->CopyFrom(*static_cast<LayerList const*>(from), trans);
    return true;
  }
  // Tells only equal from different; 1 implies no order.
  Int32 Compare(CustomDataType const* a, CustomDataType const* b) override {
    return *static_cast<LayerList const*>(a) == *static_cast<LayerList const*>(b) ? 0 : 1;
  }
  Bool WriteData(CustomDataType const* data, HyperFile* file) override {
    return static_cast<LayerList const*>(data)->Write(*file);
  }
  Bool ReadData(CustomDataType* data, HyperFile* file, Int32) override {
    return static_cast<LayerList*>(data)->Read(*file);
  }
};
}

// Layers
LayerShaderLayer::LayerShaderLayer(Int32 kind) : mKind(kind), mParameters(MakeDefaults(everyLayer)) {
  mParameters.Merge(MakeDefaults(ParametersOf(kind)));
}
Int32 LayerShaderLayer::GetType() const { return mKind; }
LayerShaderLayer* LayerShaderLayer::GetNext() const { return mNext.get(); }

// A name of its own wins. A shader layer without one goes by the name of the shader it links to,
// which needs the document to be found.
String LayerShaderLayer::GetName(BaseDocument const* document) const {
  BaseList2D const* linked = mName.IsEmpty() && mKind == shaderKind ? mParameters.GetLink(2002, document) : nullptr;
  return linked ? linked->GetName() : mName;
}

// A folder without children still answers true for its first child, with a null pointer.
Bool LayerShaderLayer::GetParameter(Int32 id, GeData& value) const {
  if (mKind == folderKind && id == firstChildId) {
    value = GeData::FromPointer(mFirstChild.get());
    return true;
  }
  value = mParameters.GetData(id);
  return value.GetType() != DataType::None;
}

Bool LayerShaderLayer::SetParameter(Int32 id, GeData const& value) {
  // Numbers become what the parameter holds; anything else would be lost in files.
  auto const isNumber = [](Int32 type) { return type == DataType::Integer || type == DataType::Real; };
  // Only ids that the constructor filled in have a type here, so a parameter that belongs to
  // another kind is refused. An integer 1 given for the opacity 2001 is stored as the real number
  // 1.
  Int32 const expected = mParameters.GetType(id), given = value.GetType();
  if (expected == DataType::None || (given != expected && !(isNumber(given) && isNumber(expected)))) return false;
  mParameters.SetData(id, given == expected            ? value
                          : expected == DataType::Real ? GeData(value.GetFloat())
                                                       : GeData(value.GetInt32()));
  return true;
}

// The list
LayerShaderLayer* LayerList::Append(Int32 kind, String const& name, LayerShaderLayer* folder) {
  if (ParametersOf(kind).empty() || (folder && folder->mKind != folderKind)) return nullptr;
  // Walks along the owners rather than the layers, up to the first empty one. An empty list or
  // folder thus needs no case of its own, and the new layer ends up at the bottom.
  Owner* place = folder ? &folder->mFirstChild : &mFirst;
  while (*place) place = &(*place)->mNext;
  *place = std::make_unique<LayerShaderLayer>(kind);
  (*place)->mName = name;
  return place->get();
}

LayerShaderLayer* LayerList::InsertOnTop(Int32 kind) {
  if (ParametersOf(kind).empty()) return nullptr;
  auto layer = std::make_unique<LayerShaderLayer>(kind);
  // The old layers must move under the new one first; assigning mFirst before that would destroy
  // them.
  layer->mNext = std::move(mFirst);
  mFirst = std::move(layer);
  return mFirst.get();
}

void LayerList::Remove(LayerShaderLayer const& layer) { RemoveFrom(mFirst, layer); }

Bool LayerList::RemoveFrom(Owner& first, LayerShaderLayer const& layer) {
  for (Owner* place = &first; *place; place = &(*place)->mNext) {
    if (place->get() == &layer) {
      // Keeps the layer alive until its siblings are moved out of it. With A, B, C and B removed,
      // the owner in A takes C, and B then goes with its children.
      Owner const removed = std::move(*place);
      *place = std::move(removed->mNext);
      return true;
    }
    if (RemoveFrom((*place)->mFirstChild, layer)) return true;
  }
  return false;
}

Bool LayerList::Read(HyperFile& file) {
  mFirst = nullptr;
  if (!ReadLayers(file, mFirst, 0)) return false;
  Int32 total = 0;
  file.ReadInt32(&total);  // may be missing
  return true;
}

// A count of zero or less gives an empty list. The top level has depth 0.
Bool LayerList::ReadLayers(HyperFile& file, Owner& first, Int32 depth) {
  Int32 count = 0, mark = 0;
  if (depth > maximumLayerDepth || !file.ReadInt32(&count) || !file.ReadInt32(&mark)) return false;
  for (Owner* place = &first; count > 0; --count, place = &(*place)->mNext) {
    Int32 kind = 0;
    // An unknown kind ends the reading, since without its table nobody knows how many values to
    // pass over.
    if (!file.ReadInt32(&kind) || ParametersOf(kind).empty()) return false;
    auto layer = std::make_unique<LayerShaderLayer>(kind);
    // A layer joins the list only when complete. If the stream breaks off inside a folder, that
    // folder is lost with the children already read, while the layers before it stay.
    if (!ReadLayer(file, *layer, depth)) return false;
    *place = std::move(layer);
  }
  return true;
}

// The order in the stream is second switch, name, number, flags, the kind's values, a folder's
// children, and last the active switch. The number is read only to get past it.
Bool LayerList::ReadLayer(HyperFile& file, LayerShaderLayer& layer, Int32 depth) {
  Bool second = false, active = true;
  Int32 number = 0, flags = 0;
  if (!file.ReadBool(&second) || !file.ReadString(&layer.mName) || !file.ReadInt32(&number) || !file.ReadInt32(&flags))
    return false;
  for (Parameter const& p : ParametersOf(layer.mKind))
    if (!ReadParameter(file, p, layer.mParameters)) return false;
  if (layer.mKind == folderKind && !ReadLayers(file, layer.mFirstChild, depth + 1)) return false;
  if (!file.ReadBool(&active)) return false;
  layer.mParameters.SetBool(secondSwitchId, second);
  layer.mParameters.SetInt32(flagsId, flags);
  layer.mParameters.SetBool(activeId, active);
  return true;
}

static Int32 CountLayers(LayerShaderLayer const* first) {
  Int32 count = 0;
  for (LayerShaderLayer const* layer = first; layer; layer = layer->GetNext())
    count += 1 + CountLayers(layer->GetFirstChild());
  return count;
}

// Layers are numbered downwards from the number at the end.
Bool LayerList::Write(HyperFile& file) const {
  // A folder with one child, followed by another layer, makes 3 layers and a total of 5. They get
  // 5, 4 and 3, so the last layer has number 3 whatever the count.
  Int32 const total = CountLayers(mFirst.get()) + 2;
  Int32 number = total;
  return WriteLayers(file, mFirst.get(), number) && file.WriteInt32(total);
}

// The number is passed by reference so that it runs on through nested folders, while the count
// covers the siblings of one level only.
Bool LayerList::WriteLayers(HyperFile& file, LayerShaderLayer const* first, Int32& number) {
  Int32 count = 0;
  for (LayerShaderLayer const* layer = first; layer; layer = layer->GetNext()) ++count;
  if (!file.WriteInt32(count) || !file.WriteInt32(listMark)) return false;
  for (LayerShaderLayer const* layer = first; layer; layer = layer->GetNext()) {
    BaseContainer const& data = layer->mParameters;
    if (!file.WriteInt32(layer->mKind) || !file.WriteBool(data.GetBool(secondSwitchId)) ||
        !file.WriteString(layer->mName) || !file.WriteInt32(number--) || !file.WriteInt32(data.GetInt32(flagsId)))
      return false;
    for (Parameter const& p : ParametersOf(layer->mKind))
      if (!WriteParameter(file, p, data)) return false;
    if (layer->mKind == folderKind && !WriteLayers(file, layer->GetFirstChild(), number)) return false;
    if (!file.WriteBool(data.GetBool(activeId))) return false;
  }
  return true;
}

void LayerList::CopyFrom(LayerList const& from, AliasTrans* trans) {
  // The copy is finished before the old layers go, so a list can also be copied onto itself.
  Owner copy;
  CopyLayers(from.mFirst.get(), copy, trans);
  mFirst = std::move(copy);
}
void LayerList::CopyLayers(LayerShaderLayer const* from, Owner& to, AliasTrans* trans) {
  for (Owner* place = &to; from; from = from->GetNext(), place = &(*place)->mNext) {
    *place = std::make_unique<LayerShaderLayer>(from->mKind);
    (*place)->mName = from->mName;
    // The translation is handed on for the links among the parameters.
    from->mParameters.CopyTo(&(*place)->mParameters, COPYFLAGS::None, trans);
    CopyLayers(from->GetFirstChild(), (*place)->mFirstChild, trans);
  }
}

Bool LayerList::operator==(LayerList const& other) const { return AreEqual(mFirst.get(), other.mFirst.get()); }
Bool LayerList::AreEqual(LayerShaderLayer const* a, LayerShaderLayer const* b) {
  for (; a && b; a = a->GetNext(), b = b->GetNext())
    if (a->mKind != b->mKind || !(a->mName == b->mName) || !(a->mParameters == b->mParameters) ||
        !AreEqual(a->GetFirstChild(), b->GetFirstChild()))
      return false;
  // Both must end together; otherwise one list is merely the beginning of the other.
  return !a && !b;
}

// Does nothing when the type is already known, so it can be called more than once.
void RegisterLayerListType() {
  if (!FindCustomDataType(LayerList::type)) AddCustomDataType(new LayerListClass, "LayerShader", 0, 2);
}
