#pragma once

#include <unordered_map>

#include "conversion/scene/Environment.h"
#include "conversion/scene/definitions/Definitions.h"
#include "conversion/scene/definitions/NodeUsers.h"
#include "foundation/Function.h"
#include "foundation/Guarded.h"
#include "foundation/Optional.h"

namespace Conversion {

// A document while it is converted. Tasks make new nodes against it and edit it in no other way, so that every edit has
// its undo step when the conversion records them. Edits are for the thread that applies the tasks; their runs, on any
// thread, may make nodes, ask for ids and add jobs. It never opens an undo group itself.
class Document : public Kestal::Noncopyable {
 public:
  Document(BaseDocument& host, bool hasUndo);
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
  // Beside the light that it takes the place of: on its layer, hidden where that was, and linked to instead.
  void insertFor(Object const& light, Object const& replacement);
  // What a light brings or becomes. Renders show the first sky: so that it stays the same one, the new ones come before
  // the host's, and that which was shown before all others. These are off where they would shine through now.
  void insertSky(Object const& light, Object const& sky);
  void insert(Material const&);  // as the first
  void insert(Material const&, Material const& after);
  void insert(Tag const&, Object const& owner);  // as its first
  void insert(Tag const&, Tag const& after);
  void remove(Object const&);          // a null object with its name and place keeps those below it
  void removeUnused(BaseObject& aim);  // a null object that nothing links to any more
  void remove(Material const&);
  void remove(Tag const&);
  void replace(Object const& light, Object const& replacement);    // which stands above what lay below it, too
  void replace(Material const& old, Material const& replacement);  // all links go on to the replacement
  void moveLinks(Object const& light, Object const& replacement);
  // Lists with the light get this, too: it is another part of what that has become.
  void addToLists(Object const& light, Object const& part);

 private:
  struct Shared {
    Kestal::Stack<BaseLink> newNodes;
    Kestal::Stack<Kestal::Function<void()>> jobs;
  };
  template<class Node> bool beginInsertion(Base<Node> const&);
  template<class Node> void take(Base<Node> const&);
  void moveLinks(BaseList2D& old, BaseList2D& replacement);
  NodeUsers& getUsers();
  Kestal::Nubrix::UndoHandle getUndo();

  BaseDocument& mHost;
  bool const mHasUndo;
  BaseObject* mLastSky = nullptr;
  Environment::ShownSky const mShownSky;
  std::unordered_map<BaseMaterial const*, int> mIds;
  Kestal::Stack<BaseMaterial*> mMaterials;  // by id, from 1
  Kestal::Guarded<Shared> mShared;
  Kestal::Optional<NodeUsers> mUsers;  // noted before the first node is replaced
};

}
