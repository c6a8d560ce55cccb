#pragma once

class QWidget;

// The active document as a tree: objects with their tags, then its render settings. `refresh` reads it again.
struct DocumentTree {
  QWidget* widget;
  void (*refresh)(QWidget& widget);
};
DocumentTree MakeDocumentTree();
