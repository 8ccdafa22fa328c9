# Additional content between processes: this program is the game, and starts itself again as the
# platform's own, before or after it begins.
add_executable(dlc_test dlc_test.cpp)
target_link_libraries(dlc_test PRIVATE orva_api GTest::gmock)
orva_parts_beside(dlc_test ${CMAKE_CURRENT_BINARY_DIR})
set(dlc --library $<TARGET_FILE:dlc_test>)
orva_platform_test(dlc_game_first ${dlc} -- {library})
orva_platform_test(dlc_platform_first ${dlc} --set content.remove_files=1 -- {library} platform-first)
