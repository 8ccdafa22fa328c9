/*
 * Pins down the text rules of the path functions and the order of PathLess, mostly with tables of
 * inputs and expected results that a loop runs through. None of these cases touches the disk. A
 * last test checks in which order IdPool hands out ids again.
 */
#include "package/path.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "vfs/id_pool.h"

namespace pelmo::vfs {
namespace {

struct PathCase {
  std::u16string_view path, expected;
};

TEST(VfsPath, NormalizeGivesTheCanonicalForm) {
  // An empty result stands for both an empty path and one that climbs too far, so callers can't
  // tell these apart.
  const PathCase cases[] = {
      {u"", u""},
      {u" a\\b\\ ", u"a\\b"},
      {u"a/./b/../c/", u"a\\c"},
      {u"a//b", u"a\\\\b"},
      {u"\\", u"\\"},
      {u"\\a\\..", u"\\"},
      {u"\\.\\.\\a", u"\\a"},
      {u"D:\\", u"D:"},
      {u"D:\\x\\..\\y", u"D:\\y"},
      // Nothing lies above the top.
      {u"..\\a", u""},
      {u"a\\..\\..\\b", u""},
      {u"x\\..\\..", u""},
      {u"\\..\\a", u""},
      {u"D:\\..\\x", u""},
      {u"D:\\a\\..\\..\\x", u""},
  };
  for (const auto& [path, expected] : cases) {
    EXPECT_EQ(VFS_NormalizePath(path), expected) << std::string(path.begin(), path.end());
  }
}

TEST(VfsPath, JoinWritesOneBackslashAtTheSeam) {
  EXPECT_EQ(VFS_JoinPath(u"D:\\x\\", u"\\y"), u"D:\\x\\y");
  EXPECT_EQ(VFS_JoinPath(u"D:\\x", u"y"), u"D:\\x\\y");
  EXPECT_EQ(VFS_JoinPath(u"\\", u"y"), u"\\y");
  // Only a backslash is merged at the seam; a slash stays and gets one behind it.
  EXPECT_EQ(VFS_JoinPath(u"a/", u"b"), u"a/\\b");
  // An empty side returns the other one unchanged, with its leading separator.
  EXPECT_EQ(VFS_JoinPath(u"", u"\\y"), u"\\y");
  EXPECT_EQ(VFS_JoinPath(u"x", u""), u"x");
}

TEST(VfsPath, ParentAndLastPartIgnoreOneFinalSeparator) {
  const struct {
    std::u16string_view path, parent, last;
  } cases[] = {
      {u"\\a\\b\\c", u"\\a\\b", u"c"},
      {u"\\a/b\\", u"\\a", u"b"},
      {u"\\a", u"\\", u"a"},
      {u"\\", u"", u""},
      {u"a", u"", u"a"},
      {u"", u"", u""},
  };
  for (const auto& [path, parent, last] : cases) {
    EXPECT_EQ(VFS_GetParentPath(path), parent) << std::string(path.begin(), path.end());
    EXPECT_EQ(VFS_GetLastPathPart(path), last) << std::string(path.begin(), path.end());
  }
}

TEST(VfsPath, MountServesWholeNamesBelowItself) {
  const struct {
    std::u16string_view mount, path, relative;  // empty: not served
  } cases[] = {
      {u"D:\\a\\ui", u"D:\\a\\ui", u"\\"},         {u"D:\\a\\ui", u"D:\\A\\UI\\X", u"\\X"},
      {u"D:\\a\\ui", u"D:\\a\\ui2\\x", u""},       {u"D:\\a\\ui", u"D:\\a", u""},
      {u"\\", u"\\data\\x.png", u"\\data\\x.png"}, {u"D:", u"d:\\x", u"\\x"},
  };
  for (const auto& [mount, path, relative] : cases) {
    // An empty `relative` means that the mount must refuse the path, as VFS_GetRelativePath may be
    // asked only about accepted ones.
    ASSERT_EQ(VFS_IsSameOrSubPath(mount, path), !relative.empty());
    if (relative.empty()) continue;
    EXPECT_EQ(VFS_GetRelativePath(mount, path), relative);
  }
  // The mount itself is not below itself, even when spelt in another case.
  EXPECT_FALSE(VFS_IsSubPath(u"\\a", u"\\A"));
}

TEST(PathLess, KeepsAFolderAndItsDescendantsTogether) {
  // "\a\b\c" comes before "\a\b-d", and "\a-b" only after everything below "\a".
  const std::vector<std::u16string> sorted = {u"\\",       u"\\a",     u"\\A\\b", u"\\a\\b\\c",
                                              u"\\a\\b-d", u"\\a-b",   u"\\ab",   u"\\B",
                                              u"\\b\\x",   u"\\\u4e2d"};
  auto shuffled = sorted;
  // Sorting starts from the reverse order, so an order that changes nothing would fail.
  std::reverse(shuffled.begin(), shuffled.end());
  std::sort(shuffled.begin(), shuffled.end(), PathLess());
  EXPECT_EQ(shuffled, sorted);
  // Spellings that differ in case only must be equivalent, else a table could hold both.
  EXPECT_FALSE(PathLess()(u"ab", u"AB") || PathLess()(u"AB", u"ab"));
}

TEST(IdPool, ReusesTheLastReleasedIdFirst) {
  IdPool pool;
  for (uint32_t id : {1, 2, 3}) EXPECT_EQ(pool.Alloc(), id);
  pool.Release(2);
  pool.Release(3);
  // Both released ids are used again, 2 before 3, and only then comes the new id 4.
  for (uint32_t id : {2, 3, 4}) EXPECT_EQ(pool.Alloc(), id);
}

}  // namespace
}  // namespace pelmo::vfs
