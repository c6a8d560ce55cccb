#pragma once

#include "dataobjects/DataObject.h"
#include "dataobjects/IMaterialHandle.h"
#include "nubrixcore/Types.h"

// Ready-made materials, each a file of its own, and the list that names and sorts them:
//   {"version": 1, "materials": [{"id", "name", "file", "preview"}],
//    "categories": [{"name", "materials": [ids], "categories": […]}]}
// Files stand in the folder of assets and are named without any folder: a library from outside reaches no others.
namespace Kestal::Nubrix::MaterialLibrary {

enum class LibrarySource : int { Installed = 0, File = 1 };  // the list in the folder of assets, or another one
struct Material : DataObject<Material> {
  Property<String> id{"id"};  // never changes between versions
  Property<String> name{"name"};
  Property<String> file{"file"};
  Property<Stack<uint8_t>> preview{"preview"};  // image file bytes; none: there is no such file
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
  ~Library();
  // Exception with a readable text; the library is then as before.
  void addLocalMaterials(LibrarySource, Optional<Io::Path> const&);
  EntityHolder<IMaterialHandle> getMaterialEntity(int index) const;  // Exception when the file is missing or damaged
  String getMaterialName(int) const;
  String getMaterialId(int) const;
  void incrementMaterialUsageCount(int);
  int getMaterialUsageCount(int) const;
  int getMaterialCount() const;
  Material const& getMaterial(int) const;
  Category const& getRoot() const;

 private:
  struct Entry {
    AutoPtr<Material> material;
    int usageCount = 0;
  };
  Stack<Entry> mEntries;
  Category mRoot;
};

// <data root>/materials when it exists
namespace Paths {
Optional<Io::Path> assetsDirectory();
}
// For making libraries. Images that lie beside the file are named without their folder.
void writeMaterialFile(Io::Path const&, EntityHolder<IMaterialHandle> const&);

}
