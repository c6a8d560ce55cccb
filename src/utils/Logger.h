#pragma once

#include "cinema/BaseDocument.h"
#include "foundation/SharedPtr.h"
#include "foundation/StringUtils.h"

namespace Kestal::Nubrix {

// Appends values to a text: plain text as it is, strings in quotes, pointers in hexadecimal.
class StringBuilder {
 public:
  explicit StringBuilder(String& text) : mText(text) {}
  void add(char const* text);
  void add(String const& text);
  void add(::String const& text);
  void add(Vector const&);
  void add(void const* pointer);
  template<class T>
  requires std::is_arithmetic_v<T>
  void add(T value) { mText << toStr(value); }

 private:
  String& mText;
};

// A message built by <<, over one or several statements; sent when its last copy goes. Belongs to one thread.
class Logger {
 public:
  enum class Kind : int { Info = 0, Error = 1, Warning = 2, Trace = 3 };  // Trace is built and dropped

  explicit Logger(Kind, int code = 0);
  Logger(Logger const&) = default;
  Logger(Logger&&) = default;
  ~Logger();
  template<class T> Logger operator<<(T const& value) {
    mImpl->builder.add(value);
    endLine();
    return *this;
  }
  String setPrefix(String const& prefix);  // of every further line; returns the former one
  void log() const;

 private:
  struct LoggerImpl {
    String text;
    StringBuilder builder{text};
    String prefix;
    Kind kind;
    int code;
  };
  void endLine();
  SharedPtr<LoggerImpl> mImpl;
};

}
