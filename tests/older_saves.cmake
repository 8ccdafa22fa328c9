# Saves that the storage service keeps, between two machines. As in saves.cmake, the program stands in
# for the library.
add_executable(older_saves_test older_saves_test.cpp)
target_link_libraries(older_saves_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(older_saves_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(older_saves --library $<TARGET_FILE:older_saves_test> -- {library} {web})
