#include "conversion/scene/SceneConverter.h"

#include "cinema/BaseDocument.h"
#include "cinema/MainLoop.h"
#include "conversion/scene/definitions/Task.h"
#include "kestal/ParallelFor.h"
#include "utils/NodeUtils.h"

using namespace Kestal;
using Conversion::Factory;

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
    for (Nubrix::Detail::C4DNodeIterator<BaseObject> object(host.GetFirstObject()); object; ++object)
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
  if (undo) host.EndUndo();
}
