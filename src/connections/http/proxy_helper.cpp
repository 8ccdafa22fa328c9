/*
 * Answers which proxies to try for an address, using one background thread and a map of answers. A
 * caller queues its address and waits; the thread takes addresses in order, asks the system
 * without holding the lock, stores the result and wakes the waiters. The queue and the map are
 * shared under one mutex, and one condition variable signals both new questions and new answers. A
 * stop, of the library or of the object, ends both kinds of wait.
 */
#include "http/proxy_helper.h"

#include <algorithm>
#include <chrono>
#include <string_view>

#include "base/catch_all.h"
#include "base/log.h"
#include "base/redact.h"
#include "http/http_text.h"
#include "platform/clock.h"
#include "tasks/task.h"

namespace pelmo {
namespace {

/// "http=A;https=B" says which proxy serves which scheme.
std::string ProxyOfScheme(std::string_view text, std::string_view url) {
  // "http=" cannot match inside "https=", where an "s" follows the "http".
  const std::string_view key = LowerCase(url).starts_with("https://") ? "https=" : "http=";
  const size_t found = text.find(key);
  // A text that names no scheme, such as "a:1", therefore gives no proxy.
  if (found == text.npos) return {};
  text.remove_prefix(found + key.size());
  // For an https address, "http=a:1;https=b:2" is cut at 9 + 6 to "b:2"; without a further ";" the
  // rest is taken whole.
  return std::string(text.substr(0, text.find(';')));
}

}  // namespace

OrvaProxyHelper& OrvaProxyHelper::Instance() {
  // Never deleted, so its thread is not joined while the program exits.
  static OrvaProxyHelper& helper = *new OrvaProxyHelper;
  return helper;
}

OrvaProxyHelper::OrvaProxyHelper(ProxySystem system)
    : system_(std::move(system)), library_stop_(LibraryStop(), [this] { stop_.request_stop(); }) {
  // Started last, when the members that the loop uses exist.
  resolver_.Start([this] { ProxyResolveLoop(); });
}

OrvaProxyHelper::~OrvaProxyHelper() {
  stop_.request_stop();
  // The loop uses the members, so they must outlive it. A lookup already running is waited for.
  resolver_.Join();
}

bool OrvaProxyHelper::GetProxyForUrl(const std::string& url, std::vector<std::string>* proxies) {
  constexpr std::chrono::milliseconds kLongestWait{10'000};
  ORVA_LOG(kTrace, "[OrvaProxyHelper][GetProxyForUrl] url:{}, waittime:{}", Redact(url),
           kLongestWait.count());
  if (url.empty()) return false;

  std::unique_lock lock(lock_);
  auto is_answered = [&] { return answers_.contains(url); };
  if (!is_answered()) {
    pending_.push_back(url);
    // Wakes all, since callers wait on the same variable and a single wake-up could reach one of
    // them instead of the thread.
    changed_.notify_all();
    const WaitsForOthers mark;
    const bool answered = changed_.wait_for(lock, stop_.get_token(), kLongestWait, is_answered);
    ORVA_LOG(kTrace, "[OrvaProxyHelper][GetProxyForUrl] ret:{}", answered);
    // The question stays queued after a timeout, so a later call may find its answer ready.
    if (!answered) return false;
  }
  *proxies = answers_[url];
  return true;
}

void OrvaProxyHelper::ProxyResolveLoop() {
  ORVA_LOG(kTrace, "[OrvaProxyHelper][_ProxyResolveLoop] Call");
  std::unique_lock lock(lock_);
  // The wait may return true although a stop was requested, when questions are left; the second
  // check leaves them unanswered.
  while (changed_.wait(lock, stop_.get_token(), [this] { return !pending_.empty(); }) &&
         !stop_.stop_requested()) {
    const std::string url = std::move(pending_.front());
    pending_.pop_front();
    // Several callers may have queued the same address before its first answer came.
    if (answers_.contains(url)) continue;

    // Lets callers queue addresses and read known answers during a slow lookup.
    lock.unlock();
    std::vector<std::string> proxies;
    CatchAll("[OrvaProxyHelper]", [&] { proxies = GetProxyForUrlImpl(url); });
    lock.lock();
    answers_[url] = std::move(proxies);
    changed_.notify_all();
  }
}

std::vector<std::string> OrvaProxyHelper::GetProxyForUrlImpl(const std::string& url) const {
  const uint64_t start = platform::TickCount();
  const std::string text = FindProxies(url);
  std::vector<std::string> proxies;
  for (size_t at = 0; at < text.size();) {
    const size_t end = std::min(text.find(';', at), text.size());
    // Skips empty parts: "c:3;;d:4" gives "c:3" and "d:4".
    if (end > at) proxies.push_back(text.substr(at, end - at));
    at = end + 1;
  }
  if (!proxies.empty()) proxies.push_back("DIRECT");
  ORVA_LOG(kTrace, "GetProxyForUrlImpl Elapse: {} ms, system proxy string is:{}",
           platform::TickCount() - start, text);
  return proxies;
}

/// Automatic discovery takes precedence over the proxies that the user has entered.
std::string OrvaProxyHelper::FindProxies(const std::string& url) const {
  const std::optional<platform::ProxyConfig> config = system_.read_config();
  // Without a readable configuration, discovery is tried too, with an empty script address.
  const bool discovers = !config || config->auto_detect || !config->script_url.empty();
  if (discovers && system_.discover) {
    const ProxyDiscovery found = system_.discover(url, config ? config->script_url : "");
    // Success with no proxies is final as well; only an error leads on to the entered proxies.
    if (found.error == 0) return found.proxies;
    ORVA_LOG(kTrace, "[OrvaProxyHelper]no proxy was discovered, lstErr:{}", found.error);
  }
  return config ? ProxyOfScheme(config->static_text, url) : "";
}

}  // namespace pelmo
