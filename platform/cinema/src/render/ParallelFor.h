#pragma once

#include <algorithm>
#include <atomic>
#include <exception>
#include <thread>
#include <vector>

#include "cinema/Types.h"

// Runs work(0) … work(count - 1) on up to `threads` threads, the caller's included, and returns when all are done.
// Neighbouring indices go to one thread. An exception ends the work and goes on from here.
template<class Work> void ParallelFor(Int64 count, Int32 threads, Work const& work) {
  const Int64 share = std::clamp<Int64>(count / (Int64(std::max(1, threads)) * 8), 1, 256);
  std::atomic<Int64> next = 0;
  std::atomic<Bool> hasFailed = false;
  std::exception_ptr failure;
  auto const run = [&] {
    try {
      for (Int64 first = next.fetch_add(share); first < count && !hasFailed; first = next.fetch_add(share)) {
        for (Int64 i = first; i < std::min(count, first + share); i++) work(i);
      }
    } catch (...) {
      if (!hasFailed.exchange(true)) failure = std::current_exception();
    }
  };
  {
    std::vector<std::jthread> helpers;
    try {
      for (Int64 i = 1; i < std::min<Int64>(threads, (count + share - 1) / share); i++) helpers.emplace_back(run);
    } catch (std::exception const&) {}  // no more threads, or no memory for one: the others do the work
    run();
  }
  if (failure) std::rethrow_exception(failure);
}
