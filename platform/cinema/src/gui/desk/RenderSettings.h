#pragma once

class QWidget;

// The render settings of the active document: the picture itself, then every renderer and effect.
QWidget* MakeRenderSettings();
void RefreshRenderSettings(QWidget& widget);
