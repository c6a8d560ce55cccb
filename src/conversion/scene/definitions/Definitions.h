#pragma once

#include <array>
#include <concepts>
#include <tuple>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "conversion/scene/definitions/Fields.h"

// A definition is a table of the parameters of one kind of host node, for conversions that read or write it: sections
// with fields (Fields.h). It stands on a wrapper, which holds the node. An example is materials/NubrixLightMaterial.h.
namespace Conversion {

class Document;
struct Keeper;

// --- sections ---

// Holds addresses of its fields and is never copied.
class SectionBase : public Kestal::Noncopyable {
 public:
  // The state of the switch: when it is off no field is read, and writing a field turns it on. Of a section without a
  // switch: some field has been read.
  bool enabled = false;

  bool isChanged() const;  // enabled, or a field has changed: what writers of core data look at
  bool load(BaseList2D& node, Int32 idOffset = 0);
  bool save(BaseList2D& node);

  template<class F> void forEachField(F const& visit) const {
    for (Fields::Field* field = mFirst; field; field = field->mNext) visit(*field);
  }

 protected:
  explicit SectionBase(Int32 switchId) : mSwitchId(switchId) {}

 private:
  friend class Fields::Field;
  Int32 const mSwitchId;  // 0: none
  Fields::Field *mFirst = nullptr, *mLast = nullptr;
};

// Base of a section S. S::ID, if there is one, is the parameter that switches the whole section.
template<class S> class Section : public SectionBase {
 protected:
  Section() : SectionBase(getSwitchId()) {}

 private:
  static constexpr Int32 getSwitchId() {
    if constexpr (requires { S::ID; })
      return S::ID;
    else
      return 0;
  }
};

// --- nodes ---

// Holds a host node. It owns one that it allocated, until the node is put somewhere, and again when it is taken out.
template<class Node> class Base : public Kestal::Noncopyable {
 public:
  virtual ~Base() {
    if (mIsOwned) BaseList2D::FreeNode(mNode);
  }
  virtual bool load() { return false; }    // true: something was read
  virtual bool save() { return false; }    // true: something was written
  Node* getNode() const { return mNode; }  // null: none, also when the host could not make one
  bool ownsNode() const { return mIsOwned; }
  Node* releaseNode() const {  // for whoever puts it somewhere
    mIsOwned = false;
    return mNode;
  }
  void ownNode() const { mIsOwned = true; }  // it has been taken out of its place

 protected:
  Base() = default;
  explicit Base(Node& node) : mNode(&node) {}
  explicit Base(Node* allocated) : mNode(allocated), mIsOwned(true) {}

 private:
  Node* mNode = nullptr;
  mutable bool mIsOwned = false;
};

using Name = Fields::Property<::String, BaseList2D, &BaseList2D::GetName, &BaseList2D::SetName>;
template<auto GET, auto SET> using ObjectVector = Fields::Property<::Vector, BaseObject, GET, SET>;

class Material : public Base<BaseMaterial> {
 public:
  Material() = default;  // for renders, which need no node
  explicit Material(BaseMaterial& node) : Base(node) {}
  Material(Document&, Int32 type);  // new

  struct Basic : Section<Basic> {
    Name name{this};
  } basic;
};

class Object : public Base<BaseObject> {
 public:
  explicit Object(BaseObject& node) : Base(node) {}
  explicit Object(Int32 type) : Base(BaseObject::Alloc(type)) {}  // new

  struct Basic : Section<Basic> {
    Name name{this};
    ObjectVector<&BaseObject::GetAbsPos, &BaseObject::SetAbsPos> position{this, 903};
    ObjectVector<&BaseObject::GetAbsScale, &BaseObject::SetAbsScale> scale{this, 905};
    ObjectVector<&BaseObject::GetAbsRot, &BaseObject::SetAbsRot> rotation{this, 904};
    Fields::Bool isOn{this, 906, true};
  } basic;
};

class Tag : public Base<BaseTag> {
 public:
  explicit Tag(BaseTag& node) : Base(node) {}
  Tag(Document&, Int32 type);  // new

  struct Basic : Section<Basic> {
  } basic;  // tags have nothing in common
};

class Shader : public Base<BaseShader> {
 public:
  explicit Shader(BaseShader& node) : Base(node) {}
  explicit Shader(Int32 type) : Base(BaseShader::Alloc(type)) {}  // new

  struct Basic : Section<Basic> {
    Name name{this};
    static constexpr Row REST[] = {Real(1001068, 0)};
    Carried rest{this, REST};
    CReal blur{this, 1001069};  // of a bitmap
  } basic;
};

// --- definitions ---

bool loadSections(BaseList2D*, Kestal::ArrayView<SectionBase* const>);
bool saveSections(BaseList2D*, Kestal::ArrayView<SectionBase* const>);

// A definition D on a wrapper. D names its host type as TYPE and lists its sections in the order of reading and
// writing: static auto sections(auto& d) { return std::tie(d.color, d.bump); }
template<class D, class Wrapper> class Definition : public Wrapper {
 public:
  using Wrapper::Wrapper;  // over an existing node
  // With a new node: materials and tags against a document, objects and shaders alone.
  explicit Definition(Document& document) : Wrapper(document, D::TYPE) {}
  Definition() requires std::constructible_from<Wrapper, Int32> : Wrapper(D::TYPE) {}
  // Without a node: materials of renders.
  Definition() requires std::default_initializable<Wrapper> {}

  bool load() override { return loadSections(this->getNode(), listSections()); }
  bool save() override { return saveSections(this->getNode(), listSections()); }
  // Fills core data for a render, through the `saveToNubrix` of every section that has one.
  void save(Keeper& keeper) const {
    D const& self = static_cast<D const&>(*this);
    auto const write = [&](auto const& section) {
      if constexpr (requires { section.saveToNubrix(self, keeper); }) section.saveToNubrix(self, keeper);
    };
    std::apply([&](auto const&... section) { (write(section), ...); }, D::sections(self));
  }

 private:
  auto listSections() {
    auto const list = [this](auto&... section) {
      return std::array<SectionBase*, sizeof...(section) + 1>{&this->basic, &section...};
    };
    return std::apply(list, D::sections(static_cast<D&>(*this)));
  }
};
template<class D> using MaterialDefinition = Definition<D, Material>;
template<class D> using ObjectDefinition = Definition<D, Object>;
template<class D> using TagDefinition = Definition<D, Tag>;
template<class D> using ShaderDefinition = Definition<D, Shader>;

}
