#pragma once

#include <functional>

#include "cinema/C4DAtom.h"

class NodeData : public BaseData {
 public:
  virtual Bool Init(GeListNode*);  // true
  virtual void Free(GeListNode*);
  virtual Bool Read(GeListNode*, HyperFile*, Int32 level);  // moves no bytes, true
  virtual Bool Write(GeListNode*, HyperFile*);              // moves no bytes, true
  // copies nothing, true
  virtual Bool CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS, AliasTrans*);
  virtual Bool Message(GeListNode*, Int32 type, void* data);  // true
  virtual void GetBubbleHelp(GeListNode*, String&);
  virtual BaseDocument* GetDocument(GeListNode*);  // document by position in the tree
  // fills the host's own branches, returns the count
  virtual Int32 GetBranchInfo(GeListNode*, BranchEntry info[], Int32 max, Int32 flags);
  virtual Bool IsInstanceOf(GeListNode const*, Int32 type);  // false: only the registered types count
  // loads the type's description unless Loaded is set
  virtual Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&);
  virtual Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&);  // leaves everything alone, true
  // leaves everything alone, true
  virtual Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&);
  // true
  virtual Bool GetDEnabling(GeListNode*, DescID const&, GeData const&, DESCFLAGS_ENABLE, BaseContainer const* entry);
  virtual Bool TranslateDescID(GeListNode*, DescID const&, DescID& realId, C4DAtom*& target);  // false: not redirected
  virtual Bool IsDocumentRelated(GeListNode const*);                                           // true
  GeListNode* GetNode() const { return mNode; }  // the node this data belongs to; set before Init

 private:
  friend struct NodeCore;
  GeListNode* mNode = nullptr;
};
using NodeAllocator = std::function<NodeData*()>;  // made from any function whose result derives from NodeData
// message 1001073: links the channel's former shader under the id and moves it below the node
Bool HandleInitialChannel(GeListNode*, Int32 parameterId, Int32 messageId, void* data);
