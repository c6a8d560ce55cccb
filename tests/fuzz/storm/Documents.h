#pragma once

#include "Dice.h"
#include "cinema/BaseDocument.h"

constexpr Int32 STORM_WIDTH = 32, STORM_HEIGHT = 24;
constexpr char STORM_MESH[] = "storm.nbgeo";  // which proxies show, when it is there

// A random document of any registered nodes that renders one small pass. The files are given to parameters that name
// one. Foreign ones hold many nodes made for other renderers.
BaseDocument* makeDocument(Dice&, std::vector<Filename> const& files, bool isForeign);
// Proxies and volumes: up to a hundred at once; files for one, nothing for other objects; and what users do to those of
// a document, which is to reload them, to switch them off and on, and to scrub.
void insertFromFiles(Dice&, BaseDocument&, std::vector<Filename> const& files);
void giveFiles(Dice&, BaseObject&, std::vector<Filename> const& files);
void useFiles(Dice&, BaseDocument&);

void limitRender(BaseDocument&);  // to one small pass that writes no file
void limitHair(BaseDocument&);    // millions of strands fill the memory, and say no more than a thousand
