/*
 * Runs OrvaNimObject against a sandbox host that plays the store and the ticket servers and can be
 * told to lose, refuse or replace replies. Many tests change an object through one OrvaNimObject
 * and check it through a fresh one or through `Stored()`, so that what an object merely remembers
 * can't pass for what is stored. The host's log of requests shows whether tickets or sizes were
 * asked for needlessly. The host is shared between tests, while the fixture makes a storage of its
 * own.
 */
#include "object_store/nim_object.h"

#include <gmock/gmock.h>

#include "core/common_info.h"
#include "object_store/object_store_testing.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

constexpr OrvaID kPlayer = 700001;
constexpr OrvaGameID kGame = 2000123;

class NimObjectTest : public testing::Test {
 protected:
  NimObjectTest() {
    CommonInfo::Instance().SetLongValue(LongKey::kPlayer, kPlayer);
    CommonInfo::Instance().SetLongValue(LongKey::kGame, kGame);
  }
  // The host outlives the test, and faults left on it would hit the next one.
  ~NimObjectTest() override { host_.SetFaults("[]"); }

  // A new object knows neither its size nor its append position, so its first append or read
  // begins with a HEAD request.
  OrvaNimObject Object(const std::string& name) const {
    return OrvaNimObject(NimOwner::Now(storage_id_), name);
  }
  void Store(const std::string& name, const std::string& bytes) const {
    EXPECT_EQ(Object(name).AppendObject(bytes), kObjectOk) << name;
  }
  std::string Load(const std::string& name) const {
    std::string bytes;
    const int code = Object(name).ReadObjectRange(0, 1000, &bytes);
    // A failure shows as its number, such as `17` for a missing object, so a failed comparison
    // tells the reason.
    return code == kObjectOk ? bytes : std::to_string(code);
  }
  auto Stored() const { return StoredObjects(host_, storage_id_); }

  /// The requests that the store and the ticket servers have got since the last call.
  std::vector<std::string> Requests() {
    std::vector<std::string> names;
    const Json::Value requests = host_.AskJson("/sandbox/requests");
    for (Json::ArrayIndex i = seen_; i < requests.size(); ++i) {
      const std::string path = requests[i]["path"].asString();
      names.push_back(path.ends_with("BatchGetTicket") ? "tickets" : requests[i]["op"].asString());
    }
    seen_ = requests.size();
    return names;
  }

  const SandboxHost& host_ = SandboxHost::Instance();
  const uint64_t storage_id_ = NewStorage(kPlayer, kGame);
  // The log may already hold requests of earlier tests; counting from its present end leaves them
  // out.
  Json::ArrayIndex seen_ = host_.AskJson("/sandbox/requests").size();
};

TEST_F(NimObjectTest, IsWrittenAtItsEndAndReadAnywhere) {
  OrvaNimObject object = Object("saves%5Cbig.bin");
  uint64_t size = 1;
  std::string bytes;
  EXPECT_EQ(object.GetObjectSize(&size), kObjectMissing);
  EXPECT_EQ(object.ReadObjectRange(0, 1, &bytes), kObjectMissing);
  EXPECT_EQ(object.AppendObject("0123"), kObjectOk);
  EXPECT_EQ(object.AppendObject("456789"), kObjectOk);
  EXPECT_THAT(Stored(), ElementsAre(Pair("saves%5Cbig.bin", 10)));

  // The object has 10 bytes. 100 bytes from offset 8 are cut to 2, and offset 10 is just behind
  // the end. Adding 10 to `~0ull` would wrap around to 9 and look valid.
  const struct {
    uint64_t offset, size;
    int code;
    std::string bytes;
  } cases[] = {{0, 4, kObjectOk, "0123"},         {3, 2, kObjectOk, "34"},
               {8, 100, kObjectOk, "89"},         {10, 1, kObjectBehindEnd, ""},
               {~0ull, 10, kObjectBehindEnd, ""}, {0, 0, kObjectNothingToRead, ""}};
  for (const auto& [offset, length, code, expected] : cases) {
    bytes.clear();
    EXPECT_EQ(object.ReadObjectRange(offset, length, &bytes), code) << offset;
    EXPECT_EQ(bytes, expected) << offset;
  }
  EXPECT_EQ(object.DeleteObject(), kObjectOk);
  EXPECT_EQ(object.DeleteObject(), kObjectDeleteFailed);
  // DeleteObject has set the position to 0, so this append doesn't ask for the size.
  EXPECT_EQ(object.AppendObject("anew"), kObjectOk);
  EXPECT_EQ(Load("saves%5Cbig.bin"), "anew");
}

TEST_F(NimObjectTest, AsksNoMoreThanItMust) {
  OrvaNimObject object = Object("a");
  object.AppendObject("0123");
  EXPECT_THAT(Requests(), ElementsAre("tickets", "HEAD", "POST"));
  object.AppendObject("4567");
  std::string bytes;
  object.ReadObjectRange(2, 4, &bytes);
  // The append knew position 4, and bytes 2 to 5 lie within the 8 known ones, so no HEAD request
  // is needed.
  EXPECT_THAT(Requests(), ElementsAre("POST", "GET"));
  Load("a");
  EXPECT_THAT(Requests(), ElementsAre("HEAD", "GET")) << "tickets serve all objects";
}

TEST_F(NimObjectTest, RenewsATicketThatHasExpired) {
  OrvaNimObject object = Object("a");
  object.AppendObject("one ");
  host_.Ask("/sandbox/expire");
  EXPECT_EQ(object.AppendObject("two"), kObjectOk);
  // The first three belong to `one `. The next POST meets the expired ticket, a new one is
  // fetched, and the POST is sent again.
  EXPECT_THAT(Requests(), ElementsAre("tickets", "HEAD", "POST", "POST", "tickets", "POST"));
  host_.Ask("/sandbox/expire");
  EXPECT_EQ(Load("a"), "one two");
  std::vector<std::unique_ptr<OrvaNimObject>> objects;
  EXPECT_EQ(Object("").ListObjects(&objects), kObjectOk);
  host_.Ask("/sandbox/expire");
  EXPECT_EQ(Object("").ListObjects(&objects), kObjectOk);
  // ListObjects adds to what is there, so the one object appears twice.
  EXPECT_EQ(objects.size(), 2u);
}

TEST_F(NimObjectTest, AppendsOnceThoughTheReplyIsLost) {
  OrvaNimObject object = Object("a");
  object.AppendObject("one ");
  host_.SetFaults(R"([{"do": "lose", "op": "POST", "times": 1}])");
  // The repeat is refused, but 4 + 4 bytes match the size of 8 that HEAD reports.
  EXPECT_EQ(object.AppendObject("two "), kObjectOk);
  host_.SetFaults(R"([{"do": "lose", "op": "POST", "times": 1}, {"do": "refuse", "op": "POST"}])");
  // These 5 bytes get stored too, but no attempt is answered, so the object keeps their hash and
  // stays at position 8.
  EXPECT_EQ(object.AppendObject("three"), kObjectAppendFailed) << "nobody can tell";
  host_.SetFaults("[]");
  // `3 and` would also end at 13; its hash is what tells it from `three`.
  EXPECT_EQ(object.AppendObject("3 and"), kObjectWrongPosition) << "not what was lost";
  EXPECT_EQ(object.AppendObject("three"), kObjectOk) << "as the caller tries again";
  EXPECT_EQ(Load("a"), "one two three");

  Store("a", " of another");
  // 13 + 11 is 24, the very size that the other writer has left. As this request was not repeated
  // and no append is unanswered, the bytes don't count as stored.
  EXPECT_EQ(object.AppendObject("12345678901"), kObjectWrongPosition) << "though as long";
  EXPECT_EQ(Load("a"), "one two three of another");

  for (const char* what : {"DELETE", "PUT"}) {
    host_.SetFaults(R"([{"do": "lose", "times": 1, "op": ")" + std::string(what) + "\"}]");
    // Were `b` still there after the first move, this would append to it, and `PUT` would end up
    // with 2 bytes.
    Store("b", "b");
    EXPECT_EQ(Object("b").CopyObject(what), kObjectOk);
  }
  EXPECT_THAT(Stored(), UnorderedElementsAre(Pair("a", 24), Pair("DELETE", 1), Pair("PUT", 1)));
}

TEST_F(NimObjectTest, MovesToAFreeNameOnly) {
  Store("a", "a");
  Store("b", "b");
  EXPECT_EQ(Object("a").CopyObject("b"), kObjectNameTaken);
  EXPECT_EQ(Object("none").CopyObject("c"), kObjectCopyFailed);
  EXPECT_EQ(Object("a").CopyObject("c"), kObjectOk);
  EXPECT_EQ(Load("c"), "a");
  EXPECT_THAT(Stored(), ElementsAre(Pair("b", 1), Pair("c", 1)));
}

TEST_F(NimObjectTest, ListsAFolderOfManyPages) {
  std::vector<std::unique_ptr<OrvaNimObject>> objects;
  EXPECT_EQ(Object("").ListObjects(&objects), kObjectOk);
  EXPECT_THAT(objects, IsEmpty());
  for (const char* name : {"a", "b%20b", "c%5C1", "c%5C2", "folder/e"}) Store(name, name);
  EXPECT_EQ(Object("").ListObjects(&objects), kObjectOk);
  std::vector<std::string> names;
  for (const auto& object : objects) {
    names.push_back(object->GetObjectPath() + (object->IsFolder() ? "/" : ""));
  }
  // `folder/e` is represented by its folder, and `%20` and `%5C` come back unchanged.
  EXPECT_THAT(names, ElementsAre("/a", "/b%20b", "/c%5C1", "/c%5C2", "/folder/"));
  uint64_t size = 0;
  EXPECT_EQ(objects[1]->GetObjectSize(&size), kObjectOk);
  EXPECT_EQ(size, 5u);
}

TEST_F(NimObjectTest, TellsErrorsOfTheStoreFromSuccess) {
  Store("a", "a");
  const struct {
    std::string reply;  // to an append
    int code;
  } cases[] = {
      {R"("status": 200, "text": "<?xml version='1.0'?><Error><Code>Busy</Code></Error>")", 2},
      {R"("status": 200, "text": "{\"code\": 5, \"message\": \"no\"}")", 2},
      {R"("status": 200, "text": "{\"errorcode\": -5}")", 2},
      {R"("status": 302, "text": "")", 2},
      {R"("status": 500, "text": "")", 2},
      {R"("status": 409, "text": "")", 10},
      {R"("status": 200, "text": "{\"code\": 0}")", 0},
      {R"("status": 200, "text": "<Done/>")", 0},
      {R"("status": 200, "text": "done")", 0},
  };
  // An error in the body counts even with status 200. The 409 gives 10, as a new object has no
  // unanswered append and the request was not repeated.
  for (const auto& [reply, code] : cases) {
    host_.SetFaults(R"([{"do": "status", "op": "POST", )" + reply + "}]");
    EXPECT_EQ(Object("a").AppendObject("b"), code) << reply;
  }
  // In turn: no data, no list, an entry without a name, the folder above, and a page that is not
  // the last but gives no context to go on from.
  for (const char* text : {"{}", R"({\"data\": {}})", R"({\"data\": {\"infos\": [{}]}})",
                           R"({\"data\": {\"infos\": [{\"name\": \"..\"}]}})",
                           R"({\"data\": {\"infos\": [], \"listover\": false}})"}) {
    host_.SetFaults(R"([{"do": "status", "op": "list", "status": 200, "text": ")" +
                    std::string(text) + "\"}]");
    std::vector<std::unique_ptr<OrvaNimObject>> objects;
    EXPECT_EQ(Object("").ListObjects(&objects), kObjectBadList) << text;
  }
  host_.SetFaults(
      R"([{"do": "status", "op": "GET", "status": 200, "text": "more than asked for"}])");
  std::string bytes;
  EXPECT_EQ(Object("a").ReadObjectRange(0, 5, &bytes), kObjectTooManyBytes);
}

TEST_F(NimObjectTest, NeedsAllTicketsThatItAskedFor) {
  const std::string ticket = R"({"retcode": 0, "sign": "s", "url": "http://127.0.0.1:1/",
                                 "req_params": {"sw_id": 1, "seg": 1}})";
  const std::pair<std::string, int> cases[] = {
      {R"({"retcode": 1})", kObjectTicketRefused},
      {R"({"retcode": 0, "sign_datas": [)" + ticket + "]}", kObjectTicketsMissing}};
  // A failed fetch must leave no tickets behind: the next case has to ask again, and the append at
  // the end succeeds with real ones.
  for (const auto& [answer, code] : cases) {
    host_.AnswerNext("BatchGetTicket", answer);
    EXPECT_EQ(Object("new").AppendObject("a"), code) << answer;
  }
  EXPECT_EQ(OrvaNimObject(NimOwner::Now(0), "a").AppendObject("a"), kObjectTicketRefused);
  EXPECT_EQ(Object("new").AppendObject("a"), kObjectOk);
}

TEST_F(NimObjectTest, BeginsNothingOnceItIsCanceled) {
  OrvaNimObject object = Object("a");
  EXPECT_EQ(object.AppendObject("a"), kObjectOk);
  EXPECT_EQ(object.Cancel(), OrvaNimObject::Busy::kNo);
  EXPECT_EQ(object.AppendObject("a"), kObjectCanceled);
  // Canceling binds this one OrvaNimObject and not the name in the store, so another can still
  // read. The single `a` shows that the second append was not sent.
  EXPECT_EQ(Load("a"), "a");
}

}  // namespace
}  // namespace pelmo
