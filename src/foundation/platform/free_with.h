// A deleter for `std::unique_ptr` that frees the objects of a C library with its own function.
//
//   std::unique_ptr<CURL, FreeWith<curl_easy_cleanup>> easy(curl_easy_init());
#pragma once

namespace pelmo {

template <auto function>
struct FreeWith {
  template <typename T>
  void operator()(T* object) const {
    function(object);
  }
};

}  // namespace pelmo
