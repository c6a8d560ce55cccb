/*
 * Brings property values within their limits before they are stored. IPropertyValidator works on
 * untyped pointers, so that a definition can hold any validator; PropertyValidator<T> casts them
 * back and leaves two typed questions to its subclasses, namely whether a value is acceptable and
 * what its allowed form is. Simple validators hold one rule, and joining one with another gives a
 * CompoundPropertyValidator that runs them in order. The pointers must refer to values of the
 * property's own type, as nothing checks this.
 */
#pragma once

#include <algorithm>

#include "dataobjects/TypeDefinitionOf.h"

namespace Kestal::DataObjects {

struct ValidatorParameter {
  static constexpr StringView MINIMUM_VALUE{L"minimum_value"}, MAXIMUM_VALUE{L"maximum_value"};
};

// Keeps the values of a property within bounds: every acceptable value has an allowed form. Shared by all objects of a
// group type and unchanged after its making, so it may be asked from any thread.
class IPropertyValidator : public Polymorphic, public Noncopyable, public EnableSharedFromThis<IPropertyValidator> {
 public:
  virtual bool isValueAcceptable(void const* value) const = 0;
  // Not symmetric: only the first value is validated, the other is compared as it stands.
  virtual bool isValidatedValueEqualTo(void const* value, void const* other) const = 0;
  virtual void copyValidatedValue(void* target, void const* value) const = 0;
  // one that applies this and then the other
  virtual SharedPtr<IPropertyValidator> makeCompoundValidator(SharedPtr<IPropertyValidator> const& other) = 0;
  virtual ArrayView<String const> getParameterNames() const = 0;
  // The result points into the validator, at a value of the property's type, and lasts as long as
  // the validator does.
  virtual void const* getParameter(StringView name) const = 0;  // null: no such name
};

template<class T> class PropertyValidator : public IPropertyValidator {
 public:
  bool isValueAcceptable(void const* value) const override { return isValueAcceptable(*static_cast<T const*>(value)); }
  bool isValidatedValueEqualTo(void const* value, void const* other) const override {
    return getValidatedValue(*static_cast<T const*>(value)) == *static_cast<T const*>(other);
  }
  void copyValidatedValue(void* target, void const* value) const override {
    *static_cast<T*>(target) = getValidatedValue(*static_cast<T const*>(value));
  }
  virtual bool isValueAcceptable(T const&) const = 0;
  // Ask only for values that isValueAcceptable has accepted.
  virtual T getValidatedValue(T const&) const = 0;
};

template<class T> class CompoundPropertyValidator : public PropertyValidator<T> {
 public:
  void addSubValidator(SharedPtr<IPropertyValidator> const& validator) {  // of the same value type
    // An unchecked cast: a validator of another value type would be misread.
    mValidators.push_back(staticPointerCast<PropertyValidator<T>>(validator));
    for (String const& name : validator->getParameterNames()) mParameterNames.push_back(name);
  }
  using PropertyValidator<T>::isValueAcceptable;
  bool isValueAcceptable(T const& value) const override {
    // Every validator sees the original value, not the result of those before it. An empty
    // compound accepts everything.
    return std::all_of(mValidators.begin(), mValidators.end(),
                       [&](auto const& validator) { return validator->isValueAcceptable(value); });
  }
  T getValidatedValue(T const& value) const override {
    T result = value;
    // Each rule works on the result of the one before, so order matters. With a range of 0 to 10
    // and then a minimum of 20, the value 5 stays 5 and ends as 20; the other way round it becomes
    // 20 and ends as 10.
    for (auto const& validator : mValidators) result = validator->getValidatedValue(result);
    return result;
  }
  SharedPtr<IPropertyValidator> makeCompoundValidator(SharedPtr<IPropertyValidator> const& other) override {
    // Extends this compound itself instead of making a new one, so it belongs to the time before
    // the validator is shared.
    addSubValidator(other);
    return this->sharedFromThis();
  }
  ArrayView<String const> getParameterNames() const override { return mParameterNames; }
  void const* getParameter(StringView name) const override {
    // The first match wins. If two rules have a minimum, the earlier one is reported, and the name
    // appears twice in the list of names.
    for (auto const& validator : mValidators)
      if (void const* parameter = validator->getParameter(name)) return parameter;
    return nullptr;
  }

 private:
  Stack<SharedPtr<PropertyValidator<T>>> mValidators;
  Stack<String> mParameterNames;
};

// a validator with one rule; a NaN has no allowed form
template<class T> class SimplePropertyValidator : public PropertyValidator<T> {
 public:
  using PropertyValidator<T>::isValueAcceptable;
  // Only a NaN differs from itself; for integers this is always true.
  bool isValueAcceptable(T const& value) const override { return value == value; }
  SharedPtr<IPropertyValidator> makeCompoundValidator(SharedPtr<IPropertyValidator> const& other) override {
    auto compound = makeSharedPtr<CompoundPropertyValidator<T>>();
    // This validator becomes the first rule and stays unchanged. sharedFromThis requires that a
    // SharedPtr already owns it.
    compound->addSubValidator(this->sharedFromThis());
    compound->addSubValidator(other);
    return compound;
  }
};

template<class T> class MinimumValueValidator : public SimplePropertyValidator<T> {
 public:
  explicit MinimumValueValidator(T minimum) : mMinimum(minimum) {}
  // A NaN would come out as the minimum, since the comparison is false, but isValueAcceptable
  // refuses it beforehand.
  T getValidatedValue(T const& value) const override { return value > mMinimum ? value : mMinimum; }
  ArrayView<String const> getParameterNames() const override {
    // Static because the returned view does not own the strings.
    static String const names[] = {String(ValidatorParameter::MINIMUM_VALUE)};
    return names;
  }
  void const* getParameter(StringView name) const override {
    return name == ValidatorParameter::MINIMUM_VALUE ? &mMinimum : nullptr;
  }

 private:
  T mMinimum;
};

// a minimum above the maximum wins
template<class T> class ClampValueToRangeValidator : public SimplePropertyValidator<T> {
 public:
  ClampValueToRangeValidator(T minimum, T maximum) : mMinimum(minimum), mMaximum(maximum) {}
  T getValidatedValue(T const& value) const override {
    // The upper bound is applied first and the lower one last. With a range of 1 to 5, 9 becomes 5
    // and 0 becomes 1; with a minimum of 5 and a maximum of 3, 4 becomes 3 and then 5.
    T result = mMaximum < value ? mMaximum : value;
    return mMinimum > result ? mMinimum : result;
  }
  ArrayView<String const> getParameterNames() const override {
    static String const names[] = {String(ValidatorParameter::MINIMUM_VALUE),
                                   String(ValidatorParameter::MAXIMUM_VALUE)};
    return names;
  }
  void const* getParameter(StringView name) const override {
    if (name == ValidatorParameter::MINIMUM_VALUE) return &mMinimum;
    return name == ValidatorParameter::MAXIMUM_VALUE ? &mMaximum : nullptr;
  }

 private:
  T mMinimum, mMaximum;
};

}
