# Downloads that a game and its dedicated server ask the platform for, between processes. The program
# is the game and, started again, the platform; the download engine lies beside it.
set(folder ${CMAKE_CURRENT_BINARY_DIR}/downloads)
add_executable(downloads_test downloads_test.cpp)
target_link_libraries(downloads_test PRIVATE orva_api GTest::gmock)
set_target_properties(downloads_test PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${folder})
orva_parts_beside(downloads_test ${folder})
file(CREATE_LINK ${PROJECT_BINARY_DIR}/orva/VanduDL ${folder}/VanduDL SYMBOLIC)
add_dependencies(downloads_test orva_download_engine)
orva_platform_test(downloads --library $<TARGET_FILE:downloads_test> -- {library} {web} {folder})
