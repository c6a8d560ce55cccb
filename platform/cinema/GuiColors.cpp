/*
 * Holds two colour tables, one for the interface and one for the views, behind four free functions
 * that pick a table and pass the call on. A table is built on first use and its ids are fixed from
 * then on: Set changes a colour but adds none, and for an unknown id it returns false and posts
 * nothing. Reads and writes of a table go through that table's own lock.
 */
#include "cinema/GuiColors.h"

#include <map>
#include <mutex>

#include "cinema/MessageData.h"

namespace {

// Colours by id, with the values that the user changed. Read by any thread.
class ColorTable {
 public:
  explicit ColorTable(std::map<Int32, Vector> start) : mColors(std::move(start)) {}

  Vector Get(Int32 id) {
    std::lock_guard guard(mLock);
    auto const found = mColors.find(id);
    return found != mColors.end() ? found->second : Vector();
  }

  Bool Set(Int32 id, Vector const& color) {
    {
      std::lock_guard guard(mLock);
      auto const found = mColors.find(id);
      if (found == mColors.end()) return false;
      found->second = color;
    }
    // Posted after the guard's scope has closed: std::mutex is not recursive, so anything this
    // call ran that read a colour would otherwise hang.
    PostCoreMessage(FourCC("drcl"));
    return true;
  }

 private:
  std::mutex mLock;
  std::map<Int32, Vector> mColors;
};

// Grey(0x40) is 64 / 255, about 0.251 in all three channels.
constexpr Vector Grey(Int32 value) { return Vector(1, 1, 1) * (value / 255.0); }

ColorTable& GetInterfaceColors() {
  using namespace GuiColor;
  // Those of the windows, or user areas would stand out of them as patches.
  static ColorTable table({{TextBackground, Grey(0x40)},
                           {Background, Grey(0x40)},
                           {Text, Grey(0xF0)},
                           {HoveredOutline, Grey(0xFF)},
                           {LightEdge, Grey(0x50)},
                           {DarkEdge, Grey(0x20)},
                           {SelectedOutline, {1, 0xA6 / 255.0, 0}},
                           {SelectedDisabled, Grey(0xA0)},
                           {Disabled, Grey(0x80)},
                           {BarText, Grey(0xF0)},
                           {Bar, Grey(0x33)}});
  return table;
}

ColorTable& GetViewColors() {
  using namespace ViewColor;
  static ColorTable table({{HighlightedHandle, {1, 1, 0.4}}, {Handle, {1, 0.6, 0}}, {SelectedObject, {1, 0.65, 0}}});
  return table;
}

}  // namespace

Vector GetGuiColor(Int32 id) { return GetInterfaceColors().Get(id); }
Bool SetGuiColor(Int32 id, Vector const& c) { return GetInterfaceColors().Set(id, c); }
Vector GetViewColor(Int32 id) { return GetViewColors().Get(id); }
Bool SetViewColor(Int32 id, Vector const& c) { return GetViewColors().Set(id, c); }
