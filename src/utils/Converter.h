#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/Filename.h"
#include "kestal/Color.h"
#include "kestal/Path.h"
#include "nubrix/C4DNodeUuid.h"
#include "tintora/ShadingTypes.h"

// Small values between the host and the foundation library.
namespace Converter {
void ConvertString(Kestal::String const& source, String& target);
Kestal::String convertString(String const&);
void convertPath(Kestal::Io::Path const& source, Filename& target);
void convertPath(Filename const& source, Kestal::Io::Path& target);

BaseDocument* findDocumentByMarker(GeMarker const&);  // among the open ones; or null
BaseObject* findObjectByUuid(BaseDocument&, Kestal::Nubrix::C4DNodeUuid const&, int type);  // type 0: any

// Host ray bits by the core's ray type.
constexpr Int32 RaybitMap[] = {0x400, 0x10, 0x40, 0};

inline Kestal::Rgb toRgb(Vector const& v) { return {float(v.x), float(v.y), float(v.z)}; }
inline Kestal::Pos toPos(Vector const& v) { return {float(v.x), float(v.y), float(v.z)}; }
inline Vector toVector(Kestal::Rgb const& c) { return {c.r, c.g, c.b}; }
Kestal::AffineTm toAffineTm(Matrix const&);
}
