#pragma once

#include "materials/NodesInDocument.h"
#include "renderer/MaterialPool.h"

// A document whose materials a pool turns into those of the core.
class MaterialsInPool : public NodesInDocument {
 protected:
  void SetUp() override {
    NodesInDocument::SetUp();
    pool.initialize(document, Kestal::Nubrix::MaterialPool::Flag::NoHostShading);
  }
  void TearDown() override {
    pool.finalize();
    NodesInDocument::TearDown();
  }

  Kestal::Nubrix::MaterialPool pool;
};
