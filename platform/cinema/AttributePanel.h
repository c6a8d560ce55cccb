#pragma once

#include <memory>
#include <vector>

#include "cinema/DescID.h"
#include "cinema/GeData.h"

class Panel;

// The parameters of nodes on screen: behind DescriptionCustomGui, the attribute manager and preferences pages. What is
// shown and what can be edited here is one and the same.
class AttributePanel {
 public:
  struct Row {
    DescID id, group;
    String name;  // empty: the GUI draws its own label
    Int32 guiId;
    Bool hidden, enabled, mixed;
    GeData value;
    iCustomGui* gui;  // a plug-in's, while it is on screen
  };
  explicit AttributePanel(Panel& panel);
  AttributePanel(AttributePanel const&) = delete;
  void SetObjects(AtomArray const& nodes);
  std::vector<Row> const& GetRows();  // as they are now; void after the next call
  Row const* Find(DescID const& id);
  Bool Edit(DescID const& id, GeData const& value);  // as the user; false when hidden, disabled or unknown
  Bool Press(Int32 button);
  void Maximise(DescID const& id, Bool on);

  Bool Reveal(DescID const& id);  // opens the groups around it; false: it is hidden, or there is no control for it
  // By mouse and keyboard in the control itself, once it is revealed. False: a user could not do this.
  Bool Enter(DescID const& id, GeData const& value);
  String GetText(DescID const& id);                   // what stands in the control; empty: it is not on screen
  std::vector<String> GetCutTexts(DescID const& id);  // that have no room in the line of the parameter
  Bool GetPlace(DescID const& id, Int32* x, Int32* y, Int32* w, Int32* h);  // of the control, in its window

 private:
  Panel& mPanel;
  std::vector<Row> mRows;
};
AttributePanel* GetAttributeManager();                    // null without an interface
void ActiveObjectManager_SetMode(Int32 mode, Bool open);  // 1 objects, 2 tags, 3 materials, 4 shaders
void ActiveObjectManager_SetObject(Int32 mode, BaseList2D* node, Int32 flags, DescID const& page);
void ActiveObjectManager_SetObjects(Int32 mode, AtomArray const& nodes, Int32 flags = 0);
Int32 GetActiveManagerMode();
