#include "cinema/src/ParameterGuide.h"

#include "cinema/Description.h"
#include "cinema/NodeRegistry.h"

namespace {

// A type as descriptions have it, the type that its values are stored as, and how a document writes them.
struct Form {
  Int32 described, stored;
  char const* written;
};
constexpr Form kForms[] = {{DataType::Integer, DataType::Real, "a number"},  // numbers convert into each other
                           {DataType::Integer64, DataType::Real, "a number"},
                           {DataType::Real, DataType::Real, "a number"},
                           {DataType::Switch, DataType::Real, "true or false"},
                           {DataType::Vector, DataType::Vector, "three numbers"},
                           {DataType::Colour, DataType::Vector, "three numbers"},
                           {DataType::String, DataType::String, "text"},
                           {DataType::Filename, DataType::Filename, "{\"file\": \"NAME\"}"},
                           {DataType::Link, DataType::Link, "{\"link\": \"ID\"}"},
                           {DataType::Time, DataType::Time, "{\"time\": [NUMERATOR, DENOMINATOR]}"}};

Form FormOf(Int32 dataType) {
  for (Form const& form : kForms)
    if (form.described == dataType) return form;
  return {dataType, dataType, nullptr};
}

String HowToWrite(Int32 dataType) {
  char const* const written = FormOf(dataType).written;
  return written ? String(written) : "{\"custom\": " + IntToString(dataType) + ", \"data\": …}";
}

}  // namespace

ParameterGuide::Entry const& ParameterGuide::Find(BaseList2D& node, Int32 id) {
  auto const known = mEntries.find({node.GetType(), id});
  if (known != mEntries.end()) return known->second;
  Description description;
  description.SetSingleId(id);
  DescID full(id);
  if (!node.GetDescription(&description) || !description.CompleteId(full)) {
    // What one node of a plug-in lacks another of its type may have: render passes differ by their kind.
    static Entry const none;
    return node.GetNodeData() ? none : mEntries[{node.GetType(), id}];
  }
  BaseContainer const& settings = *description.GetParameterI(id);
  Entry const entry{full[0].dataType, settings.GetString(DescKey::Name), settings.GetInt32(DescKey::Shows)};
  return mEntries[{node.GetType(), id}] = entry;
}

String ParameterGuide::Fit(BaseList2D& node, DescID const& id, GeData& value) {
  if (id.GetDepth() > 1 || !FindNodeType(node.GetType())) return {};
  GeData present = node.GetDataInstance()->GetData(id[0].id);
  if (present.GetType() == DataType::None) node.GetParameter(id, present);

  // The value that the node has says enough, but for a fault.
  Int32 const stored = FormOf(value.GetType()).stored;
  Int32 expected = present.GetType();
  if (expected == DataType::None || FormOf(expected).stored != stored) {
    Entry const& described = Find(node, id[0].id);
    if (described.dataType != DataType::None) expected = described.dataType;
    String const title = described.name.IsEmpty() ? String() : " (" + described.name + ")";
    if (expected == DataType::None) return node.GetLabel() + " has no parameter " + IntToString(id[0].id);
    if (FormOf(expected).stored != stored)
      return "the parameter " + IntToString(id[0].id) + title + " takes " + HowToWrite(expected) + ", not " +
             HowToWrite(value.GetType());
  }
  if (expected == DataType::Real && value.GetType() == DataType::Integer) value = value.GetFloat();
  return {};
}
