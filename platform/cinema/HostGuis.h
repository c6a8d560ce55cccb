#pragma once

#include "cinema/BaseContainer.h"

// What a dialog gets to hold of a gadget that it made by GUI id. Belongs to the gadget.
class BaseCustomGui {
 public:
  explicit BaseCustomGui(Gadget& gadget);
  BaseCustomGui(BaseCustomGui const&) = delete;
  virtual ~BaseCustomGui();
  Int32 GetGuiId() const;
  GeData GetValue() const;
  void SetValue(GeData const& value);

 protected:
  Gadget& mGadget;
};

// 1000469
class DescriptionCustomGui : public BaseCustomGui {
 public:
  using BaseCustomGui::BaseCustomGui;
  void SetObject(BaseList2D* node);
  void SetObjectList(AtomArray const& nodes);  // null or empty: no rows
  AttributePanel& GetPanel();
};

using ButtonPopup = void (*)(void* user);
// 1000479
class BitmapButtonGui : public BaseCustomGui {
 public:
  using BaseCustomGui::BaseCustomGui;
  void SetImage(BaseBitmap const* bmp, Bool second = false);  // copies; null: no image
  void SetImage(NodeIcon const& icon, Bool second = false);
  void SetImage(Int32 iconId, Bool second = false);
  void SetToggle(Bool on);
  void SetPopup(ButtonPopup open, void* user);
};
// 200000114
class HtmlViewerGui : public BaseCustomGui {
 public:
  using BaseCustomGui::BaseCustomGui;
  void SetUrl(String const& url, Int32 flags);
  String GetUrl() const;        // flags 1; nothing is fetched
  void DoAction(Int32 action);  // 0 back, 1 forward, 4 load
};
// 1009180
class HyperLinkGui : public BaseCustomGui {
 public:
  using BaseCustomGui::BaseCustomGui;
  void SetLink(String const& url, String const& text = {});  // a click goes through GeOpenHTML
};
