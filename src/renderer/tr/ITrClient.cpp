/*
 * Gives clients core settings without limits, puts post-processing values into their metadata, and
 * merges samples that were not delivered back into the frame.
 */
#include "renderer/tr/ITrClient.h"

#include "nubrixcore/Settings.h"
#include "renderer/tr/PostProcessValues.h"

namespace Kestal::Nubrix::TeamRender {

void ITrClient::initializeSettings(ISettings& settings, int seed) {
  settings.set(Setting::PassLimit, 0);
  settings.set(Setting::TimeLimit, 0);
  settings.set(Setting::NoiseLimit, 0.f);
  settings.set(Setting::RandomSeed, seed);
}

void ITrClient::addPostProcessMetadata(ContainerWrapper metadata, ISettings const& settings) {
  metadata->SetContainer(POST_PROCESSING, getPostProcessValues(settings));
}

void ITrClient::takeBack(void const* dump, int64_t size, IFrameBuffer& frame, Stats& stats) {
  Expected<MergeResult> const back = frame.merge(dump, size);
  // 5 merged passes are noted as -5; a dump that fails to merge leaves the statistics alone.
  if (back) stats.noteReported({-back->stats.passes, -back->stats.renderTimeMs});
}

}
