#include "transfer.h"

#include <openssl/ssl.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

#include "codec/url.h"
#include "contract/download.h"
#include "http/http_text.h"
#include "platform/authorities.h"
#include "platform/error.h"
#include "platform/process.h"
#include "platform/text.h"

namespace download {
namespace {

namespace platform = pelmo::platform;

constexpr long kFirstRedirect = 300;  // an HTTP status; from here on the body is not the file

/// The certificate authorities that the library trusts. Its settings name them, in "orva.cfg" in
/// the folder above this engine's.
X509_STORE* TrustedAuthorities() {
  static X509_STORE* const store = [] {
    const std::string& engine = platform::LibraryPath();
    const std::string settings = engine.substr(0, engine.rfind('\\')) + "\\..\\orva.cfg";
    return platform::LoadAuthorities(platform::ReadIniPath(settings, "service", "ca_file"));
  }();
  return store;
}

CURLcode TrustAuthorities(CURL*, void* context, void*) {
  SSL_CTX_set1_cert_store(static_cast<SSL_CTX*>(context), TrustedAuthorities());
  return CURLE_OK;
}

int OnSocket(void*, curl_socket_t socket, curlsocktype) {
  platform::KeepFromPrograms(socket);
  return CURL_SOCKOPT_OK;
}

/// Whether the connection broke off, so that another request may succeed.
bool IsInterruption(CURLcode code) {
  return code == CURLE_PARTIAL_FILE || code == CURLE_RECV_ERROR || code == CURLE_OPERATION_TIMEDOUT;
}

/// "bytes 100-199/200" begins at 100.
std::optional<uint64_t> FirstByte(std::string_view content_range) {
  const size_t digits = content_range.find_first_of("0123456789");
  if (digits == content_range.npos) return std::nullopt;
  uint64_t first = 0;
  std::from_chars(content_range.data() + digits, content_range.data() + content_range.size(),
                  first);
  return first;
}

/// "bytes 100-199/200" is of a file of 200; 0 when the server does not tell.
uint64_t WholeSize(std::string_view content_range) {
  uint64_t size = 0;
  const size_t slash = content_range.find('/');
  if (slash == content_range.npos) return size;
  std::from_chars(content_range.data() + slash + 1, content_range.data() + content_range.size(),
                  size);
  return size;
}

}  // namespace

Transfer::Transfer(uint32_t task, const std::string& url, const std::string& path,
                   Allowance* common)
    : task_(task), easy_(curl_easy_init()), common_allowance_(common), file_(path, url) {
  if (easy_) SetOptions(pelmo::Common::CompleteUrl(url));
}

void Transfer::SetOptions(const std::string& url) {
  constexpr long kBufferSize = 256 * 1024, kConnectSeconds = 15, kSilentSeconds = 30;
  CURL* const easy = easy_.get();
  curl_easy_setopt(easy, CURLOPT_PRIVATE, this);
  curl_easy_setopt(easy, CURLOPT_URL, url.c_str());
  curl_easy_setopt(easy, CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
  pelmo::AllowOnlyHttp(easy);
  curl_easy_setopt(easy, CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(easy, CURLOPT_MAXREDIRS, 20L);
  curl_easy_setopt(easy, CURLOPT_COOKIEFILE, "");  // no file, but cookies go along with a redirect
  curl_easy_setopt(easy, CURLOPT_FAILONERROR, 1L);
  curl_easy_setopt(easy, CURLOPT_NOPROXY, "");  // else libcurl asks the environment
  curl_easy_setopt(easy, CURLOPT_SSL_CTX_FUNCTION, TrustAuthorities);
  for (const CURLoption store :
       {CURLOPT_CAINFO, CURLOPT_CAPATH, CURLOPT_PROXY_CAINFO, CURLOPT_PROXY_CAPATH}) {
    curl_easy_setopt(easy, store, nullptr);
  }
  curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(easy, CURLOPT_LOW_SPEED_TIME, kSilentSeconds);
  curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, kBufferSize);
  curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);  // waits for no name server
  curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, OnSocket);
  curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, OnBody);
  curl_easy_setopt(easy, CURLOPT_WRITEDATA, this);
  curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, OnHeader);
  curl_easy_setopt(easy, CURLOPT_HEADERDATA, this);
}

void Transfer::Prepare(const Proxy& proxy) {
  next_request_.reset();
  has_whole_header_ = is_paused_ = false;
  file_error_ = 0;
  begin_ = 0;
  tag_.clear();
  headers_.reset();
  if (const std::optional<PartialFile::Rest> rest = file_.FindRest()) {
    // The last byte is asked for again: else there would be nothing to send for a complete file,
    // and the server would answer with an error.
    begin_ = rest->size - 1;
    tag_ = rest->tag;
    const std::string range = "Range: bytes=" + std::to_string(begin_) + "-";
    headers_.reset(curl_slist_append(nullptr, range.c_str()));
    curl_slist_append(headers_.get(), ("If-Range: " + tag_).c_str());
  }
  size_ = measured_size_ = begin_;
  curl_easy_setopt(easy(), CURLOPT_HTTPHEADER, headers_.get());
  curl_easy_setopt(easy(), CURLOPT_PROXY, proxy.address.c_str());  // "" keeps the environment's out
  curl_easy_setopt(easy(), CURLOPT_PROXYUSERPWD,
                   proxy.login.empty() ? nullptr : proxy.login.c_str());
}

// libcurl breaks the transfer off when a callback answers another number than the size of its data.

size_t Transfer::OnBody(char* data, size_t, size_t size, void* user) {
  auto& transfer = *static_cast<Transfer*>(user);
  transfer.is_paused_ = !transfer.MayGoOn();
  if (transfer.is_paused_) return CURL_WRITEFUNC_PAUSE;
  return transfer.Save({data, size}) ? size : 0;
}

size_t Transfer::OnHeader(char* data, size_t, size_t size, void* user) {
  const std::string_view line(data, size);
  auto& transfer = *static_cast<Transfer*>(user);
  const bool is_first = line.starts_with("HTTP/");
  if (is_first) transfer.has_whole_header_ = false;
  if (line == "\r\n" || line == "\n") transfer.has_whole_header_ = true;
  for (const auto& [name, value] : {std::pair("ETag", &transfer.server_tag_),
                                    std::pair("Content-Range", &transfer.content_range_)}) {
    const auto found = pelmo::FindHeader(std::array{line}, name);
    if (found || is_first) *value = platform::Trim(found.value_or(""));
  }
  return size;
}

bool Transfer::Save(std::string_view bytes) {
  {
    std::lock_guard lock(lock_);
    if (!HasFile() || !Check(file_.Write(bytes))) return false;
    size_ = file_.size();
  }
  allowance_.Use(bytes.size());
  common_allowance_->Use(bytes.size());
  return Check(file_.SyncNewBytes(size_ - bytes.size(), size_));
}

/// Opens the file for the first bytes. False also after an error, which libcurl forgets when it
/// occurs at the end of a pause.
bool Transfer::HasFile() {
  return !is_abandoned_ && file_error_ == 0 && (file_.is_open() || OpenFile());
}

/// Opens the file when the reply's header has come, which tells whether the server continues the
/// part or sends the file from its beginning.
bool Transfer::OpenFile() {
  constexpr long kPartOfFile = 206;
  constexpr uint64_t kWorthGoingOn = 1 << 20;
  if (status() == kPartOfFile) {
    if (begin_ == 0 || IsRestRefused()) return false;
    const uint64_t end = std::max({begin_, total(), WholeSize(content_range_)});
    return Check(file_.GoOn(begin_, end - begin_));
  }
  if (status() >= kFirstRedirect) return false;

  begin_ = size_ = total_ = 0;
  std::string tag = server_tag_;
  const bool is_strong = tag.starts_with('"');  // W/"..." may stand for other bytes as well
  if (!is_strong || (total() != 0 && total() < kWorthGoingOn)) tag.clear();
  return Check(file_.Begin(tag, total()));
}

bool Transfer::Check(bool file_operation) {
  if (!file_operation) file_error_ = Vandu::kFileErrors + platform::LastError();
  return file_operation;
}

/// Whether the server can't continue the part that this machine has.
bool Transfer::IsRestRefused() const {
  constexpr long kPartOfFile = 206, kNoSuchPart = 416;
  if (status() != kPartOfFile) return status() == kNoSuchPart;
  return FirstByte(content_range_) != begin_ ||
         (!server_tag_.empty() && server_tag_ != tag_);  // some servers ignore If-Range
}

bool Transfer::FinishFile() {
  {
    std::lock_guard lock(lock_);
    if (!HasFile()) return false;  // an empty one is opened only here
  }
  if (!Check(file_.Sync())) return false;
  {
    std::lock_guard lock(lock_);
    if (is_abandoned_ || !Check(file_.TakePlace())) return false;
  }
  return Check(file_.SyncPlace());
}

Transfer::Outcome Transfer::GoOnAfter(std::chrono::milliseconds pause) {
  next_request_ = Clock::now() + pause;
  return {.goes_on = true};
}

Transfer::Outcome Transfer::EndRequest(CURLcode code) {
  constexpr std::chrono::milliseconds kNoPause{0}, kPause{1'000};
  if (code == CURLE_OK && !has_whole_header_) code = CURLE_WEIRD_SERVER_REPLY;
  // A server may send less than the rest that it was asked for.
  if (code == CURLE_OK && size_ < WholeSize(content_range_)) code = CURLE_PARTIAL_FILE;
  const bool is_whole = code == CURLE_OK && FinishFile();
  std::lock_guard lock(lock_);
  if (is_abandoned_) return {.error = CURLE_ABORTED_BY_CALLBACK};
  // A download that has filled the disk must make some room, or the player's saves can't be
  // written. The file isn't open when the rest of a part was refused before it began: that part
  // stays whole.
  if (file_.is_open() && file_error_ == Vandu::kFileErrors + platform::kDiskFull) {
    file_.MakeRoom();
  }
  file_.Close();
  if (is_whole) return {};
  // Another process that downloads the same file may have completed it meanwhile.
  const bool is_rest_gone = file_error_ == Vandu::kFileErrors + platform::kFileNotFound;
  if (begin_ != 0 && (is_rest_gone || IsRestRefused())) {
    file_.ForgetRest();
    return GoOnAfter(kNoPause);
  }
  if (file_error_ != 0) return {.error = file_error_};
  if (IsInterruption(code) && size_ > std::max(furthest_, begin_ + 1)) {
    furthest_ = size_;
    failures_ = 0;
    return GoOnAfter(kNoPause);
  }
  constexpr long kFirstServerError = 500;
  constexpr int kMostAttempts = 3;
  const bool has_status =
      (code == CURLE_OK || code == CURLE_WRITE_ERROR || code == CURLE_HTTP_RETURNED_ERROR) &&
      status() >= kFirstRedirect;
  const bool is_refused = has_status && status() < kFirstServerError;  // and will be again
  if (!is_refused && ++failures_ < kMostAttempts) return GoOnAfter(kPause);
  if (has_status) return {.error = static_cast<uint32_t>(status())};
  if (code == CURLE_OK) code = CURLE_WEIRD_SERVER_REPLY;
  return {.error = static_cast<uint32_t>(code)};
}

void Transfer::Abandon() {
  std::lock_guard lock(lock_);
  is_abandoned_ = true;
  file_.Close();
}

void Transfer::EndPause() {
  if (!is_paused_ || !MayGoOn()) return;
  is_paused_ = false;  // may be set again at once, by bytes that libcurl has kept
  curl_easy_pause(easy(), CURLPAUSE_CONT);
}

void Transfer::MeasureSpeed(double seconds) {
  const uint64_t received = size_ - std::min(measured_size_, size_);
  const double speed = static_cast<double>(received) / seconds;
  speed_ = speed_ == 0 ? speed : (speed_ + speed) / 2;  // smooths the jumps
  measured_size_ = size_;
}

uint64_t Transfer::total() {
  curl_off_t length = -1;
  curl_easy_getinfo(easy(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
  if (length >= 0 && status() < kFirstRedirect) total_ = begin_ + static_cast<uint64_t>(length);
  return total_;
}

long Transfer::status() const {
  long status = 0;
  curl_easy_getinfo(easy(), CURLINFO_RESPONSE_CODE, &status);
  return status;
}

}  // namespace download
