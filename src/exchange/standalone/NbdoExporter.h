#pragma once

#include "cinema/SceneSaverData.h"
#include "exchange/SaverTypes.h"
#include "plugin/BasePlugin.h"

namespace Kestal::Nubrix {

// Saves the scene for a renderer without the host: by a render of the document that exports instead of taking samples.
class NbdoExporter : public NubrixExporterPlugin<NbdoExporter, SceneSaverData, SaverType::Standalone> {
 public:
  static Bool registerPlugin();
  FILEERROR Save(BaseList2D* settings, Filename const&, BaseDocument*, SCENEFILTER) override;
};

}
