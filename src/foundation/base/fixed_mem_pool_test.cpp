/*
 * Checks that pieces are distinct, writable to their full size and used again, and that the pool
 * still works after `Destroy`.
 */
#include "base/fixed_mem_pool.h"

#include <gtest/gtest.h>

#include <cstring>
#include <set>

namespace pelmo {
namespace {

TEST(FixedMemPool, GivesWholePiecesAndUsesThemAgain) {
  FixedMemPool pool;
  std::set<void*> pieces;
  for (int i = 0; i < 40; ++i) {
    void* piece = pool.Alloc();
    ASSERT_NE(piece, nullptr);
    std::memset(piece, i, FixedMemPool::kPieceSize);
    pieces.insert(piece);
  }
  EXPECT_EQ(pieces.size(), 40u);
  for (void* piece : pieces) pool.Free(piece);
  for (int i = 0; i < 40; ++i) EXPECT_TRUE(pieces.contains(pool.Alloc()));
  // All 40 are taken again, so this one must be new.
  EXPECT_FALSE(pieces.contains(pool.Alloc()));
  pool.Destroy();
  EXPECT_NE(pool.Alloc(), nullptr);
}

}  // namespace
}  // namespace pelmo
