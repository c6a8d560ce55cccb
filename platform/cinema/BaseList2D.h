#pragma once

#include <array>
#include <memory>

#include "cinema/BaseContainer.h"
#include "cinema/BaseLink.h"
#include "cinema/C4DAtom.h"
#include "cinema/DescID.h"

struct LayerData {
  Vector colour;
  Bool solo = false, view = true, render = true;
};
class BaseList2D : public GeListNode {
 public:
  CINEMA_NODE(BaseList2D)
  static BaseList2D* Alloc(Int32 type);  // any registered type, made as its own class; null when unknown
  // serves every node class, in its own type
  template<class T> static void Free(T*& node) {
    FreeNode(node);
    node = nullptr;
  }
  static void FreeNode(BaseList2D*);
  String GetName() const;
  void SetName(String const&);
  String GetTypeName() const;
  String GetLabel() const;           // for messages: the name in quotes, or else what it is
  BaseContainer* GetDataInstance();  // live parameters; never null here, callers test it all the same
  BaseContainer GetData() const;
  void SetData(BaseContainer const&);
  BaseShader* GetFirstShader() const;
  void InsertShader(BaseShader*, BaseShader* pred = nullptr);  // null = becomes the first; every node has a shader list
  GeMarker const& GetMarker() const;
  LayerData const* GetLayerData(BaseDocument const*, Bool raw) const;  // null without a layer; `raw` has no effect
  void SetLayer(BaseList2D* layer);
  void GetIcon(NodeIcon*);  // picture, source rectangle
  Bool AddEventNotification(BaseList2D* receiver, Int32 event, Int32 flags, BaseContainer const* = nullptr);
  Bool RemoveEventNotification(BaseDocument const*, BaseList2D* receiver, Int32 event);
  Bool HasEventNotification(BaseDocument const*, BaseList2D* receiver, Int32 event) const;
  void TransferGoals(BaseList2D* to);  // without undo
  Bool SetKey(DescID const&, BaseTime const&, GeData const&);
  void ClearKeys();  // animation

  // For the node classes of the platform; the defaults do nothing and answer true, false, 0 or null.
  // State beside container, name, bits, layer, curves and branches: matrix, geometry, links held as members.
  virtual void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const;  // after the container
  virtual Bool WriteClassState(HyperFile&) const;                               // true
  virtual Bool ReadClassState(HyperFile&, Int32 level);                         // true
  // Computed parameters; asked after the node data, before the container. True: handled.
  virtual Bool GetClassParameter(DescID const&, GeData&) const;
  virtual Bool SetClassParameter(DescID const&, GeData const&, Bool& changed);
  virtual Int32 GetClassBranches(BranchEntry out[], Int32 max) const;  // lists that the host owns, beside the shaders
  virtual Bool ClassMessage(Int32 type, void* data);                   // before the node data gets it; true
  virtual GeListNode* GetOwner() const;  // of a node in no list: a cache root names its generator

 protected:
  BaseList2D();
  ~BaseList2D() override;

 public:
  struct Extras;  // what few nodes have: layer, watchers, curves

 private:
  friend class BaseContainer;
  friend class C4DAtom;
  friend struct NodeCore;
  BaseList2D* AsNode() const override { return const_cast<BaseList2D*>(this); }

  String mName;
  BaseContainer mContainer;
  GeMarker mMarker;
  mutable std::atomic<LinkGoal*> mGoal{nullptr};  // made with the first link
  std::array<std::atomic<UInt32>, 9> mCounters;   // order: NodeCore::Counter
  GeListHead mShaders;
  std::unique_ptr<Extras> mExtras;
};
