/*
 * Writes a node's named parameters to a logger as an indented tree and follows links into other
 * nodes. dumpContainer makes a fresh NodeDump for its start node; write and writeLink then call
 * each other, one level deeper per link, while mPath holds the nodes still being written. A node
 * already on that path gets a short mark instead of its parameters, which ends the recursion on
 * circular links. dumpDocument starts such dumps at level 1.
 */
#include "utils/debugging/NodeDump.h"

#include <algorithm>
#include <map>
#include <vector>

#include "cinema/Description.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

namespace {

constexpr char const* RULE = "==================================\n";

class NodeDump {
 public:
  explicit NodeDump(Logger& logger) : mLogger(logger) {}
  void write(BaseList2D& node, int level);

 private:
  void writeValue(GeData const& value, int level);
  void writeLink(BaseList2D* target, int level);

  Logger& mLogger;
  std::vector<BaseList2D*> mPath;  // from the first node to the one that is written
};

// Maps the first level of a described parameter's id to its name. If an id comes twice,
// try_emplace keeps the first name; without a description the map is empty and write prints just
// the node's heading.
std::map<Int32, ::String> getParameterNames(BaseList2D& node) {
  std::map<Int32, ::String> names;
  Description description;
  if (!node.GetDescription(&description)) return names;
  BaseContainer* entry = nullptr;
  DescID id, group;
  for (description.BrowseInit(); description.GetNext(&entry, id, group);)
    names.try_emplace(id[0].id, entry->GetString(DescKey::Name));
  return names;
}

void NodeDump::write(BaseList2D& node, int level) {
  std::string const indent(4 * level, ' ');
  mLogger << indent.c_str() << node.GetTypeName() << " " << node.GetName() << " @" << &node;
  // Links may lead back to where they came from.
  if (std::find(mPath.begin(), mPath.end(), &node) != mPath.end()) {
    mLogger << " (see above)\n";
    return;
  }
  mLogger << "\n";

  mPath.push_back(&node);
  std::map<Int32, ::String> const names = getParameterNames(node);
  BaseContainer const& container = *node.GetDataInstance();
  // Walks the stored values, so a described parameter without an entry in the container does not
  // appear.
  for (Int32 i = 0; container.IdAt(i) != -1; ++i) {
    auto const name = names.find(container.IdAt(i));
    if (name == names.end()) continue;
    mLogger << indent.c_str() << "  " << name->first << ": " << name->second;
    writeValue(*container.DataAt(i), level);
  }
  // Taken off again, so a node linked from two parameters is written in full both times; just a
  // link back into the path is cut short.
  mPath.pop_back();
}

void NodeDump::writeValue(GeData const& value, int level) {
  switch (value.GetType()) {
    case DataType::Integer:
      mLogger << " long = " << value.GetInt32();
      break;
    case DataType::Real:
      mLogger << " real = " << value.GetFloat();
      break;
    case DataType::Vector:
      mLogger << " real = " << value.GetVector();
      break;
    case DataType::Integer64:
      mLogger << " long64 = " << value.GetInt64();
      break;
    case DataType::String:
      mLogger << " string = " << value.GetString();
      break;
    case DataType::Filename:
      mLogger << " filename = " << value.GetFilename().GetString();
      break;
    case DataType::Link:
      // Returns past the closing line break, since writeLink ends its own lines. mPath is not
      // empty here, as write pushes the node first.
      return writeLink(value.GetLink(mPath.back()->GetDocument()), level);
    default:
      mLogger << " = unsupported type " << value.GetType();
  }
  mLogger << "\n";
}

void NodeDump::writeLink(BaseList2D* target, int level) {
  mLogger << " link:\n";
  if (target) return write(*target, level + 1);
  // At level 1 this makes 4 * 1 + 2 + 2 = 8 spaces, the column where a linked node at level 2
  // would begin.
  mLogger << std::string(4 * level + 2, ' ').c_str() << "  nullptr\n";
}

}

void dumpContainer(BaseList2D& node, Logger& logger, int level) {
  if (level == 0) logger << RULE;
  NodeDump(logger).write(node, level);
  if (level == 0) logger << RULE;
}

void dumpDocument(BaseDocument* document, Logger& logger) {
  logger << "\n##### Document @" << document << " #####\n  ## Objects ##\n";
  for (Detail::C4DNodeIterator object(document->GetFirstObject()); object; ++object) dumpContainer(**object, logger, 1);
  logger << "  ## Materials ##\n";
  for (Detail::C4DNodeIterator material(document->GetFirstMaterial()); material; ++material)
    dumpContainer(**material, logger, 1);
}

}
