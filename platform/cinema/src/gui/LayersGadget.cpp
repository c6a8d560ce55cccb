// The layers of a layer shader: each can be switched off, mixed in and removed; textures can be added.
#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>
#include <QToolButton>
#include <algorithm>

#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NumberField.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/nodes/LayerList.h"

namespace {

constexpr Int32 IsActive = 1000, Strength = 2001, Texture = 2002;  // parameters of a layer; not every kind has all
constexpr Int32 TextureKind = 2;

// Keeps its own copy of the layers and shows a row for each. It owns the link boxes of the
// textures and hears their reports; a box's id is its index in both mTextures and mLayers, so the
// two are filled and emptied together. The rows' callbacks hold references to layers in mList, and
// therefore a change to the list itself has to be followed by MakeRows.
class Layers : public Gadget, private GadgetOwner {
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
    // An equal list leaves the rows alone, so a value that comes back after a Report does not
    // replace the widget in use. Without rows yet, even an empty list goes on, to get the line
    // that adds a texture.
    if (mRows && *list == mList) return true;
    mList.CopyFrom(*list, nullptr);
    MakeRows();
    return true;
  }
  String GetText() const override {
    String text;
    for (LayerShaderLayer const* layer = mList.GetFirst(); layer; layer = layer->GetNext())
      text += (text.IsEmpty() ? "" : ", ") + layer->GetName(nullptr);
    return text;
  }
  Bool Press() override { return false; }
  // A texture to add, by its type.
  Bool Enter(GeData const& value) override { return !mTextures.empty() && mTextures.back()->Enter(value); }
  void LetGo() override { DropTextures(); }

 private:
  // Builds the rows anew from mList. DropTextures comes first, because MakeTexture numbers its
  // boxes from the length of mLayers.
  void MakeRows() {
    // A row may be what the user is just using.
    DropTextures();
    if (QWidget* const former = std::exchange(mRows, new QWidget)) {
      former->hide();
      // The call may come from a button in these very rows, as with Remove, so they are hidden now
      // and deleted later. If their parent has deleted them by then, the QPointer is null and the
      // delete does nothing.
      FreeLater([former = QPointer<QWidget>(former)] { delete former.data(); });
    }
    widget->layout()->addWidget(mRows);
    auto* const rows = new QVBoxLayout(mRows);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(Look::Scaled(Look::RowGap));
    for (LayerShaderLayer* layer = mList.GetFirst(); layer; layer = layer->GetNext()) rows->addWidget(MakeRow(*layer));
    auto* const line = new QHBoxLayout;
    line->addWidget(Look::MakeLabel("Add a texture"));
    // Made after those of the rows, so it is the last in mTextures, where Enter looks for it.
    line->addWidget(MakeTexture(nullptr), 1);
    rows->addLayout(line);
    mRows->show();  // Qt would do so in the next turn
  }
  QWidget* MakeRow(LayerShaderLayer& layer) {
    auto* const row = new QWidget;
    auto* const line = new QHBoxLayout(row);
    line->setContentsMargins(0, 0, 0, 0);
    GeData value;
    Bool const isTexture = layer.GetType() == TextureKind;
    auto* const box = new QCheckBox(isTexture ? QString() : ToQt(layer.GetName(nullptr)));
    box->setToolTip("Shown");
    box->setChecked(layer.GetParameter(IsActive, value) && value.GetBool());
    QObject::connect(box, &QCheckBox::clicked, [this, &layer](bool on) { Change(layer, IsActive, Bool(on)); });
    line->addWidget(box, isTexture ? 0 : 1);
    if (isTexture) line->addWidget(MakeTexture(&layer), 1);
    // A layer without this parameter gets no field.
    if (layer.GetParameter(Strength, value)) {
      auto* const field = new NumberField([this, &layer](Float strength) { Change(layer, Strength, strength); });
      // The layer keeps the strength from 0 to 1; the factor makes 0.25 read as 25 %.
      field->format = {
          .factor = 100, .unit = " %", .step = 0.01, .softMin = 0, .softMax = 1, .hardMin = 0, .hardMax = 1};
      field->SetNumber(value.GetFloat());
      line->addWidget(field);
    }
    auto* const remove = new QToolButton;
    remove->setText("×");
    remove->setToolTip("Remove the layer");
    QObject::connect(remove, &QToolButton::clicked, [this, &layer] { Remove(layer); });
    line->addWidget(remove);
    return row;
  }

  // Its texture goes with it, unless another layer has the same.
  void Remove(LayerShaderLayer& layer) {
    auto const getTexture = [](LayerShaderLayer const& each) {
      GeData value;
      return each.GetParameter(Texture, value) ? value.GetLink(nullptr) : nullptr;
    };
    BaseList2D* const node = GetNode();
    BaseDocument* const document = node ? node->GetDocument() : nullptr;
    if (document) document->StartUndo();
    // Counts the layers with this texture, the one to be removed included. 0: it has no texture;
    // 1: nobody else has it; 2 or more: it is shared and stays.
    int users = 0;
    for (LayerShaderLayer const* each = mList.GetFirst(); each; each = each->GetNext())
      users += getTexture(*each) && getTexture(*each) == getTexture(layer);
    auto const place = std::ranges::find(mLayers, &layer);
    // Emptying the link box, as the user would, lets it clean up after its former shader. Its
    // report comes back through Hear to this layer, so this has to happen while the layer is still
    // in the list.
    if (users == 1 && place != mLayers.end()) mTextures[std::size_t(place - mLayers.begin())]->Enter(GeData());
    mList.Remove(layer);
    MakeRows();
    Report(GetValue());
    if (document) document->EndUndo();
  }

  // The box that shows the texture of a layer; without one it makes a new layer.
  QWidget* MakeTexture(LayerShaderLayer* layer) {
    BaseContainer settings;
    settings.SetBool(DescKey::TakesShaders, true);
    GadgetOwner& self = *this;
    Gadget& texture = *mTextures.emplace_back(
        MakeGadget({.kind = GuiId::Link, .id = Int32(mLayers.size()), .owner = self, .settings = settings}));
    mLayers.push_back(layer);
    GeData value;
    if (layer && layer->GetParameter(Texture, value)) texture.SetValue(value);
    return texture.widget;
  }
  void DropTextures() {
    // One of these gadgets may be the one whose report is being heard, so they are handed over to
    // be removed later, not destroyed here.
    for (auto& texture : std::exchange(mTextures, {})) RemoveLater(std::move(texture));
    mLayers.clear();
  }
  BaseList2D* GetNode() override { return owner ? owner->GetNode() : nullptr; }
  Bool Hear(Gadget& from, BaseContainer const& message) override {
    if (message.GetId() != BFM_ACTION || std::size_t(from.id) >= mLayers.size()) return false;
    GeData const& chosen = message.GetData(BFM_ACTION_VALUE);
    LayerShaderLayer* layer = mLayers[std::size_t(from.id)];
    if (layer) return Change(*layer, Texture, chosen), true;
    // Clearing the box for a new texture makes no layer.
    if (!chosen.GetLink(nullptr)) return false;
    layer = mList.InsertOnTop(TextureKind);
    layer->SetParameter(Texture, chosen);
    // The new layer gets a row of its own, and the box that adds is empty again.
    MakeRows();
    Report(GetValue());
    return true;
  }

  // For values of a layer that stays where it is: the widget shows the new one already, so no rows
  // are made.
  void Change(LayerShaderLayer& layer, Int32 parameter, GeData const& value) {
    layer.SetParameter(parameter, value);
    Report(GetValue());
  }

  LayerList mList;
  QWidget* mRows = nullptr;  // they refer to the layers
  std::vector<std::unique_ptr<Gadget>> mTextures;
  std::vector<LayerShaderLayer*> mLayers;  // of the textures; null: the one to come
};

}

std::unique_ptr<Gadget> MakeLayers(GadgetOrder const& order) { return std::make_unique<Layers>(order); }
