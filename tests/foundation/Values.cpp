/*
 * Pins down how the small value types behave at their edges: what a moved-from source holds, what
 * survives a copy that throws, and which reads of a missing value are refused. Counted is the
 * probe for this: setting copiesUntilFailure to 0 makes the next copy throw, and alive must be
 * back at 0 once all holders are gone. Both are static and thus shared by the tests. Names and
 * image alpha are checked with tables of cases instead.
 */
#include <gtest/gtest.h>

#include <set>

#include "Counted.h"
#include "dataobjects/FillList.h"
#include "foundation/Any.h"
#include "foundation/Expected.h"
#include "foundation/Function.h"
#include "foundation/ImageIterators.h"
#include "foundation/Random.h"
#include "foundation/UniqueNameGenerator.h"
#include "foundation/Variant.h"

using namespace Kestal;

TEST(Optional, MoveConstructionEmptiesTheSourceAndAssignmentDoesNot) {
  Optional<String> source(String("text")), target = std::move(source);
  EXPECT_FALSE(source);
  source = std::move(target);
  EXPECT_TRUE(target);
  EXPECT_EQ(*source, "text");
  // The detour through a reference makes this a self-move, which must keep the value.
  Optional<String>& same = source;
  source = std::move(same);
  EXPECT_EQ(*source, "text");
  source = Optional<String>();
  try {
    *source;
    FAIL();
  } catch (Exception const& exception) { EXPECT_STREQ(exception.what(), "bad_optional_access"); }

  Optional<Counted> counted(Counted(1));
  Counted const other(2);
  // Set only after other exists, so that the copy inside emplace is the one that fails. The old
  // value is gone by then and the Optional ends up empty.
  Counted::copiesUntilFailure = 0;
  EXPECT_THROW(counted.emplace(other), std::runtime_error);
  EXPECT_FALSE(counted);
}

TEST(Variant, HoldsOneValueOrNone) {
  {
    using Value = Variant<int, Counted, String>;
    Value number(7), counted(Counted(3)), empty;
    // An empty Variant has the number of its alternatives as index, here 3. Unlike std::variant,
    // default construction does not build the first alternative.
    EXPECT_EQ(empty.index(), 3);
    EXPECT_EQ(counted.get<Counted>().value, 3);
    EXPECT_THROW(counted.get<String>(), StopException);
    EXPECT_THROW(empty.visit([](auto const&) { return 0; }), Exception);
    EXPECT_EQ(counted.visit([](auto const& value) { return sizeof(value); }), sizeof(Counted));

    Value copy = counted;
    EXPECT_EQ(copy, counted);
    EXPECT_NE(copy, number);
    for (Value* target : {&copy, &number}) {  // the same type and another one
      // Built anew for each target, because move assignment empties its source here, other than
      // with Optional.
      Value source = counted;
      *target = std::move(source);
      EXPECT_FALSE(source);
      EXPECT_EQ(*target, counted);
    }
    Value& same = copy;
    copy = std::move(same);
    EXPECT_EQ(copy, counted);

    number = 7;
    Counted::copiesUntilFailure = 0;
    // The copy has to succeed before the old value is given up, so number still holds 7 after the
    // failure.
    EXPECT_THROW(number = std::as_const(counted), std::runtime_error);
    EXPECT_EQ(number.get<int>(), 7);
    number = empty;
    EXPECT_EQ(number, empty);
  }
  EXPECT_EQ(Counted::alive, 0);

  Detail::Union<int, String> storage;
  // Two alternatives have the indexes 0 and 1; the values just outside on both sides must be
  // refused.
  EXPECT_THROW(storage.destroyByIndex(2), StopException);
  EXPECT_THROW(storage.destroyByIndex(-1), StopException);
}

TEST(Variant, TakesAPartOfItsOwnValue) {
  // Item needs the name before Folder can be complete, since a Folder holds Items itself.
  struct Folder;
  using Item = Variant<Counted, Folder>;
  struct Folder {
    Stack<Item> items;
  };
  {
    Item inner = Folder{{Item(Counted(1))}}, outer = Folder{{inner, Item(Counted(2))}}, copy = outer;
    // The source lies inside the value that is being replaced, so it must be taken out before the
    // old Folder is destroyed. Here a Folder replaces a Folder; below, a Counted replaces one.
    outer = std::move(outer.get<Folder>().items[0]);  // the same type and another one
    EXPECT_EQ(outer.get<Folder>().items[0].get<Counted>().value, 1);
    copy = std::move(copy.get<Folder>().items[1]);
    EXPECT_EQ(copy.get<Counted>().value, 2);
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(Expected, ThrowsWhenTheWrongSideIsRead) {
  Expected<int> value(3), error(String("no such file"));
  EXPECT_EQ(*value, 3);
  EXPECT_THROW(value.error(), Exception);
  EXPECT_EQ(error.error(), "no such file");
  EXPECT_THROW(*error, Exception);
}

TEST(Any, KeepsItsOwnCopyOfTheValue) {
  auto shared = makeSharedPtr<int>(5);
  {
    // The declarators run from left to right, and moved takes over the reference of first. That
    // leaves three owners: shared, second and moved.
    Any first(shared), second = first, moved = std::move(first);
    EXPECT_EQ(shared.getStrongCount(), 3);
    EXPECT_EQ(*second.getIf<SharedPtr<int>>(), shared);
    EXPECT_EQ(second.getData(), second.getIf<SharedPtr<int>>());
    EXPECT_EQ(second.getIf<int>(), nullptr);
    EXPECT_FALSE(first);
    EXPECT_EQ(first.getData(), nullptr);
    second = Any(1.5f);
    EXPECT_EQ(*second.getIf<float>(), 1.5f);
  }
  EXPECT_EQ(shared.getStrongCount(), 1);

  Counted const counted(1);
  Counted::copiesUntilFailure = 0;
  EXPECT_THROW(Any{counted}, std::runtime_error);
}

TEST(Function, CopiesShareTheCallable) {
  // Both objects refer to one n: count() raises it to 1, copy() to 2, and the call through the
  // observer to 3, after count has let go.
  Function<int()> count = [n = 0]() mutable { return ++n; }, copy = count;
  count();
  EXPECT_EQ(copy(), 2);
  WeakFunction<int()> observer(count);
  count = nullptr;
  EXPECT_EQ(observer.lock()(), 3);
  copy = nullptr;
  EXPECT_FALSE(observer.lock());
  EXPECT_THROW(copy(), StopException);

  struct Device {
    int sum = 0;
    void add(int number) { sum += number; }
  } device;
  Function<void(int)> add(&device, &Device::add);
  add(4);
  Function<void(int)> dropsTheResult = [&](int number) { return device.sum += number; };
  dropsTheResult(1);
  EXPECT_EQ(device.sum, 5);
  // A null function pointer must give an empty Function, not one that fails only when it is
  // called.
  EXPECT_FALSE(Function<void()>(static_cast<void (*)()>(nullptr)));
}

TEST(CallbackLifetime, RunsItsActionOnceWhenItEnds) {
  int calls[2] = {};
  auto makeLifetime = [&](int i) { return CallbackLifetime([&calls, i] { ++calls[i]; }); };
  {
    CallbackLifetime first = makeLifetime(0), moved = std::move(first);
    EXPECT_EQ(calls[0], 0);
    // Assigning ends the lifetime held so far, so its action runs now; the moved-from first must
    // not run it again later.
    moved = makeLifetime(1);
    EXPECT_EQ(calls[0], 1);
    Stack<CallbackLifetime> list;
    list.push_back(std::move(moved));
    // Growth may move the elements of the list, and that must not run the action.
    for (int i = 0; i < 5; ++i) list.push_back(CallbackLifetime());
    EXPECT_EQ(calls[1], 0);
  }
  EXPECT_EQ(calls[0], 1);
  EXPECT_EQ(calls[1], 1);
}

TEST(UniqueNameGenerator, ProposesTheFirstFreeName) {
  // The names in taken are inserted, then name is proposed. A free name comes back unchanged;
  // otherwise the bare base is tried before numbers, so "Mat.1" gives "Mat" if that is free. A
  // name without a base before its number counts as a base as a whole: "7" becomes "70".
  struct {
    StringView pattern;
    unsigned first;
    std::vector<StringView> taken;
    StringView name, expected;
  } const cases[] = {
      {L"@.#", 1, {}, L"Mat.4", L"Mat.4"},
      {L"@.#", 1, {L"Mat"}, L"Mat", L"Mat.1"},
      {L"@.#", 1, {L"Mat", L"Mat.1"}, L"Mat.1", L"Mat.2"},
      {L"@.#", 1, {L"Mat.1"}, L"Mat.1", L"Mat"},
      {L"@.#", 1, {L"Mat.x"}, L"Mat.x", L"Mat.x.1"},
      {L"@#", 0, {L"pass", L"pass0"}, L"pass0", L"pass1"},
      {L"@#", 0, {L"7"}, L"7", L"70"},
      {L"@.#", 1, {L".5"}, L".5", L".5.1"},
      {L"<#> @ (copy)", 2, {L"A", L"<2> A (copy)"}, L"<2> A (copy)", L"<3> A (copy)"},
  };
  for (auto const& [pattern, first, taken, name, expected] : cases) {
    UniqueNameGenerator<false> names(pattern, first);
    UniqueNameGenerator<true> countingNames(pattern, first);
    // The counting variant gets each name twice, which must not change what it proposes.
    for (StringView text : taken) names.insert(text), countingNames.insert(text), countingNames.insert(text);
    EXPECT_EQ(names.previewNextUnique(name).toUtf8(), String(expected).toUtf8());
    EXPECT_EQ(countingNames.previewNextUnique(name).toUtf8(), String(expected).toUtf8());
  }
  EXPECT_THROW(UniqueNameGenerator<false>(L"@.", 1), Exception);
}

TEST(Xorshift64StarRng, NeighbouringSeedsStartFarApart) {
  std::set<uint64_t> upperBits;
  // Seed 0 is among them because a plain xorshift state of zero never leaves zero. One collision
  // in 1000 is tolerated.
  for (uint32_t seed = 0; seed < 1000; ++seed) upperBits.insert(Xorshift64StarRng(seed).next() >> 32);
  EXPECT_GE(upperBits.size(), 999u);
  Xorshift64StarRng first(5), second(5);
  for (int i = 0; i < 10; ++i) EXPECT_EQ(first.next(), second.next());
}

TEST(ImageIterators, TakeTheAlphaFromWhereItIs) {
  BitmapImpl<Rgb, false> image(3, 2);
  BitmapImpl<float, false> mask(3, 2);
  // Index 5 is the pixel (2, 1) in a width of 3: 1 * 3 + 2.
  image.data()[5] = Rgb(0.1f, 0.2f, 0.3f, 0.4f);
  mask.data()[5] = 0.5f;
  struct {
    SharedPtr<IImageIterator> iterator;
    bool hasAlpha;
    float alpha;
  } const cases[] = {{makeSharedPtr<RgbImageIterator>(image), false, 1},
                     {makeSharedPtr<RgbImageIterator>(image, &mask), true, 0.5f},
                     {makeSharedPtr<RgbaImageIterator>(image), true, 0.4f}};
  for (auto const& [iterator, hasAlpha, expectedAlpha] : cases) {
    // No case expects -1, so an iterator that leaves alpha unwritten is noticed.
    float alpha = -1;
    EXPECT_EQ(iterator->get({2, 1}, alpha), image(2, 1));
    EXPECT_EQ(alpha, expectedAlpha);
    EXPECT_EQ(iterator->hasAlpha(), hasAlpha);
    EXPECT_EQ(iterator->getSize(), (Pixel{3, 2}));
  }
}

TEST(FillList, ConvertsEveryItem) {
  auto half = [](int number) { return number / 2.0f; };
  auto list = efficientlyFillList(Stack<int>{1, 2, 3}, half);
  EXPECT_TRUE(std::ranges::equal(list, std::vector<float>{0.5f, 1, 1.5f}));
  EXPECT_TRUE(efficientlyFillList(Stack<int>(), half).empty());
}
