/*
 * Defines two unrelated exceptions: Exception carries a message, StopException the place where
 * KESTAL_STOP() was reached. A handler for std::exception gets both.
 */
#pragma once

#include <exception>
#include <string>

#include "kestal/Base.h"

namespace Kestal {

class StringView;

class Exception : public std::exception {
 public:
  explicit Exception(StringView text);
  explicit Exception(char const* text) : mText(text) {}
  char const* what() const noexcept override { return mText.c_str(); }  // UTF-8
 private:
  std::string mText;
};
// not an Exception: the edit proxy swallows Exception and nothing else
class StopException : public std::exception {
 public:
  StopException(char const* file, int line);
  char const* what() const noexcept override { return mText.c_str(); }

 private:
  std::string mText;
};
namespace Detail {
[[noreturn]] void throwStopException(char const* file, int line);
}

}
// A macro, since __FILE__ and __LINE__ must name the place that uses it.
#define KESTAL_STOP() ::Kestal::Detail::throwStopException(__FILE__, __LINE__)
