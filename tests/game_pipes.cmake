# Game pipes between processes. One program is the game, and starts itself again as the platform; it
# holds the library's rooms, and the sandbox starts it in place of the library. No server can be
# reached: calls have to go through the platform.
add_executable(game_pipes_test game_pipes_test.cpp)
target_link_libraries(game_pipes_test PRIVATE orva_api GTest::gmock)
orva_parts_beside(game_pipes_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(game_pipes --library $<TARGET_FILE:game_pipes_test>
                   --set service.host=127.0.0.99
                   --set addresses.dx= --set addresses.lt= --set addresses.yd= --set addresses.cap=
                   -- {library} {web})
