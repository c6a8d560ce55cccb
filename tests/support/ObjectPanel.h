#pragma once

#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/GeResource.h"
#include "cinema/NodeRegistry.h"
#include "support/RunningHost.h"

// An object of a type that the test has made, and its panel in the attribute manager. `Running` is the fixture of the
// host, with the plug-in or without.
template<class Running> class ObjectPanel : public Running {
 protected:
  // `resources` holds the description of the type.
  void makeObject(NodeTypeInfo const& type, char const* resources) {
    ASSERT_TRUE(AddResourceFolder(resources));
    RegisterNodeType(type);
    document = BaseDocument::Alloc();
    InsertDocument(document);
    SetActiveDocument(document);
    node = add(type.type);
  }
  void showPanel() {
    constexpr Int32 OBJECTS = 1;
    document->SetSelection(node, 0);
    ActiveObjectManager_SetMode(OBJECTS, true);
    EventAdd();
    this->host->Pump();
    panel = GetAttributeManager();
  }
  BaseObject* add(Int32 type, char const* name = "") {
    BaseObject* const object = BaseObject::Alloc(type);
    object->SetName(name);
    document->InsertObject(object, nullptr, nullptr);
    return object;
  }
  GeData get(Int32 id) const {
    GeData value;
    node->GetParameter(id, value);
    return value;
  }

  BaseDocument* document = nullptr;
  BaseObject* node = nullptr;
  AttributePanel* panel = nullptr;
};
