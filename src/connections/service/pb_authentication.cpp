#include "service/pb_authentication.h"

#include <zlib.h>

#include "base/log.h"
#include "codec/encoding.h"
#include "codec/tea.h"
#include "orva/share/proto/orva_common_message.pb.h"
#include "platform/random.h"
#include "service/service_invoke.h"

namespace pelmo {
namespace {

/// A number from 0 to 32,767 that nobody can predict.
int32_t DrawRandom() {
  uint16_t value = 0;
  platform::SecureRandom(std::as_writable_bytes(std::span(&value, 1)));
  return value & 0x7FFF;
}

std::string_view RegionOf(const OrvaServiceTicket& ticket) {
  std::string_view region(ticket.home_region.data(), ticket.home_region.size());
  return region.substr(0, region.find('\0'));
}

/// Sets an enumeration field, unless the number is none of its values.
template <typename Enum>
void SetEnum(uint32_t value, bool (*is_valid)(int), ::orva::Credential* credential,
             void (::orva::Credential::*set)(Enum)) {
  if (is_valid(static_cast<int>(value))) (credential->*set)(static_cast<Enum>(value));
}

void FillFromGameTicket(const OrvaServiceGameTicket& ticket, ::orva::Credential* credential) {
  credential->set_gameid(ticket.game_id);
  credential->set_userid(ticket.user_id);
  credential->set_userid_type(::orva::EnumUserIdTypeOrvaId);
  std::string_view bytes = TicketBytes(ticket);
  if (bytes.empty()) return;
  credential->set_keyid(ticket.key_id);
  credential->set_encrypted_game_ticket(bytes.data(), bytes.size());
}

void FillFromPlatformTicket(const OrvaServiceTicket& ticket, ::orva::Credential* credential) {
  credential->set_gameid(0);
  credential->set_userid(ticket.user_id);
  credential->set_userid_type(::orva::EnumUserIdTypeHvbId);
  std::string_view bytes = TicketBytes(ticket);
  credential->set_encrypted_hvb_ticket(bytes.data(), bytes.size());
  SetEnum(ticket.agent_client_type, ::orva::EnumAgentClientType_IsValid, credential,
          &::orva::Credential::set_agent_client_type);
  SetEnum(ticket.client_type, ::orva::EnumClientType_IsValid, credential,
          &::orva::Credential::set_client_type);
  SetEnum(ticket.login_account_type, ::orva::EnumLoginAccountType_IsValid, credential,
          &::orva::Credential::set_login_account_type);
  std::string_view region = RegionOf(ticket);
  if (!region.empty()) credential->set_personal_home_region(region.data(), region.size());
}

}  // namespace

uint32_t ContentLengthCrc(size_t length) {
  std::string digits = std::to_string(length);
  return static_cast<uint32_t>(
      crc32(0, reinterpret_cast<const Bytef*>(digits.data()), static_cast<uInt>(digits.size())));
}

PbAuthentication::PbAuthentication(bool encipher, const OrvaServiceGameTicket* game_ticket)
    : encipher_(encipher) {
  if (game_ticket != nullptr) {
    game_ticket_ = *game_ticket;
  } else {
    game_ticket_ = *ServiceInvoke::GetGameTicket();
    platform_ticket_ = *ServiceInvoke::GetOrvaTicket();
  }
  bool has_game_ticket = game_ticket_.user_id != 0;
  if (has_game_ticket) {
    body_key_ = game_ticket_.body_key;
  } else if (platform_ticket_.user_id != 0) {
    body_key_ = platform_ticket_.body_key;
  } else {
    return;
  }
  ORVA_LOG(kTrace, "[InitTicket]{}, client_random: {}, server_random:{}",
           has_game_ticket ? "appstore_ticket" : "hvb_ticket", 0, 0);
}

std::string PbAuthentication::GetCredential(size_t body_length) {
  if (!body_key_) {
    return ORVA_FAIL(std::string(), "[PbAuthentication]GetCredential, orva id and hvb id is Empty");
  }
  ::orva::Credential credential;
  if (game_ticket_.user_id != 0) {
    FillFromGameTicket(game_ticket_, &credential);
  } else {
    FillFromPlatformTicket(platform_ticket_, &credential);
  }
  if (!encipher_) {
    validator_ = {DrawRandom(), credential.userid(), credential.gameid()};
    credential.set_random(validator_.random);
    credential.set_encrypted_validator(EncryptValidator(body_length));
  }
  return Common::Base64Encode(credential.SerializeAsString());
}

std::string PbAuthentication::EncryptValidator(size_t body_length) const {
  ::orva::TicketValidator validator;
  validator.set_random(validator_.random);
  validator.set_userid(validator_.user_id);
  validator.set_gameid(validator_.game_id);
  validator.set_content_len_crc(ContentLengthCrc(body_length));
  return TeaEncrypt(validator.SerializeAsString(), *body_key_);
}

std::optional<std::string> PbAuthentication::EncryptBody(std::string_view plain) const {
  if (!body_key_) return std::nullopt;
  return TeaEncrypt(plain, *body_key_);
}

std::optional<std::string> PbAuthentication::DecryptBody(std::string_view enciphered) const {
  if (!body_key_) return std::nullopt;
  std::optional<std::string> plain = TeaDecrypt(enciphered, *body_key_);
  if (plain && plain->empty()) return std::nullopt;
  return plain;
}

bool PbAuthentication::CheckResponseCredential(std::string_view header, size_t reply_length) const {
  constexpr size_t kLongestHeader = 64 * 1024;
  if (header.size() > kLongestHeader) return false;
  ::orva::Credential credential;
  ::orva::TicketValidator validator;
  if (!credential.ParseFromString(Common::Base64DecodeLoose(header))) return false;
  std::optional<std::string> plain = DecryptBody(credential.encrypted_validator());
  return plain && validator.ParseFromString(*plain) && validator.userid() == validator_.user_id &&
         validator.gameid() == validator_.game_id && validator.random() == credential.random() &&
         validator.content_len_crc() == ContentLengthCrc(reply_length);
}

}  // namespace pelmo
