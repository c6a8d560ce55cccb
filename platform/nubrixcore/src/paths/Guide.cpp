/*
 * Learns from the lessons of paths where light comes from, and finds that knowledge again by place
 * and normal. Lessons are sorted by the side that their surface faces, and each side's tree is cut
 * until a leaf holds few enough of them to become one table. A grid over the finished tree then
 * lets a search skip the upper cuts. Learning replaces the trees, so tables found before must not
 * be used after it.
 */
#include "nubrixcore/src/paths/Guide.h"

#include <numeric>

#include "nubrixcore/src/basics/RunOnWorkers.h"

namespace Kestal::Nubrix {

// Running sums, scaled to 16 bits: sixteen equal parts begin at 0, 4096, 8192 and so on. No part
// may be so small that its width becomes 0, since a draw divides by it.
GuideTable::Starts GuideTable::divide(std::array<float, SIDE> const& parts) {
  float const sum = std::accumulate(parts.begin(), parts.end(), 0.f);
  Starts starts;
  float soFar = 0;
  for (int i = 0; i < SIDE; soFar += parts[i++]) starts[i] = uint16_t(soFar / sum * ONE);
  return starts;
}

bool GuideTable::fill(std::array<double, CELLS> const& light, int lessons) {
  double mean = 0;
  for (double cell : light) mean += cell / CELLS;
  // Written this way round, it also turns away a mean that is no number.
  if (!(mean > 0)) return false;

  // Few lessons say little: the neighbours and the mean speak, too.
  constexpr float OF_NEIGHBOURS = 0.2f, EVERYWHERE = 0.1f, USEFUL = 0.01f;
  // 1024 lessons count half, 4000 about 0.8.
  double const trust = double(lessons) / double(lessons + 4 * CELLS);
  // Columns go round the normal, so -1 is 15; rows end at the rim.
  auto const at = [&](int row, int column) {
    return light[std::clamp(row, 0, SIDE - 1) * SIDE + (column + SIDE) % SIDE];
  };
  std::array<std::array<float, SIDE>, SIDE> factors;
  float sum = 0;
  for (int row = 0; row < SIDE; ++row)
    for (int column = 0; column < SIDE; ++column) {
      double const around = (at(row - 1, column) + at(row + 1, column) + at(row, column - 1) + at(row, column + 1)) / 4;
      double const smooth = at(row, column) * (1 - OF_NEIGHBOURS) + around * OF_NEIGHBOURS;
      // The root, because the lessons' light is squared.
      sum += factors[row][column] = float(std::sqrt(smooth * trust + mean * (1 - trust)));
    }

  // Some rays go everywhere.
  float unevenness = 0;
  std::array<float, SIDE> rows{};
  for (int row = 0; row < SIDE; ++row) {
    for (float& factor : factors[row]) {
      // Factors now average 1 and none is below 0.1. Even beside a row sum of 256 that leaves a
      // width of 25, never 0.
      factor = EVERYWHERE + (1 - EVERYWHERE) * factor * CELLS / sum;
      unevenness += (factor - 1) * (factor - 1) / CELLS;
      rows[row] += factor;
    }
    mColumns[row] = divide(factors[row]);
  }
  mRows = divide(rows);
  return unevenness > USEFUL;
}

int Guide::getSide(Dir const& n) {
  float const x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
  if (x > y && x > z) return n.x < 0;
  return y > z ? 2 + (n.y < 0) : 4 + (n.z < 0);
}

void Guide::learn(ArrayView<std::vector<Lesson> const> parts, Scheduler& scheduler) {
  // Each side writes its own tree only, so no lock is needed.
  runOnWorkers(scheduler, SIDES, 1, [&](int side) {
    std::vector<Lesson> lessons;
    for (std::vector<Lesson> const& part : parts)
      std::ranges::copy_if(part, std::back_inserter(lessons), [side](Lesson const& l) { return l.side == side; });
    mTrees[side] = {};
    if (lessons.empty()) return;
    BoundingBox<Pos> bounds;
    for (Lesson const& lesson : lessons) bounds.extend(lesson.position);
    mTrees[side].grow(lessons.data(), lessons.data() + lessons.size());
    mTrees[side].findStarts(bounds);
  });
}

void Guide::Tree::grow(Lesson* first, Lesson* last) {
  constexpr int MOST = 4000;  // lessons in a leaf
  size_t const index = nodes.size();
  nodes.emplace_back();
  BoundingBox<Pos> bounds;
  for (Lesson const* lesson = first; lesson != last; ++lesson) bounds.extend(lesson->position);
  Pos const size = bounds.max - bounds.min;
  float const longest = std::max({size.x, size.y, size.z});

  // About half of the lessons on each side of the longest axis: some of them tell where the middle is.
  if (last - first > MOST && longest > 0) {
    int const axis = longest == size.x ? 0 : longest == size.y ? 1 : 2;
    auto const get = [axis](Lesson const& lesson) { return (&lesson.position.x)[axis]; };
    std::array<float, 255> some;
    for (size_t i = 0; i < some.size(); ++i) some[i] = get(first[size_t(last - first) * i / some.size()]);
    std::ranges::nth_element(some, some.begin() + some.size() / 2);
    float const cut = some[some.size() / 2];
    // Lessons at the cut go to the second half, as in the searches. The cut is a lesson's own
    // place, so that half is never empty; the first is if nothing lies below, and the leaf then
    // stays large.
    Lesson* const middle = std::partition(first, last, [&](Lesson const& lesson) { return get(lesson) < cut; });
    if (middle != first) {
      grow(first, middle);
      // By index, as growing moves the nodes. The second child is the next one to be added.
      nodes[index] = {axis, cut, {int(index) + 1, int(nodes.size())}};
      return grow(middle, last);
    }
  }

  std::array<double, GuideTable::CELLS> light{};
  for (Lesson const* lesson = first; lesson != last; ++lesson) light[lesson->cell] += lesson->squaredLight;
  GuideTable table;
  if (!table.fill(light, int(last - first))) return;
  nodes[index].next[0] = int(tables.size());
  tables.push_back(table);
}

void Guide::Tree::findStarts(BoundingBox<Pos> const& bounds) {
  origin = bounds.min;
  Pos const size = bounds.max - bounds.min;
  // Floors and walls are flat: the cells go where there is room for them.
  auto const getLength = [&](int axis) { return (&size.x)[axis] / float(counts[axis]); };
  // Fourteen doublings, each of the axis with the longest cells: a floor of 8 by 8 without height
  // gets 128 by 128 by 1.
  for (int cells = 1; cells < CELLS; cells *= 2) {
    int longest = 0;
    for (int axis : {1, 2})
      if (getLength(axis) > getLength(longest)) longest = axis;
    counts[longest] *= 2;
  }
  for (int axis = 0; axis < 3; ++axis)
    (&cellsPerLength.x)[axis] = (&size.x)[axis] > 0 ? float(counts[axis]) / (&size.x)[axis] : 0;

  starts.resize(CELLS);
  // The same order as in getStart(): x runs fastest, then y, then z.
  for (int cell = 0; cell < CELLS; ++cell) {
    int const place[] = {cell % counts[0], cell / counts[0] % counts[1], cell / (counts[0] * counts[1])};
    int index = 0;
    while (nodes[index].axis >= 0) {
      auto const& [axis, cut, next] = nodes[index];
      float const first = (&origin.x)[axis] + getLength(axis) * float(place[axis]),
                  last = (&origin.x)[axis] + getLength(axis) * float(place[axis] + 1);
      // A cut through the cell parts its places, so the search must start here.
      if (first < cut && cut < last) break;
      index = next[first >= cut];
    }
    starts[cell] = index;
  }
}

GuideTable const* Guide::find(Pos const& position, Dir const& normal) const {
  Tree const& tree = mTrees[getSide(normal)];
  if (tree.nodes.empty()) return nullptr;
  Node const* node = &tree.nodes[tree.getStart(position)];
  while (node->axis >= 0) node = &tree.nodes[node->next[(&position.x)[node->axis] >= node->cut]];
  return node->next[0] < 0 ? nullptr : &tree.tables[node->next[0]];
}

}
