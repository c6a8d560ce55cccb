#include "nubrix/C4DNodeUuid.h"

#include <algorithm>

#include "cinema/BaseContainer.h"
#include "cinema/BaseLink.h"
#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix {

// Steps of the path code.
constexpr uint64_t UP = 1, OUT_OF_CACHE = 2, OUT_OF_OTHER_TREE = 3, LAST_CODE = uint64_t(1) << 62;

// A cloner that makes render instances puts them under one null object and gives all of them the same unique IP.
static bool isClonerInstance(BaseObject const& node, BaseObject& generator) {
  constexpr int instanceMode = 1025, renderInstances = 2;
  BaseObject const* root = node.GetUp();
  return root && !root->GetUp() && root->GetType() == Onull && generator.GetType() == NodeType::Cloner &&
         generator.GetDataInstance()->GetInt32(instanceMode) == renderInstances;
}

int SiblingPositions::find(BaseObject const& object) {
  Place& last = mLast[object.GetUp()];
  int position = 0;
  BaseObject const* previous = &object;
  for (; previous && previous != last.object; previous = previous->GetPred()) ++position;
  last = {&object, previous ? last.position + position : position - 1};
  return last.position;
}

C4DNodeUuid::C4DNodeUuid(BaseObject const* node, SiblingPositions* known) {
  if (!node) return;
  SiblingPositions own;
  SiblingPositions& positions = known ? *known : own;
  auto addStep = [this](uint64_t step) {
    if (mPathCode < LAST_CODE) mPathCode = mPathCode * 4 + step;
  };

  // Cloners leave what lies inside of their clones without a number.
  auto const getNumber = [&positions](BaseObject const& member, BaseObject& generator) {
    if (isClonerInstance(member, generator)) return positions.find(member);
    return member.GetUniqueIP() ? member.GetUniqueIP() : -positions.find(member);
  };

  // Up inside each cache, then out to the generator that owns it, until the object lies in the document itself.
  BaseObject const* current = node;
  while (BaseObject* generator = current->GetCacheParent()) {
    while (true) {
      mPath.push_back(getNumber(*current, *generator));
      if (!current->GetUp()) break;
      addStep(UP);
      current = current->GetUp();
    }
    addStep(generator->GetCache() == current ? OUT_OF_CACHE : OUT_OF_OTHER_TREE);
    current = generator;
  }
  std::reverse(mPath.begin(), mPath.end());
  setCacheParent(const_cast<BaseObject&>(*current), node->GetType());
}

void C4DNodeUuid::setCacheParent(BaseObject& outermost, int type) {
  void const* marker = nullptr;
  Int32 markerSize = 0;
  outermost.GetMarker().GetBytes(marker, markerSize);
  HashBuilder hash;
  mMarkerHash = hash.addBytes(marker, markerSize).value;
  hash.add(mPathCode);
  for (int element : mPath) hash.addBytes(&element, 4);
  mHash = hash.addBytes(&type, 4).value;
}

bool C4DNodeUuid::operator==(C4DNodeUuid const& other) const {
  return mHash == other.mHash && mMarkerHash == other.mMarkerHash && mPathCode == other.mPathCode &&
         mPath == other.mPath;
}

}
