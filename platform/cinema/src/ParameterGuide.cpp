#include "cinema/src/ParameterGuide.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "cinema/BaseLink.h"
#include "cinema/Description.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"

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

String NameOf(Int32 id, String const& title) {
  return "the parameter " + IntToString(id) + (title.IsEmpty() ? String() : " (" + title + ")");
}

std::vector<Int32> GetIds(BaseContainer const* container) {
  std::vector<Int32> ids;
  for (Int32 i = 0; container && container->DataAt(i); ++i) ids.push_back(container->IdAt(i));
  return ids;
}

// False: the node has no such parameter.
Bool Describe(BaseList2D& node, Int32 id, ParameterGuide::Entry& entry) {
  Description description;
  description.SetSingleId(id);
  DescID full(id);
  if (!node.GetDescription(&description) || !description.CompleteId(full)) return false;
  BaseContainer const& settings = *description.GetParameterI(id);
  entry = {full[0].dataType, settings.GetString(DescKey::Name), settings.GetInt32(DescKey::Shows)};
  entry.isPreset = settings.GetBool(DescKey::Preset);
  entry.minimum = settings.GetFloat(DescKey::Minimum, entry.minimum);
  entry.maximum = settings.GetFloat(DescKey::Maximum, entry.maximum);
  entry.choices = GetIds(settings.FindContainer(DescKey::Choices));
  entry.targets = GetIds(settings.FindContainer(DescKey::Accept));
  if (settings.GetBool(DescKey::TakesShaders)) entry.targets.push_back(NodeType::Shader);
  return true;
}

// Hooks without one may keep in a document what they like.
Bool HasPanel(BaseList2D& node) {
  Description description;
  return node.GetDescription(&description);
}

Bool IsWithin(Float number, ParameterGuide::Entry const& entry) {
  Float const tolerance = 1e-6 * std::abs(number);  // limits and numbers may have been rounded
  if (number + tolerance < entry.minimum || number - tolerance > entry.maximum) return false;
  return entry.choices.empty() || std::ranges::find(entry.choices, number) != entry.choices.end();
}

}  // namespace

ParameterGuide::Entry const& ParameterGuide::Find(BaseList2D& node, Int32 id) {
  auto const known = mEntries.find({node.GetType(), id});
  if (known != mEntries.end()) return known->second;
  Entry entry;
  if (!Describe(node, id, entry) && node.GetNodeData()) {
    // What one node of a plug-in lacks another of its type may have: render passes differ by their kind.
    static Entry const none;
    return none;
  }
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
    // Plug-ins keep their own state in containers, and under numbers that were registered for them.
    constexpr Int32 FirstRegistered = 1000000;
    bool const isTyped = value.GetType() != DataType::Container && id[0].id < FirstRegistered;
    if (expected == DataType::None)
      return isTyped && HasPanel(node) ? node.GetLabel() + " has no parameter " + IntToString(id[0].id) : String();
    // Seconds, as whoever sets it by hand writes them.
    if (expected == DataType::Time && stored == DataType::Real) return value = BaseTime(value.GetFloat()), String();
    if (FormOf(expected).stored != stored)
      return NameOf(id[0].id, described.name) + " takes " + HowToWrite(expected) + ", not " +
             HowToWrite(value.GetType());
  }
  BaseLink const* const link = value.GetBaseLink();
  if (BaseList2D* const target = link ? link->ForceGetLink() : nullptr) {
    Entry const& described = Find(node, id[0].id);
    auto const isTarget = [&](Int32 type) { return target->IsInstanceOf(type); };
    if (!described.targets.empty() && std::ranges::none_of(described.targets, isTarget))
      return NameOf(id[0].id, described.name) + " does not take " + target->GetLabel();
  }
  if (expected == DataType::Real && value.GetType() == DataType::Integer) value = value.GetFloat();
  return {};
}

String ParameterGuide::CheckNumber(BaseList2D& node, Int32 id, Float number) {
  // What another node of the type says is enough, but for a fault.
  if (IsWithin(number, Find(node, id))) return {};
  // Limits are those of the number that panels show, which may be stored in another form.
  Entry now;
  GeData shown;
  if (!Describe(node, id, now) || !node.GetParameter(id, shown)) return {};
  number = shown.GetFloat();
  if (IsWithin(number, now)) return {};
  auto const text = [](Float value) {
    char digits[32] = {};
    std::to_chars(digits, std::end(digits) - 1, value, std::chars_format::general, 6);
    return String(digits);
  };
  String const parameter = NameOf(id, now.name);
  if (!now.choices.empty()) return parameter + " has no choice " + text(number);
  Bool const hasMinimum = std::isfinite(now.minimum), hasMaximum = std::isfinite(now.maximum);
  String const range = !hasMaximum   ? text(now.minimum) + " or more"
                       : !hasMinimum ? text(now.maximum) + " or less"
                                     : text(now.minimum) + " to " + text(now.maximum);
  return parameter + " takes " + range + ", not " + text(number);
}
