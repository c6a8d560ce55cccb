#pragma once

#include <atomic>
#include <chrono>

// While it lives, whoever ends the program from outside (Ctrl+C, `kill`, a terminal that closes, logging out) waits
// until what would be lost is saved. One at a time.
class EndRequest {
 public:
  EndRequest();
  ~EndRequest();
  EndRequest(EndRequest const&) = delete;
  static bool IsThere() { return sSignal != 0; }
  static bool IsFromUser();  // Ctrl+C: who then knows that the work is not done

 private:
  using Clock = std::chrono::steady_clock;
  static void Take(int signal);

  static constexpr int Count = 3;
  static inline std::atomic<int> sSignal{0};
  static inline std::atomic<Clock::rep> sTime{0};
  void (*mFormer[Count])(int);
};
