#pragma once

#include <vector>

#include "Dice.h"
#include "cinema/BaseList2D.h"
#include "cinema/Description.h"

// Gives nodes random parameters as their descriptions offer them: within bounds, from menus, with links to nodes that
// the parameter accepts. So every type of node is covered as soon as it is registered.
class Parameters {
 public:
  // Links lead to the nodes of the list; shaders that a parameter gets join it.
  Parameters(Dice& dice, std::vector<BaseList2D*>& nodes, std::vector<Filename> const& files);
  void change(BaseList2D& node);
  // A value for one parameter; none when it takes none, as buttons.
  GeData deal(BaseList2D& node, DescID const& id, BaseContainer const& entry);

 private:
  GeData deal(Int32 type, BaseContainer const& entry);
  GeData dealNumber(BaseContainer const& entry, bool isInteger);
  GeData dealList(Int32 type);
  BaseList2D* dealTarget(BaseList2D& node, BaseContainer const& entry);
  BaseList2D* makeShader(BaseList2D& owner);
  void disturb(BaseContainer& values, Int32 depth);

  Dice& mDice;
  std::vector<BaseList2D*>& mNodes;
  std::vector<Filename> const& mFiles;
  Float const mPart;  // of the parameters that are changed
};
