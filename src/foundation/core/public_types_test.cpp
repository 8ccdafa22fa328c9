// Compiled as C++17, as many games are. So this test includes every public header.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/event.h"
#include "orva/http_session.h"
#include "orva/load.h"
#include "orva/payment.h"
#include "orva/query_protocol_mgr.h"
#include "orva/result.h"
#include "orva/utils.h"

namespace pelmo {
namespace {

TEST(OrvaArray, GrowsByWhatIsAskedFor) {
  OrvaArray<char> pushed;
  std::vector<uint32_t> capacities;
  for (int i = 0; i < 7; ++i) {
    pushed.PushBack('x');
    capacities.push_back(pushed.capacity());
  }
  EXPECT_THAT(capacities, testing::ElementsAre(2, 2, 6, 6, 6, 6, 14));

  const std::pair<uint32_t, uint32_t> cases[] = {{1048576, 2097152}, {1048577, 2097153}};
  for (auto [count, capacity] : cases) {
    OrvaArray<char> array;
    array.Reserve(count);
    EXPECT_EQ(array.capacity(), capacity);
  }
}

TEST(OrvaArray, RefusesWhatCannotBeAndStaysAsItWas) {
  OrvaArray<OrvaID> array;
  array.PushBack(7);
  EXPECT_FALSE(array.Reserve(UINT32_MAX));
  EXPECT_FALSE(array.resize(UINT32_MAX - 5));
  ASSERT_EQ(array.count(), 1u);
  EXPECT_EQ(array[0], 7u);
}

struct Pair {
  OrvaBaseString key;
  OrvaArray<OrvaBaseString> values;
  bool operator==(const Pair& other) const {
    return key == other.key && values.count() == other.values.count() &&
           std::equal(values.begin(), values.end(), other.values.begin());
  }
};

/// An element that says when somebody uses it unconstructed, twice destroyed or not at all.
struct Counted {
  Counted() : self(this) { ++alive; }
  Counted(const Counted& other) : value(other.value), self(this) { ++alive; }
  Counted& operator=(const Counted& other) {
    EXPECT_EQ(self, this);
    value = other.value;
    return *this;
  }
  ~Counted() {
    EXPECT_EQ(self, this);
    self = nullptr;
    --alive;
  }
  bool operator==(const Counted& other) const { return value == other.value; }

  int value = 0;
  Counted* self;
  static inline int alive = 0;
};

template <class T>
struct Samples;
template <>
struct Samples<char> {
  static char Make(int i) { return static_cast<char>('a' + i); }
};
template <>
struct Samples<OrvaResult> {
  static OrvaResult Make(int i) { return i % 2 ? kFailure : kErrorInvalidParam; }
};
template <>
struct Samples<OrvaID> {
  static OrvaID Make(int i) { return uint64_t{1} << (40 + i); }
};
template <>
struct Samples<OrvaBaseString> {
  static OrvaBaseString Make(int i) { return std::string(100 + i, static_cast<char>('a' + i)); }
};
template <>
struct Samples<Pair> {
  static Pair Make(int i) {
    Pair pair{.key = std::to_string(i), .values = {}};
    for (int n = 0; n < i; ++n) pair.values.PushBack(Samples<OrvaBaseString>::Make(n));
    return pair;
  }
};
template <>
struct Samples<Counted> {
  static Counted Make(int i) {
    Counted counted;
    counted.value = i + 1;
    return counted;
  }
};

template <class T>
class ElementKind : public testing::Test {};
using ElementKinds = testing::Types<char, OrvaResult, OrvaID, OrvaBaseString, Pair, Counted>;
TYPED_TEST_SUITE(ElementKind, ElementKinds);

TYPED_TEST(ElementKind, IsCopiedInDepth) {
  const auto make = &Samples<TypeParam>::Make;
  {
    OrvaArray<TypeParam> original;
    for (int i = 0; i < 7; ++i) original.PushBack(make(i));

    OrvaArray<TypeParam> copy = original;
    OrvaArray<TypeParam> assigned;
    assigned.PushBack(make(9));
    assigned = original;
    OrvaArray<TypeParam> grown = original;
    while (grown.count() < grown.capacity()) grown.PushBack(make(0));
    grown.PushBack(grown[6]);  // its own element, while the buffer changes

    for (TypeParam& element : original) element = make(8);
    original.FreeBuffer();
    for (int i = 0; i < 7; ++i) {
      EXPECT_TRUE(copy[i] == make(i));
      EXPECT_TRUE(assigned[i] == make(i));
      EXPECT_TRUE(grown[i] == make(i));
    }
    EXPECT_TRUE(grown[grown.count() - 1] == make(6));

    OrvaArray<TypeParam> moved = std::move(copy);
    EXPECT_TRUE(moved.count() == 7 && moved[6] == make(6));
    ASSERT_TRUE(moved.resize(2) && moved.resize(7));  // what was behind the count is still there
    EXPECT_TRUE(moved[6] == make(6));
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(OrvaBaseString, HoldsItsTextAndOneZero) {
  struct {
    OrvaBaseString made;
    std::string_view text;
  } const cases[] = {
      {{}, ""},
      {"", ""},
      {static_cast<const char*>(nullptr), ""},
      {"abc", "abc"},
      {std::string("a\0b", 3), {"a\0b", 3}},
  };
  for (const auto& [made, text] : cases) {
    EXPECT_EQ(std::string_view(made), text);
    EXPECT_EQ(made.count(), text.size() + 1);
    EXPECT_EQ(made.text()[made.length()], '\0');
  }
  EXPECT_EQ(OrvaBaseString().capacity(), 2u);

  OrvaBaseString text = "a longer text";
  text.assign(text.text() + 2, 6);
  EXPECT_EQ(text, "longer");
  text.assign(nullptr, 5);
  EXPECT_EQ(text.count(), 1u);
}

TEST(OrvaBaseString, ComparesByBytesThenByLength) {
  struct {
    const char *a, *b;
    int order;
  } const cases[] = {{"ab", "abc", -1}, {"abcd", "ab", 2}, {"", "", 0}, {"abc", "abc", 0}};
  for (auto [a, b, order] : cases) EXPECT_EQ(OrvaBaseString::Compare(a, b), order) << a << b;
  EXPECT_LT(OrvaBaseString::Compare("abc", "abd"), 0);
  EXPECT_GT(OrvaBaseString::Compare("\xC3\xA4", "z"), 0);

  const OrvaBaseString text = "ab";
  EXPECT_TRUE(text == "ab" && "ab" == text && text == std::string("ab") && text == text);
  EXPECT_TRUE(text != "a" && "a" != text && std::string_view("a") != text);
  EXPECT_FALSE(text != "ab" || "ab" != text || text != text);
}

TEST(Events, KnowTheirIdentifierAndBeginEmpty) {
  std::unique_ptr<EventBase> event = std::make_unique<OrvaGameLaunchNotice>();
  EXPECT_EQ(event->GetEventId(), 29004u);
  EXPECT_EQ(event->player, 0u);
  EXPECT_EQ(event->game, 0u);
  EXPECT_TRUE(event->user_data.empty());
  EXPECT_EQ(event->result, -1);
}

TEST(ResultText, NamesKnownResultsAndNumbersTheRest) {
  const std::pair<int32_t, std::string_view> cases[] = {
      {0, "kSuccess"},
      {1010001, "kFailure"},
      {1016004, "kErrorAssetsInvalidParam"},
      {2230001, "kErrorAssetsInvalidParameter"},
      {2999999, "kOrvaErrorServerEnd"},
      {1012017, "the error code is: 1012017"},
      {INT32_MIN, "the error code is: -2147483648"},
  };
  for (const auto& [code, text] : cases) {
    EXPECT_EQ(ResultText(static_cast<OrvaResult>(code)), text) << code;
  }
}

}  // namespace
}  // namespace pelmo
