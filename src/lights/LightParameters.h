/*
 * Numbers by which the light and the host's light keep their settings in their containers. Both
 * namespaces use names such as Kind, so code that needs both must qualify one of them.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the light object and the values of its choices.
namespace Kestal::Nubrix::LightParameter {

// Kind decides which of the three shape parameters is read.
constexpr Int32 Kind = 6010, FlatShape = 6020, SectorShape = 6021, SolidShape = 6022;
constexpr Int32 Radius = 6030, Length = 6031, SizeX = 6032, SizeY = 6033, SizeZ = 6034, Opening = 6035, Segments = 6040;
constexpr Int32 Directionality = 6050, TwoSided = 6060;
constexpr Int32 UseRgb = 6110, Color = 6111, UseTemperature = 6120, Temperature = 6121;
constexpr Int32 Intensity = 6125, Unit = 6126, UnitIntensity = 6127;
constexpr Int32 VisibleDirectly = 6130, VisibleInReflections = 6131, VisibleThroughRefractions = 6132,
                VisibleSurface = 6133, ShowInViewport = 6135, Caustics = 6136, EvenSurface = 6140;
constexpr Int32 UseProfile = 6160, ProfileFile = 6161, Shadowless = 6170, Unsampled = 6171;
constexpr Int32 ListMode = 6210, List = 6220, ListWithChildren = 6230;

enum Kinds : Int32 { Flat = 0, Sector = 1, Solid = 2 };
// No code occurs under two kinds, so one number names the shape: 0 and 1 are flat, 10 is a sector,
// 20 to 22 are solid.
enum ShapeCode : Int32 { Rectangle = 0, Disc = 1, Cap = 10, Sphere = 20, Cube = 21, Cylinder = 22 };
// Radians of the full cone, so 90 degrees, or 45 to each side of the axis.
constexpr double DefaultOpening = 1.5707963267948966;

}

// Parameters of the host's light object and two of its kinds.
namespace Kestal::Nubrix::HostLightParameter {
constexpr Int32 Colour = 90000, Brightness = 90001, Kind = 90002, Shadow = 90003, ConeAngle = 90011, Falloff = 90025;
constexpr Int32 OneSided = 100007, Width = 100010, Height = 100011, Depth = 100012, ShapeLink = 100014,
                AreaShape = 100015;
constexpr Int32 VisibleDirectly = 100021, VisibleInReflections = 100022, VisibleInHighlights = 100032,
                VisibleIntensity = 100028;  // of an area light's surface
enum Kinds : Int32 { Spot = 1, Distant = 3, Area = 8 };
}
