#pragma once

#include "cinema/BaseShader.h"
#include "foundation/Stack.h"

// Shaders lie below each other as children, or in the lists of the nodes that use them.
namespace Kestal::Nubrix {

// The shader, material or other node that holds a shader; null when it lies nowhere.
inline BaseList2D* getOwner(BaseList2D const& shader) {
  return static_cast<BaseList2D*>(shader.GetUp() ? shader.GetUp() : shader.GetMain());
}

// What the user reads: new shaders have no name of their own.
inline ::String getTitle(BaseList2D const& node) {
  return node.GetName().IsEmpty() ? node.GetTypeName() : node.GetName();
}

// Of a material or shader, or of what keeps those that nothing uses.
inline Stack<BaseShader*> getHeldShaders(BaseList2D const& owner) {
  Stack<BaseShader*> held;
  for (BaseList2D* first : {owner.GetDown(), static_cast<BaseList2D*>(owner.GetFirstShader())})
    for (; first; first = first->GetNext()) held.push_back(static_cast<BaseShader*>(first));
  return held;
}

// A shader, then all below it. The visitor says whether to look below the one it gets.
template<class F> void visitShaders(BaseShader& root, F const& visit) {
  Stack<BaseShader*> open{&root};
  while (!open.empty()) {
    BaseShader* const shader = open.back();
    open.pop_back();
    if (!visit(*shader)) continue;
    for (BaseShader* const held : getHeldShaders(*shader)) open.push_back(held);
  }
}

}
