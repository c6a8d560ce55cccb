// Descriptions as files: "items" with groups and parameters.
#include <string_view>
#include <unordered_set>

#include "cinema/CustomGui.h"
#include "cinema/GuiTypes.h"
#include "cinema/PanelKeys.h"
#include "cinema/src/CustomTypes.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/Resources.h"

namespace {

// Turns a parsed JSON description into entries of a Description. ParseDescription first merges the
// files named at the top, then gives the item list to one DescriptionReader, which walks it
// recursively. For an item it settles the id, the data type and the GUI in this order, starts from
// the defaults of the type and then applies the members, because their values are converted
// according to that type. Errors go through Fail, which leaves a message and ends the reading; an
// unregistered type or GUI is only noted, and reading goes on.
struct TypeWord {
  char const* word;
  Int32 dataType;
};
// Words may share a data type: "int" and "choice" both store an Integer, "link" and "shader" both
// a Link. ReadItem looks at the word again to set such pairs apart.
constexpr TypeWord kTypes[] = {{"bool", DataType::Switch},
                               {"int", DataType::Integer},
                               {"choice", DataType::Integer},
                               {"real", DataType::Real},
                               {"vector", DataType::Vector},
                               {"colour", DataType::Colour},
                               {"string", DataType::String},
                               {"file", DataType::Filename},
                               {"time", DataType::Time},
                               {"container", DataType::Container},
                               {"link", DataType::Link},
                               {"shader", DataType::Link},
                               {"gradient", 1000481},
                               {"spline", 1009060},
                               {"list", 1009290},
                               {"unit", 200000275},
                               {"priority", 1009369},
                               {"date", 1009398},
                               {"button", DataType::Button},
                               {"separator", DataType::Separator},
                               {"text", DataType::StaticText}};

// Decides which JSON kind ReadMember accepts for a member and how it stores the value. A new form
// needs a case there.
enum class Form { Text, Switch, Number, Value, Ids, Range, Choices, Keys, Parameter };
struct Member {
  char const* name;
  Int32 key;
  Form form;
};
// The key is 0 where the form does not use it: "slider" writes the two slider limits, and "keys"
// takes its keys from the file.
constexpr Member kMembers[] = {{"name", DescKey::Name, Form::Text},
                               {"short", DescKey::ShortName, Form::Text},
                               {"symbol", DescKey::Symbol, Form::Text},
                               {"unit", DescKey::Unit, Form::Text},
                               {"hidden", DESC_HIDE, Form::Switch},
                               {"animate", DescKey::Animate, Form::Switch},
                               {"default", DESC_DEFAULT, Form::Value},
                               {"min", DescKey::Minimum, Form::Value},
                               {"max", DescKey::Maximum, Form::Value},
                               {"step", DescKey::Step, Form::Value},
                               {"slider", 0, Form::Range},
                               {"choices", DescKey::Choices, Form::Choices},
                               {"accept", DescKey::Accept, Form::Ids},
                               {"refuse", DescKey::Refuse, Form::Ids},
                               {"switches", DescKey::Switches, Form::Parameter},
                               {"keys", 0, Form::Keys},
                               {"shows", DescKey::Shows, Form::Number},
                               {"preset", DescKey::Preset, Form::Switch},
                               {"ownline", DescKey::OwnLine, Form::Switch},
                               {"beside", DescKey::Beside, Form::Switch},
                               {"open", DescKey::Open, Form::Switch},  // of groups
                               {"last", DescKey::Last, Form::Switch},
                               {"columns", DescKey::Columns, Form::Number}};

// Compares the symbol with that of each registered GUI plug-in, and the first match wins. The
// result belongs to the plug-in; null means that no registered GUI has this symbol.
CustomGuiData* FindGui(String const& symbol) {
  for (BasePlugin* const plugin : PluginTable::OfType(PluginType::CustomGui)) {
    auto const* const record = static_cast<CustomGuiPlugin*>(plugin->GetPluginStructure());
    char const* const name = record ? record->data->GetResourceSym() : nullptr;
    if (name && symbol == name) return record->data;
  }
  return nullptr;
}

// "Absorption" before "Mix amount": "Absorption mix amount".
String PutBefore(String const& name, String const& part) {
  if (name.IsEmpty()) return part;
  std::string label = part.ToUtf8();
  // Only a leading A to Z is lowered, so a label that begins with a multi-byte UTF-8 character
  // stays as it is.
  if (!label.empty() && label[0] >= 'A' && label[0] <= 'Z') label[0] += 'a' - 'A';
  return name + " " + label.c_str();
}

// Capitals, digits and underscores, at least one of them. This tells a symbol of a plug-in from a
// misspelt lower-case word: "MY_TYPE" passes, "colr" does not.
Bool IsSymbol(std::string_view word) {
  return !word.empty() && word.find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZ_0123456789") == std::string_view::npos;
}

class DescriptionReader {
 public:
  using Include = std::function<SharedDescription(String const&)>;
  // Keeps references to all three, so they must outlive the reader.
  DescriptionReader(Include const& include, Description& out, DescriptionFaults& faults)
      : mInclude(include), mOut(out), mFaults(faults) {}

  // Null after a failed include; the error is then already set, and callers just return false.
  SharedDescription FindIncluded(JsonValue const& name) {
    SharedDescription const included = mInclude(name.GetText());
    if (!included) Fail(name, "\"" + name.GetText().ToUtf8() + "\" cannot be included");
    return included;
  }

  // Stops at the first entry that fails. Entries before it are already in mOut by then.
  Bool ReadItems(JsonValue const& items, DescID const& group) {
    if (items.GetKind() != JsonValue::List) return Fail(items, "\"items\" must be a list");
    for (Int32 i = 0; i < items.GetCount(); ++i)
      if (!ReadItem(items.At(i), group)) return false;
    return true;
  }
  // Always returns false, so that a caller can report and leave in one statement. ReadItem also
  // relies on the message being set to tell a real error from an unknown member.
  Bool Fail(JsonValue const& at, std::string const& what) {
    mFaults.error = ("line " + std::to_string(at.GetLine()) + ": " + what).c_str();
    return false;
  }

 private:
  // For what a missing plug-in causes: the message is collected, and reading goes on.
  void Note(JsonValue const& at, std::string const& what) {
    mFaults.notes.push_back(("line " + std::to_string(at.GetLine()) + ": " + what).c_str());
  }

  // { "include": "texturedcolour", "from": 4300, "name": "Absorption" } puts the entries of another file here: their
  // ids count from "from", and their labels begin with "name", which also takes the place of short ones.
  Bool ReadIncluded(JsonValue const& item, DescID const& group) {
    Int64 from = 0;
    String name;
    for (Int32 i = 0; i < item.GetCount(); ++i) {
      std::string const key = item.GetKey(i).ToUtf8();
      if (key == "from")
        from = item.At(i).GetInt(-1);
      else if (key == "name")
        name = item.At(i).GetText();
      else if (key != "include")
        return Fail(item.At(i), "\"" + key + "\" means nothing here");
    }
    SharedDescription const included = FindIncluded(*item.Find("include"));
    if (!included) return false;

    Description part;
    // Goes into a description of its own first, because labels and ids are changed before the
    // entries reach mOut.
    part.Merge(*included);
    BaseContainer* entry = nullptr;
    DescID id, above;
    // Shifts the first level of an id by "from": with 4300, id 5 becomes 4305. Entry, parent and
    // switched parameter all pass through here, so they still refer to each other afterwards.
    auto const move = [&](DescID const& inFile) {
      IdLevel level = inFile[0];
      level.id += Int32(from);
      return DescID(level);
    };
    for (part.BrowseInit(); part.GetNext(&entry, id, above);) {
      // The sum is made in 64 bits before it is narrowed: "from" 2147483000 and id 1000 give
      // 2147484000, which is above INT32_MAX and is refused. The fallback of -1 from above ends
      // here, too.
      if (from < 0 || from + id[0].id > INT32_MAX) return Fail(item, "\"from\" must be a whole number, 0 or above");
      // The shifted id is what counts, so one file can be included several times with different
      // values of "from".
      if (!IsNew(item, Int32(from) + id[0].id)) return false;
      entry->SetString(DescKey::Name, PutBefore(name, entry->GetString(DescKey::Name)));
      Bool const hasShort = !entry->GetString(DescKey::ShortName).IsEmpty();
      if (hasShort && !name.IsEmpty()) entry->SetString(DescKey::ShortName, name);
      // The entry may name a parameter that it switches. That id counts within the included file
      // and must move along.
      if (auto* const switched = static_cast<DescIDData*>(entry->FindCustomData(DescKey::Switches, 1000486)))
        switched->id = move(switched->id);
      // Entries at the top of the included file have no parent there and go into the group around
      // the include.
      mOut.AddParameter(move(id), *entry, above.GetDepth() > 0 ? move(above) : group);
    }
    return true;
  }

  // One set serves the whole file, nested groups and included entries alike, so an id may appear
  // once no matter in which group it lies.
  Bool IsNew(JsonValue const& at, Int32 id) {
    return mIds.insert(id).second || Fail(at, "id " + std::to_string(id) + " is used twice");
  }

  // Reads one entry with everything below it. If both "group" and "id" are given, "group" decides
  // and the entry becomes a group.
  Bool ReadItem(JsonValue const& item, DescID const& group) {
    if (item.Find("include")) return ReadIncluded(item, group);
    JsonValue const* const groupId = item.Find("group");
    JsonValue const* const parameterId = item.Find("id");
    JsonValue const* const id = groupId ? groupId : parameterId;
    // The range is checked on the 64-bit number, before the casts to Int32 below.
    if (!id || id->GetKind() != JsonValue::Integer || id->GetInt() < 0 || id->GetInt() > INT32_MAX)
      return Fail(item, "an entry needs an \"id\" or a \"group\", 0 or above");
    if (!IsNew(*id, Int32(id->GetInt()))) return false;

    // what kind of value, shown by what
    IdLevel level{Int32(id->GetInt()), DataType::Group, 0};
    if (!groupId) {
      JsonValue const* const type = item.Find("type");
      if (!type) return Fail(item, "\"type\" is missing");
      if (!ReadType(*type, level.dataType)) return false;
      // The entry is left out together with its "items", but its id stays taken.
      if (level.dataType == DataType::None) return true;  // noted
    }
    // Defaults come first, so that the members of the file override them.
    BaseContainer entry = Description::GetDefaults(level.dataType);
    JsonValue const* const gui = item.Find("gui");
    CustomGuiData* custom = nullptr;
    Bool foreign = false;  // shown by a GUI that is not registered
    // A number is taken as the id of the GUI without a lookup; only a name is searched for among
    // the plug-ins.
    if (gui && gui->GetKind() == JsonValue::Integer) entry.SetInt32(DescKey::Gui, Int32(gui->GetInt()));
    if (gui && gui->GetKind() == JsonValue::Text) {
      custom = FindGui(gui->GetText());
      foreign = !custom;
      if (custom)
        entry.SetInt32(DescKey::Gui, custom->GetId());
      else
        Note(*gui, "the GUI \"" + gui->GetText().ToUtf8() + "\" is not registered");
    }
    // Here "shader" and "choice" get what sets them apart from "link" and "int". A GUI named in
    // the file wins over the choice GUI.
    if (JsonValue const* const type = item.Find("type")) {
      if (type->GetText() == "shader") entry.SetBool(DescKey::TakesShaders, true);
      if (type->GetText() == "choice" && !gui) entry.SetInt32(DescKey::Gui, GuiId::Choice);
    }

    CustomDataTypeClass* const dataType = FindCustomDataType(level.dataType);
    // Members are read after type and GUI, so their order in the file does not matter to the
    // conversion.
    for (Int32 i = 0; i < item.GetCount(); ++i) {
      std::string const key = item.GetKey(i).ToUtf8();
      if (key == "id" || key == "group" || key == "type" || key == "gui" || key == "items") continue;
      // False has two meanings: with an error set the value was wrong, without one the name is not
      // in kMembers and may still be a property.
      if (!ReadMember(key, item.At(i), level.dataType, entry) && !mFaults.error.IsEmpty()) return false;
      if (mKnown) continue;
      // Properties of the data type are tried before those of the GUI; if both know the name, the
      // data type gets it.
      Bool const read = (dataType && ReadProperty(key, item.At(i), dataType->GetProperties(), entry)) ||
                        (custom && ReadProperty(key, item.At(i), custom->GetProperties(), entry));
      // The properties of an unregistered GUI cannot be looked up, so names that look like symbols
      // pass without being stored. Other unknown names are still errors.
      if (read || (foreign && IsSymbol(key))) continue;
      return Fail(item.At(i), "\"" + key + "\" means nothing here");
    }

    DescID const entryId(level);
    mOut.AddParameter(entryId, entry, group);
    JsonValue const* const items = item.Find("items");
    // Items under a group go into it. Items under a parameter become its neighbours in the same
    // group.
    return !items || ReadItems(*items, groupId ? entryId : group);
  }

  // A word, a symbol of a custom type, or a number; none: the type is not registered.
  Bool ReadType(JsonValue const& type, Int32& dataType) {
    // None is the answer for an unregistered type and makes ReadItem leave the entry out. A number
    // is passed on without a lookup.
    dataType = DataType::None;
    if (type.GetKind() == JsonValue::Integer) dataType = Int32(type.GetInt());
    if (type.GetKind() == JsonValue::Integer) return true;
    std::string const word = type.GetText().ToUtf8();
    for (TypeWord const& known : kTypes)
      if (word == known.word) dataType = known.dataType;
    if (dataType != DataType::None) return true;
    // A word that cannot be a symbol is a mistake in the file and fails; one that could be is
    // taken for a type whose plug-in is not there.
    if (!IsSymbol(word)) return Fail(type, "\"" + word + "\" is no type");
    if (CustomDataTypeClass* const custom = FindCustomDataType(word.c_str()))
      dataType = custom->GetId();
    else
      Note(type, "the data type \"" + word + "\" is not registered");
    return true;
  }

  // Stores a member listed in kMembers. Sets mKnown on each call, and ReadItem reads it straight
  // afterwards.
  Bool ReadMember(std::string const& name, JsonValue const& value, Int32 dataType, BaseContainer& entry) {
    Member const* member = nullptr;
    for (Member const& known : kMembers)
      if (name == known.name) member = &known;
    mKnown = member;
    if (!member) return false;

    switch (member->form) {
      case Form::Text:
        if (value.GetKind() != JsonValue::Text) return Fail(value, "\"" + name + "\" must be a text");
        entry.SetString(member->key, value.GetText());
        return true;
      case Form::Switch:
        if (value.GetKind() != JsonValue::Switch) return Fail(value, "\"" + name + "\" must be true or false");
        entry.SetBool(member->key, value.GetBool());
        return true;
      case Form::Number:
        if (value.GetKind() != JsonValue::Integer) return Fail(value, "\"" + name + "\" must be a whole number");
        entry.SetInt32(member->key, Int32(value.GetInt()));
        return true;
      case Form::Value: {
        // "default", "min", "max" and "step" take the type of the parameter: for a Real 1 becomes
        // 1.0, for an Integer 1.5 is refused.
        GeData const converted = Convert(value, dataType);
        if (converted.GetType() == DataType::None) return Fail(value, "\"" + name + "\" does not fit the type");
        entry.SetData(member->key, converted);
        return true;
      }
      case Form::Range: {
        GeData const low = Convert(value.At(0), dataType), high = Convert(value.At(1), dataType);
        Bool const real = dataType == DataType::Real;
        if (value.GetCount() != 2 || (!real && dataType != DataType::Integer))
          return Fail(value, "a slider needs two numbers");
        entry.SetData(DESC_MINSLIDER, low);
        entry.SetData(DESC_MAXSLIDER, high);
        // A GUI that the file names has the range for itself.
        if (entry.GetInt32(DescKey::Gui) == dataType)
          entry.SetInt32(DescKey::Gui, real ? GuiId::RealSlider : GuiId::IntegerSlider);
        return true;
      }
      case Form::Choices: {
        // A former choice goes into both containers: [[0, "None"], [2, "Old", "former"]] gives the
        // choices 0 and 2, and the former choice 2.
        BaseContainer choices, former;
        for (Int32 i = 0; i < value.GetCount(); ++i) {
          JsonValue const& choice = value.At(i);
          Bool const isFormer = choice.GetCount() == 3 && choice.At(2).GetText() == String("former");
          if ((choice.GetCount() != 2 && !isFormer) || choice.At(0).GetKind() != JsonValue::Integer)
            return Fail(value, "a choice is a list of a whole number and a text, and perhaps \"former\"");
          choices.SetString(Int32(choice.At(0).GetInt()), choice.At(1).GetText());
          if (isFormer) former.SetString(Int32(choice.At(0).GetInt()), choice.At(1).GetText());
        }
        entry.SetContainer(member->key, choices);
        // Without former choices the key is not set at all.
        if (former.DataAt(0)) entry.SetContainer(PanelKey::FormerChoices, former);
        return true;
      }
      case Form::Ids: {
        BaseContainer ids;
        // The ids are the keys of the container: [5, 7] makes entries under 5 and 7.
        for (Int32 i = 0; i < value.GetCount(); ++i) ids.SetString(Int32(value.At(i).GetInt()), "");
        entry.SetContainer(member->key, ids);
        return true;
      }
      case Form::Parameter: {
        // Stored as custom data of the same type that ReadIncluded looks for when it shifts ids.
        DescIDData parameter;
        parameter.id = Int32(value.GetInt());
        entry.SetData(member->key, GeData(1000486, parameter));
        return true;
      }
      case Form::Keys:
        // Writes straight into the entry under numeric keys. The names in JSON are texts, so "12"
        // becomes key 12.
        for (Int32 i = 0; i < value.GetCount(); ++i)
          entry.SetData(std::atoi(value.GetKey(i).ToUtf8().c_str()), Plain(value.At(i)));
        return true;
    }
    return false;
  }

  // The table ends with a property without identifier; a null table has no properties. False means
  // that the name is not in it.
  Bool ReadProperty(std::string const& name, JsonValue const& value, CustomProperty const* property,
                    BaseContainer& entry) {
    for (; property && property->identifier; ++property) {
      if (name != property->identifier) continue;
      switch (property->type) {
        case 1:
          entry.SetBool(property->key, value.GetBool());
          break;
        case DataType::Integer:
          entry.SetInt32(property->key, Int32(value.GetInt()));
          break;
        case DataType::Real:
          entry.SetFloat(property->key, value.GetFloat());
          break;
        default:
          entry.SetString(property->key, value.GetText());
      }
      return true;
    }
    return false;
  }

  // Converts by the JSON kind alone, for values without a known type. A list becomes a vector of
  // its first three numbers; null and objects give none.
  static GeData Plain(JsonValue const& value) {
    switch (value.GetKind()) {
      case JsonValue::Switch:
        return value.GetBool();
      case JsonValue::Integer:
        return Int32(value.GetInt());
      case JsonValue::Real:
        return value.GetFloat();
      case JsonValue::Text:
        return value.GetText();
      case JsonValue::List:
        return Vector(value.At(0).GetFloat(), value.At(1).GetFloat(), value.At(2).GetFloat());
      default:
        return {};
    }
  }

  // As the parameter is stored; none: no such value.
  static GeData Convert(JsonValue const& value, Int32 dataType) {
    // Kinds are matched strictly, except that whole numbers also serve where real ones are wanted.
    JsonValue::Kind const kind = value.GetKind();
    Bool const number = kind == JsonValue::Integer || kind == JsonValue::Real;
    switch (dataType) {
      case DataType::Switch:
        return kind == JsonValue::Switch ? GeData(value.GetBool()) : GeData();
      case DataType::Integer:
        return kind == JsonValue::Integer ? GeData(Int32(value.GetInt())) : GeData();
      case DataType::Real:
        return number ? GeData(value.GetFloat()) : GeData();
      case DataType::Vector:
      case DataType::Colour:
        if (kind == JsonValue::List && value.GetCount() == 3) return Plain(value);
        // A single number fills all three components: 0.5 becomes the vector (0.5, 0.5, 0.5).
        return number ? GeData(Vector(value.GetFloat(), value.GetFloat(), value.GetFloat())) : GeData();
      case DataType::String:
        return kind == JsonValue::Text ? GeData(value.GetText()) : GeData();
      case DataType::Filename:
        return kind == JsonValue::Text ? GeData(Filename(value.GetText())) : GeData();
      case DataType::Time:
        return number ? GeData(BaseTime(value.GetFloat())) : GeData();
    }
    return Plain(value);
  }

  Include const& mInclude;
  Description& mOut;
  DescriptionFaults& mFaults;
  std::unordered_set<Int32> mIds;
  Bool mKnown = false;  // the last member had a meaning of its own
};

}  // namespace

// False means that faults.error is set; out may then hold part of the entries. Notes alone do not
// make it fail.
Bool ParseDescription(JsonValue const& file, std::function<SharedDescription(String const&)> const& include,
                      Description& out, DescriptionFaults& faults) {
  DescriptionReader reader(include, out, faults);
  if (file.GetKind() != JsonValue::Object) return reader.Fail(file, "a description is an object with \"items\"");
  if (JsonValue const* const names = file.Find("include"))
    for (Int32 i = 0; i < names->GetCount(); ++i) {
      SharedDescription const included = reader.FindIncluded(names->At(i));
      if (!included) return false;
      // Merged before the file's own items are added. These ids do not enter the set of used ids,
      // so an item may use one of them again.
      out.Merge(*included);
    }
  JsonValue const* const items = file.Find("items");
  // A file may consist of includes alone. The empty id puts the items at the top level.
  return !items || reader.ReadItems(*items, {});
}
