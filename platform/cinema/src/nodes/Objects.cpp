// Objects without a cache of their own: meshes, groups, surroundings.
#include "cinema/ObjectData.h"
#include "cinema/PolygonObject.h"
#include "cinema/Registration.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;

constexpr Parameter environmentParameters[] = {C(990001, 1, "Colour"), R(990002, 0, "Strength")};
constexpr Parameter stageParameters[] = {L(1101, NodeType::Object, "Sky"), L(1102, NodeType::Object, "Foreground"),
                                         L(1103, NodeType::Object, "Background"),
                                         L(1104, NodeType::Object, "Environment")};
// The choices count from 0, so the default 1 is On.
constexpr Parameter referenceParameters[] = {I(1015, 1, "Show Objects", "Off|On")};

// Moves a counter at every evaluation, as objects of particle and simulation add-ons do.
template<Int32 counter> class RestlessObject : public ObjectData {
 public:
  EXECUTIONRESULT Execute(BaseObject* object, BaseDocument*, BaseThread*, Int32, EXECUTIONFLAGS) override {
    // The counter differs after each call, so whoever compares it with an earlier reading finds
    // the object changed even if no parameter was touched.
    object->SetDirty(counter);
    return EXECUTIONRESULT::Ok;
  }
};

// 0 hides what the reference brought into the document: its children.
class ExternalReferenceData : public ObjectData {
 public:
  // Acts at the moment the parameter is set and on the direct children present then; children
  // inserted later keep their own modes until it is set again. The value itself is not stored
  // here.
  Bool SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET&) override {
    if (id[0].id != 1015) return true;
    for (auto* child = static_cast<BaseObject*>(node->GetDown()); child; child = child->GetNext()) {
      // Render and editor mode change together: 0 gives both mode 1, which hides, any other value
      // gives mode 2.
      child->SetRenderMode(value.GetBool() ? 2 : 1);
      child->SetEditorMode(value.GetBool() ? 2 : 1);
    }
    return true;
  }
};
}

void RegisterObjects() {
  // Rows differ in what makes the node: create builds a class of its own, alloc attaches node data
  // with behaviour, and a row with neither has just its type, name and parameters.
  HostNode const nodes[] = {
      {.type = Opolygon, .name = "Polygon", .create = Create<PolygonObject>},
      {.type = Onull, .name = "Null"},
      {.type = Osky, .name = "Sky"},
      {.type = NodeType::Floor, .name = "Floor"},
      {.type = NodeType::Environment, .name = "Environment", .parameters = environmentParameters},
      {.type = NodeType::Foreground, .name = "Foreground"},
      {.type = NodeType::Background, .name = "Background"},
      {.type = NodeType::Stage, .name = "Stage", .parameters = stageParameters},
      {.type = NodeType::ExternalReference,
       .name = "External Reference",
       .parameters = referenceParameters,
       .alloc = Make<ExternalReferenceData>},
  };
  // Copies each row, because the table is const and the base they share is filled in here.
  for (HostNode node : nodes) {
    node.base = NodeType::Object;
    RegisterHostNode(node);
  }
  // These types and the ones below run the same class and differ in the counter they move:
  // emitters report changed data, simulations a changed matrix.
  for (Int32 type : {1018561, 1025800, 1019351})
    RegisterHostNode({.type = type,
                      .base = NodeType::Object,
                      .name = "Emitter",
                      .info = PluginInfo::Object::Execution,
                      .alloc = Make<RestlessObject<Dirty::Data>>});
  for (Int32 type : {1018775, 1018774, 1021287})
    RegisterHostNode({.type = type,
                      .base = NodeType::Object,
                      .name = "Simulation",
                      .info = PluginInfo::Object::Execution,
                      .alloc = Make<RestlessObject<Dirty::Matrix>>});
}
