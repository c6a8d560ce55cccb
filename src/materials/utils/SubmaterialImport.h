#pragma once

#include <unordered_map>

#include "materials/utils/MaterialImporter.h"

namespace Kestal::Nubrix {

// Brings the core materials that a new material uses into its document, each once, and links them.
class SubmaterialImport {
 public:
  SubmaterialImport(BaseMaterial& parent, BaseDocument* document, ImportSettings const& settings)
      : mParent(parent), mDocument(document), mSettings(settings) {}
  void link(int parameterId, EntityHolder<IMaterialHandle> const&);  // nothing without one, or when nobody can read it

 private:
  BaseMaterial& mParent;
  BaseDocument* mDocument;
  ImportSettings mSettings;
  std::unordered_map<IMaterialHandle const*, BaseMaterial*> mImported;
};

}
