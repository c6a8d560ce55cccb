#pragma once

#include "kestal/DataObjectRuntime.h"

namespace Kestal::DataObjects {
struct ValidatorParameter {
  static constexpr StringView MINIMUM_VALUE{L"minimum_value"}, MAXIMUM_VALUE{L"maximum_value"};
};
class IPropertyValidator : public Polymorphic, public Noncopyable, public EnableSharedFromThis<IPropertyValidator> {
 public:
  virtual bool isValueAcceptable(void const*) const = 0;
  virtual bool isValidatedValueEqualTo(void const*, void const*) const = 0;
  virtual void copyValidatedValue(void* target, void const* value) const = 0;
  virtual SharedPtr<IPropertyValidator> makeCompoundValidator(SharedPtr<IPropertyValidator> const&) = 0;
  virtual ArrayView<String const> getParameterNames() const = 0;
  virtual void const* getParameter(StringView name) const = 0;
};
template<class T> class PropertyValidator : public IPropertyValidator {
 public:
  bool isValueAcceptable(void const* v) const override { return isValueAcceptable(*static_cast<T const*>(v)); }
  bool isValidatedValueEqualTo(void const* v, void const* o) const override {
    return getValidatedValue(*static_cast<T const*>(v)) == *static_cast<T const*>(o);
  }
  void copyValidatedValue(void* t, void const* v) const override {
    *static_cast<T*>(t) = getValidatedValue(*static_cast<T const*>(v));
  }
  virtual bool isValueAcceptable(T const&) const = 0;
  virtual T getValidatedValue(T const&) const = 0;
};
template<class T> class SimplePropertyValidator : public PropertyValidator<T> {
 public:
  using PropertyValidator<T>::isValueAcceptable;
  bool isValueAcceptable(T const& v) const override { return v == v; }
  SharedPtr<IPropertyValidator> makeCompoundValidator(SharedPtr<IPropertyValidator> const&) override { return {}; }
};
template<class T> class MinimumValueValidator : public SimplePropertyValidator<T> {
 public:
  explicit MinimumValueValidator(T m) : mMinimum(m) {}
  T getValidatedValue(T const& v) const override { return v > mMinimum ? v : mMinimum; }
  ArrayView<String const> getParameterNames() const override { return {}; }
  void const* getParameter(StringView) const override { return nullptr; }

 private:
  T mMinimum;
};
template<class T> class ClampValueToRangeValidator : public SimplePropertyValidator<T> {
 public:
  ClampValueToRangeValidator(T a, T b) : mMinimum(a), mMaximum(b) {}
  T getValidatedValue(T const& v) const override {
    T r = mMaximum < v ? mMaximum : v;
    return mMinimum > r ? mMinimum : r;
  }
  ArrayView<String const> getParameterNames() const override { return {}; }
  void const* getParameter(StringView) const override { return nullptr; }

 private:
  T mMinimum, mMaximum;
};
}
