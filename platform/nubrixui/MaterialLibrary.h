#pragma once

#include "dataobjects/DataObject.h"
#include "dataobjects/IMaterialHandle.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix::MaterialLibrary {

enum class LibrarySource : int { Installed = 0, File = 1 };
struct Material : DataObject<Material> {
  Property<String> id{"id"};  // never changes between versions
  Property<String> name{"name"};
  Property<String> file{"file"};
  Property<Stack<uint8_t>> preview{"preview"};  // image file bytes
};
struct Category {
  String name;
  Stack<AutoPtr<Category>> children;
  Stack<int> materials;
};

// filled on a worker, then read by the main thread
class Library : public Noncopyable {
 public:
  Library();
  void addLocalMaterials(LibrarySource, Optional<Io::Path> const&);  // Exception with a readable text
  EntityHolder<IMaterialHandle> getMaterialEntity(int index) const;  // Exception when the file is missing or damaged
  String getMaterialName(int) const;
  String getMaterialId(int) const;
  void incrementMaterialUsageCount(int);
  int getMaterialUsageCount(int) const;
  int getMaterialCount() const;
  Material const& getMaterial(int) const;
  Category const& getRoot() const;
};

// <data root>/materials when it exists
namespace Paths {
Optional<Io::Path> assetsDirectory();
}
void writeMaterialFile(Io::Path const&, EntityHolder<IMaterialHandle> const&);  // for making libraries

}
