#pragma once

#include <unordered_map>
#include <unordered_set>

#include "cinema/Json.h"
#include "cinema/src/NodeCore.h"

// By its identity a node keeps its random colours. Whoever opens a readable document gets the same ones, and a node
// keeps its own when others are added: saved documents hold those of their objects, the others follow from what stands
// in the file of the node itself and of those above it.
class NodeIdentities {
 public:
  static GeMarker FromId(String const& id);  // the document's name for the node
  static String ToText(GeMarker const&);
  static Bool FromText(String const&, GeMarker&);

  // First those that the file tells, then those of ids, then all others, parents before their children.
  Bool Take(BaseList2D& node, GeMarker const&);  // false: another node has it, as when somebody copied it in the file
  Bool Has(BaseList2D const& node) const { return mTaken.contains(node.GetMarker()); }
  void Derive(BaseList2D& node, JsonValue const& source);

 private:
  std::unordered_set<GeMarker, NodeCore::MarkerHash> mTaken;
  std::unordered_map<UInt64, UInt64> mAlike;  // how many nodes say the same of themselves
};
