#pragma once

#include "foundation/Expected.h"
#include "kestal/FileSequence.h"
#include "nubrixcore/VolumeGridMediumParams.h"

namespace Kestal::Nubrix {

// The grids of a sequence of volume files: their names, which of them suits which role, their extent in every frame.
// Made by a background job, never changed afterwards.
class OpenVdbGridSet {
 public:
  using SelectedGrid = VolumeGridMediumParams::SelectedGrid;
  using Geometry = OpenVdbGridInfo::Geometry;
  using MediumData = VolumeGridMediumParams::VolumeGridMediumParamsData;
  enum class GridRole : int { Scattering, Absorption, Emission, Velocity };

  // Of one grid in one frame; new: empty
  struct GridInfo {
    GridInfo() = default;
    explicit GridInfo(OpenVdbGridInfo const&);
    BoundingBox<Pos> boundingBox() const;  // empty unless all of it is finite
    Geometry geometry() const;

    static constexpr float infinity = BoundingBox<Pos>::infinity;
    Pos min{infinity, infinity, infinity}, max{-infinity, -infinity, -infinity};
    Pos cellSize{infinity, infinity, infinity};
  };

  OpenVdbGridSet();  // no grids, one frame
  // Relative files are looked for from the document's folder. Grids of later files are matched by name.
  // Files that only the server of a network render has are fetched for these frames alone, or for all when none are
  // given.
  static Expected<OpenVdbGridSet> loadFromSequence(FileSequence const&, Io::Path const& documentPath,
                                                   ArrayView<int const> fetchedFrames = {});
  static Io::Path resolveVdbPath(Io::Path const& file, Io::Path const& documentPath, bool isFetched = true);
  bool wasRead() const { return mWasRead; }      // false: none of the files was there, so nobody knows their grids
  bool isPartial() const { return mIsPartial; }  // some files were not fetched

  // Choices
  Stack<SelectedGrid> const& getGridNames(GridRole) const;
  static Stack<String> getSuggestedGridNames(GridRole);
  static Optional<int> findGridInexact(String const& name, ArrayView<SelectedGrid const>);
  int getDefaultGridNameIndex(Optional<SelectedGrid> const& previous, GridRole) const;

  // Extent at a moment. Samples are frame numbers of the sequence, not places in it.
  Geometry getGeometry(SampleInterpolation const&, int gridIndex) const;
  Geometry getGeometry(SampleInterpolation const&, SelectedGrid const&) const;
  // Of all grids that the medium uses
  Geometry getGeometry(MediumData const&) const;
  BoundingBox<Pos> getBox(MediumData const&, SampleInterpolation const&) const;  // at another moment
  String getInfoString(MediumData const&) const;                                 // for the object's panel

 private:
  void computeCachedGridNames(ArrayView<OpenVdbGridInfo const>);
  Geometry getGeometry(MediumData const&, SampleInterpolation const&) const;
  int findFile(int frame) const;

  bool mWasRead = false, mIsPartial = false;
  Array<String> mGridNames;
  Stack<SelectedGrid> mScalarGridChoices, mVelocityGridChoices;
  Stack<int> mFrames;          // the sequence's frame numbers, ascending
  int mFrameCount = 1;         // of files
  Stack<GridInfo> mGridInfos;  // of grid g in file f: [g * mFrameCount + f]
};

}
