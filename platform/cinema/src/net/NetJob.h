#pragma once

#include <atomic>
#include <mutex>
#include <set>
#include <vector>

#include "cinema/src/net/Records.h"
#include "cinema/src/render/RenderRun.h"

class LoopbackMachine;

// A render that this host gives out to its clients; one at a time. The renderer's video post gathers what they send,
// shows it and saves it.
class NetJob {
 public:
  static Int32 Run(RenderRequest request);  // a RenderResult; like RenderRun::Run

  // The running job; any thread
  static NetRenderService& GetService();
  static RenderJob* GetActive();       // null: none
  static Int64 GetLargestBuffer();     // that its clients have to send; of the last one when none runs
  static void Join(LoopbackMachine&);  // if one runs
  static Int32 Receive(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer& answer);  // a NetResult
  static Filename FindFile(Filename const& name);  // that the document names, by the end of it at least; not set: none
  // What a client tells of its copy of the document, with the folder of the document itself. Empty: another one has
  // said the same of this picture.
  static std::string TranslateProblem(std::string text, std::string const& clientFolder);
  static Bytes ReadFile(Filename const& name, FileStamp const& known);  // the answer to PackWish

 private:
  explicit NetJob(RenderRequest& request);
  Int32 RunPicture();
  void CollectFiles();
  Int32 WaitForEnd();  // a RenderResult
  void GatherRest();   // after a stop, until the renderer has what its clients still have
  Filename FindPlace(Filename const& name) const;
  void SetOpen(Bool isOpen);  // to clients; waits for calls that are under way

  RenderRequest& mRequest;
  RenderJob mJob;
  BaseVideoPost* mEngine = nullptr;
  Bytes mRecord;                    // what clients need to begin
  std::atomic<Int64> mLastSign{0};  // ms; of life, from any client
  struct File {
    Filename name, place;  // as the document has it, and where it lies; not set: nowhere
  };
  std::vector<File> mFiles;
  std::mutex mLock;  // guards the next
  std::set<std::string> mProblems;
};
