// Values of several parts, with a field for each: vectors, units, priorities, times and dates.
#include <QComboBox>
#include <QDateTimeEdit>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QWheelEvent>
#include <array>
#include <cmath>

#include "cinema/BaseDocument.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NumberField.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Fields beside each other.
class Parts : public Gadget {
 public:
  // Derived constructors add their fields to mRow, so it has to be there once this one is done.
  explicit Parts(GadgetOrder const& order) : Gadget(order, new QWidget) {
    mRow = new QHBoxLayout(widget);
    mRow->setContentsMargins(0, 0, 0, 0);
    mRow->setSpacing(Look::Scaled(Look::RowGap));
  }
  // Joins the texts as they stand in the number fields, such as "1, 2, 3". Adding a field to mRow
  // makes it a child of widget, which is how the search meets it. A choice box is no NumberField
  // and adds nothing.
  String GetText() const override {
    String text;
    for (NumberField const* const field : widget->findChildren<NumberField*>())
      text += (text.IsEmpty() ? "" : ", ") + FromQt(field->GetEdit().text());
    return text;
  }
  Bool Press() override { return false; }

 protected:
  // Reports the value of all the parts, read anew from the controls, whichever one was edited.
  void Changed() { Report(GetValue()); }
  NumberField* AddField(NumberFormat const& format = {}) {
    // The number that the field passes is not used: a listener needs the whole value, which the
    // derived GetValue puts together.
    auto* const field = new NumberField([this](Float) { Changed(); });
    field->format = format;
    mRow->addWidget(field);
    return field;
  }
  QComboBox* AddChoice(std::initializer_list<char const*> names) {
    struct Box : QComboBox {
      // Qt passes an ignored wheel event on to the parent, so that turning the wheel over the box
      // scrolls what is around it and does not change the choice.
      void wheelEvent(QWheelEvent* event) override { event->ignore(); }
    };
    auto* const box = new Box;
    for (char const* const name : names) box->addItem(name);
    mRow->addWidget(box);
    return box;
  }
  QHBoxLayout* mRow;
};

// Three number fields for x, y and z, which share the width evenly and may each have their own
// limits.
class VectorFields : public Parts {
 public:
  explicit VectorFields(GadgetOrder const& order) : Parts(order) {
    for (NumberField*& field : mFields) {
      field = AddField();
      field->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    }
    // The fields must exist by now, because Limit writes into their formats.
    Limit(order.settings);
  }
  GeData GetValue() const override {
    return Vector(mFields[0]->GetNumber(), mFields[1]->GetNumber(), mFields[2]->GetNumber());
  }
  Bool SetValue(GeData const& value, Bool mixed) override {
    Vector const vector = value.GetVector();
    mFields[0]->SetNumber(vector.x, mixed);
    mFields[1]->SetNumber(vector.y, mixed);
    mFields[2]->SetNumber(vector.z, mixed);
    return true;
  }
  void Limit(BaseContainer const& entry) override {
    // Limits may be one number for all parts, or a vector.
    for (Int32 part = 0; part < 3; ++part) {
      // Each part starts from a fresh copy. The types are looked up in entry, since own no longer
      // holds a vector once its part has been put in.
      BaseContainer own = entry;
      for (Int32 const key : {DescKey::Minimum, DescKey::Maximum, DescKey::Step})
        if (entry.GetType(key) == DataType::Vector) {
          Vector const limit = entry.GetVector(key);
          // With a minimum of (0, -1, 5), the field for y reads a plain -1. A limit that is one
          // number stays in the copy and so holds for all three.
          own.SetFloat(key, part == 0 ? limit.x : part == 1 ? limit.y : limit.z);
        }
      mFields[std::size_t(part)]->format.Read(own);
    }
  }
  Bool Enter(GeData const& value) override {
    Vector const vector = value.GetVector();
    // Types part after part; the first field that refuses ends it, and the parts after it are not
    // typed.
    return mFields[0]->Type(vector.x) && mFields[1]->Type(vector.y) && mFields[2]->Type(vector.z);
  }

 private:
  std::array<NumberField*, 3> mFields{};
};

// In frames of the document.
class TimeField : public Parts {
 public:
  explicit TimeField(GadgetOrder const& order) : Parts(order) {
    mField = AddField({.isWhole = true, .unit = " F"});
    mRow->addStretch();
  }
  // The frame over the rate gives the time: 45 at 30 frames per second is 1.5 seconds.
  GeData GetValue() const override { return BaseTime(mField->GetNumber(), GetFps()); }
  Bool SetValue(GeData const& value, Bool mixed) override {
    // The way back: 1.5 seconds at 30 frames per second is 45. Rounding keeps a product that falls
    // just short of a whole frame from showing as the one before.
    mField->SetNumber(std::round(value.GetTime().Get() * GetFps()), mixed);
    return true;
  }
  Bool Enter(GeData const& value) override { return mField->Type(std::round(value.GetTime().Get() * GetFps())); }

 private:
  // The rate comes from the document of the owner's node, or from the active one if there is no
  // node. If that gives no document, it is 30. It is asked for at every conversion and not kept,
  // so a changed rate counts from the next one on.
  Float GetFps() const {
    BaseList2D* const node = owner ? owner->GetNode() : nullptr;
    BaseDocument const* const document = node ? node->GetDocument() : GetActiveDocument();
    return document ? document->GetFps() : 30;
  }
  NumberField* mField;
};

// A scale and its unit. The place in the list stands for the unit, so the names must keep their
// order.
class UnitFields : public Parts {
 public:
  explicit UnitFields(GadgetOrder const& order) : Parts(order) {
    mScale = AddField({.softMin = 0, .hardMin = 0});
    // In the order of DOCUMENT_UNIT, which starts with 1.
    mUnit = AddChoice({"Kilometres", "Metres", "Centimetres", "Millimetres", "Micrometres", "Nanometres", "Miles",
                       "Yards", "Feet", "Inches"});
    // Qt sends activated when the user picks an entry, not for setCurrentIndex, so SetValue causes
    // no report through the box.
    QObject::connect(mUnit, &QComboBox::activated, [this] { Changed(); });
    mRow->addStretch();
  }
  GeData GetValue() const override {
    UnitScaleData data;
    // The list counts from 0 and the units from 1: entry 2, centimetres, is unit 3.
    data.SetUnitScale(mScale->GetNumber(), DOCUMENT_UNIT(mUnit->currentIndex() + 1));
    return {Type, data};
  }
  Bool SetValue(GeData const& value, Bool mixed) override {
    Float scale = 1;
    DOCUMENT_UNIT unit{};
    // A value without unit data is refused before either control is touched.
    if (!Read(value, scale, unit)) return false;
    mScale->SetNumber(scale, mixed);
    // An index of -1 leaves the box without a choice, which is how differing units are shown.
    mUnit->setCurrentIndex(mixed ? -1 : Int32(unit) - 1);
    return true;
  }
  Bool Enter(GeData const& value) override {
    Float scale = 1;
    DOCUMENT_UNIT unit{};
    // The scale goes first; if its field refuses, the unit is left alone.
    if (!Read(value, scale, unit) || !mScale->Type(scale)) return false;
    return Hand::Choose(*mUnit, Int32(unit) - 1);
  }

 private:
  static constexpr Int32 Type = 200000275;
  // Tells whether the value holds data of this type. If not, scale and unit keep what the caller
  // put in.
  static Bool Read(GeData const& value, Float& scale, DOCUMENT_UNIT& unit) {
    auto const* const data = static_cast<UnitScaleData const*>(value.GetCustomData(Type));
    if (data) data->GetUnitScale(scale, unit);
    return data;
  }
  NumberField* mScale;
  QComboBox* mUnit;
};

// When in an evaluation something is done: a group, and a place in it.
class PriorityFields : public Parts {
 public:
  explicit PriorityFields(GadgetOrder const& order) : Parts(order) {
    mGroup = AddChoice({"Initial", "Animation", "Expression", "Dynamics", "Generators"});
    QObject::connect(mGroup, &QComboBox::activated, [this](int index) {
      // Must come before Changed, whose GetValue takes the group from mStored and not from the
      // box. Entry 2, Expression, is stored as 2000.
      mStored = index * GroupStep;
      Changed();
    });
    constexpr Float Most = 499;
    // An offset stays below half of GroupStep in both directions.
    mOffset = AddField({.isWhole = true, .softMin = -Most, .softMax = Most, .hardMin = -Most, .hardMax = Most});
    mRow->addStretch();
  }
  GeData GetValue() const override {
    PriorityData data;
    // What was stored goes back as it came: a group of 2500 is shown as entry 2, yet stays 2500
    // when only the offset is edited.
    data.SetValue(Group, mStored);
    data.SetValue(Offset, Int32(mOffset->GetNumber()));
    return {Type, data};
  }
  Bool SetValue(GeData const& value, Bool mixed) override {
    auto const* const data = static_cast<PriorityData const*>(value.GetCustomData(Type));
    if (!data) return false;
    mStored = data->ValueAt(Group).GetInt32();
    // The division drops the remainder, so 2000 to 2999 all show entry 2. For mixed values the box
    // is empty, though mStored still takes the group of the value given.
    mGroup->setCurrentIndex(mixed ? -1 : mStored / GroupStep);
    mOffset->SetNumber(data->ValueAt(Offset).GetInt32(), mixed);
    return true;
  }
  Bool Enter(GeData const& value) override {
    auto const* const data = static_cast<PriorityData const*>(value.GetCustomData(Type));
    // Data of another type ends it before anything is typed. The offset comes first, then the
    // group.
    if (!data || !mOffset->Type(data->ValueAt(Offset).GetInt32())) return false;
    return Hand::Choose(*mGroup, data->ValueAt(Group).GetInt32() / GroupStep);
  }

 private:
  static constexpr Int32 Type = 1009369, Group = 0, Offset = 1, GroupStep = 1000;
  QComboBox* mGroup;
  Int32 mStored = 0;  // may be none of those in the list
  NumberField* mOffset;
};

// One field for date and time. Qt tells of each change of it, also of those made by code, so
// SetValue has to silence it while Enter lets the change be reported like the user's own.
class DateField : public Gadget {
 public:
  struct Edit : QDateTimeEdit {
    Edit() {
      setDisplayFormat("yyyy-MM-dd  HH:mm:ss");
      setTimeSpec(Qt::UTC);  // the parts are what counts, also in the hour that summer time leaves out
      // While the user types, the change is held back until Enter is pressed or the field loses
      // the focus; otherwise half a year number would be reported.
      setKeyboardTracking(false);
    }
    void wheelEvent(QWheelEvent* event) override { event->ignore(); }
  };
  // The edit is made by the caller, so that mEdit can be constant. Adding it to the row hands it
  // over to widget.
  DateField(GadgetOrder const& order, Edit* edit) : Gadget(order, new QWidget), mEdit(edit) {
    auto* const row = new QHBoxLayout(widget);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(edit);
    row->addStretch();
    QObject::connect(edit, &QDateTimeEdit::dateTimeChanged, [this] { Report(GetValue()); });
  }
  GeData GetValue() const override {
    QDate const date = mEdit->date();
    QTime const time = mEdit->time();
    DateTimeData data;
    data.Set({date.year(), date.month(), date.day(), time.hour(), time.minute(), time.second()}, true, true);
    return {Type, data};
  }
  Bool SetValue(GeData const& value, Bool) override {
    auto const* const data = static_cast<DateTimeData const*>(value.GetCustomData(Type));
    if (!data) return false;
    DateTime const shown = data->Get();
    // Blocks dateTimeChanged until the end of the method; without it, merely showing a value would
    // be reported as an edit.
    QSignalBlocker const quiet(mEdit);
    mEdit->setDateTime(
        QDateTime(QDate(shown.year, shown.month, shown.day), QTime(shown.hour, shown.minute, shown.second), Qt::UTC));
    return true;
  }
  Bool Enter(GeData const& value) override {
    auto const* const data = static_cast<DateTimeData const*>(value.GetCustomData(Type));
    if (!data) return false;
    DateTime const wanted = data->Get();
    // No blocker here: the signal is what reports the new date.
    mEdit->setDateTime(QDateTime(QDate(wanted.year, wanted.month, wanted.day),
                                 QTime(wanted.hour, wanted.minute, wanted.second), Qt::UTC));
    return true;
  }
  String GetText() const override { return FromQt(mEdit->text()); }

 private:
  static constexpr Int32 Type = 1009398;
  Edit* const mEdit;
};

}

std::unique_ptr<Gadget> MakeVector(GadgetOrder const& order) { return std::make_unique<VectorFields>(order); }
std::unique_ptr<Gadget> MakeTime(GadgetOrder const& order) { return std::make_unique<TimeField>(order); }
std::unique_ptr<Gadget> MakeUnit(GadgetOrder const& order) { return std::make_unique<UnitFields>(order); }
std::unique_ptr<Gadget> MakePriority(GadgetOrder const& order) { return std::make_unique<PriorityFields>(order); }
// Unlike the makers above, this one also makes the control that its gadget keeps.
std::unique_ptr<Gadget> MakeDate(GadgetOrder const& order) {
  return std::make_unique<DateField>(order, new DateField::Edit);
}
