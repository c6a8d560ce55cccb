/*
 * Deals random values by the type of a parameter and by what its description entry says of bounds,
 * menus and accepted nodes. change walks through a whole description and sets a share of it, while
 * deal gives a caller one value to set by itself. Both end in the same helpers, and disturb uses
 * them too, to overwrite stored values with no description at all. The node list is shared with
 * the caller: links are picked from it and new shaders are added to it.
 */
#include "Parameters.h"

#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace {
// dealList casts the data to a class according to these ids, so each must stay paired with its
// class there.
constexpr Int32 GRADIENT = 1000481, SPLINE = 1009060, NODE_LIST = 1009290;
// From this size of the list on, no more shaders are made, and shader links go to those that
// exist.
constexpr std::size_t MOST_NODES = 80;
// Nothing, something short, and one text with format signs, a four-byte character and steps up the
// folders.
constexpr char const* TEXTS[] = {"", "a", "$frame %s%n \xF0\x9F\x98\x80 ../../x"};
}

// The share is drawn once per instance, so one instance changes nearly nothing or a good deal: 2,
// 10 or 40 percent. The list must not be empty, since links pick from it.
Parameters::Parameters(Dice& dice, std::vector<BaseList2D*>& nodes, std::vector<Filename> const& files)
    : mDice(dice), mNodes(nodes), mFiles(files), mPart(dice.pick(std::initializer_list<Float>{0.02, 0.1, 0.4})) {}

void Parameters::change(BaseList2D& node) {
  Description description;
  BaseContainer* entry = nullptr;
  DescID id, group;
  if (node.GetDescription(&description) && description.BrowseInit()) {
    while (description.GetNext(&entry, id, group)) {
      // Links come often: nodes that know nothing of each other have little to get wrong.
      if (!mDice.chance(id[0].dataType == DataType::Link ? 0.3 : mPart)) continue;
      GeData const value = deal(node, id, *entry);
      if (value.GetType() != DataType::None) node.SetParameter(id, value);
    }
    description.BrowseEnd();
  }
  // What a file holds is bound by no description.
  if (mDice.isWild() && mDice.chance(0.3)) disturb(*node.GetDataInstance(), 0);
}

// Links are dealt here because they need the node itself, on which a new shader may be hung. For
// everything else the type and the entry are enough.
GeData Parameters::deal(BaseList2D& node, DescID const& id, BaseContainer const& entry) {
  Int32 const type = id[0].dataType;
  return type == DataType::Link ? GeData(dealTarget(node, entry)) : deal(type, entry);
}

GeData Parameters::deal(Int32 type, BaseContainer const& entry) {
  switch (type) {
    case DataType::Integer:
    case DataType::Switch:
      return dealNumber(entry, true);
    case DataType::Real:
      return dealNumber(entry, false);
    case DataType::Time:
      // Mostly whole or broken frames at 30 per second; one time in five the rate is an arbitrary
      // number as well.
      return BaseTime(mDice.number(), mDice.chance(0.8) ? 30 : mDice.number());
    case DataType::Vector:
    case DataType::Colour:
      return mDice.chance(0.5) ? GeData(Vector(mDice.between(0, 1), mDice.between(0, 1), mDice.between(0, 1)))
                               : GeData(mDice.vector());
    case DataType::String:
      return mDice.pick(TEXTS);
    case DataType::Filename:
      // A file that is missing is wanted now and then, and is the only choice when there are no
      // files.
      return mFiles.empty() || mDice.chance(0.2) ? Filename("nothing.png") : mDice.pick(mFiles);
    default:
      return dealList(type);
  }
}

// A menu goes before bounds. One number in ten of a wild document ignores both and is returned as
// drawn.
GeData Parameters::dealNumber(BaseContainer const& entry, bool isInteger) {
  bool const leavesBounds = mDice.isWild() && mDice.chance(0.1);
  BaseContainer const* const choices = entry.FindContainer(DescKey::Choices);
  if (choices && choices->DataAt(0) && !leavesBounds) {
    // The menu has no stored length here, so entries are counted up to the first that is missing.
    // With three of them, roll gives an index from 0 to 2.
    Int32 count = 0;
    while (choices->DataAt(count)) ++count;
    return choices->IdAt(mDice.roll(count));
  }
  GeData const number = isInteger ? GeData(mDice.integer()) : GeData(mDice.number());
  GeData const &minimum = entry.GetData(DescKey::Minimum), &maximum = entry.GetData(DescKey::Maximum);
  if (leavesBounds) return number;
  // The comparisons are negated so that NaN fails them too. Between 0 and 10, -3 becomes 0, 25
  // becomes 10 and NaN becomes 0; with a maximum alone, NaN becomes that.
  if (minimum.GetType() != DataType::None && !(number.GetFloat() >= minimum.GetFloat())) return minimum;
  if (maximum.GetType() != DataType::None && !(number.GetFloat() <= maximum.GetFloat())) return maximum;
  return number;
}

// Starts from the default of the type and adds up to four entries for the three known lists. Other
// types, and those without custom data, keep the default.
GeData Parameters::dealList(Int32 type) {
  GeData value = GeData::MakeDefault(type);
  CustomDataType* const data = value.GetCustomData(type);
  for (Int32 count = data ? mDice.roll(5) : 0; count > 0; --count) {
    if (type == GRADIENT)
      static_cast<Gradient*>(data)->InsertKnot({.colour = mDice.vector(), .position = mDice.number()});
    else if (type == SPLINE)
      static_cast<SplineData*>(data)->InsertKnot({.position = mDice.vector()});
    else if (type == NODE_LIST)
      static_cast<InExcludeData*>(data)->InsertObject(mDice.pick(mNodes), mDice.integer());
  }
  return value;
}

BaseList2D* Parameters::dealTarget(BaseList2D& node, BaseContainer const& entry) {
  // A new shader is made before any search, so that shaders also appear in documents that have
  // none yet.
  if (entry.GetBool(DescKey::TakesShaders) && mNodes.size() < MOST_NODES && mDice.chance(0.8)) return makeShader(node);

  // A node that the parameter accepts, unless all tries miss one; wild documents hold any.
  BaseContainer const* const accepted = entry.FindContainer(DescKey::Accept);
  // A parameter for shaders takes any shader. Otherwise an absent or empty list of accepted kinds
  // means that every node will do.
  bool const takesShaders = entry.GetBool(DescKey::TakesShaders), takesAny = !accepted || !accepted->DataAt(0);
  for (Int32 tries = 0; tries < 20; ++tries) {
    BaseList2D* const target = mDice.pick(mNodes);
    if (mDice.isWild() && mDice.chance(0.02)) return target;
    if (takesShaders ? target->IsInstanceOf(NodeType::Shader) : takesAny) return target;
    for (Int32 i = 0; accepted && accepted->DataAt(i); ++i)
      if (target->IsInstanceOf(accepted->IdAt(i))) return target;
  }
  // Null is a valid answer: the caller wraps it as a link that leads nowhere.
  return nullptr;
}

// Insertion hands the shader to its owner: below another shader as a child, on other nodes as one
// of their shaders. Adding it to the shared list may move the list's storage, so callers must keep
// no iterators or references into it across a call.
BaseList2D* Parameters::makeShader(BaseList2D& owner) {
  BaseList2D* const shader = BaseList2D::Alloc(mDice.pick(NodeCore::TypesOf(NodeType::Shader)));
  if (!shader) return nullptr;
  if (owner.IsInstanceOf(NodeType::Shader))
    shader->InsertAsLastChild(&owner);
  else
    owner.InsertShader(static_cast<BaseShader*>(shader));
  mNodes.push_back(shader);
  return shader;
}

// Overwrites stored values at random but keeps to the type of each. The empty entry passed to deal
// has no menu and no bounds, so numbers can be anything, and links lead to nodes of any kind.
void Parameters::disturb(BaseContainer& values, Int32 depth) {
  constexpr Int32 DEEPEST = 4;
  for (Int32 i = 0; values.DataAt(i); ++i) {
    if (!mDice.chance(mPart)) continue;
    GeData& value = *values.DataAt(i);
    Int32 const type = value.GetType();
    if (type == DataType::Link)
      value = mDice.pick(mNodes);
    else if (type != DataType::Container)
      value = deal(type, {});
    else if (depth < DEEPEST)
      disturb(*value.FindContainer(), depth + 1);
  }
}
