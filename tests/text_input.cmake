# Chinese typed into a game's window, with the real input method, on a screen of its own.
foreach(program ibus-daemon dbus-run-session xdotool Xvfb)
  find_program(${program}_PROGRAM ${program} REQUIRED)
endforeach()
find_file(LIBPINYIN libpinyin.xml PATHS /usr/share/ibus/component NO_DEFAULT_PATH REQUIRED)

add_executable(text_input_test text_input_test.cpp game_window.cpp)
target_link_libraries(text_input_test PRIVATE orva_api GTest::gmock PkgConfig::JSONCPP X11)
orva_parts_beside(text_input_test ${CMAKE_CURRENT_BINARY_DIR})
add_test(NAME tests.text_input
         COMMAND ${PROJECT_SOURCE_DIR}/sandbox/with_input_method.sh $<TARGET_FILE:text_input_test>)
set_tests_properties(tests.text_input PROPERTIES TIMEOUT 300)
