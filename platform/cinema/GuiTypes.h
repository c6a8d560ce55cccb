/*
 * Numbers for laying out GUIs and handling their input: layout flags and qualifiers are bits to be
 * combined, while keys, cursors and kinds of GUIs are plain ids.
 */
#pragma once

#include "cinema/Types.h"

constexpr Int32 BFH_LEFT = 8, BFH_RIGHT = 16, FitH = 24, BFH_SCALEFIT = 56;  // none of them: centred
// BFV_TOP and AlignBottom together make FitV, and BFV_SCALEFIT adds 4 to that. With the 56 of
// BFH_SCALEFIT, the vertical values 1, 3 and 7 give 57, 59 and 63.
constexpr Int32 BFV_TOP = 1, AlignBottom = 2, FitV = 3, BFV_SCALEFIT = 7;    // 57, 59, 63 are sums of these
constexpr Int32 BFM_ACTION = FourCC("bACT"), BFM_ACTION_ID = FourCC("meid"), BFM_ACTION_VALUE = FourCC("meva"),
                BFM_LAYOUT_GETDATA = FourCC("layG");
constexpr Int32 LV_COLUMN_TEXT = 1, LV_SIMPLE_ITEM_ID = 1, LV_SIMPLE_DOUBLECLICK = 104;
enum class QUALIFIER : Int32 { None = 0, Shift = 1, Ctrl = 2, Alt = 4 };
CINEMA_FLAGS(QUALIFIER)
namespace Key {
constexpr Int32 Backspace = 61704, Tab = 61705, Enter = 61709, Escape = 61723, Space = 61728, Delete = 61823,
                Up = 61824, Down = 61825;
// letters and digits: their character code
constexpr Int32 Left = 61826, Right = 61827, PageUp = 61828, PageDown = 61829, Home = 61830, End = 61831,
                Insert = 61832;
}
namespace Cursor {
// the last two: of several dragged nodes
constexpr Int32 Arrow = 2, Busy = 3, Pick = 4, Help = 5, Forbidden = 8, DropAccepted = 11, AllFit = 14, SomeFit = 15;
constexpr Int32 SizeH = 16, SizeV = 17, SizeAll = 18, Hand = 19, Grab = 20, Text = 21;
}
// Puts the pixel count above the low 14 bits, so 10 becomes 163840. The largest count that fits an
// Int32 this way is 131071.
constexpr Int32 GuiPixels(Int32 px) { return px << 14; }

// kinds of GUIs, for AddGui and for key 21 of description entries
namespace GuiId {
constexpr Int32 Switch = 400006001, Integer = 15, IntegerSlider = 1000490, IntegerList = 200000180, Real = 19,
                RealSlider = 1000489, RealField = 200000006;
constexpr Int32 Text = 130, TextField = 200000007, Time = 22, Vector = 23, Colour = 1000492, Date = 1009383,
                FileName = 1000478, Link = 1009415, Choice = 1100001;
constexpr Int32 Description = 1000469, TreeView = 1000475, BitmapButton = 1000479, Tabs = 1000495,
                ProgressBar = 200000265, HyperLink = 1009180, HtmlViewer = 200000114;
}
