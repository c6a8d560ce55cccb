#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "support/RunningPlugin.h"

// The plug-in with an empty document for the nodes that a test makes.
class NodesInDocument : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  BaseShader* insertShader(Int32 type) {
    BaseShader* const shader = BaseShader::Alloc(type);
    document->InsertShader(shader);
    return shader;
  }

  BaseDocument* document = nullptr;
};
