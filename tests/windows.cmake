# The library's own windows, on a screen of their own. The program holds the library's rooms.
add_executable(windows_test windows_test.cpp)
target_link_libraries(windows_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(windows_test ${CMAKE_CURRENT_BINARY_DIR})
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/pictures)
orva_platform_test(windows --library $<TARGET_FILE:windows_test> -- xvfb-run -a -s "-screen 0 1280x800x24"
                   {library} {web} ${CMAKE_BINARY_DIR}/pictures)

add_executable(login_test login_test.cpp)
target_link_libraries(login_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(login_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(login --library $<TARGET_FILE:login_test> -- xvfb-run -a -s "-screen 0 1280x800x24"
                   {library} {web} {ca_file} ${CMAKE_BINARY_DIR}/pictures)

# Starts with parts missing. The program exports functions that are named as Lua's.
add_executable(start_test start_test.cpp)
target_link_libraries(start_test PRIVATE GTest::gtest ${CMAKE_DL_LIBS})
target_compile_definitions(start_test PRIVATE ORVA_VFS="'$<TARGET_FILE:orva-vfs>'")
set_target_properties(start_test PROPERTIES ENABLE_EXPORTS ON)
add_dependencies(start_test orva orva_ui_engine orva-screen)
add_test(NAME tests.start COMMAND start_test ${CMAKE_BINARY_DIR}/orva)
set_tests_properties(tests.start PROPERTIES TIMEOUT 120)
