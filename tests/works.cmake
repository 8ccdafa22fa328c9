# Players' works, as a game has them that loads the library.
add_executable(game_works_test works_test.cpp)
target_link_libraries(game_works_test PRIVATE orva_http GTest::gtest ${CMAKE_DL_LIBS})
set(works --library $<TARGET_FILE:orva> -- $<TARGET_FILE:game_works_test> {library} {folder} {web})
orva_platform_test(works --set "urls.43=https://works.test/%I64u/%I64u" ${works} 2000123)
# Its pipe has no number that stands for the game.
orva_platform_test(works_of_large_number ${works} 5000000123 --gtest_filter=*OfTypeMod*)

add_executable(works_sync_test works_sync_test.cpp)
target_link_libraries(works_sync_test PRIVATE orva_http GTest::gtest ${CMAKE_DL_LIBS})
orva_platform_test(works_sync --library $<TARGET_FILE:orva> -- $<TARGET_FILE:works_sync_test> {library} {web}
                   {folder})
set_tests_properties(tests.works_sync PROPERTIES TIMEOUT 1800)  # for many ORVA_ROUNDS
