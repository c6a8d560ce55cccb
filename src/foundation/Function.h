/*
 * Stores callables of any type behind one signature. A Function owns a shared wrapper around the
 * callable, and a WeakFunction observes that wrapper. CallbackLifetime and CallbackList build on
 * Function, to run an action at the end of a scope and to keep callbacks together with their lock.
 */
#pragma once

#include <functional>

#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"
#include "kestal/Exception.h"
#include "kestal/Locks.h"

namespace Kestal {

template<class Signature> class Function;
template<class Signature> class WeakFunction;

namespace Detail {

template<class Signature> class AbstractFunction;
template<class R, class... A> class AbstractFunction<R(A...)> {
 public:
  virtual ~AbstractFunction() = default;
  virtual R operator()(A...) = 0;
};

template<class F, class Signature> class WrapperFunction;
template<class F, class R, class... A> class WrapperFunction<F, R(A...)> final : public AbstractFunction<R(A...)> {
 public:
  template<class G> explicit WrapperFunction(G&& function) : mFunction(std::forward<G>(function)) {}
  R operator()(A... arguments) override {
    // With R void the result is dropped, so that a callable that returns something also fits a
    // void signature.
    if constexpr (std::is_void_v<R>)
      std::invoke(mFunction, std::forward<A>(arguments)...);
    else
      return std::invoke(mFunction, std::forward<A>(arguments)...);
  }

 private:
  F mFunction;
};

}

// A stored callable, shared by all copies and called from any thread that its body allows. Calling an empty function
// throws a StopException.
template<class R, class... A> class Function<R(A...)> {
 public:
  Function() = default;
  Function(decltype(nullptr)) {}
  template<class F>
  requires(!std::is_same_v<std::decay_t<F>, Function> && std::is_invocable_r_v<R, std::decay_t<F>&, A...>)
      Function(F&& function) {
    using Stored = std::decay_t<F>;
    // A null pointer leaves the Function empty, so that bool() tells the truth and a call stops
    // here instead of jumping to null. Other callables are stored without such a test.
    if constexpr (std::is_pointer_v<Stored> || std::is_member_pointer_v<Stored>)
      if (!function) return;
    // Copies share this one object, so state that the callable changes in one call is seen through
    // all of them.
    mCallable = makeSharedPtr<Detail::WrapperFunction<Stored, R(A...)>>(std::forward<F>(function));
  }
  // The object is held by plain pointer and must outlive every copy of the Function.
  template<class C>
  Function(C* object, R (C::*member)(A...))
      : Function([=](A... arguments) -> R { return (object->*member)(std::forward<A>(arguments)...); }) {}

  R operator()(A... arguments) const {
    if (!mCallable) KESTAL_STOP();
    return (*mCallable)(std::forward<A>(arguments)...);
  }
  explicit operator bool() const { return bool(mCallable); }

 private:
  friend class WeakFunction<R(A...)>;
  SharedPtr<Detail::AbstractFunction<R(A...)>> mCallable;
};

// Observes a function: empty once its last copy has gone.
template<class R, class... A> class WeakFunction<R(A...)> {
 public:
  WeakFunction() = default;
  WeakFunction(Function<R(A...)> const& function) : mCallable(function.mCallable) {}
  Function<R(A...)> lock() const {
    Function<R(A...)> function;
    // The result is a strong reference, so the callable stays alive while the caller uses it, even
    // if the other copies go meanwhile.
    function.mCallable = mCallable.lock();
    return function;
  }

 private:
  WeakPtr<Detail::AbstractFunction<R(A...)>> mCallable;
};

// Runs its action once when its life ends; being assigned to ends it too.
class CallbackLifetime {
 public:
  CallbackLifetime() = default;
  explicit CallbackLifetime(Function<void()> action) : mAction(std::move(action)) {}
  // Moving empties the source's action, so only the new owner runs it.
  CallbackLifetime(CallbackLifetime&&) = default;
  // The swap hands the old action to the parameter, whose destructor runs it: assigning B over A
  // runs A at once and keeps B for later.
  CallbackLifetime& operator=(CallbackLifetime other) noexcept {
    std::swap(mAction, other.mAction);
    return *this;
  }
  // Destructors are noexcept, so an exception that leaves the action ends the program.
  ~CallbackLifetime() {
    if (mAction) mAction();
  }

 private:
  Function<void()> mAction;
};

// callbacks that are called in order under the lock
template<class T> struct CallbackList {
  struct Entry {
    uint64_t token;
    Function<void(T const&)> function;
  };
  Stack<Entry> entries;
  SimpleLock lock;
};

}
