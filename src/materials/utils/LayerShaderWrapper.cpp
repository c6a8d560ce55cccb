/*
 * Reads the linked layers of the host's Layer shader into nested lists that can be edited, and
 * puts such lists back as a whole. One table of fields per kind of layer drives reading, presets
 * and writing alike. Saving writes the lists to a memory file, lets the host's own reader build
 * custom data from it and sets that as a parameter. Links are written as null there, so a second
 * pass sets them on the layers the shader then has.
 */
#include "materials/utils/LayerShaderWrapper.h"

#include <span>

#include "cinema/CustomData.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// What a kind of layer holds, in the order of the host's stream, and what counts where a layer lacks it.
struct Field {
  enum Type { Switch, Integer, Real, Vector, Gradient, Link };
  Int32 id;
  Type type;
  double preset = 0;
};
// write() puts these three at fixed places itself, Active behind a folder's content, so their
// order here is free, unlike that in the tables below.
constexpr Field EVERY_LAYER[] = {{LayerParameter::SecondSwitch, Field::Switch},
                                 {LayerParameter::Flags, Field::Integer},
                                 {LayerParameter::Active, Field::Switch, 1}};
constexpr Field FOLDER[] = {{2000, Field::Integer, 1}, {2001, Field::Real, 1}, {2002, Field::Switch}};
constexpr Field SHADER[] = {{2000, Field::Integer, 1}, {2001, Field::Real, 1}, {LayerParameter::Texture, Field::Link}};
constexpr Field CONTRAST[] = {{2000, Field::Real}, {2001, Field::Real}, {2002, Field::Real, 1}};
constexpr Field HSL[] = {{2000, Field::Real}, {2001, Field::Real}, {2002, Field::Real}, {2003, Field::Switch}};
// Entries stand in stream order, not by id: 2001 is written before 2000, and swapping them would
// shift what the host reads.
constexpr Field POSTERIZE[] = {{2001, Field::Real, 0.1}, {2000, Field::Integer, 5}};
constexpr Field COLORIZE[] = {
    {2000, Field::Integer}, {2001, Field::Gradient}, {2002, Field::Switch}, {2003, Field::Switch}};
constexpr Field LIMITS[] = {{2000, Field::Real}, {2001, Field::Real, 1}};
constexpr Field DISTORTER[] = {{2000, Field::Integer}, {2001, Field::Real, 0.1}, {2006, Field::Integer},
                               {2005, Field::Switch},  {2002, Field::Real, 5},   {2003, Field::Real, 1},
                               {2004, Field::Real, 1}};
constexpr Field TRANSFORM[] = {
    {2000, Field::Real}, {2001, Field::Switch}, {2002, Field::Switch}, {2003, Field::Vector, 1}, {2004, Field::Vector}};
// Indexed by kind minus 1: FolderLayer (1) finds FOLDER, ShaderLayer (2) SHADER. Kinds 7 and 8
// have the same fields, hence LIMITS twice.
constexpr std::span<Field const> KINDS[] = {FOLDER,   SHADER, CONTRAST, HSL,       POSTERIZE,
                                            COLORIZE, LIMITS, LIMITS,   DISTORTER, TRANSFORM};

constexpr Int32 GRADIENT = 1000481;

// Empty: an unknown kind.
std::span<Field const> getFields(Int32 kind) {
  return kind >= 1 && kind <= Int32(std::size(KINDS)) ? KINDS[kind - 1] : std::span<Field const>();
}

// A preset is one number: a vector repeats it in its three components, so the 1 of TRANSFORM's
// 2003 becomes (1, 1, 1), while gradients and links ignore it and take the host's default.
GeData getPreset(Field const& field) {
  switch (field.type) {
    case Field::Switch:
    case Field::Integer:
      return Int32(field.preset);
    case Field::Real:
      return field.preset;
    case Field::Vector:
      return ::Vector(field.preset, field.preset, field.preset);
    case Field::Gradient:
      return GeData::MakeDefault(GRADIENT);
    case Field::Link:
      return GeData::MakeDefault(DataType::Link);
  }
  return {};
}

bool writeField(HyperFile& file, Field const& field, BaseContainer const& from) {
  switch (field.type) {
    case Field::Switch:
      return file.WriteBool(from.GetBool(field.id));
    case Field::Integer:
      return file.WriteInt32(from.GetInt32(field.id));
    case Field::Real:
      return file.WriteFloat(from.GetFloat(field.id));
    case Field::Vector:
      return file.WriteVector(from.GetVector(field.id));
    case Field::Gradient: {
      BaseContainer holder;
      // The gradient travels inside a container, under id 1, not as a bare value.
      holder.SetData(1, from.GetData(field.id));
      return file.WriteContainer(holder);
    }
    case Field::Link:
      return file.WriteLink(nullptr);  // set afterwards
  }
  return false;
}

using Layer = LayerShaderWrapper::Layer;

Stack<Layer> load(LayerShaderLayer const* first, BaseDocument const* document) {
  Stack<Layer> layers;
  for (; first; first = first->GetNext()) {
    Layer& layer = layers.emplace_back();
    layer.source = first;
    layer.type = first->GetType();
    layer.name = first->GetName(document);
    for (std::span<Field const> const fields : {std::span<Field const>(EVERY_LAYER), getFields(layer.type)})
      for (Field const& field : fields) {
        GeData value;
        // A parameter the layer does not deliver gets its preset, so writeField() later finds a
        // value for each field of the table.
        layer.parameters.SetData(field.id, first->GetParameter(field.id, value) ? value : getPreset(field));
      }
    if (layer.type == FolderLayer) layer.layers = load(getFirstSubshader(*first), document);
  }
  return layers;
}

int count(Stack<Layer> const& layers) {
  int sum = layers.size();
  for (Layer const& layer : layers) sum += count(layer.layers);
  return sum;
}

constexpr Int32 LIST_MARK = 3, NUMBERS_FROM = 2;

// Layers are numbered downwards, folders before what they hold.
bool write(HyperFile& file, Stack<Layer> const& layers, Int32& number) {
  if (!file.WriteInt32(layers.size()) || !file.WriteInt32(LIST_MARK)) return false;
  for (Layer const& layer : layers) {
    BaseContainer const& parameters = layer.parameters;
    std::span<Field const> const fields = getFields(layer.type);
    // An unknown kind has no fields and fails before anything of the layer is written. The chain
    // stops at the first failure. The number is shared with the nested calls, so it keeps falling
    // through the whole tree.
    bool isWritten = !fields.empty() && file.WriteInt32(layer.type) &&
                     file.WriteBool(parameters.GetBool(LayerParameter::SecondSwitch)) && file.WriteString(layer.name) &&
                     file.WriteInt32(number--) && file.WriteInt32(parameters.GetInt32(LayerParameter::Flags));
    for (Field const& field : fields) isWritten = isWritten && writeField(file, field, parameters);
    if (layer.type == FolderLayer) isWritten = isWritten && write(file, layer.layers, number);
    if (!isWritten || !file.WriteBool(parameters.GetBool(LayerParameter::Active))) return false;
  }
  return true;
}

void fixLinks(LayerShaderLayer* target, Stack<Layer> const& layers) {
  for (Layer const& layer : layers) {
    // Both sides are walked in step. Where the shader has no layer or one of another kind, the
    // rest of this list is left alone rather than linked to the wrong layer.
    if (!target || target->GetType() != layer.type) return;
    if (layer.type == FolderLayer) fixLinks(getFirstSubshader(*target), layer.layers);
    if (layer.type == ShaderLayer)
      target->SetParameter(LayerParameter::Texture, layer.parameters.GetData(LayerParameter::Texture));
    target = target->GetNext();
  }
}

}

LayerShaderLayer* getFirstSubshader(LayerShaderLayer const& folder) {
  GeData first;
  return folder.GetParameter(LayerParameter::FirstChild, first) ? static_cast<LayerShaderLayer*>(first.GetPointer())
                                                                : nullptr;
}

LayerShaderWrapper::Layer::Layer(BaseShader* shader)
    : type(ShaderLayer), name(shader ? shader->GetName() : ::String()) {
  for (std::span<Field const> const fields : {std::span<Field const>(EVERY_LAYER), getFields(type)})
    for (Field const& field : fields) parameters.SetData(field.id, getPreset(field));
  // Comes after the loop, which has just put an empty link under the same id.
  parameters.SetLink(LayerParameter::Texture, shader);
}

BaseList2D* LayerShaderWrapper::Layer::getShader(BaseDocument const* document) const {
  return parameters.GetLink(LayerParameter::Texture, document);
}

LayerShaderWrapper::LayerShaderWrapper(LayerShader const& shader)
    : layers(load(shader.GetFirstLayer(), shader.GetDocument())) {}

bool LayerShaderWrapper::save(LayerShader& shader) const {
  constexpr Int32 LIST = 1011131, LAYERS = 1001, IDENT = 1, LEVEL = 2;
  GeData list = GeData::MakeDefault(LIST);
  CustomDataType* const data = list.GetCustomData(LIST);
  AutoAlloc<MemoryFileStruct> const memory;
  AutoAlloc<HyperFile> const file;
  if (!data || !memory || !file) return false;
  ::Filename name;
  name.SetMemoryWrite(memory);
  // With a folder, one layer in it and one after it, total is 3 + 2 = 5: the folder gets 5, its
  // child 4, the last layer 3. The total itself closes the stream.
  Int32 const total = count(layers) + NUMBERS_FROM;
  Int32 number = total;
  bool const isWritten =
      file->Open(IDENT, name, FILEOPEN::Write) && write(*file, layers, number) && file->WriteInt32(total);
  // The file is closed before the same memory is opened for reading. Up to SetParameter() a
  // failure leaves the shader untouched.
  if (!isWritten || !file->Close() || !file->Open(IDENT, name, FILEOPEN::Read)) return false;
  if (!FindCustomDataType(LIST)->ReadData(data, file, LEVEL) || !shader.SetParameter(LAYERS, list)) return false;

  // Only now does the shader have its new layers, so the links follow here, and the message after
  // them.
  fixLinks(shader.GetFirstLayer(), layers);
  shader.Message(NodeMessage::Changed);
  return true;
}

// Searches by address, with the lists still to be looked through waiting in open, so a new layer
// with a null source is never found. The place is overwritten during the search and means
// something only if a list is returned.
Stack<LayerShaderWrapper::Layer>* LayerShaderWrapper::find(LayerShaderLayer const& source, int& place) {
  Stack<Stack<Layer>*> open{&layers};
  while (!open.empty()) {
    Stack<Layer>& list = *open.back();
    open.pop_back();
    for (place = 0; place < list.size(); ++place) {
      if (list[place].source == &source) return &list;
      open.push_back(&list[place].layers);
    }
  }
  return nullptr;
}

}
