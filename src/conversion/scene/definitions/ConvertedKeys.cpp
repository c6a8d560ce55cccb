/*
 * Turns the curves of a node and its shaders into curves of the material converted from it. Each
 * key's value is set on a loose copy of the source, the copy is converted, and the result is
 * compared with a conversion of the unchanged copy; parameters that differ get keys. Nodes are
 * matched by their index in a depth-first listing, so the copy has to list its shaders like the
 * source, and each conversion like the material. All curves are added first, then the keys are
 * stored.
 */
#include "conversion/scene/definitions/ConvertedKeys.h"

#include <algorithm>
#include <map>
#include <set>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Curves.h"
#include "conversion/scene/definitions/LooseNode.h"
#include "foundation/String.h"

namespace Conversion {

namespace {

using Nodes = Kestal::Stack<BaseList2D*>;

// Depth first: a shader, those it owns, those below it, then the next. For A with its own shader
// B, child C and neighbour D the order is A, B, C, D.
void addShaders(BaseShader* first, Nodes& to) {
  for (BaseShader* each = first; each; each = each->GetNext()) {
    to.push_back(each);
    addShaders(each->GetFirstShader(), to);
    addShaders(each->GetDown(), to);
  }
}

// A node and the shaders below it. In a copy they have the same places.
Nodes listNodes(BaseList2D& node) {
  Nodes nodes{&node};
  addShaders(node.GetFirstShader(), nodes);
  return nodes;
}

// A parameter of one of the nodes.
struct Place {
  int node;
  Int32 id;
  auto operator<=>(Place const&) const = default;
};

struct Track {
  int node;
  AnimationCurve const* curve;
};

class KeyConverter {
 public:
  // Members are initialized in the order of their declaration: convertCopy() for mPresent already
  // needs mDocument, mMake and mCopy. The source must be in a document. Without a copy mPresent
  // stays empty, and add() refuses every curve.
  KeyConverter(BaseList2D& source, BaseMaterial& made, MaterialMaker const& make)
      : mDocument(*source.GetDocument()),
        mMake(make),
        mCopy(makeLooseNode(source.GetClone(COPYFLAGS::None), mDocument)),
        mPresent(mCopy ? convertCopy() : SharedNode()),
        mMade(listNodes(made)) {
    if (mCopy) mCopied = listNodes(*mCopy);
  }

  // False: the curve changes nothing, or more than values.
  bool add(Track const& track) {
    AnimationCurve const& curve = *track.curve;
    GeData now;
    if (!mPresent || curve.keys.empty() || !mCopied[track.node]->GetParameter(curve.id, now)) return false;
    auto const isNow = [&](AnimationKey const& key) { return key.value == now; };
    // A curve that stays at the present value needs no keys and is no loss.
    if (std::ranges::all_of(curve.keys, isNow)) return true;

    // Each key by itself, while all else is as it is now
    Kestal::Stack<SharedNode> made;
    for (AnimationKey const& key : curve.keys) {
      mCopied[track.node]->SetParameter(curve.id, key.value);
      made.push_back(convertCopy());
    }
    // Back to the present value, or the next curve would be measured on a copy that has moved.
    mCopied[track.node]->SetParameter(curve.id, now);
    std::set<Place> changed;
    for (SharedNode const& each : made)
      if (!each || !findChanges(*each, changed)) return false;

    // One differing key is enough for a place to get all keys: with 0 now and keys 0 and 1, only
    // the second conversion differs, yet both give a key. Nothing is noted before every conversion
    // has passed.
    for (Place const& place : changed) {
      mMoving[place].push_back(track);
      // A later curve on the same place overwrites these keys; store() then calculates them anew
      // from mMoving.
      Keys& keys = mKeys[place] = {};
      for (int i = 0; i < made.size(); ++i) keys.push_back({curve.keys[i].time, getValue(*made[i], place)});
    }
    return !changed.empty();
  }

  void store() {
    for (auto const& [place, tracks] : mMoving)
      if (tracks.size() > 1) mKeys[place] = convertTogether(place, tracks);
    for (int i = 0; i < mMade.size(); ++i) {
      std::vector<AnimationCurve> curves = GetAnimation(*mMade[i]);
      size_t const former = curves.size();
      for (auto const& [place, keys] : mKeys) {
        auto const isOfPlace = [&](AnimationCurve const& curve) { return curve.id[0].id == place.id; };
        bool const isThere = std::ranges::any_of(curves, isOfPlace);  // a copied shader has its own
        if (place.node == i && !isThere) curves.push_back({DescID(place.id), keys});
      }
      if (curves.size() != former) SetAnimation(*mMade[i], std::move(curves));
    }
  }

 private:
  using Keys = std::vector<AnimationKey>;

  SharedNode convertCopy() const { return makeLooseNode(mMake(*mCopy), mDocument); }

  // The index holds only for a node that findChanges() has accepted.
  static GeData getValue(BaseList2D& made, Place const& place) {
    return listNodes(made)[place.node]->GetDataInstance()->GetData(place.id);
  }

  // False: there are other shaders now.
  bool findChanges(BaseList2D& made, std::set<Place>& changed) const {
    Nodes const present = listNodes(*mPresent), nodes = listNodes(made);
    if (nodes.size() != present.size() || nodes.size() != mMade.size()) return false;
    for (int i = 0; i < nodes.size(); ++i) {
      if (nodes[i]->GetType() != present[i]->GetType()) return false;
      BaseContainer const &before = *present[i]->GetDataInstance(), &after = *nodes[i]->GetDataInstance();
      // Both containers are walked, so an id that just one of them has is compared, too.
      for (BaseContainer const* const each : {&before, &after})
        for (Int32 k = 0; each->DataAt(k); ++k) {
          Int32 const id = each->IdAt(k);
          // Some values are others each time that a node is made.
          bool const canTell = before.GetData(id) == mMade[i]->GetDataInstance()->GetData(id);
          if (canTell && !(before.GetData(id) == after.GetData(id))) changed.insert({i, id});
        }
    }
    return true;
  }

  // What several curves move follows all of them, at the keys of each.
  Keys convertTogether(Place const& place, Kestal::Stack<Track> const& tracks) {
    // Sorts the times and merges equal ones: keys at 0 and 1 and at 1 and 2 give conversions at 0,
    // 1 and 2.
    std::map<Float, BaseTime> times;
    Kestal::Stack<GeData> now;
    for (auto const& [node, curve] : tracks) {
      mCopied[node]->GetParameter(curve->id, now.emplace_back());
      for (AnimationKey const& key : curve->keys) times.emplace(key.time.Get(), key.time);
    }
    Keys keys;
    for (auto const& [seconds, time] : times) {
      for (auto const& [node, curve] : tracks) mCopied[node]->SetParameter(curve->id, GetValueAt(*curve, time));
      SharedNode const made = convertCopy();
      std::set<Place> changed;
      if (made && findChanges(*made, changed)) keys.push_back({time, getValue(*made, place)});
    }
    for (int i = 0; i < tracks.size(); ++i) mCopied[tracks[i].node]->SetParameter(tracks[i].curve->id, now[i]);
    return keys;
  }

  BaseDocument& mDocument;
  MaterialMaker const& mMake;
  SharedNode const mCopy, mPresent;  // what the copy's present values make
  Nodes const mMade;
  Nodes mCopied;
  std::map<Place, Keys> mKeys;
  std::map<Place, Kestal::Stack<Track>> mMoving;
};

}

void convertKeys(BaseList2D& source, KeySources which, BaseMaterial& made, MaterialMaker const& make,
                 Animation& losses) {
  Nodes const sources = listNodes(source);
  Kestal::Stack<Track> tracks;
  // Index 0 is the node itself, so Shaders starts at 1; the indices stay those of the full list.
  for (int i = which == KeySources::Shaders; i < sources.size(); ++i)
    for (AnimationCurve const& curve : GetAnimation(*sources[i])) tracks.push_back({i, &curve});
  if (tracks.empty()) return;
  KeyConverter converter(source, made, make);
  for (Track const& track : tracks)
    if (!converter.add(track)) losses.addLoss(*sources[track.node], track.curve->id[0].id);
  // Only after the last curve is it known which places several of them move.
  converter.store();
}

}
