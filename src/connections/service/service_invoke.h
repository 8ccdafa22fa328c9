// Sends calls to the platform's servers, and holds the settings that they have in common.
// Components don't use this directly, but server_call.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "service/cs_protocol.h"
#include "service/invoke_result.h"
#include "service/tickets.h"

namespace google::protobuf {
class Message;
}

namespace pelmo::ServiceInvoke {

struct CallOptions {
  uint32_t timeout = 15;                               // seconds for each transfer
  const OrvaServiceGameTicket* game_ticket = nullptr;  // else the current tickets
  uint32_t retries = 2;
  bool send_once = false;             // ends the call as soon as the request may have arrived
  uint64_t largest_reply = 16 << 20;  // bytes
};

/// Sends a message and receives one. `result` is overwritten; it may be null.
void Invoke(const std::string& method, const google::protobuf::Message& request,
            google::protobuf::Message* response, InvokeResult* result, CallOptions options = {});
/// Bytes for bytes: of messages, or JSON texts for the web queries below "/web/data_filter".
void InvokeBuffer(const std::string& method, std::string request, std::string* response,
                  InvokeResult* result, CallOptions options = {});

/// Sends a quality report about a call. Every call needs one; the two functions below send it.
void ReportCallQos(const InvokeResult& result);
InvokeResult InvokeWithQos(const std::string& method, const google::protobuf::Message& request,
                           google::protobuf::Message* response, CallOptions options = {});
InvokeResult InvokeBufferWithQos(const std::string& method, std::string request,
                                 std::string* response, CallOptions options = {});

// Settings of all calls

/// The first call sets the endpoint for good.
void ServiceInit(const std::string& host, uint16_t port, const std::string& scheme);
void ServiceUninit();
std::string GetServiceHost();
uint16_t GetServicePort();
std::string GetServiceScheme();

void SetServiceParam(uint64_t game_id, uint64_t orva_id, uint64_t zone_id, uint64_t node_id);
void SetTunnelPolicy(std::string_view json);

/// The pointers are never null; without a ticket the record's user is 0. A record that a caller
/// holds doesn't change when a new ticket is set.
void SetOrvaTicket(const OrvaServiceTicket& ticket);
std::shared_ptr<const OrvaServiceTicket> GetOrvaTicket();
void SetGameTicket(const OrvaServiceGameTicket& ticket);
std::shared_ptr<const OrvaServiceGameTicket> GetGameTicket();

/// The connection to the platform's client, over which a call makes its last attempt.
void SetCsProtocolMessage(std::shared_ptr<ICsProtocolMessage> handler);
std::shared_ptr<ICsProtocolMessage> GetCsProtocolMessage();

/// While the platform is offline, no call is tried.
bool IsOfflineMode();

/// The error number in the JSON that a reply's "X-Orva-Error" header holds.
bool ParseServerErrorCode(const std::string& json, uint32_t* code);

}  // namespace pelmo::ServiceInvoke
