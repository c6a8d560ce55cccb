// Undo and redo, the user's edits, and what the host does after an event.
#include <algorithm>

#include "cinema/BaseObject.h"
#include "cinema/MainLoop.h"
#include "cinema/MessageData.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/AssetNames.h"
#include "cinema/src/DocumentEvents.h"
#include "cinema/src/UndoHistory.h"
#include "cinema/src/render/ViewRender.h"

namespace {
constexpr Int32 undoRecordedEvent = 102;

// These two kinds concern the node alone, without what lies below it. Record keeps the first such
// state per node within a group.
Bool IsOwnState(Int32 type) { return type == UNDOTYPE::CHANGE_SMALL || type == UNDOTYPE::Data; }

// The node and all copied below it, in an order that is the same in the copy.
template<class F> void VisitCopied(BaseList2D* root, Int32 type, F const& visit) {
  // The position in this order is what connects a copied node with its original: MakeStep lists
  // identities by it and the restoring hands them out by it. Any change here must therefore suit
  // both walks.
  if (IsOwnState(type)) return visit(*root);
  auto const visitCopied = [&](BaseList2D& node) {
    if (!NodeCore::IsTransient(node)) visit(node);
    return true;
  };
  if (type != UNDOTYPE::Node) {
    NodeCore::Walk(root, visitCopied);
    return;
  }
  // For this kind the children are not copied, so the node and its branches are visited but not
  // what lies under it.
  visit(*root);
  BranchEntry branches[32];
  Int32 const count = root->GetBranchInfo(branches, 32, 2);
  for (Int32 i = 0; i < count; ++i) NodeCore::Walk(branches[i].head, visitCopied);
}
}

// Calls may be nested; only the outermost one starts a new group. The group itself is created by
// the first Record, so a StartUndo without edits leaves no empty step behind.
Bool UndoHistory::Open() {
  if (!mEnabled) return false;
  if (mDepth++ == 0) mGroupOpen = false;
  return true;
}

// False for a call without a matching Open.
Bool UndoHistory::Close() {
  if (!mEnabled || mDepth == 0) return false;
  if (--mDepth == 0) mGroupOpen = false;
  return true;
}

// Switching in either direction forgets open levels, so an EndUndo that belongs to an earlier
// StartUndo then returns false. The recorded history stays.
void UndoHistory::Enable(Bool on) {
  mEnabled = on;
  mDepth = 0;
  mGroupOpen = false;
}

// Must be called before an edit, since it copies the present state; a new node is recorded after
// its insertion. Watchers are told even while undo is switched off.
Bool UndoHistory::Record(Int32 type, BaseList2D& node) {
  NodeCore::NotifyWatchers(node, undoRecordedEvent, type);
  if (!mEnabled) return false;
  // A drag edits the same node a hundred times: its first state is what undo brings back.
  if (!mGroupOpen) mOwnStates.clear();
  // The key is an address, which a new node may have taken over from a freed one. So the identity
  // stored in the step is checked as well before the call is taken for a repetition.
  auto const known = mOwnStates.find({&node, type});
  if (known != mOwnStates.end() && mDone.back()[known->second].nodes.front().GetNode() == &node) return true;
  // Made before the history is touched: if the copy fails, the steps that can be redone are still
  // there.
  Step step = MakeStep(type, node);
  if (step.nodes.empty()) return false;
  step.folder = mDocument.GetDocumentPath();

  // A new edit ends the line of undone steps; they would no longer fit the document.
  mUndone.clear();
  if (!mGroupOpen) mDone.emplace_back();
  // Outside StartUndo and EndUndo the depth is 0, so the next Record begins a group of its own.
  mGroupOpen = mDepth > 0;
  // The size before push_back is the index of the new step: with two steps present it is 2.
  if (IsOwnState(type)) mOwnStates[{&node, type}] = mDone.back().size();
  mDone.back().push_back(std::move(step));
  if (mDone.size() > maximumGroups) mDone.pop_front();
  return true;
}

// A step without nodes is the sign of failure, for an unknown type or a copy that could not be
// made. Callers test for it.
UndoHistory::Step UndoHistory::MakeStep(Int32 type, BaseList2D& node) {
  Step step;
  step.type = type;
  step.bits = node.GetBits();
  switch (type) {
    case UNDOTYPE::CHANGE_SMALL:
    case UNDOTYPE::Data: {
      AliasTrans links;
      step.copy.reset(NodeCore::CopyNode(node, COPYFLAGS::NoChildren, links, false));
      if (!step.copy) return {};
      break;
    }
    case UNDOTYPE::Node:
    case UNDOTYPE::Tree:
    case UNDOTYPE::DELETEOBJ:
      // Only the kind Node leaves the children out; the other two take the whole tree.
      step.copy.reset(node.GetClone(type == UNDOTYPE::Node ? COPYFLAGS::NoChildren : COPYFLAGS::None));
      if (!step.copy) return {};
      step.place = FindPlace(node);
      break;
    case UNDOTYPE::HIERARCHY_PSR:
      step.place = FindPlace(node);
      // Nodes that are not objects have no pose, so just their place is kept.
      if (auto const* const object = dynamic_cast<BaseObject const*>(&node))
        step.pose = {object->GetRelPos(), object->GetRelRot(), object->GetRelScale(), object->GetMl(),
                     GetAnimation(*object)};
      break;
    case UNDOTYPE::NEWOBJ:
    case UNDOTYPE::Bits:
      break;
    default:
      return {};
  }
  // Identities of the originals, in the order of VisitCopied, with the node itself in front. They
  // let a copy take the place of nodes that are gone by then.
  if (step.copy)
    VisitCopied(&node, type, [&](BaseList2D& each) { step.nodes.push_back(NodeCore::GetIdentity(each)); });
  else
    step.nodes.push_back(NodeCore::GetIdentity(node));
  return step;
}

// Notes the neighbours by identity instead of by pointer, as they may be freed and replaced before
// the step is used. The owner and the id of its list are for a node that has neither predecessor
// nor parent.
UndoHistory::Place UndoHistory::FindPlace(BaseList2D& node) const {
  Place place;
  if (auto* pred = static_cast<BaseList2D*>(static_cast<GeListNode&>(node).GetPred())) {
    place.pred = NodeCore::GetIdentity(*pred);
    place.hasPred = true;
  }
  if (auto* up = static_cast<BaseList2D*>(static_cast<GeListNode&>(node).GetUp())) {
    place.up = NodeCore::GetIdentity(*up);
    place.hasUp = true;
  }
  GeListHead* list = node.GetListHead();
  auto* owner = static_cast<BaseList2D*>(node.GetMain());
  if (!list || !owner) return place;
  BranchEntry branches[32];
  Int32 const count = owner->GetBranchInfo(branches, 32, 0);
  for (Int32 i = 0; i < count; ++i)
    if (branches[i].head == list) {
      place.branch = branches[i].id;
      place.owner = NodeCore::GetIdentity(*owner);
      place.hasOwner = true;
    }
  return place;
}

// Tries the predecessor, then the parent, then the front of the former list. The predecessor
// counts only if it is in a list itself, since it may have been taken out meanwhile.
void UndoHistory::PutBack(BaseList2D& node, Place const& place) {
  node.Remove();
  BaseList2D* pred = place.hasPred ? place.pred.GetNode() : nullptr;
  if (pred && pred != &node && pred->GetListHead()) return node.InsertAfter(pred);
  if (BaseList2D* up = place.hasUp ? place.up.GetNode() : nullptr) return node.InsertUnder(up);
  BaseList2D* owner = place.hasOwner ? place.owner.GetNode() : nullptr;
  if (!owner) return;
  BranchEntry branches[32];
  Int32 const count = owner->GetBranchInfo(branches, 32, 0);
  for (Int32 i = 0; i < count; ++i)
    if (branches[i].id == place.branch) return branches[i].head->InsertFirst(&node);
}

void UndoHistory::Restore(BaseObject& object, Pose const& pose) {
  object.SetRelPos(pose.position);
  object.SetRelRot(pose.rotation);
  object.SetRelScale(pose.scale);
  object.SetMl(pose.local);  // the same, but for what is sheared
  if (!pose.curves.empty()) SetAnimation(object, pose.curves);
}

// Undoes one step and returns the step that undoes this.
UndoHistory::Step UndoHistory::Restore(Step& step) {
  // Looked up by identity; null if the node no longer exists.
  BaseList2D* node = step.nodes.front().GetNode();
  switch (step.type) {
    case UNDOTYPE::NEWOBJ: {
      // The node itself moves into the history: links to it wait there. One that was recorded twice is there already.
      if (!node || !node->GetListHead()) return {};
      Step opposite;
      opposite.type = UNDOTYPE::DELETEOBJ;
      // Has to be found before Remove, which cuts the node off from its neighbours.
      opposite.place = FindPlace(*node);
      opposite.nodes.push_back(step.nodes.front());
      node->Remove();
      // From here on the history owns the node, and the opposite step gives this very node back.
      opposite.copy.reset(node);
      return opposite;
    }
    case UNDOTYPE::DELETEOBJ: {
      Step opposite;
      opposite.type = UNDOTYPE::NEWOBJ;
      opposite.nodes.push_back(step.nodes.front());
      // Three cases. If the node still exists apart from the copy, it takes over the copied state.
      // If the copy is the node itself, moved here by undoing its creation, it is simply released.
      // If the node is gone, the copy replaces it and receives the old identities, so that links
      // find it.
      if (node && node != step.copy.get()) {  // taken out, never freed
        step.copy->CopyTo(node, COPYFLAGS::None);
      } else {
        BaseList2D* returning = step.copy.release();
        if (!node) {
          std::size_t i = 0;
          VisitCopied(returning, step.type, [&](BaseList2D& each) {
            if (i < step.nodes.size()) NodeCore::SetIdentity(each, step.nodes[i++]);
          });
        }
        node = returning;
      }
      PutBack(*node, step.place);
      return opposite;
    }
    case UNDOTYPE::Bits: {
      if (!node) return {};
      Step opposite = MakeStep(step.type, *node);
      // Clears what was not set then and sets the rest. With 0110 recorded and 0011 present,
      // clearing leaves 0010 and setting gives 0110.
      node->ClearBits(~step.bits);
      node->SetBits(step.bits);
      return opposite;
    }
    case UNDOTYPE::HIERARCHY_PSR: {
      if (!node) return {};
      // The opposite must be made from the present state, before anything is moved.
      Step opposite = MakeStep(step.type, *node);
      // The place comes first, because the pose is relative to the parent.
      PutBack(*node, step.place);
      if (auto* const object = dynamic_cast<BaseObject*>(node)) Restore(*object, step.pose);
      return opposite;
    }
    default:
      // For a node that is gone the result is an empty step, which Exchange leaves out.
      return node ? RestoreState(step, *node) : Step{};
  }
}

UndoHistory::Step UndoHistory::RestoreState(Step& step, BaseList2D& node) {
  // Copies the present state before it is overwritten; this is what the opposite direction
  // restores.
  Step opposite = MakeStep(step.type, node);
  if (IsOwnState(step.type)) {
    Int32 const selected = node.GetBits() & NodeBit::Selected;  // what was selected meanwhile is selected alone
    AliasTrans links;
    NodeCore::CopyState(*step.copy, node, COPYFLAGS::NoChildren, links, false);
    links.Translate(true);
    node.ClearBits(NodeBit::Selected);
    node.SetBits(selected);
    return opposite;
  }
  // What lay below the node is replaced by copies; links to the old nodes find them under their identity.
  step.copy->CopyTo(&node, step.type == UNDOTYPE::Node ? COPYFLAGS::NoChildren : COPYFLAGS::None);
  std::size_t i = 0;
  VisitCopied(&node, step.type, [&](BaseList2D& each) {
    // Index 0 is the node itself, which keeps its identity. The others get the old one only if no
    // living node bears it, so that no two nodes share one. The index advances in any case, to
    // stay in step with the recorded list.
    if (i > 0 && i < step.nodes.size() && !step.nodes[i].GetNode()) NodeCore::SetIdentity(each, step.nodes[i]);
    ++i;
  });
  return opposite;
}

// Serves both directions: it restores the last group of one history and puts the opposite group
// into the other. Refused while a group is open, since that one is not finished yet.
Bool UndoHistory::Exchange(std::deque<Group>& from, std::deque<Group>& to) {
  if (!mEnabled || mDepth > 0 || from.empty()) return false;
  Group group = std::move(from.back());
  from.pop_back();
  Group opposite;
  Filename const folder = mDocument.GetDocumentPath();
  // Last step first. Steps 1, 2, 3 are taken back as 3, 2, 1, and their opposites are stored in
  // that order, so going through them backwards the next time gives 1, 2, 3 again.
  for (auto step = group.rbegin(); step != group.rend(); ++step) {
    // The document may have been saved elsewhere since.
    if (step->copy) AssetNames::Adopt(mDocument, {step->copy.get()}, step->folder);
    if (Step back = Restore(*step); !back.nodes.empty()) {
      back.folder = folder;
      opposite.push_back(std::move(back));
    }
  }
  to.push_back(std::move(opposite));
  return true;
}

Bool BaseDocument::StartUndo() { return mUndo->Open(); }
Bool BaseDocument::EndUndo() { return mUndo->Close(); }
// The pointer has lost its type and is cast without a check, so it must be that of a BaseList2D.
// The document counts as changed even if nothing gets recorded.
Bool BaseDocument::AddUndo(Int32 type, void* node, Bool) {
  if (!node) return false;
  SetChanged();
  return mUndo->Record(type, *static_cast<BaseList2D*>(node));
}
// The document is marked as changed after an undo too, even if this brings it back to the state
// that was saved.
Bool BaseDocument::Undo() {
  if (!mUndo->Undo()) return false;
  SetChanged();
  SendDocumentEventToAll(*this, DocumentEvent::Undone);
  EventAdd();
  return true;
}
Bool BaseDocument::Redo() {
  if (!mUndo->Redo()) return false;
  SetChanged();
  SendDocumentEventToAll(*this, DocumentEvent::Redone);
  EventAdd();
  return true;
}
void BaseDocument::EnableUndo(Bool on) { mUndo->Enable(on); }
Bool BaseDocument::IsInEdit() const { return mUndo->IsOpen(); }

// The user's edits
Bool BaseDocument::UserSetParameter(BaseList2D* node, DescID const& id, GeData const& value) {
  if (!node) return false;
  constexpr Int32 enabledSwitch = 906;
  // Decides when the check is sent: for a link after the new value is set, for other values
  // before.
  Bool const isLink = value.GetType() == DataType::Link;
  DescriptionCheck check{this, id};
  StartUndo();
  // Before SetParameter, so that the former value is what gets recorded. Inside a group that the
  // caller has opened, repeated edits of the node share the first state.
  AddUndo(UNDOTYPE::CHANGE_SMALL, node);
  if (!isLink) node->Message(NodeMessage::CheckUpdate, &check);
  GeData former;
  // The former value has to be read now, as SetParameter overwrites it.
  Bool const isSameFile = value.GetType() == DataType::Filename && node->GetParameter(id, former) && former == value;
  Bool const done = node->SetParameter(id, value, DESCFLAGS_SET::UserInteraction);
  // Who enters the name of a file again wants to see what it holds now. One step alone counts as no edit.
  for (Int32 step = 0; step < 2 && isSameFile; ++step) node->SetDirty(Dirty::Data);
  // After the value is set, since it works on the node's new state at the present time.
  KeepAsKeys(*node, id[0].id, GetTime());
  if (isLink) node->Message(NodeMessage::CheckUpdate, &check);
  if (id[0].id == enabledSwitch && node->GetKind() == NodeType::Object) node->Message(NodeMessage::EnabledEdited);
  node->Message(NodeMessage::CheckValues);
  node->Message(NodeMessage::Changed);
  EndUndo();
  EventAdd();
  return done;
}

Bool BaseDocument::UserPressButton(BaseList2D* node, Int32 id) {
  if (!node) return false;
  DescriptionCommand command{id};
  ButtonPress press{this, 0, id};
  // The result is that of the command alone. The three messages that follow are sent whatever it
  // was. No undo group is opened here.
  Bool const done = node->Message(NodeMessage::Command, &command);
  for (Int32 message : {NodeMessage::ButtonDone, NodeMessage::ButtonReleased, NodeMessage::ButtonEnd})
    node->Message(message, &press);
  EventAdd();
  return done;
}

// Events
void EventAdd(Int32) { RequestDocumentUpdate(); }

// Evaluates without a thread, so no break can stop it. The interaction holds for these passes only
// and is put back afterwards, and the messages follow whether or not the passes succeeded.
void UpdateDocument(BaseDocument* document, EXECUTIONFLAGS interaction) {
  if (!document) return;
  EXECUTIONFLAGS const former = document->GetInteraction();
  document->SetInteraction(interaction);
  document->ExecutePasses(nullptr, true, true, true, {});
  document->SetInteraction(former);
  ViewRender::Get().Forget(*document);
  GeUpdateUI();
  // While an interaction is going on this one message is sent; the other two are left for the
  // update without one.
  if (interaction != EXECUTIONFLAGS{}) return SendCoreMessage(FourCC("edmv"));
  SendCoreMessage(FourCC("drcl"));
  SendCoreMessage(604);
}
