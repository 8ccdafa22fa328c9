/*
 * Checks the paths as text, without a disk, and the claims with real folders in a temporary place.
 * Other processes are represented by the folder lock, which also refuses a second holder within
 * this process.
 */
#include "work_content/work_paths.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/process_testing.h"
#include "work_content/work_claim.h"

namespace pelmo {
namespace {

TEST(WorkPaths, LieBelowTheUsersFolder) {
  const WorkPaths paths = GenerateLocalPath("D:\\games\\save\\", 42, "");
  EXPECT_EQ(paths.formal.content_dir, "D:/games/save/user_space/42/formal/content/");
  EXPECT_EQ(paths.temp.desc_file, "D:/games/save/user_space/42/temp/description.json");
  // Only the last separator is cut, so one of the two remains.
  EXPECT_EQ(GenerateLocalPath("E:/data//", 42, "").folder, "E:/data//user_space/42/");
  EXPECT_EQ(GenerateLocalPath("E:/data", 0, "").formal.content_dir, "");

  // A fixed folder replaces the installed content's folder alone; description and temp stay below
  // the user's folder.
  const WorkPaths fixed = GenerateLocalPath("E:/data", 42, "F:/saves/");
  EXPECT_EQ(fixed.formal.content_dir, "F:/saves/");
  EXPECT_EQ(fixed.formal.desc_file, "E:/data/user_space/42/formal/description.json");
  EXPECT_EQ(fixed.temp.content_dir, "E:/data/user_space/42/temp/content/");
}

TEST(WorkPaths, TakeThePreviewsNameFromItsAddress) {
  // A null name means that both preview files must stay empty.
  const std::pair<const char*, const char*> cases[] = {{"http://a/b/pic.png", "pic.png"},
                                                       {"http://a\\pic.png", "pic.png"},
                                                       {"pic.png", nullptr},
                                                       {"http://a/", nullptr},
                                                       {"http://a/..", nullptr},
                                                       {"", nullptr}};
  for (const auto& [url, name] : cases) {
    WorkPaths paths = GenerateLocalPath("/data", 42, "");
    GeneratePreviewLocalPath(url, &paths);
    EXPECT_EQ(paths.formal.preview_file, name ? paths.formal.preview_dir + name : "") << url;
    EXPECT_EQ(paths.temp.preview_file, name ? paths.temp.preview_dir + name : "") << url;
  }
}

TEST(WorkPaths, NameTheDescriptionOfAVersion) {
  EXPECT_EQ(GetDescDownloadUrl("http://a/b/", 7), "http://a/b/description_7.json");
  EXPECT_EQ(GetDescDownloadUrl("http://a/b", 7), "http://a/b/description_7.json");
  EXPECT_EQ(GetDescDownloadUrl("", 7), "");
}

TEST(WorkClaim, IsForOneAtATime) {
  const platform::TestFolder root;
  const std::string folder = root / "";
  auto claim = WorkClaim::Take(42, folder);
  EXPECT_NE(claim, nullptr);
  EXPECT_EQ(WorkClaim::Take(42, folder), nullptr);
  // Refused by the list of claims, before the folder matters.
  EXPECT_EQ(WorkClaim::Take(42, ""), nullptr) << "also where no folder can tell";
  // Work 43 has no claim yet, so here it is the folder lock held for work 42 that refuses.
  EXPECT_EQ(WorkClaim::Take(43, folder), nullptr) << "whose folder somebody has";
  // This claim is dropped at the end of the statement and doesn't affect the next steps.
  EXPECT_NE(WorkClaim::Take(43, folder + "43/"), nullptr);
  claim.reset();
  EXPECT_NE(WorkClaim::Take(42, folder), nullptr);
}

TEST(WorkClaim, PassesToWhoeverWaitsForAnEndingRun) {
  const platform::TestFolder root;
  auto ending = WorkClaim::Take(42, root / "");
  // Without this, the second `Take` would return null as in the test above.
  ending->SetHolder(WorkClaim::Holder::kEndingRun);
  const auto next = WorkClaim::Take(42, root / "");
  ASSERT_NE(next, nullptr);
  EXPECT_TRUE(next->IsWaiting());
  // The waiting claim is already a `kRun`, which bars a third one.
  EXPECT_EQ(WorkClaim::Take(42, root / ""), nullptr) << "one waits already";
  // Returns at once, because there is no short task to wait for, only runs.
  EXPECT_EQ(WorkClaim::TakeBriefly(42, root / ""), nullptr);
  // Ends the first claim from another thread, so `Await` may either have to wait or find the way
  // already free. Both must give true.
  std::thread end([&] { ending.reset(); });
  EXPECT_TRUE(next->Await());
  end.join();
  // The first claim is gone, but `next` shares its lock, so the folder was locked throughout.
  EXPECT_EQ(platform::FolderLock::Take(root / ""), nullptr) << "no other process came in between";
}

}  // namespace
}  // namespace pelmo
