#pragma once

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <vector>

#include "cinema/src/net/Connection.h"

class LoopbackMachine;

// A client in a process of its own, as the host that started it sees it. On this machine it has a write folder of its
// own below the host's, which goes with this object.
class ClientProcess {
 public:
  // `way`: the command that runs another one on its machine, as "ssh node1"; empty: here.
  ClientProcess(LoopbackMachine& machine, Int32 api, String const& way = {});
  ~ClientProcess();  // ends it, within two seconds after AskToEnd
  void AskToEnd();
  Bool WaitUntilReady(Int32 ms);  // false: it does not answer
  Bool HasLeft();
  Bool IsElsewhere() const { return !mWay.empty(); }

  void BeginJob(Bytes job);  // another machine gets only what is new in it
  void EndJob();
  Int32 SendMessage(BaseContainer const& message, BaseThread* thread);  // a NetResult
  Bool IsAwake();                                                       // again and again

 private:
  using Clock = std::chrono::steady_clock;
  Bool Start(int line, int errors, std::vector<std::string> command);
  void RepeatWords();
  Bool HasRoom(Int64 length);
  void Receive(Record&&);
  void Greet(Record const& hello);
  void RepeatProblem(Record const&) const;
  void Leave();
  void AnswerQuestions();
  Record Answer(Record const& question) const;

  LoopbackMachine& mMachine;
  std::string const mWay;
  std::filesystem::path mFolder;
  int mErrors = -1;                   // what it says comes here
  pid_t mProcess = 0;                 // 0: it could not be started
  std::atomic<Bool> mHasLied{false};  // the user knows
  Clock::time_point mEnd = Clock::time_point::max();
  Bytes mJob;  // that it had last

  std::mutex mLock;  // guards what follows
  std::condition_variable mChange;
  std::deque<Record> mQuestions;  // of the client, answered one after the other
  Int64 mHeldBytes = 0;           // by those, and the one that is being answered
  Bool mIsReady = false, mIsEnding = false, mHasLeft = false;
  std::unique_ptr<Connection> mConnection;
  std::thread mAnswers, mWords;
};
