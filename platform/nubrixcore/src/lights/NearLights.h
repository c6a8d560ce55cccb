#pragma once

#include <array>
#include <atomic>
#include <vector>

#include "kestal/Scheduler.h"
#include "nubrixcore/src/materials/Bsdf.h"
#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

struct CompiledEmission;  // MaterialSlots.h

// The light-select elements that include a source, one bit each.
using LightGroups = uint64_t;

// The triangles of one instance that glow with one material, or a glowing sphere.
struct Emitter {
  int instance = 0, material = 0;
  CompiledMaterial const* surface = nullptr;  // what diffuse rays see
  CompiledEmission const* emission = nullptr;
  LightGroups groups = 0;                    // of the running render
  int firstTriangle = 0, triangleCount = 0;  // 0 triangles: a sphere
  float area = 0, power = 0;                 // power 0: surface rays find it
  BoundingBox<Pos> bounds;
  Pos center;        // spheres
  float radius = 0;  // spheres
  // Two triangles that make one area, as in a rectangle: their corners off the edge that they share.
  int tips[2] = {-1, -1};
  bool isSeenByAll = false;  // kinds of rays, as the same
  Dir facing;                // of a flat one that shines to one side; else null
  uint64_t branches = 0;     // the way from the tree's root to this leaf, lowest bit first
};

// The glowing surfaces of a scene. They hang in a tree, so that a point finds those that matter to it among thousands.
// An interactive session keeps them from render to render: update() before each of them looks at what changed.
class NearLights : public Noncopyable {
 public:
  explicit NearLights(FrozenScene const& scene) : mScene(scene) {}
  void markChanged() { mIsComplete = false; }  // some glowing instance
  // Maps are evaluated on the scheduler's workers; the caller is none of them. Unusable when cancelled.
  void update(Scheduler&, std::atomic<bool> const& cancelled);

  std::vector<Emitter>& getEmitters() { return mEmitters; }
  bool hasSampled() const { return !mTree.empty(); }
  bool hasTwo() const { return mTree.size() == 3; }
  bool hasFew() const { return mTree.size() < 8; }  // up to four

  // How much light a point may expect from all of them together. With an `up` it lies on an opaque surface, which gets
  // none from below.
  float getImportance(Pos const& point, Dir const& up) const {
    return mTree.empty() ? 0 : mTree[0].getImportance(point, {.up = up});
  }
  // Draws one that matters to the point by a number from 0 to 1; `choice` is what is left of it then.
  Emitter const& choose(Pos const& point, Outlook const&, float& choice, float& probability) const;
  float getProbability(Emitter const&, Pos const& point, Outlook const&) const;  // of being chosen
  // Moves two even numbers to where most of a rectangle's light for a shiny surface comes from. Answers how much more
  // often place() draws the place that they mean then.
  float favour(Emitter const&, Pos const& point, Outlook const&, Vector2& random) const;
  // A place on the light and its density per solid angle as seen from a point.
  bool place(Emitter const&, Pos const& from, float time, float choice, Vector2 const& random, Hit&,
             float& density) const;
  Rgb getRadiance(Emitter const&, Hit const&, Dir const& outgoing, CameraSample const&, Sampler&) const;
  Emitter const* find(Hit const&) const;  // null: this surface does not glow
  // Whether a ray may meet one that is sampled. Most rays cannot, and nothing is traced to know it.
  bool isAhead(Pos const& origin, Dir const& direction) const {
    return !mTree.empty() && (mHasMoving || isAhead(origin, direction, 0));
  }

 private:
  struct EmitterTriangle {
    int object, primitive;
    float areaSoFar;              // 0 … 1 of the emitter
    float side;                   // 1 or -1: the front lies on the side of the corners' order, or behind it
    StaticArray<Pos, 3> corners;  // at the start of the shutter
  };
  struct TreeNode {
    Pos center;
    float radius = 0, power = 0;
    Dir facing;                 // of all lights in it; null: they shine to several sides
    int left = -1, right = -1;  // leaf: left -1, right = emitter
    // By distance and by the cosines at both ends, which are never too small for what the lights' extent allows.
    float getImportance(Dir const& way, float distance, Outlook const& outlook) const {
      auto const getCosine = [&](Dir const& normal, float along) {
        return normal == Dir() ? 1 : std::max(along + radius, 0.f) / (distance + radius);
      };
      float const nearest = std::max(distance, radius),
                  light = power / (nearest * nearest) * getCosine(facing, -dot(facing, way)),
                  cosine = getCosine(outlook.up, dot(outlook.up, way));
      if (outlook.shine == 0) return light * cosine;
      float const inverse = 1 / std::max(distance, 1e-10f), extent = radius * inverse;
      return light * outlook.getBrightness(way * inverse, cosine, extent * extent);
    }
    float getImportance(Pos const& point, Outlook const& outlook) const {
      Dir const way = vectorCast<Dir>(center - point);
      return getImportance(way, getLength(way), outlook);
    }
  };

  void addEmitters(int instance);
  void addMesh(Emitter&, ObjectView const&, int object);
  bool isAhead(Pos const& origin, Dir const& direction, int node) const;
  float getImportance(int node, Pos const& point, Outlook const&, int levels) const;
  float getLeftShareOfHighlight(TreeNode const&, Pos const& point, Outlook const&) const;
  float getLeftShare(TreeNode const&, Pos const& point, Outlook const&) const;
  Dir getFacing(Emitter const&) const;  // null: to several sides
  void joinTriangles(Emitter&) const;
  float getMeanRadiance(Emitter const&) const;
  int buildTree(int* first, int* last, uint64_t branches, int depth);

  FrozenScene const& mScene;
  bool mIsComplete = false, mHasMoving = false;
  std::vector<Emitter> mEmitters;   // by instance
  std::vector<int> mFirstEmitters;  // by instance; -1: it does not glow
  std::vector<EmitterTriangle> mTriangles;
  std::vector<TreeNode> mTree;  // node 0 is the root; empty: nothing to sample
};

}
