#include "orva/http_session.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

#include "core/sdk_global.h"
#include "http/connection_pool.h"
#include "http/http_testing.h"
#include "orva/callback_mgr.h"
#include "tasks/task_testing.h"

namespace pelmo {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;

struct Release {
  void operator()(IOrvaComponent* component) const { component->Release(); }
};
template <typename Component>
using Owner = std::unique_ptr<Component, Release>;

OrvaArray<OrvaHttpParameter> Parameters(
    std::initializer_list<std::pair<const char*, const char*>> pairs) {
  OrvaArray<OrvaHttpParameter> array;
  for (const auto& [key, value] : pairs) array.PushBack({key, value});
  return array;
}

Owner<IOrvaHttpResponse> Parse(const std::string& reply) {
  return Owner<IOrvaHttpResponse>(OrvaHttpSessionHelper::Instance().CreateHttpResponse(reply));
}

class HttpSessionTest : public testing::Test, public IOrvaEvent {
 protected:
  HttpSessionTest() { CallbackMgr::Instance().AddCallback(kOrvaHttpSessionResponse, this); }
  ~HttpSessionTest() override {
    CallbackMgr::Instance().RemoveCallback(kOrvaHttpSessionResponse, this);
    Async_task_mgr::Instance().StopAll();
  }

  void OnOrvaEvent(uint32_t, EventBase* event) override {
    EXPECT_EQ(event->user_data, "tag");
    result_ = event->result;
    replies_.emplace_back(static_cast<OrvaHttpSessionResponse*>(event)->response);
  }

  void Send(const std::string& url) {
    EXPECT_EQ(session_->AsyncSendHttpSessionRequest(url, "tag"), kSuccess);
  }
  bool HasReplies(size_t count) {
    return PumpUntil([&] {
      CallbackMgr::Instance().PeekEvents();
      return replies_.size() == count;
    });
  }
  std::string Get(const std::string& url) {
    Send(url);
    EXPECT_TRUE(HasReplies(replies_.size() + 1));
    return replies_.back();
  }

  const HttpTestServer server_;
  Owner<IOrvaHttpSession> session_{OrvaHttpSessionHelper::Instance().CreateHttpSession()};
  OrvaResult result_ = kSuccess;
  std::vector<std::string> replies_;
};

TEST_F(HttpSessionTest, PutsParametersWhereTheyBelong) {
  EXPECT_EQ(session_->SetHttpSessionParameter(Parameters({{"b", "1"}, {"a&", "x y"}, {"b", "2"}})),
            kSuccess);
  const std::pair<const char*, const char*> cases[] = {{"/p", "GET /p?a%26=x%20y&b=2 HTTP"},
                                                       {"/p?", "GET /p?a%26=x%20y&b=2 HTTP"},
                                                       {"/p?c=3", "GET /p?c=3&a%26=x%20y&b=2 HTTP"},
                                                       {"/p#top?", "GET /p?a%26=x%20y&b=2 HTTP"}};
  for (const auto& [path, line] : cases) EXPECT_THAT(Get(server_.Url(path)), HasSubstr(line));

  EXPECT_EQ(session_->SetRequestMethod(kOrvaHttpPost), kSuccess);
  EXPECT_EQ(session_->SetRequestMethod(2), kFailure);
  EXPECT_THAT(Get(server_.Url("/p")),
              testing::AllOf(HasSubstr("POST /p HTTP"), EndsWith("\r\n\r\na&=x y&b=2")));
}

TEST_F(HttpSessionTest, TakesABodyOnlyWithoutParameters) {
  EXPECT_EQ(session_->SetPostBodyData("body"), kHttpSessionIsGet);
  session_->SetRequestMethod(kOrvaHttpPost);
  session_->SetHttpSessionParameter(Parameters({{"a", "1"}}));
  EXPECT_EQ(session_->SetPostBodyData("body"), kHttpSessionHasParameters);
  session_->SetHttpSessionParameter({});
  EXPECT_EQ(session_->SetPostBodyData(std::string("bo\0dy", 5)), kSuccess);

  OrvaArray<OrvaBaseString> headers;
  EXPECT_EQ(session_->SetRequestHeaders(headers), kFailure);
  headers.PushBack("X-One: 1");
  EXPECT_EQ(session_->SetRequestHeaders(headers), kSuccess);
  EXPECT_THAT(Get(server_.Url("/p")), testing::AllOf(HasSubstr("\r\nX-One: 1\r\n"),
                                                     EndsWith(std::string("\r\n\r\nbo\0dy", 9))));
}

TEST_F(HttpSessionTest, MaySendAgainAndGoAtOnce) {
  for (const char* path : {"/1", "/2", "/3"}) {
    session_->SetHttpSessionParameter(Parameters({{"path", path}}));
    Send(server_.Url(path));
  }
  session_.reset();
  ASSERT_TRUE(HasReplies(3));
  EXPECT_THAT(replies_,
              UnorderedElementsAre(HasSubstr("GET /1?path=/1 "), HasSubstr("GET /2?path=/2 "),
                                   HasSubstr("GET /3?path=/3 ")));
}

TEST_F(HttpSessionTest, PostsOnceEvenWhenTheServerClosesWithoutAnAnswer) {
  const std::string before = Get(server_.Url("/"));
  session_->SetRequestMethod(kOrvaHttpPost);
  EXPECT_EQ(Get(server_.Url("/say")), "");
  EXPECT_EQ(result_, kFailure);
  session_->SetRequestMethod(kOrvaHttpGet);
  const auto connection = [](const std::string& reply) {
    return std::string(Parse(reply)->GetResponseHeaderValue("X-Connection"));
  };
  EXPECT_EQ(connection(before), "1");
  EXPECT_EQ(connection(Get(server_.Url("/"))), "1") << "which the post has left alone";
  CloseKeptConnections();
  EXPECT_EQ(connection(Get(server_.Url("/"))), "3") << "the post took one";
}

TEST_F(HttpSessionTest, TellsFailuresFromReplies) {
  const std::string missing = "HTTP/1.1 404 Not Found\r\nX: y\r\n\r\ntext";
  EXPECT_EQ(Get(server_.Saying("HTTP/1.1 302 Found\r\nLocation: /say?" +
                               Common::UrlEncode(missing) + "\r\n\r\n")),
            missing);
  EXPECT_EQ(result_, kSuccess);

  session_->SetRequestTimeOut(1);
  EXPECT_EQ(Get(server_.Url("/hang")), "");
  EXPECT_EQ(result_, kFailure);

  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOffline);
  EXPECT_EQ(session_->AsyncSendHttpSessionRequest(server_.Url("/"), ""), kErrorPlatformOffline);
  OrvaSDKGlobal::Instance().SetPlatformSystemState(kPlatformOnline);
  Async_task_mgr::Instance().StopAll();
  EXPECT_EQ(session_->AsyncSendHttpSessionRequest(server_.Url("/"), ""), kFailure);
}

TEST(HttpResponse, TakesAReplyApart) {
  const auto response = Parse(
      "HTTP/1.1 404 Not Found\r\nContent-Type:  text/html \r\nno header\r\nX-Two: 1\r\n"
      "x-two: 2\r\nContent-Length: 12\r\n\r\nbody\r\n\r\nmore");
  EXPECT_EQ(response->GetResponseCode(), 404);
  EXPECT_EQ(response->GetContentType(), "text/html");
  EXPECT_EQ(response->GetContentLength(), 12);
  EXPECT_EQ(response->GetResponseHeaderValue("X-TWO"), "2");
  EXPECT_EQ(response->GetContentRange(), "");
  EXPECT_EQ(response->GetResponseBody(), "body\r\n\r\nmore");
  OrvaArray<OrvaBaseString> keys;
  EXPECT_EQ(response->GetResponseHeaderKeys(&keys), kSuccess);
  EXPECT_THAT(std::vector<std::string>(keys.begin(), keys.end()),
              ElementsAre("content-length", "content-type", "x-two"));
  EXPECT_EQ(response->GetResponseHeaderKeys(nullptr), kFailure);
}

TEST(HttpResponse, ReadsWhatItCanOfABadReply) {
  const struct {
    const char* reply;
    int32_t code, length;
    const char* body;
  } cases[] = {
      {"", 0, 0, ""},
      {"HTTP/1.1 200 OK", 0, 0, ""},
      {"HTTP/1.1\r\n\r\nbody", 0, 0, "body"},
      {"HTTP/1.1 200\r\n\r\n", 200, 0, ""},
      {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n", 200, 0, ""},
      {"HTTP/1.1 -5 OK\r\nContent-Length: -7\r\n\r\n", -5, -7, ""},
      {"HTTP/1.1 x OK\r\nContent-Length: 99999999999999999999999\r\n\r\n", 0, INT32_MAX, ""},
      {"HTTP/1.1 200 OK\r\nContent-Length: 4294967296\r\n\r\n", 200, INT32_MAX, ""},
  };
  for (const auto& [reply, code, length, body] : cases) {
    const auto response = Parse(reply);
    EXPECT_EQ(response->GetResponseCode(), code) << reply;
    EXPECT_EQ(response->GetContentLength(), length) << reply;
    EXPECT_EQ(response->GetResponseBody(), body) << reply;
  }
}

}  // namespace
}  // namespace pelmo
