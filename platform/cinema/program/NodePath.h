#pragma once

#include <string>

#include "cinema/BaseDocument.h"

// Nodes and parameters as the command line names them: render, renderer, object/NAME, material/NAME; a parameter has
// /ID behind its node. `engine` is the render engine that "renderer" means; 0: the one of the active render settings.
// The engine's settings; 0: of the one that the render settings choose. A document that was never rendered with it gets
// them, as choosing it would. Null: there is no such engine.
BaseVideoPost* FindRenderer(RenderData* settings, Int32 engine);
BaseList2D* FindNode(BaseDocument* document, std::string const& path, Int32 engine, std::string& error);
// "render/5009=240"; the value gets the type that the parameter has
bool SetParameter(BaseDocument* document, std::string const& assignment, Int32 engine, std::string& error);
// "renderer/2501,renderer/2502=Why": false, with what follows the equals sign, when all of these parameters are 0 or
// empty.
bool HasOneOf(BaseDocument* document, std::string const& need, Int32 engine, std::string& error);
std::string DumpNode(BaseList2D& node);  // one line per stored parameter
