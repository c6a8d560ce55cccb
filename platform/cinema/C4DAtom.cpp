/*
 * Implements the type tests, messages, parameter access and dirty counters that nodes share. Most
 * methods first ask AsNode; for a list head, where it gives null, they answer false or zero. A
 * parameter goes to the node data first, then to the node's class, and last to the name or the
 * container. A write raises the data counter if something changed and then sends PostSet through
 * Message. Dirty values are sums of counters, so they mean something only when compared with an
 * earlier reading of the same mask.
 */
#include "cinema/C4DAtom.h"

#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "cinema/Memory.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace {

constexpr Int32 kName = 900;         // parameter of every node
constexpr Int32 kComponents = 1000;  // second levels: x, y, z of a vector
enum Route { Below = 3, MaterialUsers = 4 };

Bool IsComponent(DescID const& id) {
  return id.GetDepth() == 2 && id[1].id >= kComponents && id[1].id <= kComponents + 2;
}

// The id must have passed IsComponent, since the index is not checked: 1002 - 1000 gives 2, which
// is z. Writing through the reference changes the caller's vector, not the node.
Float& ComponentOf(Vector& vector, DescID const& id) {
  Float* const components[] = {&vector.x, &vector.y, &vector.z};
  return *components[id[1].id - kComponents];
}

}  // namespace

C4DAtom::C4DAtom() = default;
C4DAtom::~C4DAtom() = default;
void* C4DAtom::operator new(std::size_t size) noexcept { return HostAlloc(Int64(size)); }
void C4DAtom::operator delete(void* atom) { HostFree(atom); }
BaseList2D* C4DAtom::AsNode() const { return nullptr; }

Int32 C4DAtom::GetType() const { return mInfo ? mInfo->type : AsNode() ? NodeType::ListNode : 0; }

Int32 C4DAtom::GetKind() const { return mInfo && mInfo->base ? mInfo->base : NodeType::ListNode; }

Bool C4DAtom::IsInstanceOf(Int32 type) const {
  BaseList2D const* const node = AsNode();
  if (!node) return false;
  if (type == GetType() || type == GetKind() || type == NodeType::ListNode) return true;
  return mData && mData->IsInstanceOf(node, type);
}

Bool C4DAtom::Message(Int32 type, void* data) {
  BaseList2D* const node = AsNode();
  if (!node) return false;
  Bool const accepted = node->ClassMessage(type, data);
  // Called on its own line so that the node data gets the message even when the class has refused
  // it; the result is true only if both agree.
  Bool const answer = !mData || mData->Message(node, type, data);
  if (type != NodeMessage::Event) NodeCore::NotifyWatchers(*node, 103, type);
  return accepted && answer;
}

Bool C4DAtom::SendMultiMessage(Int32 route, Int32 type, void* data) {
  BaseList2D* const node = AsNode();
  if (!node) return false;
  if (route == Below) {
    // The comma drops each node's answer, so a refusal below does not show in the result.
    NodeCore::Walk(node, [=](BaseList2D& each) { return each.Message(type, data), true; });
    return true;
  }
  BaseDocument* const document = node->GetDocument();
  if (route != MaterialUsers || !document) return false;
  NodeCore::Walk(document, [=](BaseList2D& each) {
    Int32 const kind = each.GetKind();
    if (&each != document && kind != NodeType::Material && kind != NodeType::Shader) each.Message(type, data);
    return true;
  });
  return true;
}

Bool C4DAtom::GetDescription(Description* description, DESCFLAGS_DESC flags) {
  if (!description || !AsNode()) return false;
  // Without node data the description registered under the node's type is loaded.
  return mData ? mData->GetDDescription(AsNode(), description, flags) : description->LoadDescription(GetType());
}

Bool C4DAtom::GetParameter(DescID const& id, GeData& value, DESCFLAGS_GET flags) {
  value = {};
  BaseList2D* const node = AsNode();
  if (!node || id.GetDepth() == 0) return false;

  // the node data, then the node's class
  if (mData) {
    // Only the Got flag tells that the node data has answered; whatever it left in value without
    // that flag is cleared again.
    mData->GetDParameter(node, id, value, flags);
    if (Has(flags, DESCFLAGS_GET::Got)) return true;
    value = {};
  }
  if (node->GetClassParameter(id, value)) return true;
  if (IsComponent(id)) {
    GeData whole;
    // The whole vector is read with the first level alone. That id has depth 1, so this branch is
    // not entered a second time.
    if (!GetParameter(id[0], whole) || whole.GetType() != DataType::Vector) return false;
    Vector vector = whole.GetVector();
    value = ComponentOf(vector, id);
    return true;
  }
  if (id.GetDepth() > 1) return false;
  if (id[0].id == kName) {
    value = node->GetName();
    return true;
  }

  // the container
  value = node->mContainer.GetData(id[0].id);
  return value.GetType() != DataType::None;
}

Bool C4DAtom::SetParameter(DescID const& id, GeData const& value, DESCFLAGS_SET flags) {
  BaseList2D* const node = AsNode();
  if (!node || id.GetDepth() == 0) return false;

  Bool changed = false;
  if (mData) mData->SetDParameter(node, id, value, flags);
  if (mData && Has(flags, DESCFLAGS_SET::Set)) {
    changed = true;
  } else if (!node->SetClassParameter(id, value, changed)) {
    if (IsComponent(id)) {
      GeData whole;
      // Reads the whole vector, replaces one component and writes it back, so the other two
      // survive. The inner call does the dirty counting and sends PostSet, which therefore names
      // the vector and not the component.
      GetParameter(id[0], whole);
      Vector vector = whole.GetVector();
      ComponentOf(vector, id) = value.GetFloat();
      return SetParameter(id[0], vector, flags);
    }
    if (id.GetDepth() > 1) return false;
    // Whether the store changed anything is seen from the data counter: if it stands where it
    // stood before, RaiseData is not called.
    UInt32 const before = node->GetDirty(Dirty::Data);
    if (id[0].id == kName)
      node->SetName(value.GetString());
    else
      node->mContainer.SetData(id[0].id, value);
    changed = node->GetDirty(Dirty::Data) != before;
  }
  if (changed) NodeCore::RaiseData(*node);

  // Sent even when nothing changed. The set holds a pointer to the caller's id, so a receiver must
  // not keep it beyond the message.
  DescriptionPostSet set{&id};
  node->Message(NodeMessage::PostSet, &set);
  return true;
}

Bool C4DAtom::GetEnabling(DescID const& id, GeData const& value, DESCFLAGS_ENABLE flags, BaseContainer const* entry) {
  // A node without node data has all its parameters enabled.
  return AsNode() && (!mData || mData->GetDEnabling(AsNode(), id, value, flags, entry));
}

Bool C4DAtom::TranslateDescID(DescID const& id, DescID& realId, C4DAtom*& target) {
  return mData && mData->TranslateDescID(AsNode(), id, realId, target);
}

// With counters at 3 and 5 and both bits in the mask, the result is 8. Test for a different sum,
// not a larger one, because the counters are unsigned and may wrap.
UInt32 C4DAtom::GetDirty(Int32 mask) const {
  BaseList2D const* const node = AsNode();
  UInt32 sum = 0;
  for (auto const [bit, counter] : NodeCore::kOwnCounters)
    if (node && (mask & bit)) sum += node->mCounters[counter].load(std::memory_order_relaxed);
  return sum;
}

UInt32 C4DAtom::GetHDirty(Int32 mask) const {
  BaseList2D const* const node = AsNode();
  UInt32 sum = 0;
  for (auto const [bit, counter] : NodeCore::kTreeCounters)
    if (node && (mask & bit)) sum += node->mCounters[counter].load(std::memory_order_relaxed);
  return sum;
}

void C4DAtom::SetDirty(Int32 mask) {
  BaseList2D* const node = AsNode();
  if (!node) return;
  // The data counter is left out of this loop because RaiseData deals with it below.
  for (auto const [bit, counter] : NodeCore::kOwnCounters)
    if ((mask & bit) && counter != NodeCore::Data) NodeCore::Raise(*node, counter);
  if (mask & Dirty::Data) NodeCore::RaiseData(*node);
  if (mask & Dirty::Matrix) NodeCore::RaiseUpwards(node, NodeCore::ObjectMatrix);
}
