#pragma once

#include "cinema/BaseContainer.h"

class QWidget;
class TextureTag;

// What the mouse carries. Types: 201 AtomArray, 202 Filename, 203 Vector (a colour); others are the plug-in's.
struct DragContent {
  Int32 type = 0;
  void* object = nullptr;
};

// A widget that takes what is dropped: derive it from this beside QWidget. It is found below the pointer, or around
// what lies there. Places are pixels in the widget.
class DropTarget {
 public:
  virtual Int32 Hover(DragContent const& content, int x,
                      int y) = 0;  // the cursor that says what would happen; 0: nothing
  virtual Bool Take(DragContent const& content, int x, int y) = 0;  // false: refused after all
  virtual void Lose(DragContent const&) {}                          // the pointer went on

 protected:
  ~DropTarget() = default;
};

// Follows the mouse until the button is released, or does what the script has planned. False: dropped nowhere.
Bool RunDrag(DragContent const& content);
Bool IsDragging();  // a person holds something

// Over the widget and into what takes drops there, as the mouse would.
Bool DropOnWidget(QWidget* widget, int x, int y, DragContent const& content);

// What user areas hear of a drag; entry 5: dropped, 7: lost.
constexpr Int32 DragMessage = 10003;
BaseContainer MakeDragMessage(DragContent const& content, int x, int y);
void ReadDragPlace(BaseContainer const& message, Int32& x, Int32& y);  // in the area

// Behind the object's other materials, so that it is the one to be seen. Null: no memory.
TextureTag* PutMaterial(BaseObject& object, BaseMaterial* material);

// What the host's own managers do with a material: a texture tag on an object, or a copy in the document's list.
Bool DropOnObject(DragContent const& content, BaseObject& object);
Bool DropOnMaterials(DragContent const& content);
