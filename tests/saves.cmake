# A player's saves, by a program that the sandbox starts in place of the library: it holds the
# library's rooms, and each of its processes is a game.
add_executable(saves_test saves_test.cpp)
target_link_libraries(saves_test PRIVATE orva_api GTest::gtest)
orva_parts_beside(saves_test ${CMAKE_CURRENT_BINARY_DIR})
orva_platform_test(saves --library $<TARGET_FILE:saves_test> -- {library})

# The same between machines, by programs that load the library. The platform's own one has the lite
# classes of the messages, as include/orva/platform_side.h says.
set(lite ${CMAKE_CURRENT_BINARY_DIR}/lite)
set(messages orva_game_message orva_client_common_message orva_game_user_space_message)
list(TRANSFORM messages PREPEND sdk/modules/orva_protocol/)
list(TRANSFORM messages REPLACE "(.+)" "${PROJECT_SOURCE_DIR}/schemas/\\1.proto" OUTPUT_VARIABLE schemas)
list(TRANSFORM messages REPLACE "(.+)" "${lite}/\\1.pb.cc" OUTPUT_VARIABLE classes)
file(MAKE_DIRECTORY ${lite})
add_custom_command(OUTPUT ${classes} DEPENDS ${schemas} VERBATIM
                   COMMAND protobuf::protoc --cpp_out=lite:${lite} -I${PROJECT_SOURCE_DIR}/schemas ${schemas})
add_executable(saves_sync_test saves_sync_test.cpp ${classes})
set_source_files_properties(${classes} PROPERTIES COMPILE_OPTIONS "-w;-O1;-g0")
target_include_directories(saves_sync_test SYSTEM BEFORE PRIVATE ${lite})
target_link_libraries(saves_sync_test PRIVATE orva_http GTest::gtest protobuf::libprotobuf
                                              ${CMAKE_DL_LIBS})
orva_platform_test(saves_sync --library $<TARGET_FILE:orva> -- $<TARGET_FILE:saves_sync_test> {library}
                   {web} {folder})
