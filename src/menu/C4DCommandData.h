#pragma once

#include "cinema/CommandData.h"

// The base of all commands. R21 and later hosts hand a command the dialog that called it; the R20 host does not, and
// its commands get null there. So this folder is compiled twice, and no header outside it names the class.
#if CINEMA_API >= 21000
using C4DCommandData = CommandData;
#else
class C4DCommandData : public CommandData {
 public:
  // called by the host
  Bool Execute(BaseDocument* doc) override { return Execute(doc, nullptr); }
  Bool ExecuteSubID(BaseDocument* doc, Int32 subid) override { return ExecuteSubID(doc, subid, nullptr); }
  Bool ExecuteOptionID(BaseDocument* doc, Int32 plugid, Int32 subid) override {
    return ExecuteOptionID(doc, plugid, subid, nullptr);
  }
  Int32 GetState(BaseDocument* doc) override { return GetState(doc, nullptr); }
  Bool GetSubContainer(BaseDocument* doc, BaseContainer& submenu) override {
    return GetSubContainer(doc, submenu, nullptr);
  }

  // overridden by the commands; what they leave out is the host's
  virtual Bool Execute(BaseDocument* doc, GeDialog*) { return CommandData::Execute(doc); }
  virtual Bool ExecuteSubID(BaseDocument* doc, Int32 subid, GeDialog*) { return CommandData::ExecuteSubID(doc, subid); }
  virtual Bool ExecuteOptionID(BaseDocument* doc, Int32 plugid, Int32 subid, GeDialog*) {
    return CommandData::ExecuteOptionID(doc, plugid, subid);
  }
  virtual Int32 GetState(BaseDocument* doc, GeDialog*) { return CommandData::GetState(doc); }
  virtual Bool GetSubContainer(BaseDocument* doc, BaseContainer& submenu, GeDialog*) {
    return CommandData::GetSubContainer(doc, submenu);
  }
};
#endif
