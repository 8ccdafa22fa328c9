// This process, its files, and the other ones on the machine.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "platform/file.h"

namespace pelmo::platform {

uint32_t CurrentProcessId();
/// How this machine calls itself.
std::string ComputerName();
uint32_t CurrentUserId();
/// Runs in every copy that `fork` makes of this process, before anything else does.
void InForkedChild(void (*action)());
/// Leads the standard streams that the host has closed to /dev/null. Otherwise sockets of this
/// library get their numbers, and what the host prints is sent there.
void OpenStandardStreams();
/// Closes the descriptor in programs that this process starts.
void KeepFromPrograms(int descriptor);

/// First word of every name that other processes see: "orva", or the variable ORVA_SCOPE.
const std::string& Scope();

/// Full path of the running program, with "\" between names.
const std::string& ExecutablePath();
/// Full path of the file that holds this library, whatever the current folder was or is.
const std::string& LibraryPath();

/// The four numbers that the build stored in a program or a library. `kNoVersionBlock` when it
/// holds none.
std::optional<std::array<uint16_t, 4>> FileVersion(const PathText& path);

/// File names of all running programs that can be seen, in the order of their numbers.
std::vector<std::string> RunningPrograms();

/// Name of who signed a program, from the detached PKCS #7 signature beside it ("game.p7s" for
/// "game"). Nothing (last error) when there is none or when it does not fit the file, all of which
/// is read for that, and when `stop` came first.
std::optional<std::string> SignerName(const PathText& path, std::stop_token stop = {});

/// What the machine says about proxies for the web.
struct ProxyConfig {
  bool auto_detect = false;
  std::string script_url;
  std::string static_text;  // "http=HOST:PORT;https=HOST:PORT"
};
std::optional<ProxyConfig> ReadProxyConfig();

}  // namespace pelmo::platform
