#pragma once

#include "cinema/PickSession.h"
#include "gui/DistanceDataType.h"
#include "gui/NubrixGUIPlugin.h"

struct PickedPointData;

// Shows a distance: typed in, or measured from the scene and following the camera. The user can pick a point or an
// object in the view.
class DistanceGui : public iCustomGui {
 public:
  DistanceGui(BaseContainer const& settings, CustomGuiPlugin*);
  ~DistanceGui() override;  // ends what it waits for

  Bool CreateLayout() override;
  Bool CoreMessage(Int32 id, BaseContainer const&) override;
  Bool Message(BaseContainer const& message, BaseContainer& result) override;
  Bool SetData(TriState<GeData> const& value) override;
  TriState<GeData> GetData() override;
  Bool SupportLayoutSwitch() override { return allowObject; }
  void LayoutModeChanged() override;

 private:
  void refreshGuiValues(bool valuesOnly);
  void showPickButton();
  void showModes();
  void use(Int32 gadget, GeData const& value);  // by the user
  void startPicking();
  void stopPicking();
  void UpdateValues();  // tells the panel
  static void pickPointSessionCallback(PickedPointData const&, void* gui);
  static void pickSessionCallBack(int flags, PickSessionDataStruct const*);

  DistanceDataType data;
  bool const fitHorizontally, showBoundingBox, allowObject, allowScene;
  DistanceDataType::MinMaxMode const minMaxMode;
  bool mIsPicking = false;
};

class DistanceGuiData : public NubrixGUIPlugin<DistanceGuiData, DistanceGui, 1033965> {
 public:
  static Bool registerPlugin() { return NubrixGUIPlugin::registerPlugin("NubrixDistanceGui", 1, 1000); }
  char const* GetResourceSym() override { return "NUBRIXFLOATEX"; }
  CustomProperty const* GetProperties() override;
  Int32 GetResourceDataType(Int32 const*& types) override;
};
