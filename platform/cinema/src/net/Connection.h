#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string_view>
#include <thread>

#include "cinema/C4DThread.h"
#include "cinema/src/net/Packing.h"
#include "cinema/src/net/Records.h"

// What the host and its client processes tell each other.
enum class RecordKind : Int32 {
  Hello = 1,          // client: its plug-ins are loaded; their builds
  Job = 2,            // a document to render
  Buffer = 3,         // plug-in to plug-in, from the client; answered
  Answer = 4,         //   result, buffer
  Message = 5,        // plug-in to plug-in, from the server; answered
  MessageAnswer = 6,  //   result
  FileWanted = 7,     // client: a file of the job by name; answered
  File = 8,           //   a FileHead, and its bytes if those are new
  Stop = 9,           // end the job
  Idle = 10,          // client: it has ended
  SignWanted = 11,    // is the process frozen?
  Sign = 12,          //   it is not, says its connection
  NextJob = 13,       // as Job: what it has beyond the one before it
  Warning = 14,       // client: what the user has to know; the folder of its document, then the text behind a new line
  Error = 15          //   likewise
};
struct Record {
  RecordKind kind = RecordKind::Hello;
  Int32 number = 0;  // an answer has that of its question
  Bytes bytes;       // received: null when the receiver has no room for so many
  struct Lent {
    void const* data = nullptr;
    Int64 size = 0;
  } lent;  // sent behind the bytes from where they lie
};

// One end of the line between a server and its client: a socket, or a pipe for each direction. Reading and writing have
// a thread each, so neither a slow receiver nor a large record holds up who sends.
class Connection {
 public:
  using Receiver = std::function<void(Record&&)>;
  // How long the other end may be silent after a question for a sign, and how long it may take nothing; ms. What goes
  // to another machine is compressed.
  struct Way {
    Int32 sign, send;
    Bool isFar;
  };
  static constexpr Way Near{3000, 5000, false}, Far{20000, 60000, true};
  // Both ends begin with it: the shell of another machine may have said something before.
  static constexpr std::string_view Start = "\nrender network\n";
  // On the reading thread, which must not wait for the other side: `hasRoom` tells whether a record of that length may
  // come in, `receive` gets what is no answer, `closed` is called once, at the end.
  Connection(int in, int out, Way, std::function<Bool(Int64)> hasRoom, Receiver receive, std::function<void()> closed);
  ~Connection();
  Connection(Connection const&) = delete;

  static Int64 GetTime();  // ms
  Bool IsOpen() const { return mOpen; }
  // The other process is frozen: it was asked for a sign of life, and nothing has come since.
  Bool IsFrozen() const;
  void AskForSign();  // one thread, again and again
  void Close();       // any thread; the other end learns of it at once
  void Send(Record);
  // Sends a question and waits for its answer: a NetResult. A break of `thread` counts as a network failure, and so
  // does a frozen receiver; 0 ms: no limit. What is lent is no longer read afterwards.
  Int32 Ask(RecordKind, Bytes, BaseThread* thread, Int32 limitMs, Record& answer, Record::Lent lent = {});

 private:
  void Read();
  void Write();
  Bool FindStart();
  Bool WaitFor(int file, short event, int ms);  // false: the end, or the time is over
  Bool ReadBytes(void* into, Int64 count);
  Bool ReadLine(void* into, Int64 count);  // as it came
  Bytes MakeRoom(Int64 length);            // null: no memory
  Bool SkipBytes(Int64 count);
  Bool WriteRecord(Record const&);
  Bool WriteBytes(void const* from, Int64 count);
  Bool WriteLine(void const* from, Int64 count);
  void Take(Record&&);

  int const mIn, mOut, mEnd;
  Way const mWay;
  std::unique_ptr<Packer> const mPacker;  // null: here
  std::unique_ptr<Unpacker> const mUnpacker;
  std::function<Bool(Int64)> const mHasRoom;
  Receiver const mReceive;
  std::function<void()> const mClosed;
  std::atomic<Bool> mOpen{true};
  Int32 mShortages = 0;                     // of memory; the reading thread's
  std::atomic<Int64> mAsked{0}, mHeard{0};  // ms; the last wish for a sign, and the last byte that came
  std::mutex mLock;                         // guards what follows
  std::condition_variable mChange;          // something to write, an answer, the end
  std::deque<Record> mOutgoing;
  void const* mLentInUse = nullptr;     // what the writing thread reads just now
  std::map<Int32, Record*> mQuestions;  // by number; whoever asked waits for its record to be filled
  Int32 mLastNumber = 0;
  std::thread mReader, mWriter;
};
