#pragma once

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "cinema/Animation.h"
#include "cinema/BaseList2D.h"
#include "cinema/BaseTime.h"
#include "cinema/NodeRegistry.h"

// What the platform's own sources need of nodes beside their public side.
struct NodeCore {
  enum Counter {
    Matrix,
    Data,
    Cache,
    Children,
    Description,  // of the node itself: Dirty
    Animation,
    ObjectMatrix,
    ObjectTree,
    Shaders,  // of the node and everything below: HDirty
  };
  struct CounterBit {
    Int32 bit;
    Counter counter;
  };
  static constexpr CounterBit kOwnCounters[] = {{Dirty::Matrix, Matrix},
                                                {Dirty::Data, Data},
                                                {Dirty::Cache, Cache},
                                                {Dirty::Children, Children},
                                                {Dirty::Description, Description}};
  static constexpr CounterBit kTreeCounters[] = {{HDirty::Animation, Animation},
                                                 {HDirty::ObjectMatrix, ObjectMatrix},
                                                 {HDirty::ObjectTree, ObjectTree},
                                                 {HDirty::Shaders, Shaders}};

  // --- making and freeing ---
  struct Freeing {
    void operator()(BaseList2D* node) const { BaseList2D::FreeNode(node); }
  };
  using Owned = std::unique_ptr<BaseList2D, Freeing>;  // until it is ready for its place
  static BaseList2D* Make(NodeTypeInfo const&);        // with defaults, after Init; null when something failed
  // null when the type belongs to another family
  template<class Node> static Node* AllocAs(Int32 type, Int32 family) {
    BaseList2D* node = BaseList2D::Alloc(type);
    if (node && node->IsInstanceOf(family)) return static_cast<Node*>(node);
    BaseList2D::Free(node);
    return nullptr;
  }
  static NodeTypeInfo const* GetTypeInfo(C4DAtom const& atom) { return atom.mInfo; }  // null for list heads
  static std::vector<Int32> TypesOf(Int32 base);                                      // in order of registration
  static void UnregisterNodeType(Int32 type);  // when its module ends; living nodes keep their record

  // --- tree ---
  static BaseDocument* DocumentByPosition(GeListNode const*);  // GetDocument without asking the node data
  static Int32 HostBranches(GeListNode const*, BranchEntry* out, Int32 max, Int32 flags);
  // Joins a node that is in no list, behind `pred` or as the first; nobody is told.
  static void Join(GeListNode& node, GeListNode* up, GeListNode* holder, GeListNode* pred);
  static void PlaceChanged(GeListNode const& node);  // inserted, or about to be removed: raises counters
  static GeListNode* Above(GeListNode const*);       // parent, or owner of the list; null at the top
  static Bool IsHead(C4DAtom const* atom) { return atom && !atom->AsNode(); }
  static BaseList2D* AsNode(C4DAtom const* atom) { return atom ? atom->AsNode() : nullptr; }  // null for list heads
  // The node and everything below it, branches included; false from the visitor ends the walk. With `parts` it goes
  // below a node only where they lie.
  static Bool Walk(GeListNode* root, std::function<Bool(BaseList2D&)> const& visit, Int32 parts = 0);

  // --- evaluation ---
  // What a node may have to do with it. Nodes remember which parts lie below them, so that an evaluation leaves out all
  // others, and views those that draw nothing. They never forget one: where it was removed one looks in vain.
  enum Part { HasCurves = 1, HasExpression = 2, HasCache = 4, HasDrawing = 8 };
  static Bool LieBelow(BaseList2D const& node, Int32 parts);  // any of them
  static Bool DrawsItself(BaseObject const&);                 // it is a plug-in's; the host's own have no Draw
  static void TellParts(BaseList2D const&);  // to the nodes above: the node's own parts and those below it

  // --- counters ---
  static void Raise(BaseList2D& node, Counter counter) {
    node.mCounters[counter].fetch_add(1, std::memory_order_relaxed);
  }
  static void FetchCounters(BaseList2D const* node) {  // soon to be read: memory is slower than a walk over many nodes
    if (node) __builtin_prefetch(&node->mCounters);
  }
  static void RaiseUpwards(GeListNode* from, Counter counter);
  static void RaiseData(BaseList2D& node);  // its data changed: also told to the object of a tag, the owner of a shader
  static void RaiseShaders(BaseList2D& node);  // a shader below it, or the node itself as one, changed

  // --- links and identity ---
  // What links hold on to. It outlives the node; undo gives it to the copy that takes the node's place.
  class Identity {
   public:
    Identity() = default;
    BaseList2D* GetNode() const { return mLink.ForceGetLink(); }  // null while the node is deleted
    GeMarker const& GetMarker() const { return mMarker; }

   private:
    friend struct NodeCore;
    BaseLink mLink;
    GeMarker mMarker;
  };
  static Identity GetIdentity(BaseList2D const&);
  static void SetIdentity(BaseList2D&, Identity const&);  // marker, and all links that reached the deleted node
  static void SetMarker(BaseList2D&, GeMarker const&);    // marker only
  static Identity AwaitNode(GeMarker const&);             // of a node that SetIdentity gives it later
  static GeMarker NewMarker();
  static LinkGoal* HoldGoal(BaseList2D const&);  // made when missing; one use for the caller
  static void FreeGoal(BaseList2D&);             // the node is going: links to it become empty
  static void RecordCopy(BaseList2D const& source, BaseList2D const& copy, AliasTrans&);
  // Ends the copying of a document. Links that lead out of the copy still tell which node they mean (SameTarget), but
  // lead nowhere, also when undo brings the node back: the copy is read while the user edits the original.
  static void TranslateInside(AliasTrans&);

  // While a document is read, links resolve among the nodes in the map; one scope per thread at a time. Lists that node
  // data read by themselves come later or go again: links to their nodes go by the identity.
  struct MarkerHash {
    std::size_t operator()(GeMarker const& marker) const { return std::size_t(marker.mValue[0] ^ marker.mValue[1]); }
  };
  using MarkerMap = std::unordered_map<GeMarker, BaseList2D*, MarkerHash>;
  class LinkScope {
   public:
    explicit LinkScope(MarkerMap const& nodes);
    ~LinkScope();
    LinkScope(LinkScope const&) = delete;
    static LinkScope* Get();  // null outside
    void SetLink(BaseLink&, GeMarker const&);
    void AddOwnNode(BaseList2D&);  // of node data

   private:
    Identity const& GetAwaited(GeMarker const&);

    MarkerMap const& mNodes;
    std::unordered_map<GeMarker, Identity, MarkerHash> mAwaited;
    LinkScope* const mFormer;
  };

  // --- copies; false and null: out of memory, or a node refused to start ---
  // Without children; without `branches` also without what lies in lists of the node (undo of a parameter).
  static BaseList2D* CopyNode(BaseList2D const& source, COPYFLAGS, AliasTrans&, Bool branches = true);
  static Bool CopyState(BaseList2D const& source, BaseList2D& dest, COPYFLAGS, AliasTrans&, Bool branches = true);
  static Bool CopyList(GeListHead const& source, GeListHead& dest, COPYFLAGS flags, AliasTrans& links) {
    return CopyChildren(source, dest, flags, links);
  }
  static Bool CopyChildren(GeListNode const& source, GeListNode& dest, COPYFLAGS, AliasTrans&);  // replaces them
  static Bool IsTransient(GeListNode const&);                                                    // left out by copies

  // --- events and animation ---
  static void NotifyWatchers(BaseList2D& node, Int32 event, Int32 value);  // message 1024639, at once
  using Key = AnimationKey;
  using Curve = AnimationCurve;
  static std::vector<Curve> const& GetCurves(BaseList2D const&);
  static void SetCurves(BaseList2D&, std::vector<Curve>);
  static void EvaluateCurves(BaseList2D&, BaseTime const&);                       // writes through SetParameter
  static BaseList2D* GetLayer(BaseList2D const&, BaseDocument const* = nullptr);  // null without one there
  static BaseList2D::Extras& MakeExtras(BaseList2D&);
};
