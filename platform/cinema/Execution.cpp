/*
 * Appends an entry for each call whose node isn't null, linked afterwards.
 */
#include "cinema/Execution.h"

#include "cinema/C4DAtom.h"

void PriorityList::Add(GeListNode* node, Int32 priority, EXECUTIONFLAGS flags) {
  if (!node) return;
  entries.push_back({{}, priority, flags});
  entries.back().node.SetLink(node);
}
