// Who sends which band of a picture, and when that is enough.
#include <gtest/gtest.h>

#include <set>

#include "renderer/tr/ChunkPlan.h"

using namespace Kestal::Nubrix::TeamRender;

namespace {
constexpr int COUNT = 4;
C4DUuid const ANNA = C4DUuid::Create(), BEN = C4DUuid::Create();
}

// What a client tells with one band it has rendered in the others, too, but they are not there yet.
TEST(ChunkPlans, LackWhatHasNotCome) {
  ChunkPlan plan(COUNT, 10);
  struct {
    C4DUuid const& client;
    int chunk, passes, lacking;
  } const cases[] = {{ANNA, 0, 6, 4}, {ANNA, 1, 0, 4}, {BEN, 0, 3, 4}, {BEN, 1, 0, 4},  {ANNA, 2, 1, 4},
                     {BEN, 2, 0, 3},  {ANNA, 1, 0, 2}, {BEN, 3, 0, 2}, {ANNA, 0, 0, 1}, {ANNA, 3, 0, 0}};
  for (int i = 0; auto const& [client, chunk, passes, lacking] : cases) {
    plan.add(client, chunk, uint64_t(passes), true, i);
    EXPECT_EQ(plan.countLacking(), lacking) << i++;
  }
  EXPECT_FALSE(plan.chooseNext(ANNA, true, 100));
  ChunkPlan endless(COUNT, 0);
  for (int chunk = 0; chunk < COUNT; ++chunk) endless.add(ANNA, chunk, 1000, true, 0);
  EXPECT_EQ(endless.countLacking(), COUNT);
}

// One that begins anew has lost what it had, not what it has sent.
TEST(ChunkPlans, CountClientsThatComeBackFromTheStart) {
  ChunkPlan plan(1, 10);
  plan.add(ANNA, 0, 6, true, 0);
  plan.begin(ANNA, 1);
  plan.add(ANNA, 0, 3, true, 2);
  EXPECT_EQ(plan.countLacking(), 1);
  plan.add(ANNA, 0, 1, true, 3);
  EXPECT_EQ(plan.countLacking(), 0);
}

// So the picture grows everywhere, and at the end each band lacks as little as the others.
TEST(ChunkPlans, SpreadTheClientsOverThePicture) {
  ChunkPlan plan(COUNT, 0);
  plan.begin(ANNA, 0);
  plan.begin(BEN, 0);
  std::multiset<int> sent, ofAnna;
  for (int time = 0; time < 4 * COUNT; ++time) {
    bool const isAnna = time % 2;
    int const next = *plan.chooseNext(isAnna ? ANNA : BEN, true, 10 * time);
    sent.insert(next);
    if (isAnna) ofAnna.insert(next);
    if (time == COUNT - 1) { EXPECT_EQ(std::set<int>(sent.begin(), sent.end()).size(), size_t(COUNT)); }
  }
  for (int chunk = 0; chunk < COUNT; ++chunk) {
    EXPECT_GT(sent.count(chunk), 2u) << chunk;
    EXPECT_GT(ofAnna.count(chunk), 0u) << chunk;
  }
}

TEST(ChunkPlans, WantEveryBandOnceFromWhoNoLongerRenders) {
  ChunkPlan plan(COUNT, 0);
  plan.add(ANNA, 2, 1, true, 0);
  std::set<int> sent;
  for (int time = 1; auto const next = plan.chooseNext(ANNA, false, time); ++time) {
    ASSERT_TRUE(sent.insert(*next).second);
    plan.add(ANNA, *next, 0, false, time);
  }
  EXPECT_EQ(sent.size(), size_t(COUNT));
}
