#pragma once

class QWidget;

// The active view of the active document: what it shows, selecting, moving things and turning the camera.
QWidget* MakeViewWidget();
