#pragma once

#include <functional>
#include <vector>

#include "Dice.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/Description.h"
#include "cinema/Host.h"

// What a user does at random to the active document. Each edit is one step of undo, the host learns of it, and the view
// shows it.
class Edits {
 public:
  Edits(Host& host, Dice& dice, std::vector<Filename> const& files) : mHost(host), mDice(dice), mFiles(files) {}

  void changeParameters();  // several at once, as scripts do
  void useParameters();     // one after the other, as in panels
  void shapeObject();       // by turns moved and changed
  void pressButton();
  void insertNodes();
  void insertFromFiles();
  void useFiles();
  void removeNodes();
  void moveObject();
  void copyNodes();  // to the clipboard
  void pasteNodes();
  void changeTime();
  void undo();
  void redo();

 protected:
  struct Parameter {
    DescID id;
    BaseContainer entry;  // of the description
  };
  static std::vector<Parameter> getParameters(BaseList2D&);
  BaseDocument& document() const { return *GetActiveDocument(); }
  std::vector<BaseList2D*> findNodes() const;  // that have parameters
  std::vector<BaseObject*> findObjects() const;
  virtual void finishEdit();  // the document stays quick to render
  static void limit(BaseDocument&);

  Host& mHost;
  Dice& mDice;
  std::vector<Filename> const& mFiles;
};
