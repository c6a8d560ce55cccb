#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeRegistry.h"
#include "support/RunningPlugin.h"

// Documents with one material as older versions of the plug-in saved them.
template<Int32 type> class OldFiles : public RunningPlugin {
 protected:
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // Reads a document as if that version had saved it.
  void openFrom(Int32 level, char const* json) {
    BaseDocument::Free(document);
    document = ParseDocument(json);
    saveAndOpen(level);
  }
  void saveAndOpen(Int32 level) {
    constexpr Int32 BINARY = DocumentFormat::Binary;
    Filename const file("mfs://old");
    Int32& levelOfFiles = const_cast<NodeTypeInfo*>(FindNodeType(type))->diskLevel;
    Int32 const newest = std::exchange(levelOfFiles, level);
    EXPECT_TRUE(SaveDocument(document, file, 0, BINARY));
    levelOfFiles = newest;
    BaseDocument::Free(document);
    document = LoadDocument(file, {});
    ASSERT_TRUE(document);
  }
  BaseContainer const& getParameters() { return *document->GetFirstMaterial()->GetDataInstance(); }

  BaseDocument* document = nullptr;
};
