// A ticket for calls to the platform's servers, and replies that such calls accept.
#pragma once

#include <fmt/format.h>

#include <string>

#include "base/common.h"
#include "codec/encoding.h"
#include "codec/tea.h"
#include "orva/share/proto/orva_common_message.pb.h"
#include "platform/random.h"
#include "service/pb_authentication.h"
#include "service/tickets.h"

inline const pelmo::BodyKey kServiceKey = pelmo::platform::NewGuid();

inline pelmo::OrvaServiceGameTicket ServiceTicket() {
  pelmo::OrvaServiceGameTicket ticket;
  ticket.game_id = 2000123;
  ticket.user_id = ticket.credential_user_id = 700001;
  ticket.body_key = kServiceKey;
  ticket.ticket_length = 96;
  return ticket;
}

/// A complete reply, with the credential that belongs to its body. Most calls expect a body that is
/// enciphered with the ticket's key.
inline std::string ServiceReply(const std::string& body) {
  ::orva::TicketValidator validator;
  validator.set_random(5);
  validator.set_userid(ServiceTicket().user_id);
  validator.set_gameid(ServiceTicket().game_id);
  validator.set_content_len_crc(pelmo::ContentLengthCrc(body.size()));
  ::orva::Credential credential;
  credential.set_userid(ServiceTicket().user_id);
  credential.set_random(5);
  credential.set_encrypted_validator(pelmo::TeaEncrypt(validator.SerializeAsString(), kServiceKey));
  return fmt::format(
      "HTTP/1.1 200 OK\r\nContent-Length: {}\r\nX-Orva-Error: {}\r\nX-Orva-Credential: "
      "{}\r\n\r\n{}",
      body.size(), pelmo::Common::Base64Encode(R"({"error_code": 0})"),
      pelmo::Common::Base64Encode(credential.SerializeAsString()), body);
}
