// A sign-in without a password: the login site gives an address that is bound to a secret of ours,
// the platform's client follows it as its player, and what it brings back is worth something only
// with the secret.
#pragma once

#include <string>

namespace pelmo {

struct QuickLoginStepData {
  std::string cookie;          // what the login site set last
  std::string login_location;  // for the client
  std::string code_verifier;   // the secret
  std::string code;            // from the client
  std::string state;
};

/// 65 characters that nobody can guess.
std::string MakeCodeVerifier(const std::string& signer);
/// What may be told of it: 44 characters that are safe in an address.
std::string CodeChallenge(const std::string& verifier);

// The three legs. False when they fail, and then the log says why.

/// Blocks: asks the login site for the address.
bool SyncRequestChallenge(QuickLoginStepData* data);
/// Reads where the client has been led.
bool ReadLoginLocation(const std::string& url, QuickLoginStepData* data);
/// Blocks: redeems the code.
bool SyncCallLoginCallbackAPI(QuickLoginStepData* data);

}  // namespace pelmo
