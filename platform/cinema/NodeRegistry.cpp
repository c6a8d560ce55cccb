/*
 * Keeps the table of node types, looked up by id. Registering, finding and listing types first see
 * to it that the host's own are present, and do so before taking the lock, which is not recursive.
 * Records sit in a list that only grows, while a map names the current record of an id, so a
 * pointer handed out stays valid after its type is unregistered. Lookups share the lock; changes
 * hold it alone.
 */
#include "cinema/NodeRegistry.h"

#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

namespace {

struct NodeTypes {
  std::shared_mutex lock;
  std::vector<std::unique_ptr<NodeTypeInfo>> records;  // in order of registration; never freed, nodes point to them
  std::unordered_map<Int32, NodeTypeInfo const*> byType;
};

NodeTypes& GetNodeTypes() {
  static auto* const types = new NodeTypes;  // outlives every node that a static object still holds
  return *types;
}

}  // namespace

Bool RegisterNodeType(NodeTypeInfo const& info) {
  RegisterHostNodeTypes();
  NodeTypes& types = GetNodeTypes();
  std::lock_guard const guard(types.lock);
  if (info.type == 0 || types.byType.count(info.type)) return false;
  types.records.push_back(std::make_unique<NodeTypeInfo>(info));
  types.byType[info.type] = types.records.back().get();
  return true;
}

NodeTypeInfo const* FindNodeType(Int32 type) {
  RegisterHostNodeTypes();
  NodeTypes& types = GetNodeTypes();
  std::shared_lock const guard(types.lock);
  auto const found = types.byType.find(type);
  return found == types.byType.end() ? nullptr : found->second;
}

std::vector<Int32> NodeCore::TypesOf(Int32 base) {
  RegisterHostNodeTypes();
  NodeTypes& types = GetNodeTypes();
  std::shared_lock const guard(types.lock);
  std::vector<Int32> result;
  // A type that was unregistered and registered again has two records. Only the one the map points
  // to counts, so its id is listed once.
  for (auto const& info : types.records)
    if (info->base == base && types.byType.count(info->type) && types.byType[info->type] == info.get())
      result.push_back(info->type);
  return result;
}

void NodeCore::UnregisterNodeType(Int32 type) {
  NodeTypes& types = GetNodeTypes();
  std::lock_guard const guard(types.lock);
  types.byType.erase(type);
}

Int32 GroupOfFamily(Int32 family) {
  switch (family) {
    case NodeType::Object:
      return 802;
    case NodeType::Tag:
      return 803;
    case NodeType::Material:
      return 804;
    case NodeType::Shader:
      return 805;
    case NodeType::RenderData:
    case NodeType::VideoPost:
      return 806;
  }
  // Families without a case, such as SceneHook or Layer, end up here.
  constexpr Int32 Basic = 110050;
  return Basic;
}
