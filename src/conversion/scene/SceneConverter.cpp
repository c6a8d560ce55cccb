#include "conversion/scene/SceneConverter.h"

#include "cinema/BaseDocument.h"
#include "cinema/MainLoop.h"
#include "conversion/PhysicalConversion.h"
#include "conversion/scene/definitions/Task.h"
#include "kestal/ParallelFor.h"
#include "plugin/MaterialConversion.h"
#include "plugin/PluginIds.h"
#include "utils/NodeUtils.h"

using namespace Kestal;
using Conversion::Factory;
using Nubrix::MaterialType::General;
using ObjectIterator = Nubrix::Detail::C4DNodeIterator<BaseObject>;

using TaskPtr = SharedPtr<Conversion::Task>;
using Tasks = Stack<TaskPtr>;

static void addTask(Tasks& tasks, TaskPtr task) {
  if (task) tasks.push_back(std::move(task));
}

static void runTasks(Tasks const& tasks) {
  constexpr int GRAIN = 10;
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
static void convertGeneralMaterials(BaseDocument& host) {
  Nubrix::ConversionReport report;
  Nubrix::UndoHandle undo(host, Nubrix::UndoHandle::Mode::CallerGroup);
  Conversion::MaterialUsers users;
  users.add(host);
  for (BaseMaterial *next, *material = host.GetFirstMaterial(); material; material = next) {
    next = material->GetNext();
    BaseMaterial* const physical =
        material->IsInstanceOf(General) ? remakeAsPhysicalMaterial(*material, report) : nullptr;
    if (!physical) continue;
    copyIdentity(*material, *physical);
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
  if (types.has(ConversionType::Materials))
    for (BaseMaterial* material = host.GetFirstMaterial(); material; material = material->GetNext())
      if (Factory::convertType(*material)) {
        document.registerMaterial(*material);
        addTask(tasks, Factory::createTask(document, *material));
      }
  if (types.has(ConversionType::Objects))
    for (ObjectIterator object(host.GetFirstObject()); object; ++object)
      if (Factory::convertType(**object)) addTask(tasks, Factory::createTask(document, **object));
  runTasks(tasks);

  if (undo) {
    StopAllThreads();
    host.StartUndo();
  }
  for (TaskPtr const& task : tasks) {
    task->apply();
    if (undo && progress) progress();
  }
  document.runJobs();
  if (!undo) return;
  if (types.has(ConversionType::LegacyMaterials)) convertGeneralMaterials(host);
  host.EndUndo();
  EventAdd();
}
