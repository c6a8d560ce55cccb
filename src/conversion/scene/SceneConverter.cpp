/*
 * Converts a document in phases. Factory makes a task for each node it can convert; the tasks'
 * run() may go on several threads at once, then apply() is called on them one by one in list order
 * on the calling thread, and the document's jobs follow. General materials come last, and only
 * with undo. Nodes that yield no task or no physical material are gathered by name in rest and
 * logged at the end. calculateStats asks the same Factory about each node, but makes no tasks.
 */
#include "conversion/scene/SceneConverter.h"

#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "conversion/PhysicalConversion.h"
#include "conversion/scene/definitions/ConvertedKeys.h"
#include "conversion/scene/definitions/Task.h"
#include "foundation/StringUtils.h"
#include "kestal/ParallelFor.h"
#include "plugin/MaterialConversion.h"
#include "plugin/PluginIds.h"
#include "utils/Converter.h"
#include "utils/Logging.h"
#include "utils/NodeUtils.h"

using namespace Kestal;
using Conversion::Factory;
using Nubrix::MaterialType::General;
using ObjectIterator = Nubrix::Detail::C4DNodeIterator<BaseObject>;

using TaskPtr = SharedPtr<Conversion::Task>;
using Tasks = Stack<TaskPtr>;

// By name, what was counted but stays as it is.
using Rest = Stack<Kestal::String>;
static void addTo(Rest& rest, BaseList2D const& node) { rest.push_back(Converter::convertString(node.GetLabel())); }

static void runTasks(Tasks const& tasks) {
  constexpr int GRAIN = 10;
  // Part n covers ten tasks from n * 10 on, and the last part may be shorter: 25 tasks make (25 +
  // 9) / 10 = 3 parts, of 10, 10 and 5. Up to ten tasks run directly on the calling thread.
  auto const runPart = [&](int64_t part) {
    int const first = int(part) * GRAIN, last = std::min(first + GRAIN, tasks.size());
    for (int i = first; i < last; ++i) tasks[i]->run();
  };
  if (tasks.size() <= GRAIN)
    runPart(0);
  else
    runParts(*Scheduler::defaultInstance(), (tasks.size() + GRAIN - 1) / GRAIN, TaskNesting::Independent, runPart);
}

// General materials become physical ones, also those that a conversion has just made.
static void convertGeneralMaterials(BaseDocument& host, Rest& rest) {
  Nubrix::ConversionReport report;
  // The steps join the undo group that convertScene opened with StartUndo.
  Nubrix::UndoHandle undo(host, Nubrix::UndoHandle::Mode::CallerGroup);
  Conversion::NodeUsers users;
  // Gathered before any material is replaced, so that moveLinks can later find who refers to the
  // old one.
  users.add(host);
  for (BaseMaterial *next, *material = host.GetFirstMaterial(); material; material = next) {
    // Read ahead, because the material may be removed and freed before the loop goes on.
    next = material->GetNext();
    if (!material->IsInstanceOf(General)) continue;
    BaseMaterial* const physical = remakeAsPhysicalMaterial(*material, report);
    if (!physical) {
      addTo(rest, *material);
      continue;
    }
    auto const remake = [](BaseList2D& copy) {
      // A report of its own that is thrown away: remaking copies for the keys adds nothing to what
      // the user sees.
      Nubrix::ConversionReport known;
      return remakeAsPhysicalMaterial(static_cast<BaseMaterial&>(copy), known);
    };
    Conversion::Animation animation;
    convertKeys(*material, Conversion::KeySources::NodeAndShaders, *physical, remake, animation);
    animation.reportLosses(*material);
    copyIdentity(*material, *physical);
    // The host registers a new node after its insertion but a deleted one before its removal,
    // hence the order of these steps. Links move while both materials still exist.
    host.InsertMaterial(physical, material);
    undo.addUndo(UNDOTYPE::NEWOBJ, physical);
    users.moveLinks(undo, *material, *physical);
    undo.addUndo(UNDOTYPE::DELETEOBJ, material);
    material->Remove();
    BaseMaterial::Free(material);
  }
  report.showInErrorWindow();
}

SceneConverter::Stats SceneConverter::calculateStats(BaseDocument& host, Flags<ConversionType> types) {
  Stats stats;
  auto const count = [](Factory::Source source, int64_t& tarvs, int64_t& hosts) {
    // A comparison adds 0 or 1, so a node of source None counts for neither side.
    tarvs += source == Factory::Tarv;
    hosts += source == Factory::Host;
  };
  for (BaseMaterial* material = host.GetFirstMaterial(); material; material = material->GetNext()) {
    if (types.has(ConversionType::Materials))
      count(Factory::convertType(*material), stats.tarvMaterials, stats.hostMaterials);
    stats.legacyMaterials += types.has(ConversionType::LegacyMaterials) && material->IsInstanceOf(General);
  }
  if (types.has(ConversionType::Objects))
    for (ObjectIterator object(host.GetFirstObject()); object; ++object)
      count(Factory::convertType(**object), stats.tarvObjects, stats.hostObjects);
  return stats;
}

void SceneConverter::convertScene(BaseDocument& host, Flags<ConversionType> types, Function<void()>&& progress,
                                  bool undo) {
  Conversion::Document document(host, undo);

  // Every material has its id before any task runs.
  Tasks tasks;
  Rest rest;
  auto const add = [&](auto& node) {
    if (TaskPtr task = Factory::createTask(document, node))
      tasks.push_back(std::move(task));
    else
      addTo(rest, node);
  };
  if (types.has(ConversionType::Materials))
    for (BaseMaterial* material = host.GetFirstMaterial(); material; material = material->GetNext())
      if (Factory::convertType(*material)) {
        document.registerMaterial(*material);
        add(*material);
      }
  if (types.has(ConversionType::Objects))
    for (ObjectIterator object(host.GetFirstObject()); object; ++object) {
      if (Factory::convertType(**object)) {
        add(**object);
      } else if (BaseTag const* const tag = (*object)->GetTag(NodeType::TarvCompositingTag)) {
        // The object itself is not converted here, so its compositing tag is named as left behind.
        rest.push_back(Converter::convertString(tag->GetLabel() + " of " + (*object)->GetLabel()));
      }
    }
  runTasks(tasks);

  if (undo) {
    // Other threads must not read the document while apply() changes it. The undo group opened
    // here is closed by EndUndo below, after the general materials.
    StopAllThreads();
    host.StartUndo();
  }
  for (TaskPtr const& task : tasks) {
    task->apply();
    if (undo && progress) progress();
  }
  // Comes after the last apply(), when the changes of all tasks are in place.
  document.runJobs();
  // Without undo the work ends here: no general materials, no log and no event to the host.
  if (!undo) return;
  if (types.has(ConversionType::LegacyMaterials)) convertGeneralMaterials(host, rest);
  host.EndUndo();
  if (!rest.empty()) Nubrix::logInfo(Kestal::String(L"Left as they are: ") + Str::listToStr(rest, L", ", L", "));
  EventAdd();
}
