# The link to the platform's client, by a program that holds the library's rooms and starts clients
# of its own. It has a folder for itself, where the library keeps its log.
add_executable(client_link_test client_link_test.cpp)
target_link_libraries(client_link_test PRIVATE orva_api GTest::gtest)
set_target_properties(client_link_test PROPERTIES
                      RUNTIME_OUTPUT_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/client_link)
orva_parts_beside(client_link_test ${CMAKE_CURRENT_BINARY_DIR}/client_link)
add_test(NAME tests.client_link
         COMMAND client_link_test ${PROJECT_SOURCE_DIR}/sandbox/client.py)
set_tests_properties(tests.client_link PROPERTIES TIMEOUT 300)
