#pragma once

#include "cinema/Description.h"
#include "gui/NubrixGUIPlugin.h"
#include "utils/ContainerWrapper.h"

// A render setting as an ordinary field, with the node that overrides it for the render as a button beside it: a click
// selects that node.
class LinkedFieldGui : public iCustomGui {
 public:
  // Gets a container with the id of the parameter and, under 1, a link to the node that owns it; null: not overridden.
  using Resolver = BaseList2D* (*)(ContainerWrapper);
  // Prepares the parameters of the description that are shown so.
  static void initializeLinkedFields(BaseList2D*, Description&, Resolver);

  LinkedFieldGui(BaseContainer const& settings, CustomGuiPlugin*);
  Bool CreateLayout() override;
  Bool InitValues() override;
  Bool CoreMessage(Int32 id, BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override { return {mValue, false}; }
  void LayoutModeChanged() override;

 private:
  static void initializeUiContainer(BaseContainer*, IdLevel, BaseList2D*, Resolver);
  void createFieldLayout();
  void updateUi();
  void selectOverridingNode();
  void use(GeData const& value);  // by the user

  BaseContainer mSettings;  // of the parameter
  Int32 const mKind;        // of field: DataType::Colour, Real or Integer
  GeData mValue;
  BaseLink mOverriding;  // the last one found
};

class LinkedFieldGuiData : public NubrixGUIPlugin<LinkedFieldGuiData, LinkedFieldGui, 1037880> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixLinkedFieldGui", 0, 1000); }
  char const* GetResourceSym() override { return "NUBRIXLINKEDFIELD"; }
  Int32 GetResourceDataType(Int32 const*& types) override;
};
// The same with a second layout.
class LinkedLayoutFieldGuiData : public NubrixGUIPlugin<LinkedLayoutFieldGuiData, LinkedFieldGui, 1037883> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixLinkedLayoutFieldGui", 1, 1000); }
  char const* GetResourceSym() override { return "NUBRIXLINKEDLAYOUTFIELD"; }
  Int32 GetResourceDataType(Int32 const*& types) override;
};
