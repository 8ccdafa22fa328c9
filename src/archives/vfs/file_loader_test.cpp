/*
 * Runs the loader's real thread against a fake disk that notes each read, then compares the notes
 * with the expected parts. Reading the file "last" fulfils a promise, which lets the test wait
 * without sleeping.
 */
#include "vfs/file_loader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <future>

namespace pelmo::vfs {
namespace {

using Part = std::tuple<std::u16string, uint32_t, size_t>;

/// Notes what the loader reads. The file "last" ends the test, "missing" cannot be read, and
/// "short" has become empty.
class Disk {
 public:
  std::optional<uint32_t> Read(const std::u16string& path, uint32_t offset,
                               std::span<std::byte> buffer) {
    // Noted before the promise is set, so the waiting test sees this part too.
    parts_.emplace_back(path, offset, buffer.size());
    if (path == u"last") done_.set_value();
    if (path == u"missing") return std::nullopt;
    return path == u"short" ? 0 : static_cast<uint32_t>(buffer.size());
  }

  FileLoader::ReadPart Reader() {
    return [this](const auto& path, uint32_t offset, auto buffer) {
      return Read(path, offset, buffer);
    };
  }

  std::vector<Part> WaitForParts() {
    done_.get_future().wait();
    return parts_;
  }

 private:
  std::vector<Part> parts_;
  std::promise<void> done_;
};

TEST(FileLoader, ReadsEachQueuedFileInParts) {
  // Declared before the loader and so destroyed after it, when the loader's thread has been
  // joined.
  Disk disk;
  FileLoader loader(disk.Reader());
  loader.Add(u"a", 2'500'000);
  // Expected to count as the same path as "a", so it adds no parts below.
  loader.Add(u"A", 2'500'000);
  loader.Add(u"missing", 2'000'000);
  loader.Add(u"short", 2'000'000);
  loader.Add(u"last", 1);
  ASSERT_TRUE(loader.Start());
  // 2,500,000 bytes are two parts of 1,048,576 and a rest of 402,848. The missing and the empty
  // file get one attempt each and do not hold up what follows.
  EXPECT_THAT(disk.WaitForParts(),
              testing::ElementsAre(Part(u"a", 0, 1 << 20), Part(u"a", 1 << 20, 1 << 20),
                                   Part(u"a", 2 << 20, 402'848), Part(u"missing", 0, 1 << 20),
                                   Part(u"short", 0, 1 << 20), Part(u"last", 0, 1)));
}

TEST(FileLoader, StandsBackWhilePausedAndStartsAgainAfterStop) {
  Disk disk;
  std::atomic<bool> may_read = false;
  FileLoader loader([&](const auto& path, uint32_t offset, auto buffer) {
    EXPECT_TRUE(may_read);
    return disk.Read(path, offset, buffer);
  });
  ASSERT_TRUE(loader.Start());
  loader.Pause();
  loader.Add(u"forgotten", 1);
  loader.Stop();

  // Stop has cleared the pause. Without a new one the restarted thread could read before may_read
  // is true.
  loader.Pause();
  loader.Add(u"last", 1);
  ASSERT_TRUE(loader.Start());
  may_read = true;
  loader.Resume();
  EXPECT_THAT(disk.WaitForParts(), testing::ElementsAre(Part(u"last", 0, 1)));
}

}  // namespace
}  // namespace pelmo::vfs
