#include <gtest/gtest.h>

#include <cstring>
#include <deque>
#include <random>
#include <thread>

#include "bus/tables/error.h"
#include "bus/tables/handle.h"
#include "platform/process_testing.h"

namespace pelmo::bus {
namespace {

constexpr char kName[] = "hsx-data://1/log:ring/a/b";
constexpr uint32_t kHeadSize = 972;

class TablesTest : public platform::FolderTest {
 protected:
  TablesTest() { setenv("HSX_DATA_PATH", folder_.c_str(), 1); }

  static std::unique_ptr<HsxHandle> Open(std::string_view name, uint32_t size) {
    std::unique_ptr<HsxHandle> handle;
    if (hsx_vpk_open(&handle) != 0 || hsx_vpk_bind_data(*handle, name) != 0 ||
        hsx_vpk_bind_size(*handle, size) != 0) {
      return nullptr;
    }
    return handle;
  }
};

TEST(HsxUri, IsReadInEveryForm) {
  const std::tuple<std::string, std::string, int> cases[] = {
      {kName, kName, 0},
      {"HSX-Data://1/log:ring/a/b/more", kName, 0},
      {"hsx-data://*", "hsx-data://*/*:*/*/*", 0},
      {"hsx-data://7/a", "hsx-data://7/a://", 0},
      {"hsx-meta://1/a:2:3/b:4/c", "hsx-meta://1/a:2:3/:0/", 0},
      {"Hsx-Meta://1/a:*", "hsx-meta://1/a:*:*/:0/", 0},
      {"", "", -1},
      {"hsx-data:/1", "", -2},
      {"hsx-data://1:a", "", -3},
      {"hsx-meta://1/a:2:3:b", "", -3},
      {"hsx-data://1/12345678901234567890123456789012", "", -4},
      {"hsx-meta://1/a:2:3/b:4/" + std::string(360, 'c'), "", -4},
      {"http://1/a", "", -5}};
  for (const auto& [text, standard, expected] : cases) {
    HsxUri uri;
    EXPECT_EQ(hsx_uri_set(&uri, text), expected) << text;
    EXPECT_EQ(uri.standard().text(), standard) << text;
  }
}

TEST(RelHash, HashesAsOthersDo) {
  EXPECT_EQ(RelHash::HashOf(kName), 321'157'035u);
  EXPECT_EQ(RelHash::BucketsFor(104'000), 196'613u);
  EXPECT_EQ(RelHash::BucketsFor(10), 53u);
}

TEST_F(TablesTest, KeepObjectsForTheNextProcess) {
  platform::ChildProcess maker([&](const auto&) {
    const auto handle = Open(kName, 5000);
    const auto head = hsx_vpk_ptr(*handle, kHsxCreate | kHsxExclusive);
    const auto object = head ? hsx_vpk_at(*handle, *head) : nullptr;
    if (!object || object->bytes().size() != 5000 || object->bytes()[4999] != std::byte{0})
      return 1;
    std::strcpy(reinterpret_cast<char*>(object->bytes().data()), "still here");
    return 0;
  });
  ASSERT_EQ(maker.Wait(), 0);
  EXPECT_FALSE(Open(kName, 5001)) << "its size is known";
  const auto handle = Open(kName, 5000);
  ASSERT_TRUE(handle);
  EXPECT_FALSE(hsx_vpk_ptr(*handle, kHsxCreate | kHsxExclusive));
  const auto head = hsx_vpk_ptr(*handle, 0);
  ASSERT_TRUE(head);
  const auto object = hsx_vpk_at(*handle, *head);
  ASSERT_TRUE(object);
  EXPECT_STREQ(reinterpret_cast<char*>(object->bytes().data()), "still here");

  const auto other = Open("hsx-data://1/log:ring/a/c", 100);
  EXPECT_FALSE(hsx_vpk_ptr(*other, 0));
  EXPECT_EQ(hsx_vpk_ptr(*other, kHsxCreate), *head - kHeadSize);
  EXPECT_FALSE(hsx_vpk_ptr(*Open("hsx-data://1/*", 100), kHsxCreate)) << "no single object";
}

TEST_F(TablesTest, HaveOneObjectForEachNameHoweverManyMakeIt) {
  std::deque<platform::ChildProcess> processes;
  for (int i = 0; i < 4; ++i) {
    processes.emplace_back([&](const auto&) {
      for (int name = 0; name < 50; ++name) {
        const auto handle = Open("hsx-data://1/a:b/c/" + std::to_string(name), 64);
        const auto head = handle ? hsx_vpk_ptr(*handle, kHsxCreate) : std::nullopt;
        const auto object = head ? hsx_vpk_at(*handle, *head) : nullptr;
        if (!object) return 1;
        ++std::atomic_ref(*reinterpret_cast<uint32_t*>(object->bytes().data()));
      }
      return 0;
    });
  }
  for (platform::ChildProcess& process : processes) EXPECT_EQ(process.Wait(), 0);
  const auto first = Open("hsx-data://1/a:b/c/0", 64), handle = Open("hsx-data://1/a:b/c/49", 64);
  const auto head = hsx_vpk_ptr(*handle, 0);
  EXPECT_EQ(hsx_vpk_ptr(*first, 0), *head + 49 * kHeadSize);
  EXPECT_EQ(hsx_vpk_at(*handle, *head)->bytes()[0], std::byte{4});
}

// Also while it holds the lock and changes the index.
TEST_F(TablesTest, StandThatAProcessIsKilled) {
  std::minstd_rand random(1);
  const auto name = [](uint32_t i) { return "hsx-data://1/a:b/c/" + std::to_string(i); };
  const auto make = [&](uint32_t i) {
    const auto handle = Open(name(i), 64);
    const auto head = handle ? hsx_vpk_ptr(*handle, kHsxCreate) : std::nullopt;
    return head && hsx_vpk_at(*handle, *head);
  };
  uint32_t next = 0;
  for (int round = 0; round < 100; ++round) {
    platform::ChildProcess maker([&](const auto& ready) {
      ready();
      for (uint32_t i = next;; ++i) {
        if (!make(i)) return 1;
      }
    });
    ASSERT_TRUE(maker.WaitUntilReady());
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 3'000));
    maker.Kill();
    while (hsx_vpk_ptr(*Open(name(next), 64), 0)) ++next;
    ASSERT_TRUE(make(next)) << "in round " << round;
  }
  EXPECT_GT(next, 50u);
  for (uint32_t i = 0; i < next; ++i) ASSERT_TRUE(hsx_vpk_ptr(*Open(name(i), 64), 0)) << i;
}

TEST_F(TablesTest, KnowWhatDescribesAnObject) {
  const auto handle = Open(kName, 100);
  ASSERT_EQ(hsx_uri_set(&handle->meta, "hsx-meta://1/a:2:*"), 0);
  EXPECT_FALSE(hsx_vpk_ptr(*handle, kHsxCreate)) << "by no single one";
  ASSERT_EQ(hsx_uri_set(&handle->meta, "hsx-meta://1/a:2:3/b:4/c"), 0);
  ASSERT_TRUE(hsx_vpk_ptr(*handle, kHsxCreate));
  const HsxUri meta = handle->meta;

  ASSERT_EQ(hsx_vpk_bind_data(*handle, kName), 0);
  EXPECT_EQ(handle->meta, meta);
  EXPECT_EQ(hsx_vpk_bind_size(*handle, 100), 0);
  EXPECT_EQ(hsx_vpk_bind_size(*handle, 101), -5);
  EXPECT_EQ(hsx_vpk_bind_data(*handle, meta.text()), -4);

  // The metadata may be an object itself.
  EXPECT_FALSE(handle->index->Find(meta));
  const auto head = handle->index->Add(meta, {}, 10);
  ASSERT_TRUE(head);
  EXPECT_EQ(handle->index->Find(meta.standard()), head);
  EXPECT_EQ(handle->index->UriOf(*head, kHsxMeta), meta);
  EXPECT_EQ(handle->index->Attach(*head)->bytes().size(), 10u);
}

TEST(HsxErrors, KeepTheFirstOnes) {
  HsxUri uri;
  for (int i = 0; i < 30; ++i) hsx_uri_set(&uri, "hsx" + std::string(300, 'x'));
  const std::vector<HsxError> errors = hsx_errors();
  ASSERT_EQ(errors.size(), 20u);
  EXPECT_STREQ(errors[0].function, "hsx_uri_set");
  EXPECT_EQ(errors[0].code, 2);
  EXPECT_EQ(errors[0].text.size(), 255u);
}

TEST_F(TablesTest, SegmentsGoWithTheLastWhoNeedsThem) {
  const auto id = Segment::Make(77, 100, [](uint32_t, auto) {});
  ASSERT_TRUE(id);
  EXPECT_EQ(Segment::Find(77), id);
  auto first = Segment::Attach(*id), second = Segment::Attach(*id);
  first.reset();
  EXPECT_EQ(Segment::Find(77), id);
  second->Remove();
  second.reset();
  EXPECT_FALSE(Segment::Find(77));
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
}

// What others wrote over the index costs objects, and nothing else.
TEST_F(TablesTest, StandNonsense) {
  ASSERT_TRUE(hsx_vpk_ptr(*Open(kName, 100), kHsxCreate));
  const auto index = Segment::Attach(*Segment::Find(0x18790314));
  const auto handle = Open(kName, 100);
  const auto bytes = index->bytes().first(204);
  const std::vector<std::byte> sound(bytes.begin(), bytes.end());
  for (size_t at = 0; at + 4 <= bytes.size(); at += 4) {
    for (const uint32_t value : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFF8u, 0xFFFFFFFFu}) {
      std::memcpy(&bytes[at], &value, 4);
      if (const auto head = hsx_vpk_ptr(*handle, kHsxCreate)) hsx_vpk_at(*handle, *head);
      Open(kName, 100);
      std::ranges::copy(sound, bytes.begin());
    }
  }
  EXPECT_TRUE(Open(kName, 100));
}

}  // namespace
}  // namespace pelmo::bus
