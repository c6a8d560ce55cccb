/*
 * Offers the plug-in helpers for the host's main window, token replacement in texts, saving
 * bitmaps and previewing shaders; bitmaps and the document come by reference, so a caller must
 * have them before it calls.
 */
#pragma once

#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "foundation/String.h"
#include "kestal/WindowSystem.h"

namespace Kestal {
WindowHandle getMainC4DWindowHandle();
namespace Nubrix {
String replaceNubrixToken(String const& text, String const& token, String const& value);
// Both report a file that could not be written through logMessage.
void saveBitmap(MultipassBitmap&, BaseDocument&, ColorProfile const&, Filename file, int format, SAVEBIT flags,
                bool separateAlpha, int layerIndex);
void saveBitmapLayers(MultipassBitmap&, BaseDocument&, ColorProfile const&, Filename file, int format, SAVEBIT flags,
                      bool passTokenAtEnd);
bool renderShaderPreview(BaseShader&, BaseBitmap&, int width, int height);
}
}
