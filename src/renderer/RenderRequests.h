#pragma once

#include "cinema/Types.h"

// What a render is told beside its document, in the container of RenderVP::attachRenderingFlags.
namespace Kestal::Nubrix::RenderRequest {
constexpr Int32 Material = 1000, Scale = 1001, Reduced = 1002;               // thumbnails, as MatPreviewGenerateImage
constexpr Int32 ExportPath = 2000, ExportWidth = 2001, ExportHeight = 2002;  // a scene for the core alone
}
