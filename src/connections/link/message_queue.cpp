/*
 * The adding thread writes each message behind its length into a buffer of its own, and a short
 * locked step hands that buffer over or copies it onto the last piece. The taking thread moves the
 * added pieces to a list of its own and reads them there without the lock. Pieces read to their
 * end become spares for new ones.
 */
#include "link/message_queue.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace pelmo {
namespace {

constexpr size_t kWorthMoving = 16'384;  // smaller messages are copied
constexpr size_t kMostSpare = 32;

}  // namespace

std::span<std::byte> MessageQueue::buffer() const {
  return std::span(buffer_->bytes).subspan(sizeof(Size));
}

// `size` may be at most `kLargestMessage`, which with the length fills the memory exactly.
bool MessageQueue::Add(size_t size) {
  const Size head = static_cast<Size>(size);
  std::memcpy(buffer_->bytes, &head, sizeof head);
  const size_t whole = sizeof head + size;

  std::unique_lock lock(mutex_);
  const bool was_empty = added_.empty();
  if (size >= kWorthMoving) {
    added_.push_back({std::move(buffer_), whole});
    buffer_ = NewMemory();
  } else {
    // A moved buffer also takes small messages behind its own: after one of 20,000 bytes it ends
    // at 20,004, and one of 100 brings it to 20,108.
    if (was_empty || added_.back().end + whole > sizeof buffer_->bytes) {
      added_.push_back({NewMemory()});
    }
    Piece& last = added_.back();
    std::memcpy(last.memory->bytes + last.end, buffer_->bytes, whole);
    last.end += whole;
  }
  lock.unlock();
  // The taking thread sleeps only while nothing is added, so later messages needn't wake it.
  if (was_empty) changed_.notify_one();
  return was_empty;
}

bool MessageQueue::IsIdle() const {
  std::lock_guard lock(mutex_);
  return added_.empty() && pieces_taken_ == 0;
}

void MessageQueue::Close() {
  {
    std::lock_guard lock(mutex_);
    closed_ = true;
  }
  changed_.notify_all();
}

void MessageQueue::Take() {
  std::lock_guard lock(mutex_);
  TakeAll();
}

bool MessageQueue::WaitAndTake(std::stop_token stop) {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, stop, [this] { return !added_.empty() || closed_; });
  // After `Close`, what was added before is still taken; `stop` leaves it.
  if (stop.stop_requested() || added_.empty()) return false;
  TakeAll();
  return true;
}

void MessageQueue::TakeAll() {
  // Counted under the lock, so that `IsIdle` needn't look at `taken_`, which belongs to the taking
  // thread.
  pieces_taken_ += added_.size();
  std::move(added_.begin(), added_.end(), std::back_inserter(taken_));
  added_.clear();
}

ByteView MessageQueue::Next() {
  // A piece is given back one call after its last message, because the view returned then still
  // pointed into it.
  if (!taken_.empty() && taken_.front().taken == taken_.front().end) {
    std::unique_ptr<Memory> memory = std::move(taken_.front().memory);
    taken_.pop_front();
    std::lock_guard lock(mutex_);
    --pieces_taken_;
    if (spare_.size() < kMostSpare) spare_.push_back(std::move(memory));
  }
  if (taken_.empty()) return {};
  Piece& piece = taken_.front();
  ByteReader in(ByteView(piece.memory->bytes + piece.taken, piece.end - piece.taken));
  const ByteView message = in.Bytes(in.U32());
  piece.taken += sizeof(Size) + message.size();
  return message;
}

// Called with the lock held, as `spare_` is used by both threads.
std::unique_ptr<MessageQueue::Memory> MessageQueue::NewMemory() {
  if (spare_.empty()) return std::make_unique_for_overwrite<Memory>();
  std::unique_ptr<Memory> memory = std::move(spare_.back());
  spare_.pop_back();
  return memory;
}

}  // namespace pelmo
