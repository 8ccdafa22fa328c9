/*
 * Runs the uploader against a sandbox store and checks what it returns, what it tells its
 * listener, which operations reach the store and what can be read back afterwards. The fixture
 * builds the requests, with the content given either as text or as a file on disk. Faults set on
 * the store make it refuse, delay or answer in a chosen way, and the fixture removes them at the
 * end of a test. The store's list of requests is read through a cursor, so a check of operations
 * sees only those that came since the previous check.
 */
#include "upload/nim_uploader.h"

#include <gmock/gmock.h>

#include <fstream>
#include <functional>
#include <future>
#include <thread>

#include "base/log.h"
#include "platform/process_testing.h"
#include "service/sandbox_testing.h"
#include "tasks/stop.h"

namespace pelmo {
namespace {

using std::chrono::seconds;
using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

// Content below this size goes up in one request and from this size on in slices, so the tests
// pick sizes on both sides of it.
constexpr size_t kMiB = 1 << 20;

// Gives the same digits for the same size, and a shorter content is the beginning of a longer one.
// The product wraps at 32 bits: the text starts with 2654435761 and goes on with 1013904226, so a
// slice stored at the wrong place would show.
std::string Content(size_t size) {
  std::string text;
  for (uint32_t i = 1; text.size() < size; ++i) text += std::to_string(i * 2'654'435'761U);
  text.resize(size);
  return text;
}

// Records what the uploader reports. The lists and the counter only grow, so a test that uses the
// listener for several uploads has to clear them or look at the last entry.
class TestListener : public NimListener {
 public:
  void OnProgress(uint64_t total, uint64_t stored, void*) override {
    progress.emplace_back(total, stored);
    // Runs in the middle of the upload, which lets a test change the file between two slices.
    if (on_progress) on_progress();
  }
  void OnUploadFinished(bool success, uint32_t, void* context) override {
    finished.emplace_back(success, context);
  }
  bool GetNewTicket(std::string* ticket, void*) override {
    // Counted even when there is no ticket to give; `ticket` then stays as it is.
    ++tickets_asked;
    if (!new_ticket.empty()) *ticket = new_ticket;
    return !new_ticket.empty();
  }

  std::vector<std::pair<uint64_t, uint64_t>> progress;
  std::function<void()> on_progress;
  std::vector<std::pair<bool, void*>> finished;
  std::string new_ticket;
  int tickets_asked = 0;
};

class NimUploaderTest : public platform::FolderTest {
 protected:
  // The host is shared, so a fault left behind could hit the next test.
  ~NimUploaderTest() override { host_.SetFaults("[]"); }

  std::string Sign(const std::string& query) const { return host_.Ask("/sandbox/sign?" + query); }

  NimUploadRequest Request(const std::string& content = {}) const {
    return {.content = content,
            .ticket = Sign("names=works/&for=write"),
            .url = host_.Url("/objects/works/" + name_)};
  }
  // Every request made here names the same file, so a later call, or Write(), changes what an
  // earlier request will upload.
  NimUploadRequest RequestForFile(const std::string& content) const {
    NimUploadRequest request = Request();
    Write(content);
    request.source_path = path_;
    return request;
  }
  void Write(const std::string& content) const {
    std::ofstream(path_, std::ios::binary | std::ios::trunc) << content;
  }

  // Reads the object back without the uploader and with a ticket of its own, since the one in a
  // request is signed for writing.
  std::string Stored() const {
    return host_.Ask("/objects/works/" + name_ + "?sign=" + Sign("names=works/&for=read"));
  }

  /// The operations that the store has been asked for since the last call.
  std::vector<std::string> Operations() {
    std::vector<std::string> operations;
    const Json::Value requests = host_.AskJson("/sandbox/requests");
    // The cursor also passes requests that have no operation. With 3 of 5 requests seen, this call
    // looks at indexes 3 and 4 and leaves the cursor at 5.
    for (; requests_seen_ < requests.size(); ++requests_seen_) {
      const Json::Value& operation = requests[requests_seen_]["op"];
      if (operation.isString()) operations.push_back(operation.asString());
    }
    return operations;
  }
  // Takes all new operations, not only the slices, so a following Operations() doesn't return them
  // again.
  size_t SlicesSent() {
    const std::vector<std::string> operations = Operations();
    return static_cast<size_t>(std::ranges::count(operations, "upload_slice_data"));
  }

  const SandboxHost& host_ = SandboxHost::Instance();
  // Percent-encoded already, since it goes into the addresses as it stands.
  const std::string name_ = "a%20b/file";
  const std::string path_ = Path("file");
  const std::shared_ptr<TestListener> listener_ = std::make_shared<TestListener>();
  Json::ArrayIndex requests_seen_ = 0;
};

TEST_F(NimUploaderTest, StoresTextsAndFilesOfAnySize) {
  for (size_t size : {size_t{1}, kMiB - 1, kMiB, 3 * kMiB + 5}) {
    const std::string content = Content(size);
    // The file holds one byte more than the text, so the second upload has to replace what the
    // first one stored. The extra byte also lifts kMiB - 1 to kMiB, from one request to slices.
    for (NimUploadRequest request : {Request(content), RequestForFile(content + "x")}) {
      request.context = &request;
      NimUploader uploader;
      const size_t whole = size + (request.source_path.empty() ? 0 : 1);
      EXPECT_EQ(uploader.UploadFile(request, listener_), whole) << uploader.GetErrorText2();
      EXPECT_EQ(uploader.GetErrorCode(), 0);
      EXPECT_TRUE(Stored() == (whole == size ? content : content + "x")) << whole;
      // Exactly one report for each upload, with the pointer that its request carried.
      EXPECT_THAT(listener_->finished, ElementsAre(std::pair(true, request.context)));
      listener_->finished.clear();
    }
  }
}

TEST_F(NimUploaderTest, SendsSmallContentInOneRequestAndNothingThatIsThere) {
  NimUploader().UploadFile(Request(Content(kMiB - 1)));
  EXPECT_THAT(Operations(), ElementsAre("upload"));
  NimUploadRequest request = RequestForFile(Content(kMiB));
  // Lets the object be read without a signature, as the plain address below does.
  request.authority = NimAuthority::kPublicRead;
  NimUploader().UploadFile(request);
  EXPECT_THAT(Operations(), ElementsAre("upload_slice_init", "upload_slice_init",  // it replaces
                                        "upload_slice_list", "upload_slice_data",
                                        "upload_slice_finish", "update"));
  EXPECT_EQ(host_.Ask("/objects/works/" + name_).size(), kMiB);  // anybody may
  // Neither the file nor the address has changed, so one request is enough: no slice is sent, yet
  // the full size is returned.
  EXPECT_EQ(NimUploader().UploadFile(request), kMiB);
  EXPECT_THAT(Operations(), ElementsAre("upload_slice_init"));
}

// These requests fail before the store is asked for anything, as the empty list of operations at
// the end shows. The listener is still told of each failure.
TEST_F(NimUploaderTest, RefusesWhatCannotBeUploaded) {
  NimUploadRequest missing = Request(), folder = Request(), no_url = Request("text");
  missing.source_path = path_ + "_missing";
  folder.source_path = folder_;
  no_url.url.clear();
  const std::tuple<NimUploadRequest, NimError, std::string> cases[] = {
      {Request(), NimError::kEmpty, "[UploadFile]content empty"},
      {RequestForFile(""), NimError::kEmpty, "[UploadFile]file_size return 0"},
      {missing, NimError::kReadFailed, "[UploadFile]file_input not good"},
      {folder, NimError::kReadFailed, "[UploadFile]file_input not good"},
      {no_url, NimError::kNoUrl, "[UploadFile]dst url is empty"}};
  for (const auto& [request, error, message] : cases) {
    NimUploader uploader;
    EXPECT_EQ(uploader.UploadFile(request, listener_), 0) << message;
    EXPECT_EQ(uploader.GetErrorCode(), static_cast<uint32_t>(error)) << message;
    EXPECT_EQ(uploader.GetErrorText1(), message);
    EXPECT_FALSE(listener_->finished.back().first);
  }
  EXPECT_THAT(Operations(), IsEmpty());
}

// Breaks an upload off after two slices and expects the next one to send only the rest. 5 MiB and
// one byte make six slices of at most 1 MiB, so four are left, or three if one more arrived late.
TEST_F(NimUploaderTest, GoesOnWhereItBrokeOff) {
  const std::string content = Content(5 * kMiB + 1);
  for (const char* before : {"", "other content"}) {  // at the same address
    // Empty content is refused, so the first round starts with nothing new at the address, while
    // the second puts an object there that has to be replaced.
    NimUploader().UploadFile(Request(before));
    host_.SetFaults(R"([{"do": "refuse", "op": "upload_slice_data", "after": 2}])");
    NimUploader broken;
    EXPECT_EQ(broken.UploadFile(RequestForFile(content)), 0);
    EXPECT_EQ(broken.GetErrorCode(), static_cast<uint32_t>(NimError::kRequestFailed));
    EXPECT_EQ(broken.GetErrorText1(), "[UploadFile]SendFileSlice return false");

    host_.SetFaults("[]");
    // Drops the operations of the broken upload, so that SlicesSent() counts only those of the
    // next one.
    Operations();
    listener_->progress.clear();
    EXPECT_EQ(NimUploader().UploadFile(RequestForFile(content), listener_), content.size());
    EXPECT_THAT(SlicesSent(), AnyOf(3, 4));
    EXPECT_TRUE(Stored() == content);
    // A slice of the upload that broke off may have reached the store after that upload's end.
    ASSERT_THAT(listener_->progress.size(), AnyOf(3, 4));
    // The first report includes what was stored before the break: two slices and the one just sent
    // make 3 MiB.
    EXPECT_GT(listener_->progress.front().second, 2 * kMiB);
    EXPECT_EQ(listener_->progress.back(), std::pair(content.size(), content.size()));
  }
}

TEST_F(NimUploaderTest, GetsOneNewTicketWhenTheOldOneHasExpired) {
  NimUploadRequest request = RequestForFile(Content(2 * kMiB));
  request.ticket = Sign("names=works/&for=write&seconds=-1");
  // Without a listener there is nobody to ask for a new ticket.
  NimUploader alone;
  EXPECT_EQ(alone.UploadFile(request), 0);
  EXPECT_EQ(alone.GetErrorCode(), static_cast<uint32_t>(NimError::kNoTicket));

  listener_->new_ticket = Sign("names=works/&for=write");
  EXPECT_EQ(NimUploader().UploadFile(request, listener_), 2 * kMiB);
  EXPECT_EQ(listener_->tickets_asked, 1);

  // This ticket is for another folder, so it doesn't help either. The counter goes from 1 to 2 and
  // no further: an upload asks once, even if the new ticket fails too.
  listener_->new_ticket = Sign("names=elsewhere/&for=write");
  NimUploader foreign;
  EXPECT_EQ(foreign.UploadFile(request, listener_), 0);
  EXPECT_EQ(listener_->tickets_asked, 2);
}

TEST_F(NimUploaderTest, CopesWithWhatTheStoreSays) {
  struct Case {
    std::string operation, answer;
    int times;
    NimError error;
    size_t requests;  // of that operation
  };
  // The fourth try is the last: three bad answers are survived, four are not. Code -7 ends the
  // upload at once, while -181 and an answer that is no object are tried again. A malformed slice
  // list is not asked for a second time.
  const Case cases[] = {
      {"upload_slice_init", R"({"code": -181})", 3, NimError::kNone, 4},
      {"upload_slice_init", R"({"code": -181})", 4, NimError::kRequestFailed, 4},
      {"upload_slice_init", R"({"code": -7})", 1, NimError::kRequestFailed, 1},
      {"upload_slice_init", "[]", 4, NimError::kRequestFailed, 4},
      {"upload_slice_init", R"({"code": 0, "data": {}})", 1, NimError::kNone, 1},
      {"upload_slice_list", R"({"code": 0, "data": {"session": "s", "listparts": [1]}})", 1,
       NimError::kBadSliceList, 1},
      {"upload_slice_list",
       R"({"code": 0, "data": {"session": "s", "listparts": [{"offset": 1e300, "datalen": 1}]}})",
       1, NimError::kTooLarge, 1},
      {"upload_slice_data", R"({"code": -1})", 3, NimError::kNone, 4},
      {"upload_slice_data", R"({"code": -1})", 4, NimError::kStatus, 4},
      {"upload_slice_finish", R"({"code": "0"})", 4, NimError::kRequestFailed, 4}};
  for (const Case& c : cases) {
    Operations();
    // The answer goes in as bare JSON, not as a string. The first case ends in "times": 3,
    // "answer": {"code": -181}}].
    host_.SetFaults(R"([{"do": "answer", "op": ")" + c.operation + R"(", "times": )" +
                    std::to_string(c.times) + R"(, "answer": )" + c.answer + "}]");
    NimUploader uploader;
    // The smallest content that is sliced; it needs one slice, so a count above 1 comes from
    // repeated tries.
    NimUploadRequest request = Request(Content(kMiB));
    request.url += std::to_string(&c - cases);  // nothing is there yet
    EXPECT_EQ(uploader.UploadFile(request), c.error == NimError::kNone ? kMiB : 0) << c.answer;
    EXPECT_EQ(uploader.GetErrorCode(), static_cast<uint32_t>(c.error)) << c.answer;
    const std::vector<std::string> operations = Operations();
    EXPECT_EQ(std::ranges::count(operations, c.operation), c.requests) << c.answer;
  }
}

TEST_F(NimUploaderTest, LogsNoSecrets) {
  // The log is written synchronously and unencrypted, so that its file can be searched as plain
  // text below.
  logger::Instance().Init({.name = "upload",
                           .folder = folder_,
                           .time_in_name = false,
                           .synchronous = true,
                           .encrypt = false});
  logger::Instance().SetFileLevel(kTrace);
  const std::string log_file = logger::Instance().LogFilePath();
  NimUploadRequest request = Request(Content(2 * kMiB));
  // Puts the ticket into the address as well, because the address is something the uploader logs.
  request.url += "?sign=" + request.ticket;
  NimUploader().UploadFile(request);
  request.ticket = Sign("names=works/&for=write&seconds=-1");
  NimUploader().UploadFile(request, listener_);
  host_.SetFaults(
      R"([{"do": "show_header", "op": "upload"}, {"do": "status", "path": "objects"}])");
  NimUploader().UploadFile(request);
  request.content = "text";
  NimUploader().UploadFile(request);
  logger::Instance().Stop();

  const std::string log = Common::ReadFileToString(log_file);
  // Without this check, a log that received nothing from the uploader would pass the search for
  // secrets.
  EXPECT_THAT(log, testing::HasSubstr("[NimUploader][UploadFile]dst_url="));
  const Json::Value secrets = host_.AskJson("/sandbox/secrets");
  for (const Json::Value& secret : secrets) {
    std::string text;
    // The secrets come in hexadecimal, two digits for a byte: "6b" becomes 0x6b, the letter k.
    for (size_t i = 0; i < secret.asString().size(); i += 2) {
      text += static_cast<char>(std::stoi(secret.asString().substr(i, 2), nullptr, 16));
    }
    EXPECT_EQ(log.find(text), log.npos) << text;
  }
}

TEST_F(NimUploaderTest, EndsAtOnceWhenItIsCanceled) {
  for (const char* operation : {"upload", "upload_slice_init", "upload_slice_data"}) {
    host_.SetFaults(R"([{"do": "delay", "seconds": 3600, "op": ")" + std::string(operation) +
                    "\"}]");
    const bool is_small = std::string_view(operation) == "upload";
    std::stop_source stop;
    NimUploader uploader;
    auto stored = std::async(std::launch::async, [&] {
      return uploader.UploadFile(Request(Content(is_small ? 5 : 2 * kMiB)), listener_,
                                 stop.get_token());
    });
    while (std::ranges::count(Operations(), operation) == 0) std::this_thread::yield();
    // The loop above has seen the request arrive, so the stop meets an upload that is waiting for
    // its answer. The answer is an hour away, so an end within 10 seconds comes from the stop.
    stop.request_stop();
    ASSERT_EQ(stored.wait_for(seconds(10)), std::future_status::ready) << operation;
    EXPECT_EQ(stored.get(), 0);
    EXPECT_EQ(uploader.GetErrorCode(), static_cast<uint32_t>(NimError::kCanceled)) << operation;
  }
  // No slice was answered in any round, so none may be reported as stored.
  EXPECT_THAT(listener_->progress, IsEmpty());
}

TEST_F(NimUploaderTest, EndsAtOnceWhenTheLibraryStops) {
  host_.SetFaults(R"([{"do": "delay", "seconds": 3600, "op": "upload_slice_data"}])");
  auto stored = std::async(std::launch::async,
                           [&] { return NimUploader().UploadFile(Request(Content(2 * kMiB))); });
  while (SlicesSent() == 0) std::this_thread::yield();
  // This upload was given no stop token, so only the stop of the whole library can end it early.
  RequestLibraryStop();
  ASSERT_EQ(stored.wait_for(seconds(10)), std::future_status::ready);
  EXPECT_EQ(stored.get(), 0);
}

TEST_F(NimUploaderTest, GivesUpOnASilentStore) {
  // Three refusals use up all tries but the last, which then meets the delay, so the timeout is
  // the error that remains. The two uploads use different operations and thus don't consume each
  // other's faults.
  host_.SetFaults(R"([{"do": "refuse", "op": "upload", "times": 3},
                      {"do": "delay", "seconds": 3600, "op": "upload"},
                      {"do": "refuse", "op": "upload_slice_data", "times": 3},
                      {"do": "delay", "seconds": 3600, "op": "upload_slice_data"}])");
  auto upload = [&](size_t size) {
    NimUploader uploader({.request = seconds(1), .slice = seconds(1)});
    uploader.UploadFile(Request(Content(size)));
    return static_cast<NimError>(uploader.GetErrorCode());
  };
  auto small = std::async(std::launch::async, upload, 5);
  EXPECT_EQ(upload(kMiB), NimError::kTimeout);
  EXPECT_EQ(small.get(), NimError::kTimeout);
}

TEST_F(NimUploaderTest, NeverMixesTheVersionsOfAFile) {
  // Both contents have 5 MiB and differ only in their last byte, so the size can't reveal the
  // change.
  const std::string old_content = Content(5 * kMiB), new_content = Content(5 * kMiB - 1) + "!";
  const NimUploadRequest request = RequestForFile(old_content);
  // Rewrites the file once a slice of the old version is stored; going on would join the old
  // beginning to the new end.
  listener_->on_progress = [&] { Write(new_content); };
  NimUploader uploader;
  EXPECT_EQ(uploader.UploadFile(request, listener_), 0);
  EXPECT_EQ(uploader.GetErrorCode(), static_cast<uint32_t>(NimError::kReadFailed));

  // From here on the file stays as it is. The store may still hold slices of the failed upload, so
  // the whole object is compared.
  listener_->on_progress = nullptr;
  EXPECT_EQ(NimUploader().UploadFile(request, listener_), new_content.size());
  EXPECT_TRUE(Stored() == new_content);
}

}  // namespace
}  // namespace pelmo
