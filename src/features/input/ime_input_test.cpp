#include "input/ime_input.h"

#include <gmock/gmock.h>

#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"
#include "input/text_input.h"
#include "orva/callback_mgr.h"
#include "platform/process_testing.h"
#include "sdk/modules/orva_protocol/orva_game_message.pb.h"

namespace pelmo {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

/// The input method is played by the tests.
class ImeInputTest : public testing::Test, public IOrvaEvent {
 protected:
  ImeInputTest() {
    CallbackMgr::Instance().AddCallback(kOrvaIMEHelperTextInputCompositionState, this);
  }
  ~ImeInputTest() {
    CallbackMgr::Instance().RemoveCallback(kOrvaIMEHelperTextInputCompositionState, this);
  }

  void OnOrvaEvent(uint32_t, EventBase* event) override {
    const auto& change = static_cast<const OrvaIMEHelperTextInputCompositionState&>(*event);
    events_.push_back(std::to_string(change.composition_state) + change.composition_info.text());
  }

  void BeOlder() { input_.is_older_ = true; }

  /// One frame's news, and what the game hears.
  std::vector<std::string> Frame(const std::vector<std::string>& news) {
    for (const std::string& event : news) {
      Json::Value value;
      EXPECT_TRUE(ParseJsonString(event, &value)) << event;
      InputMethod::Instance().Hear(value);
    }
    events_.clear();
    input_.Report(InputMethod::Instance().Update());
    CallbackMgr::Instance().PeekEvents();
    return events_;
  }

  size_t PageLength(size_t count, size_t page_size, size_t cursor, std::string* first) {
    Json::Value event;
    event["event"] = "candidates";
    event["page_size"] = Json::UInt64{page_size};
    event["cursor"] = Json::UInt64{cursor};
    for (size_t i = 0; i < count; ++i) event["texts"].append(std::to_string(i));
    InputMethod::Instance().Hear(event);
    const Json::Value page = input_.GetCandidateListJason()["candidate_list"];
    *first = page.empty() ? "" : page[0]["candidate"].asString();
    return page.size();
  }

  OrvaImeInput& input_ = OrvaImeInput::Instance();
  std::vector<std::string> events_;
};

constexpr const char* kComposition = R"({"event": "composition", "text": "ni"})";
constexpr const char* kCandidates =
    R"({"event": "candidates", "texts": ["你", "尼", "泥"], "page_size": 2, "cursor": 0})";
constexpr const char* kNoComposition = R"({"event": "composition", "text": ""})";
constexpr const char* kNoCandidates = R"({"event": "candidates"})";

TEST_F(ImeInputTest, TellsOfACompositionFromItsBeginningToItsEnd) {
  const char* const both =
      R"(2{"candidate_list":[{"candidate_text":"你"},{"candidate_text":"尼"}],"composition_text":"ni"})";
  EXPECT_THAT(Frame({kCandidates, kComposition}), ElementsAre("1", both));
  EXPECT_THAT(Frame({}), IsEmpty());
  EXPECT_THAT(Frame({kNoComposition, kNoCandidates}), ElementsAre("3"));
  EXPECT_THAT(Frame({kComposition}),
              ElementsAre(R"(2{"candidate_list":null,"composition_text":"ni"})"));
}

TEST_F(ImeInputTest, EndsTheCompositionWithItsText) {
  Frame({kCandidates, kComposition});
  EXPECT_THAT(Frame({R"({"event": "result", "text": "你"})"}), ElementsAre("3"));
  EXPECT_THAT(Frame({kNoComposition, kNoCandidates}), IsEmpty()) << "a frame later";
}

TEST_F(ImeInputTest, TellsOlderSystemsWhenTheCompositionItselfBegins) {
  BeOlder();
  EXPECT_THAT(Frame({kComposition}), ElementsAre("1"));
  EXPECT_EQ(Frame({kCandidates}).size(), 1u);
  EXPECT_THAT(Frame({R"({"event": "composition", "text": "nih"})"}),
              ElementsAre(HasSubstr(R"("composition_text":"nih")")));
  EXPECT_THAT(Frame({kNoComposition, kNoCandidates}), ElementsAre("3"));
}

TEST_F(ImeInputTest, ShowsThePageOfTheCursor) {
  Frame({kComposition});
  const struct {
    size_t count, page_size, cursor, length;
    std::string first;
  } cases[] = {{25, 9, 19, 7, "18"}, {25, 9, 8, 9, "0"}, {30, 30, 5, 20, "0"},
               {9, 9, 9, 0, ""},     {9, 0, 0, 0, ""},   {0, 9, 0, 0, ""}};
  for (const auto& c : cases) {
    std::string first;
    EXPECT_EQ(PageLength(c.count, c.page_size, c.cursor, &first), c.length) << c.count;
    EXPECT_EQ(first, c.first);
  }
}

TEST_F(ImeInputTest, KeepsWhatThePlayerWritesOutOfTheLog) {
  const platform::TestFolder folder;
  ASSERT_TRUE(logger::Instance().Init({.name = "test", .folder = folder.path(), .encrypt = false}));
  logger::Instance().SetFileLevel(kTrace);
  OrvaIMEHelperImpl& helper = OrvaIMEHelperImpl::Instance();
  helper.ShowTextInputWindow({.content = "你好"});
  ::orva::orva_game_protocol::OrvaGameMessage shown;
  shown.set_cmd(::orva::orva_game_protocol::ORVA_TG_CROSS_SHOW_SOFT_KEYBOARD_RESULT);
  shown.mutable_show_soft_keyboard_response()->set_result(0);
  helper.OnPlatformPackage(shown);
  Frame({kComposition, kCandidates});
  helper.SyncGameInputLanguageSelectResultToPlatForm(1, "你好");
  helper.OnPlatformGone();
  logger::Instance().Stop();

  const std::string log = Common::ReadFileToString(logger::Instance().LogFilePath());
  for (const char* text : {"content= ***", "candidate_list_json:***", "select_result:***"}) {
    EXPECT_THAT(log, HasSubstr(text));
  }
  EXPECT_THAT(log, Not(HasSubstr("你")));
}

TEST_F(ImeInputTest, PassesOverWhatItCannotRead) {
  EXPECT_THAT(Frame({"[]", "7", "{}", R"({"event": 1})", R"({"event": "composition", "text": 5})",
                     R"({"event": "candidates", "texts": {"a": 1}, "cursor": -1})",
                     R"({"event": "engines", "engines": [1, {"name": []}]})"}),
              IsEmpty());
}

}  // namespace pelmo
