/*
 * Carries records in both directions, each as a fixed head with its bytes behind it. Send and Ask
 * only queue a record, which the writing thread takes from there; the reading thread gives an
 * answer to the Ask that waits under its number and other records to the receiver. Close signals
 * an event descriptor that both threads poll along with their own, so neither stays asleep on a
 * silent line. On a far connection everything behind the start mark passes through the packer and
 * the unpacker.
 */
#include "cinema/src/net/Connection.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>

#include "cinema/Console.h"

using Clock = std::chrono::steady_clock;

namespace {

// Goes over the line as it lies in memory, so both ends must lay it out alike.
struct RecordHead {
  RecordKind kind;
  Int32 number;
  Int64 length;
};

// A kind of answer that is missing here would go to the receiver, and its question would wait in
// vain.
Bool IsAnswer(RecordKind kind) {
  return kind == RecordKind::Answer || kind == RecordKind::MessageAnswer || kind == RecordKind::File;
}

}  // namespace

// The threads are the last members, so they start when what they use has been made.
Connection::Connection(int in, int out, Way way, std::function<Bool(Int64)> hasRoom, Receiver receive,
                       std::function<void()> closed)
    : mIn(in),
      mOut(out),
      mEnd(::eventfd(0, EFD_CLOEXEC)),
      mWay(way),
      mPacker(way.isFar ? std::make_unique<Packer>([this](auto... bytes) { return WriteLine(bytes...); }) : nullptr),
      mUnpacker(way.isFar ? std::make_unique<Unpacker>([this](auto... bytes) { return ReadLine(bytes...); }) : nullptr),
      mHasRoom(std::move(hasRoom)),
      mReceive(std::move(receive)),
      mClosed(std::move(closed)),
      mReader([this] { Read(); }),
      mWriter([this] { Write(); }) {}

Connection::~Connection() {
  Close();
  // The descriptors may go only after both threads have ended; else a thread could poll a number
  // that the system has given to another file.
  mReader.join();
  mWriter.join();
  ::close(mEnd);
  ::close(mIn);
  if (mOut != mIn) ::close(mOut);
}

void Connection::Close() {
  {
    // Under the lock, so that nobody tests mOpen, misses the notification and then falls asleep.
    std::lock_guard const guard(mLock);
    mOpen = false;
  }
  ::shutdown(mOut, SHUT_RDWR);  // the other end of a pipe learns of it when this object goes
  ::eventfd_write(mEnd, 1);
  mChange.notify_all();
}

Int64 Connection::GetTime() {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now().time_since_epoch()).count();
}

// With a limit of 3000 ms, a wish written at 10000 and no byte since, this is true from 13001 on.
// While the wish is still queued its time is INT64_MAX, the difference is negative, and the other
// end is not blamed for what it has not been sent.
Bool Connection::IsFrozen() const {
  Int64 const asked = mAsked;
  return asked > mHeard && GetTime() - asked > mWay.sign;
}

void Connection::AskForSign() {
  constexpr Int64 Interval = 1000, Queued = INT64_MAX;
  // One wish at a time, and none while bytes have come within the last second.
  if (mAsked > mHeard || GetTime() - mHeard < Interval) return;
  // Set before Send: the writing thread puts the real time in its place, and the other order could
  // overwrite that.
  mAsked = Queued;
  Send({RecordKind::SignWanted, 0, nullptr});
}

// --- questions and answers ---

void Connection::Send(Record record) {
  std::lock_guard const guard(mLock);
  if (!mOpen) return;
  mOutgoing.push_back(std::move(record));
  mChange.notify_all();
}

// The answer is registered under a new number and filled by Take on the reading thread. That its
// bytes are no longer null tells that it has come, so they are reset first, and Take gives empty
// bytes to an answer that has none.
Int32 Connection::Ask(RecordKind kind, Bytes bytes, BaseThread* thread, Int32 limitMs, Record& answer,
                      Record::Lent lent) {
  if (!bytes) return NetResult::OutOfMemory;
  constexpr std::chrono::milliseconds Look(50);  // at the thread's break
  auto const end = limitMs > 0 ? Clock::now() + std::chrono::milliseconds(limitMs) : Clock::time_point::max();
  answer.bytes.reset();

  std::unique_lock guard(mLock);
  if (!mOpen) return NetResult::NetworkFailure;
  Int32 const number = ++mLastNumber;
  mQuestions[number] = &answer;
  mOutgoing.push_back({kind, number, std::move(bytes), lent});
  mChange.notify_all();
  while (mOpen && !answer.bytes && Clock::now() < end && !IsFrozen()) {
    // In short slices, since neither a break nor a frozen receiver notifies anybody.
    mChange.wait_for(guard, Look);
    if (!thread) continue;
    guard.unlock();
    Bool const isBroken = thread->TestBreak();
    guard.lock();
    if (isBroken) break;
  }
  // From here on Take cannot reach the caller's record any more.
  mQuestions.erase(number);
  if (lent.data) {
    // A question that was given up may still be queued or half written. The caller may free the
    // lent bytes on return, so it leaves the queue first, and then the writing thread has to be
    // done with them.
    std::erase_if(mOutgoing, [&](Record const& waiting) { return waiting.lent.data == lent.data; });
    mChange.wait(guard, [&] { return mLentInUse != lent.data; });
  }
  if (answer.bytes) return NetResult::Delivered;
  return Clock::now() >= end ? NetResult::CommunicationFailure : NetResult::NetworkFailure;
}

void Connection::Take(Record&& record) {
  if (record.kind == RecordKind::SignWanted) Send({RecordKind::Sign, 0, nullptr});
  // Nothing else to do for a sign: ReadLine has noted when its bytes came.
  if (record.kind == RecordKind::SignWanted || record.kind == RecordKind::Sign) return;
  if (!IsAnswer(record.kind)) return mReceive(std::move(record));
  if (!record.bytes) record.bytes = std::make_shared<ByteBuffer>();  // too long to be an answer
  std::lock_guard const guard(mLock);
  auto const question = mQuestions.find(record.number);
  if (question == mQuestions.end()) return;  // nobody waits any more
  *question->second = std::move(record);
  mChange.notify_all();
}

// --- bytes ---

void Connection::Read() {
  constexpr Int64 Longest = Int64(1) << 40;
  constexpr Int32 MostShortages = 20;  // the other end tries again, but not for ever
  try {
    Bool const isStarted = FindStart();
    for (RecordHead head; isStarted && ReadBytes(&head, sizeof head);) {
      if (head.length < 0 || head.length > Longest) break;
      Bytes const bytes = mHasRoom(head.length) ? MakeRoom(head.length) : nullptr;
      // A record without room is still read to its end; else the next head would be sought in the
      // middle of its bytes.
      if (bytes ? !ReadBytes(bytes->GetData(), head.length) : !SkipBytes(head.length)) break;
      // Only failures in MakeRoom count, not a refusal by mHasRoom; the 21st ends the connection.
      if (mShortages > MostShortages) break;
      Take({head.kind, head.number, bytes});
    }
  } catch (std::bad_alloc const&) {}  // who cannot take what comes is gone
  Close();
  mClosed();
}

// Byte by byte, so that nothing behind the mark is lost, and past the unpacker, as Write sends the
// mark unpacked. Gives up after 64 KB without it.
Bool Connection::FindStart() {
  constexpr std::size_t Longest = 64 << 10;
  std::string said;
  for (char next = 0; !said.ends_with(Start); said += next)
    if (said.size() == Longest || !ReadLine(&next, 1)) return false;
  return true;
}

// The length alone costs nothing: the system gives memory as it is filled.
Bytes Connection::MakeRoom(Int64 length) {
  auto bytes = std::make_shared<ByteBuffer>();
  if (bytes->Resize(length)) return bytes;
  if (mShortages++ == 0)
    GePrint("There is not enough memory for " + IntToString(length >> 20) + " MB from the render network.");
  return nullptr;
}

Bool Connection::SkipBytes(Int64 count) {
  std::vector<UChar> unread(64 << 10);
  // 150 KB, for example, go in steps of 64, 64 and 22.
  for (Int64 next = 0; count > 0; count -= next) {
    next = std::min(count, Int64(unread.size()));
    if (!ReadBytes(unread.data(), next)) return false;
  }
  return true;
}

// Nobody reads mEnd empty, so after Close each further call returns false at once. -1 ms waits
// without a limit.
Bool Connection::WaitFor(int file, short event, int ms) {
  pollfd wanted[] = {{file, event, 0}, {mEnd, POLLIN, 0}};
  int found = -1;
  do found = ::poll(wanted, 2, ms);
  while (found < 0 && errno == EINTR);
  return found > 0 && !wanted[1].revents;
}

Bool Connection::ReadBytes(void* into, Int64 count) {
  return mUnpacker ? mUnpacker->Take(into, count) : ReadLine(into, count);
}

Bool Connection::ReadLine(void* into, Int64 count) {
  for (auto* to = static_cast<UChar*>(into); count > 0;) {
    if (!WaitFor(mIn, POLLIN, -1)) return false;
    ssize_t const done = ::read(mIn, to, std::size_t(count));
    if (done < 0 && (errno == EINTR || errno == EAGAIN)) continue;
    if (done <= 0) return false;
    mHeard = GetTime();
    to += done;
    count -= done;
  }
  return true;
}

void Connection::Write() {
  sigset_t signals;  // a receiver that is gone is no reason to end
  ::sigemptyset(&signals);
  ::sigaddset(&signals, SIGPIPE);
  ::pthread_sigmask(SIG_BLOCK, &signals, nullptr);
  ::fcntl(mOut, F_SETFL, ::fcntl(mOut, F_GETFL) | O_NONBLOCK);
  if (!WriteLine(Start.data(), Start.size())) return Close();

  std::unique_lock guard(mLock);
  while (true) {
    mChange.wait(guard, [this] { return !mOpen || !mOutgoing.empty(); });
    if (!mOpen) return;
    Record const record = std::move(mOutgoing.front());
    mOutgoing.pop_front();
    // Under the same lock that took the record from the queue: Ask finds lent bytes either there
    // or in use, never in between.
    mLentInUse = record.lent.data;
    guard.unlock();
    Bool const isWritten = WriteRecord(record);
    if (!isWritten) Close();
    guard.lock();
    if (std::exchange(mLentInUse, nullptr)) mChange.notify_all();
    if (!isWritten) return;
  }
}

// The head counts both parts as one: 100 bytes of its own and 4000 lent ones are announced as
// 4100, and the receiver cannot tell them apart.
Bool Connection::WriteRecord(Record const& record) {
  Int64 const length = record.bytes ? record.bytes->GetSize() : 0;
  RecordHead const head{record.kind, record.number, length + record.lent.size};
  // The time for a sign runs from here, not from the queueing, as a large record may have been
  // ahead.
  if (record.kind == RecordKind::SignWanted) mAsked = GetTime();
  return WriteBytes(&head, sizeof head) && (length == 0 || WriteBytes(record.bytes->GetData(), length)) &&
         (mPacker ? mPacker->Add(record.lent.data, record.lent.size, true) && mPacker->Flush()
                  : WriteLine(record.lent.data, record.lent.size));
}

Bool Connection::WriteBytes(void const* from, Int64 count) {
  return mPacker ? mPacker->Add(from, count) : WriteLine(from, count);
}

Bool Connection::WriteLine(void const* from, Int64 count) {
  for (auto const* next = static_cast<UChar const*>(from); count > 0;) {
    ssize_t const done = ::write(mOut, next, std::size_t(count));
    if (done >= 0) {
      next += done;
      count -= done;
    } else if (errno == EAGAIN) {
      // The limit holds for each standstill, not for the whole record: a slow receiver keeps the
      // connection as long as it takes something in time.
      if (!WaitFor(mOut, POLLOUT, mWay.send)) return false;
    } else if (errno != EINTR) {
      return false;
    }
  }
  return true;
}
