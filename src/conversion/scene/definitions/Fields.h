#pragma once

#include <functional>

#include "cinema/BaseList2D.h"
#include "cinema/CustomData.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"

// The parameters of host nodes as conversions see them. A field is a member of a section (Definitions.h), in which it
// enters itself: its section reads and writes it, in the order of the members. It holds a value and notes whether that
// was changed; only then it is written. A value that equals the field's is no change: the node keeps its own. One
// thread at a time.
namespace Conversion {

class SectionBase;
class Shader;

namespace Fields {

class Field : public Kestal::Noncopyable {
 public:
  Field(SectionBase* section, Int32 id);  // 0: no parameter of the host
  virtual ~Field() = default;
  // False: the node has no such value, and the field keeps its own.
  virtual bool load(BaseList2D& node, Int32 idOffset) = 0;
  virtual bool save(BaseList2D& node) = 0;  // true: something was written
  bool isChanged() const { return mIsChanged; }
  // Writes the value also when the node's own would do: for parameters that a new node has otherwise than the field.
  void markChanged() { mIsChanged = true; }
  Int32 getId() const { return mId; }

  // A field of another node, whose value this one has, times the factor. What moves that one moves this one, too, when
  // its animation is taken over (Animation.h). Copying a field notes it.
  struct Origin {
    Field const* field = nullptr;  // null: none
    Float factor = 1;
  };
  Origin const& getOrigin() const { return mOrigin; }
  void follow(Field const& field, Float factor = 1) { mOrigin = {&field, factor}; }

 protected:
  Int32 const mId;
  Origin mOrigin;
  bool mIsChanged = false;

 private:
  friend class Conversion::SectionBase;
  Field* mNext = nullptr;  // in the section
};

// A value that reads like a variable and is written by assignment.
template<class V> class Value : public Field {
 public:
  Value(SectionBase* section, Int32 id, V const& preset) : Field(section, id), mValue(preset) {}
  V const& get() const { return mValue; }
  operator V const&() const { return mValue; }
  void operator=(V const& value) {
    mOrigin = {};
    if (mValue == value) return;
    mValue = value;
    mIsChanged = true;
  }
  void operator=(Value const& other) {
    *this = other.mValue;
    follow(other);
  }
  void scale(Value const& other, Float factor) {  // a copy, times the factor
    *this = other.mValue * factor;
    follow(other, factor);
  }

 protected:
  V mValue;
};

// A number, a text or a colour among the node's parameters.
template<class V> class Parameter : public Value<V> {
 public:
  Parameter(SectionBase* section, Int32 id, V const& preset = V()) : Value<V>(section, id, preset) {}
  using Value<V>::operator=;
  bool load(BaseList2D& node, Int32 idOffset) override;
  bool save(BaseList2D& node) override;
};
using Bool = Parameter<bool>;
using Int = Parameter<Int32>;
using CReal = Parameter<Float>;
using Filename = Parameter<::Filename>;

class Color final : public Parameter<::Vector> {
 public:
  Color(SectionBase* section, Int32 id, ::Vector const& preset = {1, 1, 1}) : Parameter(section, id, preset) {}
  Color(SectionBase* section, Int32 id, Float grey) : Color(section, id, ::Vector(grey, grey, grey)) {}
  using Parameter::operator=;
  explicit operator bool() const { return mValue != ::Vector(); }  // black is false
};

// What a node has beside its parameters, like its name. GET and SET take the node. The id is that of its animation.
template<class V, class Node, auto GET, auto SET> class Property final : public Value<V> {
 public:
  explicit Property(SectionBase* section, Int32 id = 0) : Value<V>(section, id, V()) {}
  using Value<V>::operator=;
  bool load(BaseList2D& node, Int32) override {
    this->mValue = std::invoke(GET, static_cast<Node const&>(node));
    return true;
  }
  bool save(BaseList2D& node) override {
    if (!std::exchange(this->mIsChanged, false)) return false;
    std::invoke(SET, static_cast<Node&>(node), this->mValue);
    return true;
  }
};

// A choice. It goes into the node's container without the node being asked, and is written again with every save.
class Choice : public Field {
 public:
  Choice(SectionBase* section, Int32 id, Int32 preset) : Field(section, id), mNumber(preset) {}
  bool load(BaseList2D& node, Int32 idOffset) override;
  bool save(BaseList2D& node) override;

 protected:
  void set(Int32 number) {
    mOrigin = {};
    mIsChanged |= mNumber != number;
    mNumber = number;
  }
  Int32 mNumber;
};
template<class E> class Enum final : public Choice {
 public:
  Enum(SectionBase* section, Int32 id, E preset = E()) : Choice(section, id, Int32(preset)) {}
  E get() const { return E(mNumber); }
  operator E() const { return get(); }
  void operator=(E value) { set(Int32(value)); }
  void operator=(Enum const& other) {
    set(other.mNumber);
    follow(other);
  }
};

// A node that the parameter links to, null when it is gone. Read only; valid while the document stays as it is.
template<class Node> class Link final : public Field {
 public:
  using Field::Field;
  Node* get() const { return mNode; }
  bool load(BaseList2D& node, Int32 idOffset) override;
  bool save(BaseList2D&) override { return false; }

 private:
  Node* mNode = nullptr;
};
using MaterialLink = Link<BaseMaterial>;
using ObjectLink = Link<BaseObject>;
using ShaderLink = Link<BaseShader>;  // for sources that need no copy

// Whoever edits the knots marks the field as changed.
class Gradient final : public Field {
 public:
  using Field::Field;
  Kestal::Stack<GradientKnot>& knots() { return mKnots; }
  Kestal::Stack<GradientKnot> const& knots() const { return mKnots; }
  bool load(BaseList2D& node, Int32 idOffset) override;
  bool save(BaseList2D& node) override;

 private:
  Kestal::Stack<GradientKnot> mKnots;
};

// A shader, as a definition over a copy of the linked one (ShaderConverter::copy). Assignment converts it for this
// renderer; saving hands the host shader over to the node.
class Texture final : public Field {
 public:
  using Field::Field;
  Kestal::SharedPtr<Shader> const& shader() const { return mShader; }  // empty: none
  explicit operator bool() const { return bool(mShader); }
  void operator=(Kestal::SharedPtr<Shader> const&);
  void operator=(Texture const& other) { *this = other.mShader; }
  // One that needs no conversion, as it is. Others below the same node may share it.
  void put(Kestal::SharedPtr<Shader> const& shader) {
    mShader = shader;
    mIsChanged = true;
  }
  // A new host shader of the definition's type.
  template<class Definition> Definition& create() {
    auto const shader = Kestal::makeSharedPtr<Definition>();
    put(shader);
    return *shader;
  }
  bool load(BaseList2D& node, Int32 idOffset) override;
  bool save(BaseList2D& node) override;

 private:
  Kestal::SharedPtr<Shader> mShader;
};

extern template class Parameter<bool>;
extern template class Parameter<Int32>;
extern template class Parameter<Float>;
extern template class Parameter<::Vector>;
extern template class Parameter<::Filename>;
extern template class Link<BaseMaterial>;
extern template class Link<BaseObject>;
extern template class Link<BaseShader>;

}

// Short names for what definitions use most; the others would hide the host's types.
using Fields::CReal;
using Fields::Enum;
using Fields::MaterialLink;
using Fields::ObjectLink;
using Fields::ShaderLink;
using Fields::Texture;

// A parameter that no conversion looks at, and what a new node has there.
struct Row {
  Int32 id, type;
  Float preset;
};
constexpr Row Switch(Int32 id, bool preset) { return {id, DataType::Integer, Float(preset)}; }
constexpr Row Whole(Int32 id, Int32 preset) { return {id, DataType::Integer, Float(preset)}; }
constexpr Row Real(Int32 id, Float preset) { return {id, DataType::Real, preset}; }
constexpr Row Grey(Int32 id, Float preset) { return {id, DataType::Vector, preset}; }
constexpr Row Linked(Int32 id) { return {id, DataType::Link, 0}; }

// The rows of a section, which only learns whether the node has any of them.
class Carried final : public Fields::Field {
 public:
  Carried(SectionBase* section, Kestal::ArrayView<Row const> rows) : Field(section, 0), mRows(rows) {}
  Kestal::ArrayView<Row const> rows() const { return mRows; }
  bool load(BaseList2D& node, Int32 idOffset) override;
  bool save(BaseList2D&) override { return false; }

 private:
  Kestal::ArrayView<Row const> mRows;
};

}
