#pragma once

#include <string>
#include <string_view>

#include "cinema/Types.h"

class QImage;

// Line icons, written as text on a grid of 32 by 32. Any thread.
//   #8BF        colour of what follows: lines, with one letter more (#8BF4) filled, 0 to F opaque
//   M x y  L x y  Q cx cy x y  C ax ay bx by x y  Z      a path, as in SVG
//   O x y rx ry    an ellipse        R x y w h r          a box with round corners
//   T x y          from here on everything is moved, for several icons side by side
QImage DrawIcon(std::string_view shapes, int width = 32, int height = 32);

// Draws all icons that a text file describes into its folder: "name: shapes", or "name WIDTH: shapes" for several side
// by side; indented lines go on. Other lines are for readers. False: one could not be written.
Bool DrawIconFile(std::string const& file);

std::string_view GetHostIcon(Int32 id);  // of the host's own nodes, commands and buttons; empty: it has none
