/*
 * Edits a time of day in three number fields for hours, minutes and seconds. SetData splits the
 * incoming value into these parts, and GetData joins them again in the kind of value that came in.
 * A change in a field goes from Message to edit, which carries over between the parts, and then to
 * the parent as one whole value. storeValues writes the parts to the fields.
 */
#include "gui/TimeLimitGui.h"

#include <algorithm>

#include "cinema/CustomData.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 DATE = 1009398;
enum Gadget : Int32 { Row = 1000, Seconds, Minutes, Hours, Unit = 1006 };
constexpr int MINUTE = 60, HOUR = 60 * MINUTE, DAY = 24 * HOUR;

}

Bool TimeLimitGui::CreateLayout() {
  constexpr Int32 FIELD_WIDTH = 50;
  BeginGroup(Row, BFH_LEFT, 6, 1);  // each unit close to its field
  // The labels share one id, as nothing addresses them later.
  for (auto const& [field, unit] : {std::pair(Hours, "h"), std::pair(Minutes, "m"), std::pair(Seconds, "s")}) {
    AddNumberField(field, BFH_LEFT, FIELD_WIDTH);
    AddLabel(Unit, 0, unit);
  }
  EndGroup();
  storeValues();
  return true;
}

// The ranges are those of the arrows: whatever is typed carries over, too.
void TimeLimitGui::storeValues() {
  // Reaching past 0 and 59 lets an arrow step produce -1 or 60, which edit then carries into the
  // next field.
  PutInteger(Seconds, seconds, -60, 120, 1, tristate);
  PutInteger(Minutes, minutes, -60, 120, 1, tristate);
  PutInteger(Hours, hours, 0, 23, 1, tristate);
}

// The new value is first limited to a day's worth of seconds either way, so that even as hours,
// 86400 * 3600, it fits into an int.
void TimeLimitGui::edit(Int32 field, int value) {
  (field == Seconds ? seconds : field == Minutes ? minutes : hours) = std::clamp(value, -DAY, DAY);
  // Joining the parts does the carrying: 5 minutes and 70 seconds are 370 seconds, which become 6
  // minutes and 10 seconds. The result stays between 0:00:00 and 23:59:59.
  int total = std::clamp(hours * HOUR + minutes * MINUTE + seconds, 0, DAY - 1);
  // Minutes at either end leave the seconds alone.
  if (field == Minutes) total = std::clamp(total, seconds, seconds + DAY - MINUTE);
  hours = total / HOUR;
  minutes = total % HOUR / MINUTE;
  seconds = total % MINUTE;
  // After an edit there is one definite value, even if several different ones were shown before.
  tristate = false;
  storeValues();
}

Bool TimeLimitGui::Message(BaseContainer const& message, BaseContainer& result) {
  Int32 const field = message.GetId() == BFM_ACTION ? message.GetInt32(BFM_ACTION_ID) : 0;
  if (field == Seconds || field == Minutes || field == Hours) {
    edit(field, message.GetInt32(BFM_ACTION_VALUE));
    // A copy keeps the other entries of the message; the id becomes that of this control and the
    // value the whole time, read after edit has normalised it.
    BaseContainer changed = message;
    changed.SetInt32(BFM_ACTION_ID, GetId());
    changed.SetData(BFM_ACTION_VALUE, GetData().value);
    TellParent(changed);
  }
  return iCustomGui::Message(message, result);
}

Bool TimeLimitGui::SetData(TriState<GeData> const& value) {
  GeData const& time = value.value;
  int total = 0;
  // Remembered so that GetData answers with the same type.
  mIsHostTime = time.GetType() == DataType::Time;
  if (mIsHostTime) {
    // Fractions are cut off and negative times become 0: 90.7 seconds show as 1 minute and 30
    // seconds.
    total = std::max(0, int(time.GetTime().Get()));
  } else if (auto const* const date = static_cast<DateTimeData const*>(time.GetCustomData(DATE))) {
    // Just the time of day is taken over. The day is not kept, and GetData fills in a fixed one.
    DateTime const stored = date->Get();
    total = stored.hour * HOUR + stored.minute * MINUTE + stored.second;
  }
  hours = total / HOUR;
  minutes = total % HOUR / MINUTE;
  seconds = total % MINUTE;
  tristate = value.mixed;
  storeValues();
  return true;
}

TriState<GeData> TimeLimitGui::GetData() {
  if (mIsHostTime) return {GeData(BaseTime(hours * HOUR + minutes * MINUTE + seconds)), tristate};
  DateTimeData date;
  date.Set({2000, 1, 1, hours, minutes, seconds}, false, true);
  return {GeData(DATE, date), tristate};
}

Int32 TimeLimitGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DATE, DataType::Time};
  types = TYPES;
  return 2;
}

}
