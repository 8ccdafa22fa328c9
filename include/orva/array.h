// The array that the library and a game hand to each other. Its layout never changes, and its
// storage comes from the C heap: so either side may grow, copy or free it, whichever compiler and
// standard library that side was built with.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <new>
#include <type_traits>
#include <utility>

namespace pelmo {

/// Operations that need storage return false when there is none; then nothing has changed.
template <class T>
class OrvaArray {
 public:
  OrvaArray() = default;
  OrvaArray(const OrvaArray& other) { Assign(other.buffer_, other.count_); }
  OrvaArray(OrvaArray&& other) noexcept { Swap(other); }
  virtual ~OrvaArray() { FreeBuffer(); }

  OrvaArray& operator=(const OrvaArray& other) {
    if (this != &other) Assign(other.buffer_, other.count_);
    return *this;
  }
  OrvaArray& operator=(OrvaArray&& other) noexcept {
    Swap(other);
    return *this;
  }

  std::uint32_t count() const { return count_; }
  std::uint32_t capacity() const { return capacity_; }
  bool empty() const { return count_ == 0; }

  /// The address of an element. The index is not checked.
  T* At(std::uint32_t index) { return buffer_ + index; }
  const T* At(std::uint32_t index) const { return buffer_ + index; }
  T& operator[](std::uint32_t index) { return buffer_[index]; }
  const T& operator[](std::uint32_t index) const { return buffer_[index]; }

  T* data() { return buffer_; }
  const T* data() const { return buffer_; }
  T* begin() { return buffer_; }
  T* end() { return buffer_ + count_; }
  const T* begin() const { return buffer_; }
  const T* end() const { return buffer_ + count_; }

  /// Makes room for `count` elements. When that takes a new buffer, the elements move there if
  /// `keep` is set; otherwise the array is empty afterwards.
  bool Reserve(std::uint32_t count, bool keep = true) {
    if (count <= capacity_) return true;
    std::uint32_t capacity = GrownCapacity(count);
    T* buffer = capacity == 0 ? nullptr : static_cast<T*>(std::calloc(capacity, sizeof(T)));
    if (buffer == nullptr) return false;

    if constexpr (!std::is_arithmetic_v<T>) {  // numbers are zero already
      for (std::uint32_t i = 0; i < capacity; ++i) ::new (static_cast<void*>(buffer + i)) T();
    }
    if (keep) {
      std::move(begin(), end(), buffer);
    } else {
      count_ = 0;
    }
    ReleaseBuffer(buffer_, capacity_);
    buffer_ = buffer;
    capacity_ = capacity;
    return true;
  }

  /// New elements are default values, or old values from when the array was longer.
  bool resize(std::uint32_t count) {
    if (!Reserve(count)) return false;
    count_ = count;
    return true;
  }

  /// Replaces the content with a copy of `count` elements. With 0 elements the buffer is freed.
  bool Assign(const T* elements, std::uint32_t count) {
    if (elements == nullptr || count == 0) {
      FreeBuffer();
      return true;
    }
    if (!Reserve(count, false)) return false;
    std::copy(elements, elements + count, buffer_);
    count_ = count;
    return true;
  }

  bool PushBack(T element) {
    if (count_ == UINT32_MAX || !Reserve(count_ + 1)) return false;
    buffer_[count_++] = std::move(element);
    return true;
  }

  void FreeBuffer() {
    ReleaseBuffer(buffer_, capacity_);
    count_ = 0;
  }

  void Swap(OrvaArray& other) noexcept {
    std::swap(buffer_, other.buffer_);
    std::swap(count_, other.count_);
    std::swap(capacity_, other.capacity_);
  }

 private:
  static_assert(alignof(T) <= alignof(std::max_align_t), "the C heap aligns no further");

  /// 0 when the number of elements would not fit into 32 bits.
  static std::uint32_t GrownCapacity(std::uint32_t count) {
    constexpr std::uint32_t kStep = 1024 * 1024;
    if (count <= kStep) return count * 2;
    return count <= UINT32_MAX - kStep ? count + kStep : 0;
  }

  /// Every slot of a buffer holds an element, used or not.
  static void ReleaseBuffer(T*& buffer, std::uint32_t& capacity) {
    for (std::uint32_t i = 0; i < capacity; ++i) buffer[i].~T();
    std::free(buffer);
    buffer = nullptr;
    capacity = 0;
  }

  T* buffer_ = nullptr;
  std::uint32_t count_ = 0;
  std::uint32_t capacity_ = 0;
};

}  // namespace pelmo
