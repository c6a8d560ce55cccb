// The layers of a layer shader: each can be switched off and mixed in.
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>

#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NumberField.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/nodes/LayerList.h"

namespace {

constexpr Int32 IsActive = 1000, Strength = 2001;  // parameters of a layer; not every kind has a strength

class Layers : public Gadget {
 public:
  explicit Layers(GadgetOrder const& order) : Gadget(order, new QWidget) {
    auto* const column = new QVBoxLayout(widget);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(Look::Scaled(Look::RowGap));
  }
  GeData GetValue() const override { return {LayerList::type, mList}; }
  Bool SetValue(GeData const& value, Bool) override {
    auto const* const list = static_cast<LayerList const*>(value.GetCustomData(LayerList::type));
    if (!list) return false;
    if (mRows && *list == mList) return true;
    mList.CopyFrom(*list, nullptr);
    // A row may be what the user is just using.
    if (QWidget* const former = std::exchange(mRows, new QWidget)) {
      former->hide();
      FreeLater([former = QPointer<QWidget>(former)] { delete former.data(); });
    }
    widget->layout()->addWidget(mRows);
    auto* const rows = new QVBoxLayout(mRows);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(Look::Scaled(Look::RowGap));
    for (LayerShaderLayer* layer = mList.GetFirst(); layer; layer = layer->GetNext()) rows->addWidget(MakeRow(*layer));
    if (!mList.GetFirst()) rows->addWidget(Look::MakeLabel("no layers"));
    return true;
  }
  String GetText() const override {
    String text;
    for (LayerShaderLayer const* layer = mList.GetFirst(); layer; layer = layer->GetNext())
      text += (text.IsEmpty() ? "" : ", ") + layer->GetName(nullptr);
    return text;
  }
  Bool Press() override { return false; }

 private:
  QWidget* MakeRow(LayerShaderLayer& layer) {
    auto* const row = new QWidget;
    auto* const line = new QHBoxLayout(row);
    line->setContentsMargins(0, 0, 0, 0);
    GeData value;
    auto* const box = new QCheckBox(ToQt(layer.GetName(nullptr)));
    box->setChecked(layer.GetParameter(IsActive, value) && value.GetBool());
    QObject::connect(box, &QCheckBox::clicked, [this, &layer](bool on) { Change(layer, IsActive, Bool(on)); });
    line->addWidget(box, 1);
    if (!layer.GetParameter(Strength, value)) return row;
    auto* const field = new NumberField([this, &layer](Float strength) { Change(layer, Strength, strength); });
    field->format = {.factor = 100, .unit = " %", .step = 0.01, .softMin = 0, .softMax = 1, .hardMin = 0, .hardMax = 1};
    field->SetNumber(value.GetFloat());
    line->addWidget(field);
    return row;
  }
  void Change(LayerShaderLayer& layer, Int32 parameter, GeData const& value) {
    layer.SetParameter(parameter, value);
    Report(GetValue());
  }

  LayerList mList;
  QWidget* mRows = nullptr;  // they refer to the layers
};

}

std::unique_ptr<Gadget> MakeLayers(GadgetOrder const& order) { return std::make_unique<Layers>(order); }
