#include <gtest/gtest.h>

#include <cstring>
#include <deque>

#include "bus/tables/handle.h"
#include "platform/process_testing.h"

namespace pelmo::bus {
namespace {

constexpr char kName[] = "hsx-data://1/log:ring/a/b";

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
  const std::tuple<std::string_view, std::string_view, int> cases[] = {
      {kName, kName, 0},
      {"HSX-Data://1/log:ring/a/b/more", kName, 0},
      {"hsx-data://*", "hsx-data://*/*:*/*/*", 0},
      {"hsx-data://7/a", "hsx-data://7/a:/", 0},
      {"hsx-data:/1", "", kHsxNoUri},
      {"hsx-data://1:a", "", kHsxBadSeparator},
      {"hsx-data://1/12345678901234567890123456789012", "", kHsxTooLong},
      {"http://1/a", "", kHsxOtherScheme}};
  for (const auto& [text, standard, expected] : cases) {
    HsxUriError error{};
    const auto uri = hsx_uri_set_data(text, &error);
    EXPECT_EQ(uri ? uri->text().substr(0, standard.size()) : "", standard) << text;
    EXPECT_EQ(error, expected) << text;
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
    const auto row = hsx_vpk_ptr(*handle, kHsxCreate | kHsxExclusive);
    const auto object = row ? hsx_vpk_at(*handle, *row) : nullptr;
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
  const auto row = hsx_vpk_ptr(*handle, 0);
  ASSERT_TRUE(row);
  const auto object = hsx_vpk_at(*handle, *row);
  ASSERT_TRUE(object);
  EXPECT_STREQ(reinterpret_cast<char*>(object->bytes().data()), "still here");

  const auto other = Open("hsx-data://1/log:ring/a/c", 100);
  EXPECT_FALSE(hsx_vpk_ptr(*other, 0));
  EXPECT_EQ(hsx_vpk_ptr(*other, kHsxCreate), *row - 1);
  EXPECT_FALSE(hsx_vpk_ptr(*Open("hsx-data://1/*", 100), kHsxCreate)) << "no single object";
}

TEST_F(TablesTest, HaveOneObjectForEachNameHoweverManyMakeIt) {
  std::deque<platform::ChildProcess> processes;
  for (int i = 0; i < 4; ++i) {
    processes.emplace_back([&](const auto&) {
      for (int name = 0; name < 50; ++name) {
        const auto handle = Open("hsx-data://1/a:b/c/" + std::to_string(name), 64);
        const auto row = handle ? hsx_vpk_ptr(*handle, kHsxCreate) : std::nullopt;
        const auto object = row ? hsx_vpk_at(*handle, *row) : nullptr;
        if (!object) return 1;
        ++std::atomic_ref(*reinterpret_cast<uint32_t*>(object->bytes().data()));
      }
      return 0;
    });
  }
  for (platform::ChildProcess& process : processes) EXPECT_EQ(process.Wait(), 0);
  const auto handle = Open("hsx-data://1/a:b/c/49", 64);
  const auto row = hsx_vpk_ptr(*handle, 0);
  EXPECT_EQ(row, 10'000u - 50);
  EXPECT_EQ(hsx_vpk_at(*handle, *row)->bytes()[0], std::byte{4});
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
      if (const auto row = hsx_vpk_ptr(*handle, kHsxCreate)) hsx_vpk_at(*handle, *row);
      Open(kName, 100);
      std::ranges::copy(sound, bytes.begin());
    }
  }
  EXPECT_TRUE(Open(kName, 100));
}

}  // namespace
}  // namespace pelmo::bus
