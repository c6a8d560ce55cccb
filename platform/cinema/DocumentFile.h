#pragma once

#include "cinema/SceneSaverData.h"
#include "cinema/String.h"

namespace DocumentFormat {
constexpr Int32 Binary = 1001026, Json = 1001027;
}

// 0 or Objects|Materials = everything; binary or JSON, told apart by content; any thread
BaseDocument* LoadDocument(Filename const&, SCENEFILTER, BaseThread* = nullptr, String* error = nullptr);
Bool MergeDocument(BaseDocument* into, Filename const&, SCENEFILTER, String* error = nullptr);  // 1002
// A DocumentFormat, or the id of a saver plug-in; any thread (backups are saved by render threads)
Bool SaveDocument(BaseDocument*, Filename const&, Int32 flags, Int32 format);
BaseDocument* ParseDocument(char const* json, String* error = nullptr);  // for tests
