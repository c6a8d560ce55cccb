#pragma once

#include <set>

#include "cinema/AtomArray.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseTime.h"
#include "cinema/String.h"
#include "cinema/Vector.h"
#include "exchange/proxy/MeshCollector.h"
#include "foundation/Optional.h"
#include "nubrix/Forward.h"
#include "nubrixcore/MeshFile.h"

class PolygonObject;

namespace Kestal::Nubrix {

// Host objects as the source of one mesh file. Each snapshot moves the document to its time, so the writer has to ask
// for them in order, on the main thread. After the last one, or with the exporter's end, the document has its own time
// again.
class MeshExporter final : public Io::IMesh {
 public:
  struct ExportSettings {
    int fromFrame = 0, toFrame = -1;               // to < from: the present moment only
    int frameStep = 1, stepDivisor = 1;            // frames between snapshots: their quotient
    bool redrawViews = false;                      // at every step
    int timingCount = 0;                           // 0: no offset; 1 … 64
    double timingOffset = 0;                       // of all times, in frames / stepDivisor
    double timingScale = 50;                       // of both terms of the times' fractions
    ::String statusName;                           // in the status line; empty: nothing
    double progressOffset = 0, progressRange = 0;  // this file's share of the status bar, 0 … 1
    int pickedCount = 0;                           // the first objects: they count even when renders leave them out
  };

  // Without a reference, positions count from where the first mesh lies at the first snapshot.
  MeshExporter(BaseDocument&, AtomArray const& objects, ExportSettings const&, Optional<Matrix> const& reference);
  ~MeshExporter() override;
  bool isEmpty() const { return mIsEmpty; }                  // no snapshot has a mesh: the last one failed
  String const& getErrorText() const { return mErrorText; }  // why another one failed, when it is known

  int64_t getAnimationTimeStart() const override;
  int64_t getTimePerAnimationSnapshot() const override;
  int getAnimationSnapshotCount() const override;
  bool getAnimationSnapshot(int index, Io::IMeshSnapshot&) const override;
  BoundingBox<Pos> getAnimationSnapshotBBox(int) const override { return {}; }  // the writer works it out
  bool getPointCloud(int, Stack<Pos>&, float) const override { return false; }
  String getObjectName() const override { return String("Object"); }
  String getMaterialName() const override { return String("Material"); }
  float getScale() const override;
  bool hasChangingTopology() const override { return true; }  // the writer finds out whether it does

 private:
  MeshCollector collectMeshes() const;
  void nameMissing(MeshCollector const&) const;
  bool isAnimated() const { return mSettings.toFrame >= mSettings.fromFrame; }
  BaseTime getSnapshotTime(int index) const;
  void showProgress(int index) const;
  bool evaluate(BaseTime const&) const;  // the whole document
  bool walkTo(int index) const;
  void restoreTime() const;

  BaseDocument& mDocument;
  ExportSettings const mSettings;
  BaseLinkArray mObjects;  // expressions of the document may delete some while its time moves
  mutable Optional<Matrix> mReference;
  mutable TextureTagRemapping mMaterialIds;  // one numbering for the whole file
  mutable std::set<String> mMissing;         // named already
  mutable bool mHasMesh = false, mIsEmpty = false;
  mutable String mErrorText;
  mutable BaseTime mCurrentTime;
  mutable Optional<BaseTime> mSavedTime;  // while the document is on its way
};

}
