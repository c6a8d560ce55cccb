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

  Bool Set(Int32 id, const Vector& color) {
    {
      std::lock_guard guard(mLock);
      auto const found = mColors.find(id);
      if (found == mColors.end()) return false;
      found->second = color;
    }
    PostCoreMessage(FourCC("drcl"));
    return true;
  }

 private:
  std::mutex mLock;
  std::map<Int32, Vector> mColors;
};

constexpr Vector Grey(Float value) { return {value, value, value}; }

ColorTable& GetInterfaceColors() {
  using namespace GuiColor;
  static ColorTable table({{TextBackground, Grey(0.18)},
                           {Background, Grey(0.2)},
                           {Text, Grey(0.85)},
                           {HoveredOutline, Grey(1)},
                           {LightEdge, Grey(0.4)},
                           {DarkEdge, Grey(0.1)},
                           {SelectedOutline, {1, 0.65, 0}},
                           {SelectedDisabled, Grey(0.5)},
                           {Disabled, Grey(0.45)},
                           {BarText, Grey(0.9)},
                           {Bar, Grey(0.27)}});
  return table;
}

ColorTable& GetViewColors() {
  using namespace ViewColor;
  static ColorTable table({{HighlightedHandle, {1, 1, 0.4}}, {Handle, {1, 0.6, 0}}, {SelectedObject, {1, 0.65, 0}}});
  return table;
}

}  // namespace

Vector GetGuiColor(Int32 id) { return GetInterfaceColors().Get(id); }
Bool SetGuiColor(Int32 id, const Vector& c) { return GetInterfaceColors().Set(id, c); }
Vector GetViewColor(Int32 id) { return GetViewColors().Get(id); }
Bool SetViewColor(Int32 id, const Vector& c) { return GetViewColors().Set(id, c); }
