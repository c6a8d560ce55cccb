#pragma once

#include <typeinfo>

#include "foundation/Allocators.h"
#include "kestal/Base.h"

namespace Kestal {

namespace Detail {

// What Any knows about the type of its value: one constant object per type.
struct AnyBase {
  class TypeInfo {
   public:
    virtual void copyConstructValue(void* target, void const* source) const = 0;
    virtual void moveConstructValue(void* target, void* source) const = 0;
    virtual void destroyValue(void* value) const = 0;
    virtual uint64_t getAlignment() const = 0;
    virtual uint64_t getSize() const = 0;
    virtual std::type_info const& getType() const = 0;

   protected:
    ~TypeInfo() = default;
  };
  template<class T> class TypeInfoOf final : public TypeInfo {
   public:
    void copyConstructValue(void* target, void const* source) const override {
      std::construct_at(static_cast<T*>(target), *static_cast<T const*>(source));
    }
    void moveConstructValue(void* target, void* source) const override {
      std::construct_at(static_cast<T*>(target), std::move(*static_cast<T*>(source)));
    }
    void destroyValue(void* value) const override { destroyInplace(*static_cast<T*>(value)); }
    uint64_t getAlignment() const override { return alignof(T); }
    uint64_t getSize() const override { return sizeof(T); }
    std::type_info const& getType() const override { return typeid(T); }
  };
  template<class T> static constexpr TypeInfoOf<T> TYPE_INFO{};
};

}

// A value of any copyable type, in a block of its own; copies have their own value.
class Any {
 public:
  Any() = default;
  template<class T>
  requires(!std::is_same_v<std::decay_t<T>, Any>) Any(T&& value) {
    using Value = std::decay_t<T>;
    Detail::Block<Value> block = Detail::allocateBlock<Value>(1);
    mValue = std::construct_at(block.get(), std::forward<T>(value));
    mType = &Detail::AnyBase::TYPE_INFO<Value>;
    block.release();
  }
  Any(Any const& other) {
    if (!other) return;
    Detail::Block<void> block(kestalMalloc(other.mType->getSize(), other.mType->getAlignment()));
    other.mType->copyConstructValue(block.get(), other.mValue);
    mValue = block.release();
    mType = other.mType;
  }
  Any(Any&& other) noexcept
      : mValue(std::exchange(other.mValue, nullptr)), mType(std::exchange(other.mType, nullptr)) {}
  Any& operator=(Any other) noexcept {
    std::swap(mValue, other.mValue);
    std::swap(mType, other.mType);
    return *this;
  }
  ~Any() {
    if (!mValue) return;
    mType->destroyValue(mValue);
    kestalFree(mValue);
  }

  explicit operator bool() const { return mValue != nullptr; }
  void const* getData() const { return mValue; }  // null when empty
  // null when empty or of another type; types are told apart by name, since each library describes them anew
  template<class T> T const* getIf() const {
    return mValue && mType->getType() == typeid(T) ? static_cast<T const*>(mValue) : nullptr;
  }

 private:
  void* mValue = nullptr;
  Detail::AnyBase::TypeInfo const* mType = nullptr;
};

}
