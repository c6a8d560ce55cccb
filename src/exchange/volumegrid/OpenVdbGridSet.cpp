/*
 * Lists the grids of a sequence of volume files and answers which grid suits a role and how far it
 * extends at a moment. Loading finds each file, reads its grid list and fills a table with one row
 * for each grid name and one column for each file; the lists of choices are made from the names at
 * the end. Extents start from a sample's frame number, which is turned into a column, and are then
 * joined over two blended files or over the grids that a medium uses. Files that are missing or
 * lack a grid leave empty boxes in the table, which the joining has to expect.
 */
#include "exchange/volumegrid/OpenVdbGridSet.h"

#include <algorithm>
#include <cmath>
#include <cwchar>
#include <set>
#include <vector>

#include "cinema/NetRender.h"
#include "cinema/String.h"
#include "foundation/StringUtils.h"
#include "kestal/FileUtils.h"
#include "kestal/Str.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

using Geometry = OpenVdbGridSet::Geometry;
constexpr char CONSTANT[] = "constant";

// From the corners and the cell size.
void countCells(Geometry& geometry) {
  // Keeps the number within the range of int, as converting a larger float would be undefined.
  constexpr float MOST = 1e9f;
  for (int i = 0; i < 3; ++i) {
    // A cell that is only partly covered counts: an edge from -1 to 2 with cells of 0.4 gives 7.5,
    // so 8 cells.
    float const cells = std::ceil((geometry.boxMax[i] - geometry.boxMin[i]) / geometry.cellSize[i]);
    geometry.firstCell[i] = 0;
    // At least one cell for each axis, also for a flat box. The comparison is false for NaN too,
    // which comes from dividing infinities or zero by zero.
    geometry.endCell[i] = cells > 1 ? int(std::min(cells, MOST)) : 1;
  }
}

Geometry makeGeometry(BoundingBox<Pos> const& box, Pos const& cellSize) {
  Geometry geometry;
  if (!box.isFinite()) return geometry;
  for (int i = 0; i < 3; ++i) {
    // This way of indexing needs x, y and z to follow each other in Pos.
    geometry.boxMin[i] = (&box.min.x)[i];
    geometry.boxMax[i] = (&box.max.x)[i];
    geometry.cellSize[i] = (&cellSize.x)[i];
  }
  countCells(geometry);
  return geometry;
}

// Written as a negation so that NaN corners count as empty as well.
bool isEmpty(Geometry const& geometry) { return !(geometry.boxMin[0] <= geometry.boxMax[0]); }

int64_t countAllCells(Geometry const& geometry) {
  if (isEmpty(geometry)) return 0;
  // 64 bits are needed early: 2000 cells along each edge already make 8,000,000,000.
  int64_t count = 1;
  for (int i = 0; i < 3; ++i) count *= geometry.endCell[i] - geometry.firstCell[i];
  return count;
}

Pos least(Pos const& a, Pos const& b) { return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)}; }
Pos greatest(Pos const& a, Pos const& b) { return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)}; }

// "120x80x40 cm"
String formatSize(Geometry const& geometry) {
  constexpr Int32 LENGTH = FourCC("fmet");
  String texts[3], numbers[3];
  std::set<String> units;
  for (int i = 0; i < 3; ++i) {
    texts[i] =
        Converter::convertString(FormatNumber(GeData(Float(geometry.boxMax[i] - geometry.boxMin[i])), LENGTH, 1));
    // Splits the text after its leading digits, points and commas. The rest, with its blank, is
    // the unit, so "120 cm" becomes "120" and " cm".
    int end = 0;
    StringView const text = texts[i];
    while (end < text.size() && std::wcschr(L"0123456789.,", text[end])) ++end;
    numbers[i] = String(text.substr(0, end));
    if (end < text.size()) units.insert(String(text.substr(end)));
  }
  // The short form needs one common unit. Otherwise each edge keeps its own, as in "1.2 m x 80 cm
  // x 40 cm".
  if (units.size() == 1) return numbers[0] + L"x" + numbers[1] + L"x" + numbers[2] + *units.begin();
  return texts[0] + L" x " + texts[1] + L" x " + texts[2];
}

}

// --- One grid in one frame

OpenVdbGridSet::GridInfo::GridInfo(OpenVdbGridInfo const& info) {
  // Only corners and cell size are kept; geometry() counts the cells anew from them.
  Geometry const grid = computeCombinedGridGeometry(ArrayView<OpenVdbGridInfo const>(&info, 1));
  min = {grid.boxMin[0], grid.boxMin[1], grid.boxMin[2]};
  max = {grid.boxMax[0], grid.boxMax[1], grid.boxMax[2]};
  cellSize = {grid.cellSize[0], grid.cellSize[1], grid.cellSize[2]};
}

BoundingBox<Pos> OpenVdbGridSet::GridInfo::boundingBox() const {
  BoundingBox<Pos> box;
  // A new GridInfo has infinite corners and ends here, so a grid that a file lacks yields the
  // empty box.
  if (!BoundingBox<Pos>{min, max}.isFinite()) return box;
  box.extend(min);
  box.extend(max);
  return box;
}

Geometry OpenVdbGridSet::GridInfo::geometry() const { return makeGeometry(boundingBox(), cellSize); }

// --- Loading

OpenVdbGridSet::OpenVdbGridSet() { computeCachedGridNames({}); }

// A relative name belongs to the document's folder, wherever the program was started.
Io::Path OpenVdbGridSet::resolveVdbPath(Io::Path const& file, Io::Path const& documentPath, bool isFetched) {
  // A file beside the document wins over whatever the host's search would find.
  if (!file.isAbsolute() && !documentPath.empty())
    if (Io::Path const beside = documentPath / file; Io::fileExists(beside)) return beside;
  Filename folder, name, found;
  Converter::convertPath(documentPath, folder);
  Converter::convertPath(file, name);
  // The host searches its own folders here. The network service is passed only for files that are
  // to be fetched; the others are looked for without it.
  if (GenerateTexturePath(folder, name, Filename("vol"), isFetched ? GetGlobalNetRenderService() : nullptr, nullptr,
                          found)) {
    Io::Path path;
    Converter::convertPath(found, path);
    return path;
  }
  // Nothing was found, yet the caller gets a full path, whose absence it can test.
  return file.isAbsolute() ? file : documentPath / file;
}

Expected<OpenVdbGridSet> OpenVdbGridSet::loadFromSequence(FileSequence const& sequence, Io::Path const& documentPath,
                                                          ArrayView<int const> fetchedFrames) {
  OpenVdbGridSet set;
  if (sequence.empty()) return set;
  // The width of each table row, so it must be known before the first grid is entered.
  set.mFrameCount = sequence.size();
  for (FileSequence::Entry const& entry : sequence) set.mFrames.push_back(entry.frame);

  std::vector<OpenVdbGridInfo> grids;
  for (int file = 0; file < sequence.size(); ++file) {
    // An empty list of frames stands for all of them.
    bool const isFetched =
        fetchedFrames.empty() || std::ranges::find(fetchedFrames, sequence[file].frame) != fetchedFrames.end();
    Io::Path const path = resolveVdbPath(sequence[file].path, documentPath, isFetched);
    if (!Io::fileExists(path)) {
      // Only a missing file that was not asked for makes the set partial. LoadedSequence::load
      // takes that as a reason to load again when other frames are wanted.
      set.mIsPartial |= !isFetched;
      continue;
    }
    Array<OpenVdbGridInfo> found;
    try {
      found = getOpenVdbGridsInfo(path);
    } catch (OpenVdbException const& reason) {
      logInfo(String::fromUtf8(reason.what()));
      // An unreadable first file fails the whole sequence with a message. An unreadable later one
      // is only logged and leaves its column empty.
      if (file == 0) return String("Unable to load file: ") + sequence[file].path.getFileName();
      continue;
    }
    set.mWasRead = true;

    // Writers list their grids in any order, and some repeat a name.
    std::set<String> names;
    for (OpenVdbGridInfo const& info : found) {
      // Of several grids with one name in a file, the first counts.
      if (!names.insert(info.name).second) continue;
      auto const known = std::ranges::find(grids, info.name, &OpenVdbGridInfo::name);
      // Taken before push_back, which may invalidate the iterator. For a new name this is the old
      // number of grids, and thus the index of the row that is about to be added.
      int const grid = int(known - grids.begin());
      if (known == grids.end()) {
        grids.push_back(info);
        // Adds a whole row of empty boxes, so earlier files without this grid need no further
        // care. Existing entries keep their places.
        set.mGridInfos.resize(int(grids.size()) * set.mFrameCount);
      }
      // With 3 files, grid 1 in file 2 is entry 1 * 3 + 2 = 5.
      set.mGridInfos[grid * set.mFrameCount + file] = GridInfo(info);
    }
  }
  set.computeCachedGridNames(ArrayView<OpenVdbGridInfo const>(grids.data(), grids.size()));
  return set;
}

// The names must come in the order of the table's rows, because an index into mGridNames also
// selects the row. A grid of unknown kind is treated as a vector and so is offered in both lists.
// One of kind OTHER is in neither list but keeps its name, and with it its row.
void OpenVdbGridSet::computeCachedGridNames(ArrayView<OpenVdbGridInfo const> grids) {
  enum Kind { VECTOR = 1, OTHER = 2 };
  Stack<String> names;
  // Entry 0 of the scalar choices is no grid, so these choices are one ahead of the grid names
  // even if none was left out.
  mScalarGridChoices = {SelectedGrid{0, CONSTANT}};
  mVelocityGridChoices.clear();
  for (OpenVdbGridInfo const& grid : grids) {
    names.push_back(grid.name);
    if (grid.kind.value_or(VECTOR) != OTHER) mScalarGridChoices.push_back({1, grid.name});
    if (grid.kind.value_or(VECTOR) == VECTOR) mVelocityGridChoices.push_back({1, grid.name});
  }
  mGridNames = Array<String>(names);
}

// --- Choices

Stack<OpenVdbGridSet::SelectedGrid> const& OpenVdbGridSet::getGridNames(GridRole role) const {
  return role == GridRole::Velocity ? mVelocityGridChoices : mScalarGridChoices;
}

// The order is a ranking: getDefaultGridNameIndex takes the first name here that matches any
// choice.
Stack<String> OpenVdbGridSet::getSuggestedGridNames(GridRole role) {
  switch (role) {
    case GridRole::Scattering:
      return {"color", "albedo"};
    case GridRole::Absorption:
      return {"density", "smoke", "opacity", "fuel", "liquid", "attenuation", "absorption"};
    case GridRole::Emission:
      return {"temp", "fire", "emission", "heat", "fuel"};
    case GridRole::Velocity:
      break;
  }
  return {};
}

// Whole names are tried on all choices before parts of names. Among "density_old" and "density",
// the name "density" therefore finds index 1, although index 0 contains it too.
Optional<int> OpenVdbGridSet::findGridInexact(String const& name, ArrayView<SelectedGrid const> choices) {
  String const wanted = Str::toLower(name);
  for (int i = 0; i < int(choices.size()); ++i)
    if (Str::toLower(choices[i].name) == wanted) return i;
  for (int i = 0; i < int(choices.size()); ++i)
    if (StringView(Str::toLower(choices[i].name)).find(name)) return i;
  return {};
}

// The previous choice comes first, then the suggested names. Failing both, absorption takes entry
// 1, the first real grid after the constant, and the other roles take entry 0. The velocity list
// can be empty, so callers must check before they use the index there.
int OpenVdbGridSet::getDefaultGridNameIndex(Optional<SelectedGrid> const& previous, GridRole role) const {
  Stack<SelectedGrid> const& choices = getGridNames(role);
  if (previous)
    if (Optional<int> const found = findGridInexact(previous->name, choices)) return *found;
  for (String const& name : getSuggestedGridNames(role))
    if (Optional<int> const found = findGridInexact(name, choices)) return *found;
  return role == GridRole::Absorption && choices.size() > 1 ? 1 : 0;
}

// --- Extent

int OpenVdbGridSet::findFile(int frame) const {
  // The first file at or after the frame, or the last file if there is none. With files at 10, 20
  // and 30, frame 15 gives place 1 and frame 35 gives place 2.
  int const place = int(std::ranges::lower_bound(mFrames, frame) - mFrames.begin());
  return std::min(place, mFrameCount - 1);
}

Geometry OpenVdbGridSet::getGeometry(SampleInterpolation const& interpolation, int gridIndex) const {
  // gridIndex itself is not checked: it must be a place in mGridNames.
  if (!interpolation.isValid() || mGridInfos.empty()) return {};
  auto const getInfo = [&](int frame) -> GridInfo const& {
    return mGridInfos[gridIndex * mFrameCount + findFile(frame)];
  };
  GridInfo const& first = getInfo(interpolation.firstSample());
  if (!interpolation.isInterpolated()) return first.geometry();

  GridInfo const& second = getInfo(*interpolation.secondSample());
  BoundingBox<Pos> const a = first.boundingBox(), b = second.boundingBox();
  // If only one of the two files has the grid, its box is used alone. This also keeps infinite
  // corners out of the joined box below.
  if (!b.isFinite()) return first.geometry();
  if (!a.isFinite()) return second.geometry();
  // The picture blends both files, so each shows up to its own edges.
  return makeGeometry({least(a.min, b.min), greatest(a.max, b.max)}, least(first.cellSize, second.cellSize));
}

Geometry OpenVdbGridSet::getGeometry(SampleInterpolation const& interpolation, SelectedGrid const& grid) const {
  // The test of the kind is in the loop's condition, so the constant choice gets no extent, even
  // if a file has a grid of the same name.
  for (int i = 0; grid.kind == 1 && i < int(mGridNames.size()); ++i)
    if (mGridNames[i] == grid.name) return getGeometry(interpolation, i);
  return {};
}

Geometry OpenVdbGridSet::getGeometry(MediumData const& medium) const {
  return getGeometry(medium, medium.sampleInterpolation.get().value.get());
}

Geometry OpenVdbGridSet::getGeometry(MediumData const& medium, SampleInterpolation const& interpolation) const {
  Geometry sum;
  // Velocity is not among the mappings and adds nothing to the extent.
  for (auto const& mapping : {medium.emission.get(), medium.scattering.get(), medium.absorption.get()}) {
    if (!mapping.enabled) continue;
    Geometry const grid = getGeometry(interpolation, mapping.grid);
    for (int i = 0; i < 3; ++i) {
      sum.boxMin[i] = std::min(sum.boxMin[i], grid.boxMin[i]);
      sum.boxMax[i] = std::max(sum.boxMax[i], grid.boxMax[i]);
      sum.cellSize[i] = std::min(sum.cellSize[i], grid.cellSize[i]);
    }
  }
  // Counted from the joined box and the smallest cell, not added up: a box of length 10 with grids
  // of cell size 0.5 and 0.25 has 40 cells along that edge.
  countCells(sum);
  if (medium.flipYz.get()) sum.flipFrameYz();
  return sum;
}

BoundingBox<Pos> OpenVdbGridSet::getBox(MediumData const& medium, SampleInterpolation const& interpolation) const {
  Geometry const extent = getGeometry(medium, interpolation);
  return {{extent.boxMin[0], extent.boxMin[1], extent.boxMin[2]},
          {extent.boxMax[0], extent.boxMax[1], extent.boxMax[2]}};
}

// Uses the paths stored in the medium and does not look for files itself. Without a first path it
// stops early. The empty line for a single file stands in for the second name, so the lines below
// keep their places when blending starts.
String OpenVdbGridSet::getInfoString(MediumData const& medium) const {
  SampleInterpolationWithPaths const files = medium.sampleInterpolation.get();
  SampleInterpolation const interpolation = files.value.get();
  String text;
  if (mFrameCount >= 2) {
    text << L"Frame: " + toStr(interpolation.isValid() ? interpolation.firstSample() : 0);
    if (interpolation.isInterpolated()) text << L" - " + toStr(*interpolation.secondSample());
    text << L"\n";
  }
  auto const addFile = [&](Io::Path const& path) { text << path.getFileName() + L" (" + path.nativeStr() + L")\n"; };
  if (files.firstSamplePath.get().empty()) return text + L"No file loaded";
  addFile(files.firstSamplePath.get());
  if (interpolation.isInterpolated())
    addFile(files.secondSamplePath.get());
  else
    text << L"\n";

  Geometry const all = getGeometry(medium);
  if (isEmpty(all)) return text + L"Size: empty";
  text << L"Size: " + formatSize(all) + L"\nCells size: ";
  for (int i = 0; i < 3; ++i) text << toStr(all.endCell[i] - all.firstCell[i]) << (i < 2 ? L'x' : L'\n');
  text << L"Total cells: " + toStr(countAllCells(all)) + L"\n\nGrids:\n";
  // Each grid is counted with its own box and cells, so these numbers need not add up to the total
  // above.
  for (int i = 0; i < int(mGridNames.size()); ++i)
    text << mGridNames[i] + L" [" + toStr(countAllCells(getGeometry(interpolation, i))) + L" cells]\n";
  return text;
}

}
