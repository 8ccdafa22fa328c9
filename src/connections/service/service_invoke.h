// How calls travel to the platform's servers and back, and what they have in common. Components
// make theirs with server_call.h.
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
  uint64_t largest_reply = 16 << 20;  // bytes
};

/// A message for a message. `result` is written anew; it may be null.
void Invoke(const std::string& method, const google::protobuf::Message& request,
            google::protobuf::Message* response, InvokeResult* result, CallOptions options = {});
/// Bytes for bytes: of messages, or JSON texts for the web queries below "/web/data_filter".
void InvokeBuffer(const std::string& method, std::string request, std::string* response,
                  InvokeResult* result, CallOptions options = {});

/// One record for the quality reports. Every call wants one; the next two see to it.
void ReportCallQos(const InvokeResult& result);
InvokeResult InvokeWithQos(const std::string& method, const google::protobuf::Message& request,
                           google::protobuf::Message* response, CallOptions options = {});
InvokeResult InvokeBufferWithQos(const std::string& method, std::string request,
                                 std::string* response, CallOptions options = {});

// What all calls share.

/// The first call sets the endpoint for good.
void ServiceInit(const std::string& host, uint16_t port, const std::string& scheme);
void ServiceUninit();
std::string GetServiceHost();
uint16_t GetServicePort();
std::string GetServiceScheme();

void SetServiceParam(uint64_t game_id, uint64_t orva_id, uint64_t zone_id, uint64_t node_id);
void SetTunnelPolicy(std::string_view json);

/// Never null; without a ticket the record's user is 0. A reader keeps what it got.
void SetOrvaTicket(const OrvaServiceTicket& ticket);
std::shared_ptr<const OrvaServiceTicket> GetOrvaTicket();
void SetGameTicket(const OrvaServiceGameTicket& ticket);
std::shared_ptr<const OrvaServiceGameTicket> GetGameTicket();

/// The way through the platform client, for the last attempt of a call.
void SetCsProtocolMessage(std::shared_ptr<ICsProtocolMessage> handler);
std::shared_ptr<ICsProtocolMessage> GetCsProtocolMessage();

/// While the platform is offline, no call is tried.
bool IsOfflineMode();

/// The error number in the JSON that a reply's "X-Orva-Error" header holds.
bool ParseServerErrorCode(const std::string& json, uint32_t* code);

}  // namespace pelmo::ServiceInvoke
