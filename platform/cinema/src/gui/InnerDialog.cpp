// Dialogs inside others: sub-dialogs, and the GUIs that plug-ins bring for their parameters.
#include <QVBoxLayout>
#include <QWidget>
#include <algorithm>

#include "cinema/CustomGui.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

class InnerDialog : public Gadget {
 public:
  explicit InnerDialog(GadgetOrder const& order) : Gadget(order, new QWidget), mAround(order.dialog) {
    (new QVBoxLayout(widget))->setContentsMargins(0, 0, 0, 0);
  }

  // Moves a dialog in here: it leaves its former place, the one shown here goes, and it is built
  // into a new, empty widget. It must already belong to a shared_ptr, as shared_from_this demands.
  Bool Put(HostDialog& dialog, std::function<void()> const& prepare = {}) {
    dialog.Leave();
    LetGo();
    mInner = dialog.shared_from_this();
    mContent = new QWidget;
    widget->layout()->addWidget(mContent);
    dialog.place = this;
    dialog.around = mAround;
    dialog.gadgetId = id;
    return dialog.Build(*mContent, prepare);
  }
  void LetGo() override {
    // Both members are emptied before anything is done with them, so a second call, even from
    // within Leave, finds nothing left to do.
    if (auto const inner = std::exchange(mInner, nullptr)) inner->Leave();
    if (QWidget* const content = std::exchange(mContent, nullptr)) {
      // deleteLater waits for the event loop, so the old content is hidden at once and does not
      // show beside its successor.
      content->hide();
      content->deleteLater();
    }
  }
  Bool Message(BaseContainer const& message, BaseContainer* answer) override {
    return mInner && mInner->Send(message, answer);
  }

  HostDialog* GetInner() const override { return mInner.get(); }

 protected:
  std::shared_ptr<HostDialog> mInner;

 private:
  HostDialog* const mAround;
  QWidget* mContent = nullptr;
};

// A plug-in's GUI, from Alloc to Free.
class PluginGui : public InnerDialog {
 public:
  // The owner of the dialog must be the plug-in's iCustomGui, since the cast does not check it.
  PluginGui(GadgetOrder const& order, CustomGuiData& data, HostDialog& made)
      : InnerDialog(order), mData(data), mGui(static_cast<iCustomGui*>(made.owner)) {
    // The first value goes in through prepare, as SetValue needs mInner, which Put sets just
    // before it builds.
    Put(made, [&] {
      if (order.value.GetType() != DataType::None) SetValue(order.value, false);
    });
    // As large as its content at least.
    widget->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Minimum);
    int const width = Look::Scaled(ToPixels(mGui->CustomGuiWidth()));
    int const height = Look::Scaled(ToPixels(mGui->CustomGuiHeight()));
    if (width > widget->minimumSizeHint().width()) widget->setMinimumWidth(width);
    if (height > widget->sizeHint().height()) widget->setMinimumHeight(height);
  }
  // Only LetGo fills mHost, so Free is called just for a dialog that has left, and only while it
  // still has an owner.
  ~PluginGui() override {
    if (mHost && mHost->owner) mData.Free(mHost.get(), mGui);
  }
  void LetGo() override {
    // Has to come before the base class empties mInner. It keeps the dialog alive for the
    // destructor, and a second call does not overwrite it.
    if (mInner) mHost = mInner;
    InnerDialog::LetGo();
  }
  GeData GetValue() const override {
    return mInner ? mInner->Call([&](GeDialog&) { return mGui->GetData().value; }) : GeData();
  }
  Bool SetValue(GeData const& value, Bool mixed) override {
    return mInner && mInner->Call([&](GeDialog&) { return mGui->SetData({value, mixed}); });
  }
  // Into the first of its gadgets that takes such a value.
  Bool Enter(GeData const& value) override {
    // Gadgets are tried in their order, and the first success ends the search. Those that are
    // hidden, disabled or behind a modal window are passed over.
    return mInner && std::ranges::any_of(mInner->gadgets, [&](auto const& gadget) {
             return IsReachable(*gadget->widget) && gadget->Enter(value);
           });
  }
  String GetText() const override {
    String text;
    // Takes the first text that is not empty; the dialog and the number of gadgets are looked at
    // again in every round.
    for (std::size_t i = 0; mInner && i < mInner->gadgets.size() && text.IsEmpty(); ++i)
      text = mInner->gadgets[i]->GetText();
    return text;
  }

 private:
  CustomGuiData& mData;
  iCustomGui* const mGui;
  std::shared_ptr<HostDialog> mHost;  // once it has left
};

}

std::unique_ptr<Gadget> MakeInnerDialog(GadgetOrder const& order) { return std::make_unique<InnerDialog>(order); }

// The kind of the gadget serves as the id of the plug-in. Null if no such GUI is registered or its
// Alloc returns nothing.
std::unique_ptr<Gadget> MakePluginGui(GadgetOrder const& order) {
  auto* const record = static_cast<CustomGuiPlugin*>(PluginTable::FindStructure(order.kind, PluginType::CustomGui));
  HostDialog* const made = record ? record->data->Alloc(order.settings) : nullptr;
  return made ? std::make_unique<PluginGui>(order, *record->data, *made) : nullptr;
}

Bool GeDialog::AddInnerDialog(Int32 id, Int32 flags, Int32 w, Int32 h) {
  return mHost->Add(GadgetKind::InnerDialog, id, flags, w, h);
}
Bool GeDialog::PlaceInnerDialog(SubDialog* dialog, Int32 id) {
  // An unknown id and a gadget of another kind both give null here, and so false.
  auto* const place = dynamic_cast<InnerDialog*>(mHost->Find(id));
  return place && dialog && place->Put(*HostDialog::Of(*dialog));
}
