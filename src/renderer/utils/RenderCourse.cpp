/*
 * Turns the statistics of the core into a short progress text for the host. describe() builds the
 * text, toHostStatus() converts it and adds the note on render regions, and label() puts both to
 * use on a finished picture before it offers the command for the whole one.
 */
#include "renderer/utils/RenderCourse.h"

#include "cinema/BaseBitmap.h"
#include "cinema/PictureViewer.h"
#include "foundation/StringUtils.h"
#include "menu/CommandIds.h"
#include "nubrixcore/RenderLimits.h"
#include "nubrixcore/Stats.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

String RenderCourse::describe(RenderSession const& session, bool isOver) {
  IStats const& stats = session.core->getStats();
  // The core adds up the time of all machines that render together.
  int64_t const milliseconds =
      session.isTeamRendering() ? session.getFrameTotalTime() : stats.getValue(StatId::RenderTimeMs);
  int64_t const seconds = milliseconds / 1000;
  uint64_t const passes = stats.getPassCount();
  if (milliseconds <= 0 && passes == 0) return {};
  // 125000 ms are 125 s and read 2:05; seconds below ten get a leading zero.
  String const time =
      ", " + toStr(seconds / 60) + ":" + (seconds % 60 < 10 ? String("0") : String()) + toStr(seconds % 60);
  if (isOver) return toStr(passes) + (passes == 1 ? String(" pass") : String(" passes")) + time;

  auto const limit = uint64_t(session.settings->get(Setting::PassLimit).toInt());
  // The pass in progress is one more than those done, but once all 80 are done the text stays at
  // "Pass 80 of 80". A limit of 0 counts as none.
  if (limit > 0) return "Pass " + toStr(std::min(passes + 1, limit)) + " of " + toStr(limit) + time;
  // Without a pass limit the render may still end by another one, so hasLimit decides on the last
  // words.
  return "Pass " + toStr(passes + 1) + (hasLimit(*session.settings) ? String() : String(", no limit")) + time;
}

::String RenderCourse::toHostStatus(String const& status, RenderSession const& session) {
  ::String text;
  Converter::ConvertString(status, text);
  return session.settings->areRenderRegionsOn() ? text + " (Render Regions ON)" : text;
}

void RenderCourse::offerWholePicture(RenderSession const& session, BaseBitmap* picture) {
  if (picture && session.settings->areRenderRegionsOn())
    picture->SetData(PictureLabel::OfferedCommand, GeData(CommandId::WholePicture));
}

void RenderCourse::label(BaseBitmap& picture, RenderSession const& session) {
  picture.SetData(PictureLabel::ProgressText, GeData(toHostStatus(describe(session, true), session)));
  offerWholePicture(session, &picture);
}

}
