/*
 * Fills nodes with random values that their own descriptions allow, and picks random surface
 * points at which to compare them. A new node's description is walked entry by entry, and the data
 * type of an entry decides how its value is drawn. All draws share one generator with a fixed
 * seed, so the same calls in the same order give the same nodes and points, while one more draw
 * changes what follows.
 */
#pragma once

#include <random>

#include "cinema/BaseShader.h"
#include "cinema/Description.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/utils/SlotImport.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"
#include "tintora/testing/FixedShadeContext.h"

// Nodes with the parameters that some artist might choose, and places to look at them.
class RandomNodes : public RunningPlugin {
 protected:
  double pick(double low, double high) { return std::uniform_real_distribution<>(low, high)(random); }
  Vector pickVector(double low, double high) { return {pick(low, high), pick(low, high), pick(low, high)}; }

  void setParameter(BaseList2D& node, DescID const& id, BaseContainer& entry) {
    using namespace Kestal::Nubrix;
    // The narrower of slider and hard limit counts at both ends. An entry without limits gets 0 to
    // 1: low = max(0, -1e9), high = min(0 + 1, 1e9).
    double const low = std::max(entry.GetFloat(DESC_MINSLIDER), entry.GetFloat(DescKey::Minimum, -1e9));
    double const high = std::min(entry.GetFloat(DESC_MAXSLIDER, low + 1), entry.GetFloat(DescKey::Maximum, 1e9));
    BaseContainer& parameters = *node.GetDataInstance();
    switch (id[0].dataType) {
      case DataType::Real:
        return parameters.SetFloat(id[0].id, pick(low, high));
      case DataType::Switch:
        return parameters.SetBool(id[0].id, pick(0, 1) < 0.5);
      case DataType::Filename:
        if (node.GetType() == ShaderType::Bitmap) parameters.SetFilename(id[0].id, IMAGE);
        return;
      case DataType::Colour:
        return parameters.SetVector(id[0].id, pickVector(0, 1));
      case DataType::Vector:
        return parameters.SetVector(id[0].id, pickVector(-1, 1));
      case DataType::Integer: {
        BaseContainer const* const choices = entry.FindContainer(DescKey::Choices);
        int count = 0;
        while (choices && choices->DataAt(count)) ++count;
        // Dropping the fraction gives an index from 0 to count - 1. Integers without a list of
        // choices keep their defaults.
        if (count) parameters.SetInt32(id[0].id, choices->IdAt(int(pick(0, count))));
        return;
      }
      case DataType::Link: {
        // With a share of 1, every link that takes shaders gets an image; other links use up no
        // draw.
        if (!entry.GetBool(DescKey::TakesShaders) || pick(0, 1) > textureShare) return;
        BaseShader* const texture = BaseShader::Alloc(ShaderType::Bitmap);
        texture->GetDataInstance()->SetFilename(BitmapParameter::File, IMAGE);
        node.SetParameter(id, GeData(texture));  // as when the user links it
        linkShader(node, id[0].id, texture);
        return;
      }
      default:
        return;
    }
  }
  // The caller owns the node until it inserts it somewhere.
  template<class Node> Node* makeNode(Int32 type) {
    Node* const node = Node::Alloc(type);
    AutoAlloc<Description> description;
    node->GetDescription(description, {});
    BaseContainer* entry = nullptr;
    DescID id, group;
    for (description->BrowseInit(); description->GetNext(&entry, id, group);) setParameter(*node, id, *entry);
    return node;
  }

  Kestal::FixedShadeContext pickPoint() {
    using namespace Kestal;
    FixedShadeContext context;
    context.uvw = vectorCast<Pos>(pickVector(-2, 2));
    context.worldPosition = vectorCast<WorldPos>(pickVector(-100, 100));
    // Same numbers as the world position, as for an object that has not been moved.
    context.localPosition = vectorCast<Pos>(context.worldPosition);
    context.normal = vectorCast<Dir>(pickVector(-1, 1).GetNormalized());
    // Gives the ray types 0 to 3.
    context.rayType = RayType(int(pick(0, 4)));
    return context;
  }

  Filename const IMAGE{SOURCE_DIR "/examples/cloth.png"};
  double textureShare = 1;  // of the links that take one
  std::mt19937 random{1};
};
