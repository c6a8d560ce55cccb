#pragma once

#include "Dice.h"
#include "cinema/BaseDocument.h"

constexpr Int32 STORM_WIDTH = 32, STORM_HEIGHT = 24;
constexpr char STORM_MESH[] = "storm.nbgeo";  // which proxies show, when it is there

// A random document of any registered nodes that renders one small pass. The files are given to parameters that name
// one. Foreign ones hold many nodes made for other renderers.
BaseDocument* makeDocument(Dice&, std::vector<Filename> const& files, bool isForeign);
void limitRender(BaseDocument&);  // to one small pass that writes no file
void limitHair(BaseDocument&);    // millions of strands fill the memory, and say no more than a thousand
