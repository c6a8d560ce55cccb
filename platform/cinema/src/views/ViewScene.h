#pragma once

#include <functional>
#include <utility>

#include "cinema/BaseDraw.h"
#include "cinema/PolygonObject.h"
#include "cinema/src/render/RayWalk.h"

// What the host's views show of a document. Main thread.

// Every object of the document that draws itself and is switched on in views. What generators made of them is left out.
void VisitDrawnObjects(BaseDocument& document, std::function<void(BaseObject&)> const& visit);

// The polygons in a view, also of what instances show, by object and its place in the world.
struct ShownMesh {
  PolygonObject const* mesh;
  Matrix place;
  BaseObject* object;  // of the document: the mesh itself, or the generator or instance that shows it
};
std::vector<ShownMesh> GetShownMeshes(BaseDocument& document);

// A line of the world in pixels, with depths; cut off at the camera. False: all of it is behind.
Bool ProjectLine(BaseView::Projection const& view, Vector const& a, Vector const& b, std::pair<Vector, Vector>& line);

BaseBitmap* PaintView(BaseDraw& view);  // the caller's
