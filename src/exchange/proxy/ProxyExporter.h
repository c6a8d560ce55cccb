#pragma once

#include "cinema/AtomArray.h"
#include "cinema/BaseLink.h"
#include "cinema/SceneSaverData.h"
#include "exchange/SaverTypes.h"
#include "foundation/Optional.h"
#include "plugin/BasePlugin.h"

namespace Kestal::Nubrix {

// Saves objects as mesh files for proxies: all in one, or each in a file of its own in a new folder. Main thread.
class ProxyExporter : public NubrixExporterPlugin<ProxyExporter, SceneSaverData, SaverType::Proxy> {
 public:
  static Bool registerPlugin() { return NubrixExporterPlugin::registerPlugin("fnubrixproxyexport", "nbgeo"); }
  Bool Init(GeListNode*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  FILEERROR Save(BaseList2D* settings, Filename const&, BaseDocument*, SCENEFILTER) override;

  // With a greatest count, only as many as it takes to know that there are so many. The caller frees the array. Those
  // that the user picked come first.
  AtomArray* getExportedObjects(GeListNode*, Optional<int> const& maxCount, int* pickedCount = nullptr) const;

 private:
  void prepare(BaseContainer&, BaseDocument&);
  void followRange(BaseContainer&, Int32 changedId) const;  // range and frames follow each other
  BaseObject* getSourceObject() const;

  // Of the document, in frames
  int mDocMinFrame = 0, mDocMaxFrame = 90, mLoopMinFrame = 0, mLoopMaxFrame = 0;
  int mDefaultTimingCount = 3;
  double mDefaultTimingScale = 50, mDefaultTimingOffset = 0;
  bool mHasActiveObjects = true;
  BaseLink mSourceObject;  // which a proxy wants exported; looked up at every use, since exports may be cancelled
  BaseLink mDocument;      // that is exported; it need not be the active one
};

}
