#pragma once

#include "cinema/Vector.h"

// interface colours, with the colour they start with
namespace GuiColor {
constexpr Int32 TextBackground = 999, Background = 1000;   // both 404040, as the windows
constexpr Int32 Text = 1003, HoveredOutline = 1004;        // F0F0F0, white
constexpr Int32 LightEdge = 1006, DarkEdge = 1007;         // 505050, 202020; LightEdge is also the pen
constexpr Int32 SelectedOutline = 1157;                    // FFA600
constexpr Int32 SelectedDisabled = 1158, Disabled = 1159;  // rows: A0A0A0, 808080
constexpr Int32 BarText = 1280, Bar = 1281;                // title bar: F0F0F0, 333333
}
namespace ViewColor {
constexpr Int32 HighlightedHandle = 12, Handle = 47, SelectedObject = 60;
}
Vector GetGuiColor(Int32 id);
Bool SetGuiColor(Int32 id, Vector const& c);  // 0..1, unknown ids black; setting sends `drcl`
Vector GetViewColor(Int32 id);
Bool SetViewColor(Int32 id, Vector const& c);
