/*
 * Gives the panel, the map and the takeover of a former shader one set of ids, so that they agree
 * on where a value is stored. The ids are keys in saved containers: a changed one no longer finds
 * the value in older documents. The second set does the same for the host's shader, whose image
 * can be taken over.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the bitmap shader and the values of its choices.
namespace Kestal::Nubrix::BitmapParameter {

constexpr Int32 File = 11520, OpenFile = 11502, RevealFile = 11503, Reload = 11501, Summary = 11522;
constexpr Int32 Filtering = 11510, BlurByHeight = 1001068, Blur = 1001069;  // as TextureMap::InterpolationMode
constexpr Int32 Gamma = 11521, CustomGamma = 11532, Exposure = 11531;
constexpr Int32 RegionMode = 11541, RegionUnit = 11542, RegionU = 11543, RegionV = 11544, RegionWidth = 11545,
                RegionHeight = 11546;
constexpr Int32 AlphaSource = 11551, MonoSource = 11552, ColorSource = 11553;  // as NubrixBitmap::Channel
constexpr Int32 TileMode = 11562;                                              // 0, or a FilePatternParser::Kind
constexpr Int32 Pattern = 11563, TilesU = 11564, TilesV = 11565;
constexpr Int32 OffsetU = 11571, OffsetV = 11572, SizeU = 11573, SizeV = 11574, TilingU = 11575, TilingV = 11576;
constexpr Int32 FormerShader = 99999;

// The first three must keep the numbers of HostBitmapParameter::Profiles, as takeOverFormer copies
// them untranslated.
enum Gammas : Int32 { Automatic = 0, Linear = 1, Display = 2, Custom = 3 };
constexpr float DisplayGamma = 2.2f;
enum RegionModes : Int32 { WholeImage = 0, Crop = 1, Place = 2 };
enum Units : Int32 { Uv = 0, Pixels = 1 };

}

// Those of the host's own bitmap shader.
namespace Kestal::Nubrix::HostBitmapParameter {
constexpr Int32 File = 1000, Sampling = 1002, Exposure = 2010, Profile = 2017;
enum Profiles : Int32 { EmbeddedProfile = 0, LinearProfile = 1, DisplayProfile = 2 };
}
