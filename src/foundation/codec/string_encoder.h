// Hides short texts from the casual reader: "log.info", announcements between game and platform,
// strings of quality reports. The key is known to everybody who has the library.
#pragma once

#include <string>
#include <string_view>

namespace pelmo {

/// In place. Both are false for an empty text, `DecryptString` also for one that `EncryptString`
/// did not make; the text is then as it was.
bool EncryptString(std::string* text);
bool DecryptString(std::string* text);

/// The first 16 characters of the text are the key. Call it before anything is enciphered.
void SetStringEncoderKey(std::string_view key_text);

}  // namespace pelmo
