#pragma once

#include <unordered_map>

#include "conversion/scene/definitions/Definitions.h"
#include "conversion/scene/definitions/MaterialUsers.h"
#include "foundation/Function.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"

namespace Conversion {

// A document while it is converted. Tasks make new nodes against it and edit it in no other way, so that every edit has
// its undo step when the conversion records them. Edits are for the thread that applies the tasks; their runs, on any
// thread, may make nodes, ask for ids and add jobs. It never opens an undo group itself.
class Document : public Kestal::Noncopyable {
 public:
  Document(BaseDocument& host, bool hasUndo) : mHost(host), mHasUndo(hasUndo) {}
  BaseDocument& getHost() const { return mHost; }
  void addUndo(Int32 type, BaseList2D& node);  // before an edit that is none of those below

  // Materials keep their id when they are replaced: so a task finds what has become of another one's material.
  int registerMaterial(BaseMaterial&);           // 1, 2, 3 …, all of them before the first run
  int getMaterialId(BaseMaterial const*) const;  // 0: none
  BaseMaterial* getMaterial(int id) const;       // null: none, or removed

  // Links of nodes made by runs follow replaced materials before they are inserted, too.
  void registerNew(BaseList2D*);
  void addJob(Kestal::Function<void()>);  // once after all tasks are applied
  void runJobs();                         // in the order in which they were added

  // The wrappers own their nodes before they are inserted and after they are removed. One whose node the host could not
  // make changes nothing.
  void insert(Object const&);  // at the top
  void insert(Object const&, Object const& after);
  void insertSky(Object const&);  // renders show the first: new ones come before the host's, in the order of insertion
  void insert(Material const&);   // as the first
  void insert(Material const&, Material const& after);
  void insert(Tag const&, Object const& owner);  // as its first
  void insert(Tag const&, Tag const& after);
  void remove(Object const&);  // a null object with its name and place keeps those below it
  void remove(Material const&);
  void remove(Tag const&);
  void replace(Object const& old, Object const& replacement);      // hidden where that was, and above what lay below it
  void replace(Material const& old, Material const& replacement);  // all links go on to the replacement

 private:
  struct Shared {
    Kestal::Stack<BaseLink> newNodes;
    Kestal::Stack<Kestal::Function<void()>> jobs;
  };
  template<class Node> bool beginInsertion(Base<Node> const&);
  template<class Node> void take(Base<Node> const&);
  void moveLinks(BaseMaterial& old, BaseMaterial& replacement);

  BaseDocument& mHost;
  bool const mHasUndo;
  BaseObject* mLastSky = nullptr;
  std::unordered_map<BaseMaterial const*, int> mIds;
  Kestal::Stack<BaseMaterial*> mMaterials;  // by id, from 1
  Kestal::Guarded<Shared> mShared;
  Kestal::Optional<MaterialUsers> mUsers;  // noted before the first material is replaced
};

}
