/*
 * Draws one parameter of a node at random together with a new value for it; setting that value is
 * left to the caller. choose() walks the node's description, lets makeValue() propose a value by
 * data type, and picks evenly among the entries that got one. Links and lists take their targets
 * from the document. All draws come from the caller's generator, also those for candidates that
 * are then dropped, so a seed repeats a choice only for the same node state and document.
 */
#pragma once

#include <algorithm>
#include <random>
#include <span>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "utils/NodeUtils.h"

// Chooses a parameter of a node, and a value that an artist might give it.
class RandomParameters {
 public:
  struct Choice {
    DescID id;
    GeData value;
  };

  // Both references are kept, so the generator and the document must outlive this object.
  RandomParameters(std::mt19937& random, BaseDocument& document) : mRandom(random), mDocument(document) {}

  // Without value: the node offers nothing.
  Choice choose(BaseList2D& node, std::span<Int32 const> leftOut = {}) {
    AutoAlloc<Description> description;
    if (!node.GetDescription(description, {})) return {};
    std::vector<Choice> choices;
    BaseContainer* entry = nullptr;
    DescID id, group;
    for (description->BrowseInit(); description->GetNext(&entry, id, group);) {
      // Compares only the first level of the id, so leaving out a vector also leaves out its
      // components.
      if (std::ranges::find(leftOut, id[0].id) != leftOut.end()) continue;
      if (GeData value = makeValue(node, id, *entry); value.GetType() != DataType::None) choices.push_back({id, value});
    }
    return choices.empty() ? Choice() : choices[size_t(pick(int(choices.size())))];
  }

 private:
  // From 0 to count - 1. The count must not be 0, so callers check for an empty list or put an
  // entry in first.
  int pick(int count) { return int(mRandom() % unsigned(count)); }
  double pick(double low, double high) { return std::uniform_real_distribution<double>(low, high)(mRandom); }

  GeData makeValue(BaseList2D& node, DescID const& id, BaseContainer const& entry) {
    GeData former;
    node.GetParameter(id, former);
    double const low = entry.GetFloat(DescKey::Minimum, -1e9), high = entry.GetFloat(DescKey::Maximum, 1e9);
    switch (id[0].dataType) {
      case DataType::Switch:
        return GeData(pick(2));
      case DataType::Real: {
        bool const hasSlider = entry.GetType(DESC_MAXSLIDER) != DataType::None;
        // Without a slider the former value is scaled, so 8 becomes 4 to 12, and 0 stays 0 unless
        // the limits exclude it.
        double const value = hasSlider ? pick(entry.GetFloat(DESC_MINSLIDER), entry.GetFloat(DESC_MAXSLIDER))
                                       : former.GetFloat() * pick(0.5, 1.5);
        return GeData(std::clamp(value, low, high));
      }
      case DataType::Colour:
        return GeData(Vector(pick(0., 1.), pick(0., 1.), pick(0., 1.)));
      case DataType::Vector:
        return GeData(former.GetVector() * pick(0.5, 1.5));
      case DataType::Integer:
        return makeInteger(former.GetInt32(), entry, low, high);
      case DataType::Link:
        return makeLink(entry);
      case InExcludeData::ID:
        return makeList();
      default:
        return {};
    }
  }

  GeData makeInteger(Int32 former, BaseContainer const& entry, double low, double high) {
    BaseContainer const* const choices = entry.FindContainer(DescKey::Choices);
    int count = 0;
    while (choices && choices->DataAt(count)) ++count;
    // For a parameter with fixed choices, the id of the entry is the value, not its position.
    if (count) return GeData(choices->IdAt(pick(count)));
    constexpr int MOST = 12;  // segments and samples take time
    // Moves by -2 to +2, then caps, then applies the limits: 20 becomes 12, and 1 with a minimum
    // of 1 becomes 1 to 3. A minimum above 12 wins over the cap.
    return GeData(Int32(std::clamp(double(std::min(former + pick(5) - 2, MOST)), low, high)));
  }

  // Something there that the parameter accepts. Shaders stay where they are: the random edits link them.
  GeData makeLink(BaseContainer const& entry) {
    BaseContainer const* const accepted = entry.FindContainer(DescKey::Accept);
    if (entry.GetBool(DescKey::TakesShaders) || !accepted) return {};
    // The null entry lets a link be cleared and keeps the count for pick() above 0.
    std::vector<BaseList2D*> fitting{nullptr};
    auto const add = [&](BaseList2D* node) {
      // Returns at the first match, so a node that fits several accepted types is still added once
      // and is no likelier than others.
      for (int i = 0; accepted->DataAt(i); ++i)
        if (node->IsInstanceOf(accepted->IdAt(i))) return fitting.push_back(node);
    };
    for (BaseObject* object : getObjects()) add(object);
    for (BaseMaterial* each = mDocument.GetFirstMaterial(); each; each = each->GetNext()) add(each);
    return GeData(fitting[size_t(pick(int(fitting.size())))]);
  }

  GeData makeList() {
    std::vector<BaseObject*> const objects = getObjects();
    InExcludeData list;
    // Up to two draws, which may hit the same object twice. An empty list is still a value, so the
    // parameter stays a candidate.
    for (int count = pick(3); count > 0 && !objects.empty(); --count)
      list.InsertObject(objects[size_t(pick(int(objects.size())))], 0);
    return GeData(InExcludeData::ID, list);
  }

  std::vector<BaseObject*> getObjects() const {
    std::vector<BaseObject*> objects;
    for (Kestal::Nubrix::Detail::C4DNodeIterator<BaseObject> object(mDocument.GetFirstObject()); object; ++object)
      objects.push_back(*object);
    return objects;
  }

  std::mt19937& mRandom;
  BaseDocument& mDocument;
};
