pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb)

# The library's own windows, on a screen of their own. The program holds the library's rooms.
add_executable(windows_test windows_test.cpp game_window.cpp)
target_link_libraries(windows_test PRIVATE orva_api GTest::gtest X11)
orva_parts_beside(windows_test ${CMAKE_CURRENT_BINARY_DIR})
file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/pictures)
orva_platform_test(windows --library $<TARGET_FILE:windows_test> -- ${PROJECT_SOURCE_DIR}/sandbox/on_screen.sh
                   {library} {web} ${PROJECT_BINARY_DIR}/pictures)

add_executable(login_test login_test.cpp)
target_link_libraries(login_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(login_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(login --library $<TARGET_FILE:login_test> -- ${PROJECT_SOURCE_DIR}/sandbox/on_screen.sh
                   {library} {web} {ca_file} ${PROJECT_BINARY_DIR}/pictures)

# Starts with parts missing. The program exports functions that are named as Lua's.
add_executable(start_test start_test.cpp)
target_link_libraries(start_test PRIVATE GTest::gtest OpenSSL::Crypto ${CMAKE_DL_LIBS})
target_compile_definitions(start_test PRIVATE ORVA_VFS="$<TARGET_FILE:orva-vfs>")
set_target_properties(start_test PROPERTIES ENABLE_EXPORTS ON)
add_dependencies(start_test orva orva_ui_engine orva-screen)
add_test(NAME tests.start COMMAND start_test ${PROJECT_BINARY_DIR}/orva)
set_tests_properties(tests.start PROPERTIES TIMEOUT 300)

# A game that exports functions which are named as those of the library's own libraries, and brings a libcurl.
if(NOT ORVA_SANITIZE)  # which refuse RTLD_DEEPBIND
  add_library(own_curl SHARED own_curl.cpp)
  set_target_properties(own_curl PROPERTIES OUTPUT_NAME curl SOVERSION 4
                                            LIBRARY_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/own_curl)
  add_executable(own_libraries_test own_libraries_test.cpp)
  target_link_libraries(own_libraries_test PRIVATE GTest::gtest ${CMAKE_DL_LIBS})
  target_compile_definitions(own_libraries_test PRIVATE OWN_CURL="$<TARGET_FILE:own_curl>")
  set_target_properties(own_libraries_test PROPERTIES ENABLE_EXPORTS ON)
  add_dependencies(own_libraries_test orva own_curl)
  orva_platform_test(own_libraries --library $<TARGET_FILE:orva> -- ${PROJECT_SOURCE_DIR}/sandbox/on_screen.sh
                     $<TARGET_FILE:own_libraries_test> {library} {web})
  # A game that brings a libcurl and a heap, and opens the library without RTLD_DEEPBIND.
  orva_platform_test(own_heap --library $<TARGET_FILE:orva> -- env LD_PRELOAD=$<TARGET_FILE:own_curl>
                     $<TARGET_FILE:example_first> {library} {web}/pictures/title.png)
endif()

# Pages that a game shows itself.
add_executable(web_pages_test web_pages_test.cpp)
target_link_libraries(web_pages_test PRIVATE orva_codec GTest::gtest ${CMAKE_DL_LIBS})
add_dependencies(web_pages_test orva_web_engine)
orva_platform_test(web_pages --library $<TARGET_FILE:orva> -- ${PROJECT_SOURCE_DIR}/sandbox/on_screen.sh
                   $<TARGET_FILE:web_pages_test> ${PROJECT_BINARY_DIR}/orva {web} ${PROJECT_BINARY_DIR}/pictures)

# The same through the library, and pages in windows.
add_executable(game_pages_test game_pages_test.cpp)
target_link_libraries(game_pages_test PRIVATE GTest::gtest ${CMAKE_DL_LIBS})
target_compile_definitions(game_pages_test PRIVATE ORVA_TESTS="${CMAKE_CURRENT_SOURCE_DIR}")
add_dependencies(game_pages_test orva orva_ui_engine orva_web_engine)
orva_platform_test(pages --library $<TARGET_FILE:orva> -- ${PROJECT_SOURCE_DIR}/sandbox/on_screen.sh
                   $<TARGET_FILE:game_pages_test> {library} {web} ${PROJECT_BINARY_DIR}/pictures)

# What others show above a game: its platform's program, and the overlay.
add_executable(above_game_test above_game_test.cpp)
target_link_libraries(above_game_test PRIVATE orva_api GTest::gtest PkgConfig::XCB)
orva_parts_beside(above_game_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(above_game --library $<TARGET_FILE:above_game_test> -- ${PROJECT_SOURCE_DIR}/sandbox/on_screen.sh
                   {library} {web} ${PROJECT_BINARY_DIR}/pictures)
