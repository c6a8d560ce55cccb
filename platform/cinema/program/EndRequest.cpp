#include "cinema/program/EndRequest.h"

#include <csignal>
#include <iterator>

static constexpr int Signals[] = {SIGINT, SIGTERM, SIGHUP};

EndRequest::EndRequest() {
  static_assert(std::size(Signals) == Count);
  sSignal = 0;
  for (std::size_t i = 0; i < std::size(Signals); ++i) {
    mFormer[i] = std::signal(Signals[i], Take);
    // Started with `nohup`, it outlives the terminal. Ctrl+C counts also where a shell ignores it for what runs behind.
    if (mFormer[i] == SIG_IGN && Signals[i] != SIGINT) std::signal(Signals[i], SIG_IGN);
  }
}

EndRequest::~EndRequest() {
  for (std::size_t i = 0; i < std::size(Signals); ++i) std::signal(Signals[i], mFormer[i]);
}

bool EndRequest::IsFromUser() { return sSignal == SIGINT; }

// Shells and `timeout` send their signal twice, so only a later Ctrl+C ends the process at once.
void EndRequest::Take(int signal) {
  if (sSignal == 0) {
    sTime = Clock::now().time_since_epoch().count();
    sSignal = signal;
  } else if (signal == SIGINT && Clock::now().time_since_epoch() - Clock::duration(sTime) > std::chrono::seconds(1)) {
    std::signal(SIGINT, SIG_DFL);
    std::raise(SIGINT);
  }
}
