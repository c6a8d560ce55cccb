/*
 * Default answers for an area whose plug-in overrides nothing: it opens, has no size of its own
 * and leaves input unhandled, while DrawMsg drops the message and passes its rectangle to Draw.
 */
#include "cinema/GeUserArea.h"

Bool GeUserArea::Init() { return true; }
Bool GeUserArea::InitValues() { return true; }
Bool GeUserArea::GetMinSize(Int32&, Int32&) { return false; }
void GeUserArea::Sized(Int32, Int32) {}
void GeUserArea::Draw(Int32, Int32, Int32, Int32) {}
void GeUserArea::DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) { Draw(x1, y1, x2, y2); }
Bool GeUserArea::InputEvent(BaseContainer const&) { return false; }
Bool GeUserArea::CoreMessage(Int32, BaseContainer const&) { return true; }
void GeUserArea::Timer(BaseContainer const&) {}
Bool GeUserArea::Message(BaseContainer const&, BaseContainer&) { return false; }
