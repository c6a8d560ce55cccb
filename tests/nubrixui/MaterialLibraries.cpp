// Lists of materials and their files, whole and damaged.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "dataobjects/MaterialHandles.h"
#include "kestal/DataSource.h"
#include "nubrixui/MaterialLibrary.h"
#include "tintora/TextureMap.h"

using namespace Kestal;
using namespace Kestal::Nubrix::MaterialLibrary;
using Kestal::Nubrix::IMaterialHandle;
using Kestal::Nubrix::PhysicalMtlHandle;
namespace fs = std::filesystem;

namespace {

// Each test works in a folder of its own, told apart by the process id. The constructor points
// KESTAL_DATA_DIR at it, and the destructor takes back both, so nothing leaks into the next test.
class MaterialLibraries : public testing::Test {
 protected:
  MaterialLibraries() {
    fs::create_directories(assets);
    setenv("KESTAL_DATA_DIR", root.c_str(), 1);
  }
  ~MaterialLibraries() override {
    unsetenv("KESTAL_DATA_DIR");
    fs::remove_all(root);
  }
  static Io::Path toPath(fs::path const& path) { return Io::Path(String::fromUtf8(path.string())); }
  fs::path write(std::string const& list) const {
    // The unnamed stream closes at the end of this statement, so the text is written out before
    // the path is returned.
    std::ofstream(root / "list.mtl") << list;
    return root / "list.mtl";
  }
  // What the user reads; empty: all is well.
  std::string load(Library& library, std::string const& list) const {
    try {
      library.addLocalMaterials(LibrarySource::File, toPath(write(list)));
      return {};
    } catch (Exception const& problem) { return problem.what(); }
  }

  // assets is built from root, so root must stay declared first.
  fs::path const root = fs::temp_directory_path() / ("nubrix_library_" + std::to_string(getpid())),
                 assets = root / "materials";
};

}

TEST_F(MaterialLibraries, KeepMaterialsWithTheImagesBesideThem) {
  auto const texture = makeEntity<TextureMap>();
  texture->data.dataSource = makeEntity<FileDataSource>(toPath(assets / "wood.jpg"), Optional<StringView>());
  auto const material = makeEntity<PhysicalMtlHandle>();
  material->data.baseColor = MaterialMapSlot(Rgb(1, 1, 1), texture);
  material->data.baseIor = MaterialMapSlot(1.7f);
  writeMaterialFile(toPath(assets / "a.material"), material);

  // The process may write no more than some bytes: the disk is full. The former file stays, and is named.
  signal(SIGXFSZ, SIG_IGN);
  rlimit unlimited{};
  getrlimit(RLIMIT_FSIZE, &unlimited);
  // Only the soft limit drops; a lowered hard limit could not be raised again without privileges.
  // With SIGXFSZ ignored, a write past 100 bytes fails with an error instead of ending the
  // process.
  rlimit const full{100, unlimited.rlim_max};
  // The first name fails while writing, the second already because its folder is missing.
  for (char const* const name : {"a.material", "missing/a.material"}) {
    setrlimit(RLIMIT_FSIZE, &full);
    std::string problem;
    try {
      writeMaterialFile(toPath(assets / name), makeEntity<PhysicalMtlHandle>());
    } catch (Exception const& error) { problem = error.what(); }
    // Lifted before the check, whose report may itself go to a file.
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_NE(problem.find(name), problem.npos) << problem;
  }

  // The folder may move.
  fs::rename(assets, root / "elsewhere");
  fs::rename(root / "elsewhere", assets);
  Library library;
  ASSERT_EQ(load(library, R"({"version": 1, "materials": [{"id": "a", "name": "Wood", "file": "a.material"}],
    "categories": [{"name": "Things", "categories": [{"name": "Boards", "materials": ["a"]}]}]})"),
            "");
  // Categories hold indices into the list of materials, not ids: "a" has become 0.
  EXPECT_EQ(library.getRoot().children[0]->children[0]->materials[0], 0);
  auto const read = dynamicPointerCast<PhysicalMtlHandle>(library.getMaterialEntity(0));
  ASSERT_TRUE(read);
  // Still the value of the first write: the failed attempt with a default material must not have
  // replaced it.
  EXPECT_TRUE(read->data.baseIor.get() == MaterialMapSlot(1.7f));
  auto const map = dynamicPointerCast<TextureMap>(read->data.baseColor.get().map);
  ASSERT_TRUE(map);
  auto const image = dynamicPointerCast<FileDataSource>(map->data.dataSource.get());
  EXPECT_EQ(image->data.path.get(), toPath(assets / "wood.jpg"));

  // Cut off anywhere, the file is named.
  auto const size = fs::file_size(assets / "a.material");
  // No length is above the one before, so the file is only ever cut. size - size is an empty file;
  // a plain 0 would be an int and leave the braces without one common type.
  for (auto const length : {size - 1, size / 2, size / 7, size - size}) {
    fs::resize_file(assets / "a.material", length);
    try {
      // The same material was read successfully above, so this throws only if the library goes
      // back to the file.
      library.getMaterialEntity(0);
      ADD_FAILURE() << length;
    } catch (Exception const& problem) {
      EXPECT_NE(std::string(problem.what()).find("a.material: "), std::string::npos) << problem.what();
    }
  }
}

TEST_F(MaterialLibraries, SayWhatIsWrongWithThem) {
  struct Case {
    char const *list, *problem;
  };
  for (
      Case const& c :
      {Case{"", "damaged"}, Case{"[]", "no material library"}, Case{R"({"version": 1, "materials": [)", "damaged"},
       Case{R"({"version": 2, "materials": []})", "newer version"},
       Case{R"({"version": 1, "materials": [{"id": "a", "name": "A"}]})", "no file"},
       Case{R"({"version": 1, "materials": [{"id": "a", "name": "A", "file": "../a"}]})", "no name of a file"},
       Case{R"({"version": 1, "materials": [{"id": "a", "name": "A", "file": "a", "preview": "/etc/passwd"}]})",
            "no name of a file"},
       Case{
           R"({"version": 1, "materials": [{"id": "a", "name": "A", "file": "a"}, {"id": "a", "name": "B", "file": "b"}]})",
           "Two materials"},
       Case{R"({"version": 1, "materials": [], "categories": [{"name": "X", "materials": ["a"]}]})",
            "no material with the id"}}) {
    Library library;
    std::string const text = load(library, c.list);
    EXPECT_NE(text.find(c.problem), text.npos) << c.list << " → " << text;
    EXPECT_NE(text.find("list.mtl: "), text.npos) << text;
    // Holds even where a sound entry comes before the faulty one, as with the two materials of id
    // "a": a refused list leaves nothing behind.
    EXPECT_EQ(library.getMaterialCount(), 0);
  }
}
