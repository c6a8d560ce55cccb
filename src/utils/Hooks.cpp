#include "utils/Hooks.h"

// Not built yet: nobody is asked.
void PickSessionDataHandler::StartObjectPickSession(ObjectCallback, void*, bool, BaseDocument*) {}
void PickSessionDataHandler::StartPointPickSession(PointCallback, void*) {}
void PickSessionDataHandler::StopPickSession(BaseDocument*) {}
bool PickSessionDataHandler::isPointWanted() { return false; }
bool PickSessionDataHandler::answerPoint(BaseDocument&, BaseDraw&, Int32, Int32) { return false; }
