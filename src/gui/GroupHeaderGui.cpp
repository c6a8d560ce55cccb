/*
 * Builds the head of a parameter group: a bar painted by its own area for a titled main group,
 * otherwise a title line of the host's group gadget, with a help icon beside it if there is a help
 * text. The constructor reads the settings, CreateLayout makes gadgets of them, and Message,
 * SetData and GetData carry the check box's state between gadget and parameter. The question marks
 * come from a cache shared by the headers. A header remembers the address of the bitmap it shows,
 * and CoreMessage compares it with the wanted one before rebuilding the button.
 */
#include "gui/GroupHeaderGui.h"

#include <algorithm>
#include <array>

#include "cinema/BaseBitmap.h"
#include "cinema/GeClipMap.h"
#include "cinema/GeUserArea.h"
#include "cinema/GuiColors.h"
#include "cinema/HostGuis.h"
#include "gui/ExtendedDescription.h"
#include "gui/GlobalPreferences.h"
#include "plugin/PluginRegister.h"

namespace Kestal::Nubrix {

namespace {

enum Gadget : Int32 { WithHelp = 900, IconGroup, Title = 1000, Space, Icon };

constexpr CustomProperty PROPERTIES[] = {{HeaderSetting::Space, "SPACE", 15},
                                         {HeaderSetting::Offset, "OFFSET", 15},
                                         {HeaderSetting::Checkable, "CHECKABLE", 1},
                                         {HeaderSetting::HelpText, "HELPTEXT", 130},
                                         {HeaderSetting::MainGroup, "MAINGROUP", 1},
                                         {HeaderSetting::NoLine, "NOLINE", 1},
                                         {-1, nullptr, 0}};

constexpr Int32 BOLD_FONT = 2;

// Line ends of all systems become those of a tooltip.
::String toTooltip(::String const& text) {
  std::string const plain = text.ToUtf8();
  std::string result;
  for (std::size_t i = 0; i < plain.size(); ++i) {
    bool const isLineEnd = plain[i] == '\r' || plain[i] == '\n';
    // A CR directly before an LF is skipped, so that the pair gives one break instead of two;
    // isLineEnd is already set and holds for both.
    if (plain[i] == '\r' && i + 1 < plain.size() && plain[i + 1] == '\n') ++i;
    isLineEnd ? result += "<br>" : result += plain[i];
  }
  return result.c_str();
}

using Bytes = std::array<Int32, 3>;
Bytes getColorBytes(Int32 guiColor) {
  Vector const color = GetGuiColor(guiColor);
  // Clamped first, because parts outside 0 to 1 would leave the byte range. Adding 0.5 rounds: a
  // part of 0.5 becomes 128, not 127.
  auto const toByte = [](Float part) { return Int32(std::clamp(part, 0.0, 1.0) * 255 + 0.5); };
  return {toByte(color.x), toByte(color.y), toByte(color.z)};
}

struct HelpIcon {
  Bytes background{}, foreground{};
  BaseBitmap* bitmap = nullptr;
};
HelpIcon gHelpIcons[2];  // of sub-groups, of main groups

void freeHelpIcons() {
  for (HelpIcon& icon : gHelpIcons) BaseBitmap::Free(icon.bitmap);
}

BaseBitmap* drawHelpIcon(Bytes const& background, Bytes const& foreground, Int32 shift) {
  constexpr Int32 WEIGHT = 502, BOLD = 700, EDGE = 2;
  GeClipMap* map = GeClipMap::Alloc();
  if (!map || !map->Create(1, 1, 24)) {
    GeClipMap::Free(map);
    return nullptr;
  }
  BaseContainer font;
  GeClipMap::GetDefaultFont(0, font);
  font.SetInt32(WEIGHT, BOLD);
  Float const size = GeClipMap::GetFontSize(font, 0);
  map->UseFont(&font, size);
  // Square around the larger measure: a mark of 8 by 14 pixels gives a side of 16 and, without a
  // shift, stands at 4, 1.
  Int32 const width = map->TextWidth("?"), height = map->TextHeight(), side = std::max(width, height) + EDGE;

  BaseBitmap* icon = nullptr;
  if (map->Create(side, side, 24)) {
    map->Begin();
    map->UseFont(&font, size);
    map->UseColor(background[0], background[1], background[2]);
    map->FillBox(0, 0, side - 1, side - 1);
    map->UseColor(foreground[0], foreground[1], foreground[2]);
    map->PutText((side - width) / 2 - shift, (side - height) / 2 - shift, "?");
    map->End();
    // The map is freed below, so the caller gets a bitmap of its own.
    icon = map->Bitmap()->GetClone();
  }
  GeClipMap::Free(map);
  return icon;
}

}

std::pair<BaseBitmap const*, bool> getHelpIconFromCache(bool mainGroup) {
  Bytes const background = getColorBytes(mainGroup ? GuiColor::Bar : GuiColor::Background);
  Bytes const foreground = getColorBytes(mainGroup ? GuiColor::BarText : GuiColor::Text);
  HelpIcon& icon = gHelpIcons[mainGroup];
  // A failed drawing leaves a null bitmap, so the next call tries again even with unchanged
  // colours.
  if (icon.bitmap && icon.background == background && icon.foreground == foreground) return {icon.bitmap, false};

  static bool isFreedAtEnd = false;
  if (!std::exchange(isFreedAtEnd, true))
    getPluginRegister().registerFinalizer(Function<void()>(&freeHelpIcons), PluginFinalizerPhase::ActivityEnd);
  BaseBitmap* former = icon.bitmap;
  icon = {background, foreground, drawHelpIcon(background, foreground, mainGroup ? 0 : 1)};
  BaseBitmap::Free(former);  // not before: users tell the new one by its address
  return {icon.bitmap, true};
}

// The bar of a main group.
class MainGroupArea : public GeUserArea {
 public:
  explicit MainGroupArea(::String const& title) : mTitle(title) {}

 private:
  Bool GetMinSize(Int32& width, Int32& height) override {
    UseFont(BOLD_FONT);
    // The text starts at row 1, which leaves a row free above and below it. The width is a mere
    // minimum, since CreateLayout lets the area stretch.
    width = height = FontHeight() + 2;
    return true;
  }
  void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) override {
    BeginOffscreen(x1, y1, x2, y2);
    UsePen(GuiColor::Bar);
    FillBox(x1, y1, x2, y2);
    UseFont(BOLD_FONT);
    UseTextColors(GuiColor::BarText, GuiColor::Bar);
    PutText(mTitle, 2, 1);
  }
  ::String const mTitle;
};

GroupHeaderGui::GroupHeaderGui(BaseContainer const& settings, CustomGuiPlugin* plugin)
    : iCustomGui(settings, plugin),
      mTitle(getExtendedName(settings)),
      mHelpText(toTooltip(settings.GetString(HeaderSetting::HelpText))),
      mSpace(settings.GetInt32(HeaderSetting::Space)),
      mIsMainGroup(settings.GetBool(HeaderSetting::MainGroup)),
      mIsCheckable(settings.GetBool(HeaderSetting::Checkable)),
      mHasLine(!settings.GetBool(HeaderSetting::NoLine)) {
  // A main group without a title gets no bar and falls back to the title line; mIsMainGroup still
  // picks the colours of its icon.
  if (mIsMainGroup && !mTitle.IsEmpty()) mMainGroup = std::make_unique<MainGroupArea>(mTitle);
}

GroupHeaderGui::~GroupHeaderGui() = default;

Bool GroupHeaderGui::CreateLayout() {
  constexpr Int32 NO_EFFECT = 0x40000, SWITCH_IN_TITLE = 0x1000, TITLE_LINE = 12;
  SetGap(0, 0);
  SetPadding(0, 0, 0, 0);
  bool const hasHelp = !mHelpText.IsEmpty();
  // Two columns, header and icon. Opening and closing depend on the same condition, or the Begin
  // and End calls would no longer pair up.
  if (hasHelp) BeginGroup(WithHelp, BFH_SCALEFIT, 2, 1, {}, NO_EFFECT);
  if (mMainGroup) {
    SetGap(0, 0);
    SetPadding(0, 0, 0, 0);
    AddArea(Title, BFH_SCALEFIT);
    PlaceArea(*mMainGroup, Title);
  } else {
    BeginGroup(Title, BFH_SCALEFIT, 1, 0, mTitle, NO_EFFECT | (mIsCheckable ? SWITCH_IN_TITLE : 0));
    if (mHasLine) SetFrame(TITLE_LINE, !mTitle.IsEmpty());
    AddLabel(Space, BFH_LEFT, {}, 1, std::max(1, mSpace));
    EndGroup();
  }
  if (hasHelp) {
    // Made even while the user wants no icons, so that CoreMessage has a group to fill when that
    // changes.
    BeginGroup(IconGroup, 0, 1, 1, {}, NO_EFFECT);
    showIcon();
    EndGroup();
    EndGroup();
  }
  // A bar gets its space below both columns, and none for 0 or less, while a title line keeps at
  // least one pixel.
  if (mMainGroup && mSpace > 0) AddLabel(Space, BFH_LEFT, {}, 1, mSpace);
  if (mIsCheckable) PutSwitch(Title, mIsChecked);
  return true;
}

// Null: the user wants none.
BaseBitmap const* GroupHeaderGui::getWantedIcon() const {
  bool const isWanted = GlobalPreferences::getValue(GlobalPreferences::HelpIcons).GetBool();
  // The flag for a new drawing is dropped: of several headers just the first caller would see it,
  // whereas the address differs for the others too.
  return isWanted ? getHelpIconFromCache(mIsMainGroup).first : nullptr;
}

void GroupHeaderGui::showIcon() {
  mIcon = getWantedIcon();
  if (!mIcon) return;
  BaseContainer settings;
  settings.SetBool(FourCC("butt"), true);
  settings.SetBool(FourCC("nbrd"), true);
  settings.SetInt32(FourCC("brdr"), 0);
  settings.SetInt32(FourCC("obrd"), 0);
  // The same choice as in getHelpIconFromCache, so that the button's ground matches the bitmap's.
  settings.SetInt32(FourCC("bkcl"), mIsMainGroup ? GuiColor::Bar : GuiColor::Background);
  settings.SetString(FourCC("ttip"), mHelpText);
  settings.SetBool(FourCC("nofd"), true);
  auto* const button = static_cast<BitmapButtonGui*>(AddGui(Icon, GuiId::BitmapButton, {}, 0, 0, 0, settings));
  if (button) button->SetImage(mIcon);
}

Bool GroupHeaderGui::Message(BaseContainer const& message, BaseContainer& result) {
  if (mIsCheckable && message.GetId() == BFM_ACTION && message.GetInt32(BFM_ACTION_ID) == Title) {
    mIsChecked = message.GetBool(BFM_ACTION_VALUE);
    // The switch reports under the inner id Title. The parent knows this field by GetId(), so the
    // action is sent on under that id.
    BaseContainer used(BFM_ACTION);
    used.SetInt32(BFM_ACTION_ID, GetId());
    used.SetBool(BFM_ACTION_VALUE, mIsChecked);
    TellParent(used);
  }
  return iCustomGui::Message(message, result);
}

// Colours or preferences may have changed.
Bool GroupHeaderGui::CoreMessage(Int32 id, BaseContainer const& message) {
  bool const mayDiffer = id == FourCC("drcl") && !mHelpText.IsEmpty();
  // If the group can't be cleared, mIcon keeps the former address and the next such message tries
  // again.
  if (mayDiffer && mIcon != getWantedIcon() && ClearGroup(IconGroup)) {
    showIcon();
    Relayout(IconGroup);
  }
  return iCustomGui::CoreMessage(id, message);
}

TriState<GeData> GroupHeaderGui::GetData() {
  return {mIsCheckable ? GeData(Int32(mIsChecked)) : GeData(mTitle), false};
}

Bool GroupHeaderGui::SetData(TriState<GeData> const& value) {
  // GetData gives the title as a string when there is no check box; a string is no state and must
  // not change the box.
  if (!mIsCheckable || value.value.GetType() == DataType::String) return true;
  mIsChecked = value.value.GetBool();
  PutSwitch(Title, mIsChecked);
  return true;
}

CustomProperty const* GroupHeaderGuiData::GetProperties() { return PROPERTIES; }

Int32 GroupHeaderGuiData::GetResourceDataType(Int32 const*& types) {
  static constexpr Int32 TYPES[] = {DataType::Switch, DataType::Integer, DataType::String, DataType::Separator,
                                    DataType::StaticText};
  types = TYPES;
  return Int32(std::size(TYPES));
}

}
