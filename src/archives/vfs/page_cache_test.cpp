/*
 * Exercises the page cache through reads of one generated file, checking after each read both the
 * bytes that arrived and the pages that had to be fetched for it, and then tries the chunk pool by
 * itself. Within a cache test the order of the reads matters: what earlier reads left behind
 * decides what a later one has to fetch.
 */
#include "vfs/page_cache.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "codec/byte_reader.h"

namespace pelmo::vfs {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// One file whose pieces are pages, and the pages that were fetched.
class PageCacheTest : public testing::Test {
 protected:
  PageCacheTest() {
    // The last of the five pages is 100 bytes short. The values repeat after 7 * 256 = 1,792
    // bytes, which does not divide 4,096, so no two pages are alike and a mixed-up page shows.
    for (uint32_t i = 0; i < 5 * kPageSize - 100; ++i) content_ += static_cast<char>(i / 7);
    cache_.RegisterFileSystem(1, 1);
  }

  std::vector<uint32_t> Read(uint32_t offset, uint32_t size) {
    std::vector<uint32_t> fetched;
    std::string out(size, '\0');
    uint32_t read = 0;
    const auto fetch = [&](uint32_t at, Buffer* piece, uint32_t* start) {
      fetched.push_back(at / kPageSize);
      *start = at / kPageSize * kPageSize;
      const std::string page = content_.substr(*start, kPageSize);
      return piece->SetBufferSize(kPageSize) &&
             piece->SetSize(static_cast<uint32_t>(
                 page.copy(reinterpret_cast<char*>(piece->data()), page.size())));
    };
    EXPECT_TRUE(
        cache_.ReadThrough(1, 0, offset, std::as_writable_bytes(std::span(out)), fetch, &read));
    EXPECT_TRUE(read == size && out == content_.substr(offset, size));
    return fetched;
  }

  std::string content_;
  PageCache cache_{10'000};  // room for three pages
};

TEST_F(PageCacheTest, FetchesOnlyWhatIsMissing) {
  EXPECT_THAT(Read(10, 20), ElementsAre(0));
  EXPECT_THAT(Read(2 * kPageSize, 20), ElementsAre(2));
  // Bytes 100 to 8,341 touch pages 0, 1 and 2, of which only page 1 is still missing.
  EXPECT_THAT(Read(100, 2 * kPageSize + 50), ElementsAre(1));
  EXPECT_THAT(Read(0, 3 * kPageSize), IsEmpty());
}

TEST_F(PageCacheTest, GivesUpThePageUsedLongestAgo) {
  Read(0, 3 * kPageSize);
  // Makes page 0 the latest one, so that page 1 goes when page 4 comes in.
  Read(0, 1);
  EXPECT_THAT(Read(4 * kPageSize, kPageSize - 100), ElementsAre(4));
  EXPECT_THAT(Read(0, 1), IsEmpty());
  EXPECT_THAT(Read(kPageSize, 1), ElementsAre(1));
  cache_.SetCapacity(0);
  EXPECT_THAT(Read(0, 1), ElementsAre(0));
  EXPECT_FALSE(cache_.Keeps(1, 1));
}

TEST_F(PageCacheTest, KeepsLargePiecesOnlyWhereTheyLeaveRoom) {
  constexpr uint32_t kMiB = 1 << 20;
  cache_.SetCapacity(PageCache::kDefaultCapacity);
  EXPECT_TRUE(cache_.Keeps(1, 12 * kMiB));
  EXPECT_FALSE(cache_.Keeps(2, 1)) << "of a file system that was never registered";
  // 12 of 36 MiB is a third and too much, while 9 MiB, a quarter, is still kept.
  cache_.SetCapacity(36 * kMiB);
  EXPECT_FALSE(cache_.Keeps(1, 12 * kMiB));
  EXPECT_TRUE(cache_.Keeps(1, 9 * kMiB));
}

TEST(ChunkPool, KeepsNoMoreThanItShould) {
  ChunkPool pool(64, 1);
  std::byte* const first = pool.Take();
  std::byte* const second = pool.Take();
  pool.Give(second);  // two are alive: this one goes
  pool.Give(first);
  EXPECT_EQ(pool.Take(), first);
  pool.Give(first);
  pool.Destroy();
}

TEST(ChunkPool, ServesRequestsUpToEightMiB) {
  const std::pair<uint32_t, bool> cases[] = {{1, true}, {8u << 20, true}, {(8u << 20) + 1, false}};
  for (const auto& [size, expected] : cases) {
    for (const bool use : {true, false}) {
      VFS_SetUseMemPool(use);
      bool pooled = false;
      std::byte* const data = VFS_AllocBuffer(size, &pooled);
      VFS_SetUseMemPool(true);
      EXPECT_EQ(pooled, use && expected) << size;
      // The flag from the allocation is handed back, since the switch may have changed in between.
      VFS_FreeBuffer(data, size, pooled);
    }
  }
}

}  // namespace
}  // namespace pelmo::vfs
