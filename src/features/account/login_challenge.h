// The steps of a sign-in without a password. The login site gives out an address that is bound to a
// secret of this process. The platform's client opens that address as its signed-in player, and
// gets a code, which the login site redeems only together with the secret.
#pragma once

#include <string>

namespace pelmo {

struct QuickLoginStepData {
  std::string cookie;          // the last one that the login site has set
  std::string login_location;  // for the client
  std::string code_verifier;   // the secret
  std::string code;            // the client gets it from the login site
  std::string state;
};

/// 65 characters that nobody can guess.
std::string MakeCodeVerifier(const std::string& signer);
/// A digest of the secret that may be shown to others: 44 characters that are safe in an address.
std::string CodeChallenge(const std::string& verifier);

// The three steps. Each answers false when it fails, and then the log says why.

/// Asks the login site for the address, and waits for it.
bool SyncRequestChallenge(QuickLoginStepData* data);
/// Reads the code from the address to which the login site has redirected the client.
bool ReadLoginLocation(const std::string& url, QuickLoginStepData* data);
/// Redeems the code at the login site, and waits for the answer.
bool SyncCallLoginCallbackAPI(QuickLoginStepData* data);

}  // namespace pelmo
