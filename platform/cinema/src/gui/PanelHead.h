#pragma once

#include "cinema/Forward.h"

class QLabel;
class QWidget;

// What a panel shows, at its top: picture or icon of the node, its name and its type.
class PanelHead {
 public:
  explicit PanelHead(QWidget& name);  // the field that edits it
  void Show(AtomArray const& nodes);

  QWidget* const widget;

 private:
  QWidget& mName;
  QLabel *mPicture, *mType;
};
