#pragma once

// When the program crashes this is called first; then the calls are shown that led there.
void sayAtCrash(void (*words)());
