/*
 * Base class for the data of a preferences page: Register adds the page and makes its node, and
 * InitPrefsValue serves derived classes for setting up their values.
 */
#pragma once

#include "cinema/DescID.h"
#include "cinema/NodeData.h"
#include "cinema/String.h"

class PrefsDialogObject : public NodeData {
 public:
  virtual Bool InitValues(DescID const&, Description* = nullptr);
  virtual BaseList2D* GetMappedObject(Int32 id);  // null
  // null = refused
  static BaseList2D* Register(Int32 id, NodeAllocator alloc, String const& name, String const& description,
                              Int32 parentPage, Int32 position);
  void InitPrefsValue(DescID const&, GeData const& preset, Description*, BaseContainer*);
};
