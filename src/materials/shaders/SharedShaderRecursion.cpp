#include <algorithm>

#include "cinema/NodeTypes.h"
#include "materials/shaders/SharedShader.h"
#include "materials/utils/ShaderTree.h"

namespace Kestal::Nubrix {

namespace {

// What stands at the place of a shader in all copies of the share around it, the shader itself included.
Stack<BaseShader*> findTwins(BaseShader& shader) {
  // the place, from the shader up to the copy
  Stack<int> place;
  BaseShader* copy = &shader;
  BaseList2D* owner = getOwner(*copy);
  for (; !SharedShader::cast(owner); owner = getOwner(*copy)) {
    if (!owner || !owner->IsInstanceOf(NodeType::Shader)) return {};
    auto const held = getHeldShaders(*owner);
    place.push_back(int(std::ranges::find(held, copy) - held.begin()));
    copy = static_cast<BaseShader*>(owner);
  }

  Stack<BaseShader*> twins;
  for (BaseShader* const instance : SharedShader::cast(owner)->getInstances()) {
    BaseShader* twin = SharedShader::cast(instance)->getSubshader();
    for (int step = place.size() - 1; twin && step >= 0; --step) {
      auto const held = getHeldShaders(*twin);
      twin = place[step] < held.size() ? held[place[step]] : nullptr;
    }
    if (twin) twins.push_back(twin);
  }
  return twins;
}

// An instance stands for the copy that it holds.
BaseShader& getEndpoint(BaseShader& shader) {
  BaseList2D* const owner = getOwner(shader);
  return SharedShader::cast(&shader) || !SharedShader::cast(owner) ? shader : static_cast<BaseShader&>(*owner);
}

// From the receiver upwards, through all shares: each shader is met once, so a circle that is there already ends too.
std::unordered_set<BaseList2D*> findContaining(BaseShader& receiver) {
  // An instance leaves its share for what it gets: what holds the others does not change.
  Stack<BaseShader*> left;
  if (auto* const shared = SharedShader::cast(&receiver)) left = shared->getInstances();

  std::unordered_set<BaseList2D*> found;
  Stack<BaseShader*> open{&getEndpoint(receiver)};
  while (!open.empty()) {
    BaseShader* const shader = open.back();
    open.pop_back();
    if (!found.insert(shader).second) continue;
    for (BaseShader* const twin : findTwins(*shader)) open.push_back(twin);
    auto* const shared = SharedShader::cast(shader);
    if (shared && std::ranges::find(left, shader) == left.end())
      for (BaseShader* const instance : shared->getInstances()) open.push_back(instance);
    BaseList2D* const owner = getOwner(*shader);
    if (owner && owner->IsInstanceOf(NodeType::Shader)) open.push_back(static_cast<BaseShader*>(owner));
  }
  found.insert(left.begin(), left.end());
  return found;
}

}

bool canLinkWithoutRecursion(BaseShader& receiver, BaseShader& candidate) {
  return !findContaining(receiver).contains(&getEndpoint(candidate));
}

std::unordered_set<BaseList2D*> getAffectedShaders(BaseShader& receiver) {
  auto affected = findContaining(receiver);
  affected.erase(&receiver);
  return affected;
}

}
