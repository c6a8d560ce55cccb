#pragma once

#include <map>
#include <vector>

#include "cinema/src/gui/Gadgets.h"

class QGridLayout;
class QVBoxLayout;

// A grid that dialogs fill row by row. Columns and rows of a weighted group share the room as their weights say, and
// the user can move the borders between them.
class Group : public Gadget {
 public:
  explicit Group(GadgetOrder const& order);
  void SetGrid(Int32 columns, Int32 rows) { mColumns = columns, mRows = rows; }  // 0: as many as needed
  void SetGap(Int32 x, Int32 y);
  void SetPadding(Int32 left, Int32 top, Int32 right, Int32 bottom);
  void SetFrame(Int32 style, Bool withTitle);
  void AddSwitch();  // a check box in the title

  void Place(Gadget const& gadget, Int32 flags, Int32 w, Int32 h);
  void Finish();  // all gadgets are there
  void Clear();   // those placed here were removed: starts anew

  Bool LoadWeights(BaseContainer const& weights);
  void ReadWeights(BaseContainer& weights) const;
  void ReportWeights();  // the user moved a border

  GeData GetValue() const override;
  Bool SetValue(GeData const& value, Bool mixed = false) override;
  Bool Press() override;
  Bool Enter(GeData const& value) override;
  String GetText() const override;

 private:
  friend class GroupWidget;
  void ShowTitle(Gadget& title);
  void FollowHidden();
  String const mText;
  QVBoxLayout* mColumn;
  QGridLayout* mGrid;
  std::unique_ptr<Gadget> mTitle, mSwitch;
  Int32 mColumns = 1, mRows = 0, mPlaced = 0, mStyle = 0;
  Int32 mUsedColumns = 0, mUsedRows = 0;
  std::map<int, int> mHiddenColumns, mHiddenRows;  // and the room they take when they are shown
  Bool mScalesX = false, mScalesY = false, mLeansLeft = true, mIsWeighted = false;
};
