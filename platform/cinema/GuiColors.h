#pragma once

#include "cinema/Vector.h"

// interface colours, with the grey or colour they start with
namespace GuiColor {
constexpr Int32 TextBackground = 999, Background = 1000;   // 0.18, 0.2
constexpr Int32 Text = 1003, HoveredOutline = 1004;        // 0.85, 1
constexpr Int32 LightEdge = 1006, DarkEdge = 1007;         // 0.4, 0.1; LightEdge is also the pen
constexpr Int32 SelectedOutline = 1157;                    // (1, 0.65, 0)
constexpr Int32 SelectedDisabled = 1158, Disabled = 1159;  // rows: 0.5, 0.45
constexpr Int32 BarText = 1280, Bar = 1281;                // title bar: 0.9, 0.27
}
namespace ViewColor {
constexpr Int32 HighlightedHandle = 12, Handle = 47, SelectedObject = 60;
}
Vector GetGuiColor(Int32 id);
Bool SetGuiColor(Int32 id, const Vector& c);  // 0..1, unknown ids black; setting sends `drcl`
Vector GetViewColor(Int32 id);
Bool SetViewColor(Int32 id, const Vector& c);
