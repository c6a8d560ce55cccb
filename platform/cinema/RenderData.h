/*
 * Declares render settings and the two kinds of node they hold in lists, video posts and multipass
 * entries.
 */
#pragma once

#include "cinema/BaseList2D.h"

constexpr Int32 RDATA_RENDERENGINE = 5300;
class BaseVideoPost : public BaseList2D {
 public:
  CINEMA_NODE(BaseVideoPost)
  static BaseVideoPost* Alloc(Int32 type);
  Bool RenderEngineCheck(Int32 id);
};
// type 300001048
class MultipassEntry : public BaseList2D {
 public:
  CINEMA_NODE(MultipassEntry)
  static MultipassEntry* Alloc();
};
// render settings; a tree in the document
class RenderData : public BaseList2D {
 public:
  CINEMA_NODE(RenderData)
  static RenderData* Alloc();
  BaseVideoPost* GetFirstVideoPost() const;
  void InsertVideoPost(BaseVideoPost*, BaseVideoPost* pred = nullptr);  // null = first
  MultipassEntry* GetFirstMultipass() const;
  void InsertMultipass(MultipassEntry*, MultipassEntry* pred = nullptr);

  RenderData();
  // Writes at most `max` entries, video posts before multipass.
  Int32 GetClassBranches(BranchEntry out[], Int32 max) const override;

 private:
  // Held by value, so the list heads live exactly as long as the settings node, which the
  // constructor makes their parent.
  GeListHead mVideoPosts, mMultipass;
};
