#pragma once

#include <tuple>
#include <variant>

#include "kestal/Exception.h"

namespace Kestal {
template<class... T> class Variant {
 public:
  Variant() = default;
  template<class U>
  requires(std::is_same_v<std::decay_t<U>, T> || ...) Variant(U&& u) : mValue(std::forward<U>(u)) {}
  int index() const { return mValue.index() ? int(mValue.index()) - 1 : int(sizeof...(T)); }
  explicit operator bool() const { return mValue.index() != 0; }
  template<class U> bool is() const { return std::holds_alternative<U>(mValue); }
  template<class U> U* getIf() { return std::get_if<U>(&mValue); }
  template<class U> U const* getIf() const { return std::get_if<U>(&mValue); }
  template<class U> U& get() {
    if (!is<U>()) KESTAL_STOP();
    return *getIf<U>();
  }
  template<class U> U const& get() const { return const_cast<Variant*>(this)->template get<U>(); }
  template<class U, class... A> U& emplace(A&&... a) { return mValue.template emplace<U>(std::forward<A>(a)...); }
  void destroy() { mValue = std::monostate(); }
  template<class F> decltype(auto) visit(F&& f) const {
    using R = decltype(f(std::declval<std::tuple_element_t<0, std::tuple<T...>> const&>()));
    return std::visit(
        [&](auto const& v) -> R {
          if constexpr (std::is_same_v<std::decay_t<decltype(v)>, std::monostate>)
            throw Exception("Visiting Variant without type");
          else
            return f(v);
        },
        mValue);
  }
  bool operator==(Variant const& o) const { return mValue == o.mValue; }

 private:
  std::variant<std::monostate, T...> mValue;
};
}
