// For owners of what a C library hands out.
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
