# Archives as programs use them: packed by the command, mounted, and left half-written.
add_executable(vfs_archives_test vfs_test.cpp)
target_link_libraries(vfs_archives_test PRIVATE orva_vfs GTest::gmock GTest::gtest_main)
target_compile_definitions(vfs_archives_test PRIVATE
  ORVA_VFS="$<TARGET_FILE:orva-vfs>" VFS_READER="${PROJECT_SOURCE_DIR}/sandbox/vfs_reader.py")
add_dependencies(vfs_archives_test orva-vfs)
gtest_discover_tests(vfs_archives_test TEST_PREFIX tests. DISCOVERY_MODE PRE_TEST
                     PROPERTIES TIMEOUT 300)
