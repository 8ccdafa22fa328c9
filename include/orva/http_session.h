// Plain web requests for a game.
//
//   IOrvaHttpSession* session = OrvaHttpSessionHelper::Instance().CreateHttpSession();
//   session->AsyncSendHttpSessionRequest("https://www.example.com/news", "news");
//   session->Release();
//
// An `IOrvaHttpResponse` takes the reply apart. Sessions and responses are used by one thread at a
// time.
#pragma once

#include <cstdint>

#include "orva/array.h"
#include "orva/base_string.h"
#include "orva/component.h"
#include "orva/event.h"
#include "orva/export.h"
#include "orva/result.h"

namespace pelmo {

enum OrvaHttpMethod : std::int32_t { kOrvaHttpGet = 0, kOrvaHttpPost = 1 };

struct OrvaHttpParameter {
  OrvaBaseString key;
  OrvaBaseString value;
};

/// What `SetPostBodyData` answers when there are parameters, and for a GET request.
inline constexpr auto kHttpSessionHasParameters = static_cast<OrvaResult>(1042001);
inline constexpr auto kHttpSessionIsGet = static_cast<OrvaResult>(1042002);

/// The result is success when a reply came, whatever its status.
struct OrvaHttpSessionResponse : OrvaEvent<kOrvaHttpSessionResponse> {
  OrvaBaseString response;  // as the server sent it: status line, header, empty line, body
};

/// A request that may be sent again and again. What is set counts for the next one; those that are
/// under way go on, also after `Release`.
class IOrvaHttpSession : public IOrvaComponent {
 public:
  /// A new session makes GET requests.
  virtual OrvaResult SetRequestMethod(std::int32_t method) = 0;
  /// Replaces the parameters. They go into the address of a GET request, and into the body of a
  /// POST request, there without any encoding.
  virtual OrvaResult SetHttpSessionParameter(const OrvaArray<OrvaHttpParameter>& parameters) = 0;
  /// For a POST request without parameters.
  virtual OrvaResult SetPostBodyData(const OrvaBaseString& data) = 0;
  /// 30 seconds unless set.
  virtual OrvaResult SetRequestTimeOut(std::int32_t seconds) = 0;
  /// Replaces the header lines, each of them "Name: value". `kFailure` for none at all.
  virtual OrvaResult SetRequestHeaders(const OrvaArray<OrvaBaseString>& headers) = 0;
  /// Answered by an `OrvaHttpSessionResponse`. Redirects are followed: only the last reply comes.
  virtual OrvaResult AsyncSendHttpSessionRequest(const OrvaBaseString& url,
                                                 const OrvaBaseString& user_data) = 0;
};

/// Names of header lines count without regard to case. What a reply does not have is empty.
class IOrvaHttpResponse : public IOrvaComponent {
 public:
  virtual std::int32_t GetResponseCode() = 0;
  /// In small letters.
  virtual OrvaResult GetResponseHeaderKeys(OrvaArray<OrvaBaseString>* keys) = 0;
  virtual OrvaBaseString GetResponseHeaderValue(const OrvaBaseString& key) = 0;
  virtual const OrvaBaseString& GetResponseBody() = 0;
  virtual std::int32_t GetContentLength() = 0;  // as the header says
  virtual OrvaBaseString GetContentType() = 0;
  virtual OrvaBaseString GetContentRange() = 0;
  virtual OrvaBaseString GetContentLanguage() = 0;
  virtual OrvaBaseString GetContentEncoding() = 0;
  virtual OrvaBaseString GetLastModified() = 0;
};

/// Makes sessions and responses. Each is the caller's: give it back with `Release`.
class IOrvaHttpSessionHelper {
 public:
  virtual IOrvaHttpSession* CreateHttpSession() = 0;
  /// Of the text that an `OrvaHttpSessionResponse` has brought.
  virtual IOrvaHttpResponse* CreateHttpResponse(const OrvaBaseString& response) = 0;
  virtual ~IOrvaHttpSessionHelper() = default;
};

class OrvaHttpSessionHelper : public IOrvaHttpSessionHelper {
 public:
  ORVA_API static OrvaHttpSessionHelper& Instance();
};

}  // namespace pelmo
