#pragma once

#include <vector>

#include "cinema/DescID.h"
#include "cinema/GeData.h"

// behind DescriptionCustomGui, the attribute manager and preferences pages
class AttributePanel {
 public:
  struct Row {
    DescID id, group;
    String name;
    Int32 guiId;
    Bool hidden, enabled, mixed;
    GeData value;
    iCustomGui* gui;
  };
  void SetObjects(const AtomArray& nodes);
  const std::vector<Row>& GetRows();  // rebuilt when asked after a change
  const Row* Find(const DescID& id);
  Bool Edit(const DescID& id, const GeData& value);  // as the user; false when hidden, disabled or unknown
  Bool Press(Int32 button);
  void Maximise(const DescID& id, Bool on);
};
AttributePanel* GetAttributeManager();
void ActiveObjectManager_SetMode(Int32 mode, Bool open);  // 1 objects, 2 tags, 3 materials, 4 shaders
void ActiveObjectManager_SetObject(Int32 mode, BaseList2D* node, Int32 flags, const DescID& page);
void ActiveObjectManager_SetObjects(Int32 mode, const AtomArray& nodes, Int32 flags = 0);
Int32 GetActiveManagerMode();
