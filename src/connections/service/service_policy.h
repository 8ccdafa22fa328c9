// The service policy: further addresses at which servers can be reached, beside the one that their
// name resolves to. The address that worked last is remembered in a file beside the program.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelmo {

class ServicePolicy {
 public:
  static ServicePolicy& Instance();

  /// `file` keeps the addresses that worked last. Nothing is kept when its folder doesn't exist.
  explicit ServicePolicy(std::string file) : file_(std::move(file)) {}

  /// Adds the addresses of a policy in JSON, and remembers the carrier that it names for this
  /// client.
  void SetPolicy(std::string_view json);

  bool HasDomainIp(const std::string& domain);
  std::string GetDomainIp(const std::string& domain) const;
  /// Appends the domain's addresses for this client, in the order to try them in.
  bool GetDomainIpList(const std::string& domain, std::vector<std::string>* addresses);
  void MarkDomainIpAvailable(const std::string& domain, const std::string& address);
  void MarkDomainIpUnavailable(const std::string& domain, const std::string& address);

  std::string GetLocation() const;
  std::string GetClientIsp() const;

 private:
  struct IspEntry {
    int32_t isp = 0;
    std::set<std::string> addresses;
    bool operator==(const IspEntry&) const = default;
  };

  static IspEntry ParseIsp(const std::string& isp, const std::string& addresses);
  void LoadRemembered();
  void SaveRemembered() const;

  const std::string file_;
  mutable std::recursive_mutex lock_;
  bool client_known_ = false;
  int32_t client_isp_code_ = 0;
  std::string client_ip_;
  std::string client_isp_;
  std::string location_;
  std::set<int32_t> seen_isps_;
  std::map<std::string, std::vector<IspEntry>> domains_;
  bool remembered_loaded_ = false;
  std::map<std::string, std::string> remembered_;
};

}  // namespace pelmo
