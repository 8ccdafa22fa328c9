// Plain web requests for a game.
//
//   IOrvaHttpSession* session = OrvaHttpSessionHelper::Instance().CreateHttpSession();
//   session->AsyncSendHttpSessionRequest("https://www.example.com/news", "news");
//   session->Release();
//
// An `IOrvaHttpResponse` splits the reply into its parts. One thread at a time may use a session or
// a response.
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

/// Answers of `SetPostBodyData`: when the request has parameters, and when it is a GET request.
inline constexpr auto kHttpSessionHasParameters = static_cast<OrvaResult>(1042001);
inline constexpr auto kHttpSessionIsGet = static_cast<OrvaResult>(1042002);

/// The result is success when a reply came, whatever its status.
struct OrvaHttpSessionResponse : OrvaEvent<kOrvaHttpSessionResponse> {
  OrvaBaseString response;  // as the server sent it: status line, header, empty line, body
};

/// A request that can be sent several times. Settings count from the next
/// `AsyncSendHttpSessionRequest` on. Requests that have been sent go on, also after `Release`.
class IOrvaHttpSession : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  /// A new session makes GET requests.
  virtual OrvaResult SetRequestMethod(std::int32_t method) = 0;
  /// Replaces the parameters. They are added to the address of a GET request. For a POST request
  /// they become the body, without any encoding.
  virtual OrvaResult SetHttpSessionParameter(const OrvaArray<OrvaHttpParameter>& parameters) = 0;
  /// For a POST request without parameters.
  virtual OrvaResult SetPostBodyData(const OrvaBaseString& data) = 0;
  /// Without this call the limit is 30 seconds.
  virtual OrvaResult SetRequestTimeOut(std::int32_t seconds) = 0;
  /// Replaces the header lines, each of them "Name: value". `kFailure` when the array is empty.
  virtual OrvaResult SetRequestHeaders(const OrvaArray<OrvaBaseString>& headers) = 0;
  /// Sends the request. Answered by an `OrvaHttpSessionResponse`. Redirects are followed, and only
  /// the last reply is reported. `kErrorPlatformOffline` while the platform is offline.
  virtual OrvaResult AsyncSendHttpSessionRequest(const OrvaBaseString& url,
                                                 const OrvaBaseString& user_data) = 0;
};

/// Header names are found in any case. Parts that a reply doesn't have are empty.
class IOrvaHttpResponse : public IOrvaComponent {
 public:
  // Games call these operations by position: a new one comes last.

  virtual std::int32_t GetResponseCode() = 0;
  /// The names of all header lines, in small letters.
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

/// Makes sessions and responses, which belong to the caller: free them with `Release`.
class IOrvaHttpSessionHelper {
 public:
  // Games call these operations by position: a new one comes last.

  virtual IOrvaHttpSession* CreateHttpSession() = 0;
  /// Makes a response from the text in an `OrvaHttpSessionResponse`.
  virtual IOrvaHttpResponse* CreateHttpResponse(const OrvaBaseString& response) = 0;
  virtual ~IOrvaHttpSessionHelper() = default;
};

class OrvaHttpSessionHelper : public IOrvaHttpSessionHelper {
 public:
  ORVA_API static OrvaHttpSessionHelper& Instance();
};

}  // namespace pelmo
