#pragma once

#include <functional>
#include <utility>

#include "cinema/BaseDraw.h"
#include "cinema/PolygonObject.h"
#include "cinema/src/render/RayWalk.h"

class ShadedView;

// What the host's views show of a document. Main thread.

// Every object of the document that draws itself and is switched on in views. What generators made of them is left out.
void VisitDrawnObjects(BaseDocument& document, std::function<void(BaseObject&)> const& visit);

// The surfaces in a view, also of what instances show, by object and its place in the world.
struct ShownMesh {
  PolygonObject const* mesh;  // null: a floor, which lies in its xz plane and ends far away
  Matrix place;
  BaseObject* object;  // of the document: the mesh itself, or the generator or instance that shows it
  ListedObject const* listed;
  Bool isWire = false;  // a display tag asks for its edges instead of its faces
};
std::vector<ShownMesh> GetShownMeshes(RayWalk const& walk);  // of a walk for views, which must outlive them
std::vector<std::pair<Vector, Vector>> GetEdges(ShownMesh const& shown);  // in the world, each once

constexpr Float FloorReach = 1e5;

constexpr Float NearestDepth = 1e-3;  // what is nearer to a camera is cut off, unless the view is parallel

// Where polygons are drawn: without end when the camera is among them, nowhere when all are behind it.
struct ScreenBox {
  Float left, top, right, bottom;
};
ScreenBox GetScreenBox(PolygonRun const& run, BaseView::Projection const& fromObject);

// A line of the world in pixels, with depths; cut off at the camera. False: all of it is behind.
Bool ProjectLine(BaseView::Projection const& view, Vector const& a, Vector const& b, std::pair<Vector, Vector>& line);

// The caller's. The surfaces are those of the view's last picture.
BaseBitmap* PaintView(BaseDraw& view, ShadedView& surfaces);
