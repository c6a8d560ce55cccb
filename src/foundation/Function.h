#pragma once

#include <functional>

#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"
#include "kestal/Locks.h"

namespace Kestal {
template<class Signature> class Function;
template<class Signature> class WeakFunction;
template<class R, class... A> class Function<R(A...)> {
 public:
  struct Callable {
    virtual ~Callable() = default;
    virtual R operator()(A...) = 0;
  };
  Function() = default;
  Function(decltype(nullptr)) {}
  template<class F>
  requires(!std::is_same_v<std::decay_t<F>, Function> && std::is_invocable_r_v<R, std::decay_t<F>&, A...>)
      Function(F&& f)
      : mCallable(makeSharedPtr<Wrapper<std::decay_t<F>>>(std::forward<F>(f))) {}
  template<class C>
  Function(C* object, R (C::*member)(A...))
      : Function([=](A... a) -> R { return (object->*member)(std::forward<A>(a)...); }) {}
  R operator()(A... a) const { return (*mCallable)(std::forward<A>(a)...); }
  explicit operator bool() const { return bool(mCallable); }

 private:
  template<class F> struct Wrapper : Callable {
    F f;
    template<class G> explicit Wrapper(G&& g) : f(std::forward<G>(g)) {}
    R operator()(A... a) override { return f(std::forward<A>(a)...); }
  };
  friend class WeakFunction<R(A...)>;
  SharedPtr<Callable> mCallable;
};
template<class R, class... A> class WeakFunction<R(A...)> {
 public:
  WeakFunction() = default;
  WeakFunction(Function<R(A...)> const& f) : mCallable(f.mCallable) {}
  Function<R(A...)> lock() const {
    Function<R(A...)> f;
    f.mCallable = mCallable.lock();
    return f;
  }

 private:
  WeakPtr<typename Function<R(A...)>::Callable> mCallable;
};
class CallbackLifetime {
 public:
  CallbackLifetime() = default;
  explicit CallbackLifetime(Function<void()> action) : mAction(std::move(action)) {}
  CallbackLifetime(CallbackLifetime&&) = default;
  CallbackLifetime& operator=(CallbackLifetime&&) = default;
  ~CallbackLifetime() {
    if (mAction) mAction();
  }

 private:
  uint64_t mToken = 0;
  Function<void()> mAction;
};
template<class T> struct CallbackList {
  struct Entry {
    uint64_t token;
    Function<void(T const&)> function;
  };
  Stack<Entry> entries;
  SimpleLock lock;
};
}
