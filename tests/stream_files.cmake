# Files of a player's that live in the cloud only. As in saves.cmake, the program stands in for the
# library.
add_executable(stream_files_test stream_files_test.cpp)
target_link_libraries(stream_files_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(stream_files_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(stream_files --library $<TARGET_FILE:stream_files_test> -- {library})
