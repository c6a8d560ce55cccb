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
  return {dataType, dataType, "a value of another kind"};
}

}  // namespace

ParameterGuide::Entry const& ParameterGuide::Find(BaseList2D& node, Int32 id) {
  auto const [place, isNew] = mEntries.try_emplace({node.GetType(), id});
  Entry& entry = place->second;
  if (!isNew) return entry;
  Description description;
  description.SetSingleId(id);
  DescID full(id);
  if (!node.GetDescription(&description) || !description.CompleteId(full)) return entry;
  BaseContainer const& settings = *description.GetParameterI(id);
  entry = {full[0].dataType, settings.GetString(DescKey::Name), settings.GetInt32(DescKey::Shows)};
  return entry;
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
      return "the parameter " + IntToString(id[0].id) + title + " takes " + FormOf(expected).written + ", not " +
             FormOf(value.GetType()).written;
  }
  if (expected == DataType::Real && value.GetType() == DataType::Integer) value = value.GetFloat();
  return {};
}
