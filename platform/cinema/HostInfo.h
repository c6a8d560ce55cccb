#pragma once

#include "cinema/BaseContainer.h"

Int32 GetApiVersion();  // 24104 style; 0 before Start
Int32 GeGetVersionType();
Int32 GeGetSystemInfo();
Bool GeGetCinemaInfo(Int32 query);             // 9: runs without an interface
BaseContainer GeGetMemoryStat();               // entry 1 Int64: bytes in use by the process
BaseContainer GetMachineFeatures(Int32 type);  // type 1: entry 1040 Int32 = HostOptions::glslVersion; main thread
Int32 GetCpuCount();                           // logical processors
Filename GeGetPluginPath();                    // folder of the calling module
Filename GeGetPluginResourcePath();            // that folder / "res"
Filename GeGetStartupApplication();            // folder of the program
Filename GeGetStartupWritePath();              // exists and is writable
