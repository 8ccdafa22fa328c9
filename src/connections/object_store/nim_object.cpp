/*
 * Reads, appends, deletes, moves and lists objects in the store and answers with result codes. An
 * operation marks itself as under way with a `Running`, then goes through RequestWithTicket, which
 * gets a ticket, signs the request and sends it with NimObjRequest. `known_size_` and
 * `next_append_position_` carry over from one operation to the next and save requests for the
 * size. A reply can be lost after the store has done its work, so changes look at `was_repeated`
 * before they take a refusal for a failure.
 */
#include "object_store/nim_object.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "base/common.h"
#include "base/log.h"
#include "codec/json.h"

namespace pelmo {
namespace {

constexpr int kNotFound = 404, kConflict = 409;  // of HTTP

// The search goes on from the same place after an erase, so longer runs shrink too: `a///b`
// becomes `a//b`, then `a/b`.
void JoinSlashes(std::string* path, size_t from = 0) {
  for (size_t at = from; (at = path->find("//", at)) != path->npos;) path->erase(at, 1);
}

std::string NormalName(std::string_view name) {
  std::string normal(name);
  std::ranges::replace(normal, '\\', '/');
  if (!normal.starts_with('/')) normal.insert(0, 1, '/');
  return normal;
}

std::string PathOf(const std::string& normal_name) { return "/StreamFile" + normal_name; }

size_t HashOf(std::string_view bytes) { return std::hash<std::string_view>()(bytes); }

/// The address of a ticket for listings with the folder's path added.
std::string JoinUrl(std::string url, const std::string& path) {
  const size_t scheme = url.find("://");
  url += path;
  // Starts behind `://`, whose two slashes must stay.
  JoinSlashes(&url, scheme != url.npos ? scheme + 3 : 0);
  return url;
}

/// Whether a name in a list can be that of an entry. Lists don't name the folder itself or the one
/// above it: to list these, too, would never end.
bool IsEntry(std::string_view name) {
  while (name.ends_with('/')) name.remove_suffix(1);
  return !name.empty() && name != "." && name != "..";
}

}  // namespace

/// Counts an operation while it is under way.
class OrvaNimObject::Running {
 public:
  explicit Running(std::atomic<int>* count) : count_(*count) { ++count_; }
  ~Running() { --count_; }
  Running(const Running&) = delete;
  Running& operator=(const Running&) = delete;

 private:
  std::atomic<int>& count_;
};

OrvaNimObject::OrvaNimObject(NimOwner owner, std::string_view name, bool is_folder)
    : owner_(std::move(owner)),
      name_(NormalName(name)),
      path_(PathOf(name_)),
      is_folder_(is_folder) {}

OrvaNimObject::Busy OrvaNimObject::Cancel() {
  // The flag must be set before the counters are read. Operations count themselves first and look
  // at the flag later, in RequestWithTicket, so one that starts at this moment either sees the
  // flag or is seen here.
  is_canceled_ = true;
  if (changes_ > 0) return Busy::kChanging;
  return reads_ > 0 ? Busy::kReading : Busy::kNo;
}

// `kObjectOk` means that there is a reply to judge, not that the store has agreed: callers must
// still look at `reply->failed`. When the first reply says that the ticket has expired, a second
// round follows with a renewed one; its reply is handed back whatever it says.
int OrvaNimObject::RequestWithTicket(const std::string& path, NimTicketKind kind,
                                     NimObjRequestContext request, NimObjReply* reply) const {
  std::string url;
  bool was_repeated = false;
  for (const bool renew : {false, true}) {
    if (is_canceled_) return kObjectCanceled;
    NimTicket ticket;
    if (const int code = GetTicket(owner_, path, kind, renew, &ticket); code != kObjectOk) {
      return code;
    }
    if (is_canceled_) return kObjectCanceled;
    // The second round keeps the first address and takes just the sign from the new ticket.
    if (!renew) url = kind == NimTicketKind::kList ? JoinUrl(ticket.url, path) : ticket.url;
    request.headers["Authorization"] = ticket.sign;
    *reply = NimObjRequest(url, request);
    // `reply` has just been overwritten, but a repeat in the first round must not be forgotten:
    // the change may have been made then.
    was_repeated = reply->was_repeated = reply->was_repeated || was_repeated;
    if (!reply->HasTicketExpired()) break;
  }
  return kObjectOk;
}

// ---- Reading -----------------------------------------------------------------------------------

int OrvaNimObject::HeadObject(const std::string& path, uint64_t* size) const {
  NimObjReply reply;
  const int code = RequestWithTicket(path, NimTicketKind::kHead, {.method = "HEAD"}, &reply);
  if (code != kObjectOk) return code;
  if (reply.status == kNotFound) return kObjectMissing;
  if (reply.failed) return kObjectSizeFailed;
  const auto length = reply.NumberIn("Content-Length");
  if (!length) return kObjectNoSize;
  *size = *length;
  return kObjectOk;
}

int OrvaNimObject::GetObjectSize(uint64_t* size) {
  const Running running(&reads_);
  const int code = HeadObject(path_, size);
  if (code == kObjectMissing) *size = 0;
  if (code == kObjectOk || code == kObjectMissing) next_append_position_ = known_size_ = *size;
  return code;
}

int OrvaNimObject::ReadObjectRange(uint64_t offset, uint64_t size, std::string* bytes) {
  constexpr uint64_t kLongestError = 64 << 10;
  const Running running(&reads_);
  if (size == 0) return kObjectNothingToRead;

  // The store is asked for the size first only when the range may reach beyond the object's end.
  uint64_t object_size = known_size_;
  // Written without `offset + size`, which could overflow. With 10 known bytes, offset 8 and size
  // 2 are inside, since 8 <= 10 - 2. Size 3 is not, so the store is asked, as the object may have
  // grown.
  const bool is_inside = size <= object_size && offset <= object_size - size;
  if (!is_inside) {
    const int code = HeadObject(path_, &object_size);
    if (code != kObjectOk) return code;
    known_size_ = object_size;
  }
  if (offset >= object_size) return kObjectBehindEnd;

  const uint64_t length = std::min(size, object_size - offset);
  NimObjRequestContext request{.method = "GET", .wants_content = true};
  // Both ends of an HTTP range are included: offset 8 and length 2 give `bytes=8-9`.
  request.headers["Range"] =
      "bytes=" + std::to_string(offset) + '-' + std::to_string(offset + length - 1);
  request.largest_reply = std::max(length + 1, kLongestError);
  NimObjReply reply;
  const int code = RequestWithTicket(path_, NimTicketKind::kGet, std::move(request), &reply);
  if (code != kObjectOk) return code;
  if (reply.failed && is_inside) {  // the object may have been replaced by a shorter one
    // With 0 known bytes no range counts as inside, so the next pass asks for the size first and
    // can answer `kObjectBehindEnd`.
    known_size_ = 0;
    return ReadObjectRange(offset, size, bytes);
  }
  if (reply.failed) return kObjectReadFailed;
  if (reply.body.size() > length) return kObjectTooManyBytes;
  *bytes = std::move(reply.body);
  return kObjectOk;
}

// ---- Changes -----------------------------------------------------------------------------------

/// Whether a refused append has been stored already. When the reply to an append was lost and the
/// same bytes are sent again, by a repeated request or by the caller, the store refuses them; the
/// object then ends where it should.
bool OrvaNimObject::HasArrived(std::string_view bytes, const NimObjReply& reply) const {
  uint64_t size = 0;
  // The size alone proves nothing, as another writer may have added just as many bytes. So the
  // request must have been repeated, or the bytes must be those whose append got no answer;
  // otherwise no HEAD request is sent.
  return (reply.was_repeated || unanswered_append_ == HashOf(bytes)) &&
         HeadObject(path_, &size) == kObjectOk && size == *next_append_position_ + bytes.size();
}

// Sends the position along with the bytes, and the store answers 409 if the object ends elsewhere.
// `next_append_position_` is not atomic, so appends must not overlap.
int OrvaNimObject::AppendObject(std::string_view bytes) {
  const Running running(&changes_);
  if (!next_append_position_) {
    uint64_t size = 0;
    const int code = HeadObject(path_, &size);
    if (code != kObjectOk && code != kObjectMissing) return code;
    next_append_position_ = size;
  }
  const uint64_t position = *next_append_position_, end = position + bytes.size();
  NimObjRequestContext request{.method = "POST", .body = bytes};
  request.query = {{"append", ""}, {"position", std::to_string(position)}};
  NimObjReply reply;
  const int code = RequestWithTicket(path_, NimTicketKind::kPost, std::move(request), &reply);
  if (code != kObjectOk) return code;
  if (reply.failed) {
    // Without an answer the bytes may be stored or not. The position stays as it is, so that the
    // caller can send the same bytes again and HasArrived can recognize them.
    if (reply.status == 0) unanswered_append_ = HashOf(bytes);
    if (reply.status != kConflict) return kObjectAppendFailed;
    if (!HasArrived(bytes, reply)) return kObjectWrongPosition;
  }
  unanswered_append_.reset();
  // If the reply names no next position, the end is computed: position 4 and 4 bytes give 8. A
  // conflict that HasArrived has explained comes through here as well.
  const uint64_t next = reply.NumberIn("x-nim-next-append-position").value_or(0);
  next_append_position_ = known_size_ = next != 0 ? next : end;
  return kObjectOk;
}

int OrvaNimObject::DeleteObject() {
  const Running running(&changes_);
  NimObjReply reply;
  const int code = RequestWithTicket(path_, NimTicketKind::kDelete, {.method = "DELETE"}, &reply);
  if (code != kObjectOk) return code;
  // After a repeat, 404 means that an earlier attempt has deleted the object. Without one, there
  // was nothing to delete, and that is a failure.
  const bool is_gone = reply.was_repeated && reply.status == kNotFound;
  if (reply.failed && !is_gone) return kObjectDeleteFailed;
  next_append_position_ = known_size_ = 0;
  return kObjectOk;
}

// In effect a move: once the copy exists, the source is deleted and the answer is that of
// DeleteObject. If that fails, both names may exist.
int OrvaNimObject::CopyObject(std::string_view new_name) {
  const Running running(&changes_);
  const std::string target = PathOf(NormalName(new_name));
  uint64_t size = 0;
  // Since the target is known to be missing before the copy, an object found there after a
  // repeated request is taken for the copy.
  if (const int code = HeadObject(target, &size); code != kObjectMissing) {
    return code == kObjectOk ? int{kObjectNameTaken} : code;
  }
  NimTicket source;
  if (const int code = GetTicket(owner_, path_, NimTicketKind::kPut, false, &source);
      code != kObjectOk) {
    return code;
  }
  Common::ReplaceAll(&source.url, "http://", "");
  NimObjReply reply;
  const int code =
      RequestWithTicket(target, NimTicketKind::kPut,
                        {.method = "PUT", .headers = {{"X-nim-copy-source", source.url}}}, &reply);
  if (code != kObjectOk) return code;
  const bool is_copied = reply.was_repeated && HeadObject(target, &size) == kObjectOk;
  return reply.failed && !is_copied ? int{kObjectCopyFailed} : DeleteObject();
}

// ---- Listing -----------------------------------------------------------------------------------

int OrvaNimObject::ListObjects(std::vector<std::unique_ptr<OrvaNimObject>>* objects) {
  const Running running(&reads_);
  const std::string folder = path_.ends_with('/') ? path_ : path_ + '/';
  std::string context;
  for (bool is_last = false; !is_last;) {
    NimObjRequestContext request{.method = "GET", .query = {{"op", "list"}, {"num", "1000"}}};
    if (!context.empty()) request.query["context"] = context;
    NimObjReply reply;
    const int code = RequestWithTicket(folder, NimTicketKind::kList, std::move(request), &reply);
    if (code != kObjectOk) return code;
    if (reply.failed) return kObjectListFailed;
    const std::string last_context = context;
    if (const int error = ReadList(reply.json, &context, &is_last, objects); error != kObjectOk) {
      return error;
    }
    // Without a new context the next request would fetch the same page again. This also catches a
    // first page that is not the last but gives no context.
    if (!is_last && context == last_context) return kObjectBadList;  // never ends
  }
  return kObjectOk;
}

int OrvaNimObject::ReadList(const Json::Value& reply, std::string* context, bool* is_last,
                            std::vector<std::unique_ptr<OrvaNimObject>>* objects) const {
  const Json::Value* data = FindJsonMember(reply, "data");
  const Json::Value* infos = data != nullptr ? FindJsonMember(*data, "infos") : nullptr;
  *is_last = true;
  if (infos == nullptr || !infos->isArray() || !GetJsonString(*data, "context", true, context) ||
      !GetJsonBool(*data, "listover", true, is_last)) {
    return kObjectBadList;
  }
  for (const Json::Value& info : *infos) {
    std::string name;
    if (!ReadJsonString(info, "name", &name) || !IsEntry(name)) {
      return kObjectBadList;
    }
    std::string full_name = name_ + '/' + name;
    JoinSlashes(&full_name);
    const bool is_folder = FindJsonMember(info, "filesize") == nullptr;
    objects->push_back(std::make_unique<OrvaNimObject>(owner_, full_name, is_folder));
  }
  return kObjectOk;
}

}  // namespace pelmo
