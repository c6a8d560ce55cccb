/*
 * Builds a small scene in memory and checks that the gathered statistics group objects by type
 * number with a count, keep object names out, and come with a material entry and a version string.
 */
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "support/RunningPlugin.h"
#include "utils/TelemetryUtils.h"

using namespace Kestal::Nubrix;

using Telemetry = RunningPlugin;

TEST_F(Telemetry, CountsNodesByTheirTypeAndNamesNone) {
  BaseDocument* document = BaseDocument::Alloc();
  BaseObject* const parent = BaseObject::Alloc(Onull);
  document->InsertObject(parent, nullptr, nullptr);
  // Both cubes share one name and hang below the null, so the count of 2 also needs the children
  // to be visited.
  for (int i = 0; i < 2; ++i) {
    BaseObject* const cube = BaseObject::Alloc(Ocube);
    cube->SetName("Secret car");
    document->InsertObject(cube, parent, nullptr);
  }
  document->InsertMaterial(BaseMaterial::Alloc(NodeType::StandardMaterial));

  auto const statistics = C4DTelemetry::gatherSceneStatisticsMessageData(document);
  std::string objects;
  for (auto const& [type, record] : statistics.objects)
    objects += type.toUtf8() + " " + std::to_string(record.count) + "\n";
  // The bar and the line break enclose the number and the count, so neither 15159 nor a count of
  // 20 could match.
  EXPECT_NE(objects.find("|5159 2\n"), objects.npos) << objects;
  EXPECT_NE(objects.find("|5140 1\n"), objects.npos) << objects;
  EXPECT_EQ(objects.find("Secret"), objects.npos) << objects;
  EXPECT_EQ(statistics.materials.size(), 1);
  EXPECT_EQ(C4DTelemetry::gatherC4dVersionData().version->toUtf8(), "R24.104, DEFAULT");
  BaseDocument::Free(document);
}
