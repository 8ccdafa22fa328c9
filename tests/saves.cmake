# A player's saves, by a program that the sandbox starts in place of the library: it holds the
# library's rooms, and each of its processes is a game.
add_executable(saves_test saves_test.cpp)
target_link_libraries(saves_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(saves_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(saves --library $<TARGET_FILE:saves_test> -- {library})
