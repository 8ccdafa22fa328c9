#include "ui/file_sys.h"

#include <gtest/gtest.h>

#include <string>

#include "base/common.h"
#include "codec/encoding.h"
#include "http/http_testing.h"
#include "platform/process_testing.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

struct Observer final : Vandu::IDownloadObserver {
  void OnDownloadFinished(const char16_t* path, uint32_t id, uint32_t result) override {
    cache_path = WideToUtf8(path);
    last_id = id;
    last_result = result;
  }
  void OnFileFound(const char16_t*, const vfs::VFSFileInfo*, uint32_t) override { ++files; }

  std::string cache_path;
  uint32_t last_id = 0, last_result = 0, files = 0;
};

TEST(UiFileSys, FetchesPicturesIntoItsCache) {
  const HttpTestServer server;
  QMFUIFileSys files;
  Observer observer;
  files.AddDownloadObserver(&observer);
  const std::pair<std::string, uint32_t> cases[] = {
      {server.Url("/echo"), 0},
      {server.Saying("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n"), 1001404},
      {"http://127.0.0.1:1/x", 1001007},
      {"", 999}};
  uint32_t expected_id = 0;
  for (const auto& [url, result] : cases) {
    uint32_t id = 0, flag = 1;
    ASSERT_TRUE(files.DownloadFile(Utf8ToWide(url).c_str(), &id, &flag));
    EXPECT_EQ(id, ++expected_id);
    ASSERT_TRUE(PumpUntil([&] { return observer.last_id == id; })) << url;
    EXPECT_EQ(observer.last_result, result) << url;
    EXPECT_EQ(Common::FileExists(observer.cache_path), result == 0) << url;
    Common::DeleteDirAndFile(Common::GetParentFolder(observer.cache_path), true, true);
  }
}

class UiFileSysOnDisk : public platform::FolderTest {};

TEST_F(UiFileSysOnDisk, ReadsFilesByTheirWholePath) {
  ASSERT_TRUE(platform::ReplaceFile(Path("picture.png"), "picture"));
  QMFUIFileSys files;
  const std::u16string path = Utf8ToWide(platform::PortablePath(Path("picture.png")));
  const uint32_t file = files.OpenFile(path.c_str());
  EXPECT_EQ(files.GetFileSize(file), 7u);
  char content[20] = "";
  EXPECT_EQ(files.ReadFile(file, content, sizeof(content)), 7u);
  EXPECT_STREQ(content, "picture");
  files.CloseFile(file);
  EXPECT_EQ(files.OpenFile((path + u"x").c_str()), 0xFFFFFFFF);
}

TEST_F(UiFileSysOnDisk, ListsTheFilesOfAKind) {
  const std::string names[] = {"a.xml",  "b.Xml",       "c.xml.bak",
                               "readme", "inner/d.xml", std::string(250, 'x') + "/too deep.xml"};
  for (const std::string& name : names) {
    ASSERT_TRUE(Common::CreateParentFolder(Path(name)));
    ASSERT_TRUE(platform::ReplaceFile(Path(name), ""));
  }
  QMFUIFileSys files;
  Observer observer;
  files.AddDownloadObserver(&observer);
  const std::u16string folder = Utf8ToWide(platform::PortablePath(folder_));
  files.CloseFile(files.OpenFile((folder + u"\\readme").c_str()));  // mounts the disk
  const struct {
    std::u16string folder;
    const char16_t* extension;
    bool recursive;
    uint32_t found;
  } cases[] = {{folder, u"XML", false, 2},
               {folder, u"xml", true, 3},
               {folder + u"\\", nullptr, true, 5},
               {folder + u"\\nowhere", nullptr, true, 0}};
  for (const auto& [path, extension, recursive, found] : cases) {
    observer.files = 0;
    EXPECT_EQ(files.FindFiles(path.c_str(), extension, recursive), 1u);
    EXPECT_EQ(observer.files, found) << WideToUtf8(path);
  }
  EXPECT_EQ(files.FindFiles(nullptr, nullptr, true), 0u);
}

}  // namespace
}  // namespace pelmo
