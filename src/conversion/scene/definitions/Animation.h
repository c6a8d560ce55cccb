#pragma once

#include "cinema/Animation.h"
#include "conversion/scene/definitions/Definitions.h"

namespace Conversion {

// Takes the animation of foreign nodes over to what replaces them: fields that follow one of a foreign node (Fields.h)
// move as that does. A conversion names its sources, then the targets once they are saved; all of them outlive this.
// A source may stay in the document, and be a target, too.
class Animation {
 public:
  template<class Definition> void addSource(Definition& source, bool stays = false) {
    addSource(source.getNode(), listFields(source), stays);
  }
  template<class Definition> void moveTo(Definition& target) { moveTo(target.getNode(), listFields(target)); }
  bool isMoving(Fields::Field const& ofSource) const;
  void addLoss(Kestal::String const& what) { mLosses.push_back(what); }
  void addLoss(BaseList2D const& of, Int32 parameter);

  // Tells the user what moved and does so no more, with the parameters that nothing follows. Main thread.
  void reportLosses(BaseList2D const& converted) const;

 private:
  using FieldList = Kestal::Stack<Fields::Field const*>;
  struct Curve {
    BaseList2D* node;
    AnimationCurve curve;
    Fields::Field const* field;  // null: no definition has the parameter
    bool isLost;
  };

  template<class Definition> static FieldList listFields(Definition& definition) {
    FieldList fields;
    auto const add = [&](auto&... section) {
      (section.forEachField([&](Fields::Field& field) { fields.push_back(&field); }), ...);
    };
    add(definition.basic);
    if constexpr (requires { Definition::sections(definition); }) std::apply(add, Definition::sections(definition));
    return fields;
  }
  void addSource(BaseList2D*, FieldList const&, bool stays);
  void moveTo(BaseList2D*, FieldList const&);

  Kestal::Stack<Curve> mCurves;
  Kestal::Stack<Kestal::String> mLosses;
};

}
