#pragma once

#include "cinema/MultipassBitmap.h"

// Writes the files that the render settings ask for. `frame` is the number to put into the names, -1 for a single
// picture. False when one could not be written; it then lies beside the document, or where the host may write, and the
// console names the place.
Bool SaveRenderedImages(MultipassBitmap const& image, BaseContainer const& settings, BaseDocument* document,
                        Int32 frame);
// The files that it writes for a frame; of render passes in files of their own the one of that name.
std::vector<Filename> GetImageNames(BaseContainer const& settings, BaseDocument* document, Int32 frame,
                                    String const& pass);
// Tries, before a render, the places that SaveRenderedImages would write to, and leaves nothing there: the file that
// could not be written, or an empty name.
Filename FindUnwritableImage(BaseContainer const& settings, BaseDocument* document);
// Where SaveRenderedImages puts a single picture: the name of the settings, its tokens replaced.
Filename GetImageName(BaseContainer const& settings, BaseDocument* document);
