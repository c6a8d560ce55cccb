/*
 * Keeps one shared copy of each grid in use, found by path and name, and works out how far
 * velocities carry a box. The table holds grids weakly, so a grid lives only as long as somebody
 * outside holds it. The table's lock covers finding an entry, while each entry's own lock covers
 * the slow reading, so different grids can load at the same time.
 */
#include "nubrixcore/src/media/LoadedGrid.h"

#include <filesystem>
#include <map>

#include "kestal/Locks.h"
#include "nubrixcore/src/media/VolumeLibrary.h"

namespace Kestal::Nubrix {
namespace {

// Grids that somebody holds
struct GridKey {
  String path, name;
  auto operator<=>(GridKey const&) const = default;
};
struct KnownGrid : Polymorphic {
  SimpleLock reading;  // guards the rest: others who want the same grid wait for it
  std::pair<std::filesystem::file_time_type, uintmax_t> fileState;
  WeakPtr<LoadedGrid const> grid;
};
struct KnownGrids {
  SimpleLock lock;
  std::map<GridKey, SharedPtr<KnownGrid>> grids;
};
KnownGrids& getKnownGrids() {
  static KnownGrids known;
  return known;
}

}

BoundingBox<Pos> LoadedGrid::getReach(BoundingBox<Pos> const& box, float earliest, float latest) const {
  constexpr float FARTHEST = 100;  // times its size: what goes farther is gone
  BoundingBox<Pos> reach = box;
  if (!box.isFinite()) return reach;
  Dir least, greatest;
  visit([&](auto const&, Dir const& velocity) {
    // One number that is NaN or infinite spoils the sum, so the whole velocity is left out.
    if (!std::isfinite(velocity.x + velocity.y + velocity.z)) return;
    least = {std::min(least.x, velocity.x), std::min(least.y, velocity.y), std::min(least.z, velocity.z)};
    greatest = {std::max(greatest.x, velocity.x), std::max(greatest.y, velocity.y), std::max(greatest.z, velocity.z)};
  });
  Pos const sides = box.max - box.min;
  float const most = FARTHEST * std::max({sides.x, sides.y, sides.z});
  auto const getWay = [most](float velocity, float time) { return std::clamp(velocity * time, -most, most); };
  // Velocity times time is greatest or least at the ends of both ranges, so four pairs are enough.
  // With x from 0 to 2, a greatest velocity of 3 and a latest time of 0.5, the box reaches x =
  // 3.5.
  for (Dir const& velocity : {least, greatest})
    for (float const time : {earliest, latest}) {
      Pos const way(getWay(velocity.x, time), getWay(velocity.y, time), getWay(velocity.z, time));
      reach.extend(box.min + way);
      reach.extend(box.max + way);
    }
  return reach;
}

SharedPtr<LoadedGrid const> LoadedGrid::load(Io::Path const& path, String const& name) {
  SharedPtr<KnownGrid> known;
  {
    KnownGrids& all = getKnownGrids();
    std::lock_guard const guard(all.lock);
    // A count of 1 means that no load is using the entry, as new holders need the table's lock.
    std::erase_if(all.grids,
                  [](auto const& entry) { return entry.second.getStrongCount() == 1 && !entry.second->grid.lock(); });
    SharedPtr<KnownGrid>& entry = all.grids[{path.nativeStr(), name}];
    if (!entry) entry = makeSharedPtr<KnownGrid>();
    known = entry;
  }
  std::lock_guard const guard(known->reading);
  std::filesystem::path const file = path.nativeStr().toUtf8();
  std::error_code error;
  // Taken before reading: if the file changes meanwhile, the old state is kept and the next load
  // reads again.
  std::pair const state(std::filesystem::last_write_time(file, error), std::filesystem::file_size(file, error));
  if (auto grid = known->grid.lock(); grid && state == known->fileState) return grid;
  // If this throws or finds nothing, no grid is remembered and the next load tries again.
  auto const grid = VolumeLibrary::get().readGrid(path, name);
  known->grid = grid;
  known->fileState = state;
  return grid;
}

std::vector<SharedPtr<LoadedGrid const>> LoadedGrid::getAll() {
  std::vector<SharedPtr<LoadedGrid const>> loaded;
  KnownGrids& all = getKnownGrids();
  std::lock_guard const guard(all.lock);
  for (auto& [key, known] : all.grids) {
    // Waiting here would hold up the whole table until a file is read.
    std::unique_lock const isReady(known->reading, std::try_to_lock);
    if (!isReady) continue;
    if (auto grid = known->grid.lock()) loaded.push_back(std::move(grid));
  }
  return loaded;
}

void OpenVdbFile::invalidateCachedGrids(Io::Path const& path) {
  KnownGrids& all = getKnownGrids();
  std::lock_guard const guard(all.lock);
  // Holders keep their grids, but the next load reads the file even if it is unchanged.
  std::erase_if(all.grids, [&](auto const& entry) { return entry.first.path == path.nativeStr(); });
}

}
