# Calls to the platform's servers, by a program that the sandbox starts in place of the library: it
# holds the library's rooms, and reads its settings there.
add_executable(service_calls_test service_test.cpp)
target_link_libraries(service_calls_test PRIVATE orva_api GTest::gmock)
orva_parts_beside(service_calls_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(service --library $<TARGET_FILE:service_calls_test>
                   --set service.host=127.0.0.99 --set addresses.dx=127.0.0.2,127.0.0.3
                   --set addresses.lt= --set addresses.yd= --set addresses.cap=
                   -- {library} {web})
