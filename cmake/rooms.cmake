# orva_ship(TARGET [FOLDER]): what a game ships beside itself lies in one folder, build/orva.
function(orva_ship target)
  set(folder ${PROJECT_BINARY_DIR}/orva/${ARGV1})
  # A game that adds the library may have set other folders for each configuration, which come first.
  string(TOUPPER "${CMAKE_BUILD_TYPE}" config)
  set_target_properties(${target} PROPERTIES LIBRARY_OUTPUT_DIRECTORY ${folder}
                                             RUNTIME_OUTPUT_DIRECTORY ${folder}
                                             LIBRARY_OUTPUT_DIRECTORY_${config} ${folder}
                                             RUNTIME_OUTPUT_DIRECTORY_${config} ${folder})
  install(TARGETS ${target} LIBRARY DESTINATION lib/orva/${ARGV1} RUNTIME DESTINATION lib/orva/${ARGV1})
endfunction()

# For a program that holds the library's rooms itself: it finds the rest beside it.
function(orva_parts_beside program folder)
  file(MAKE_DIRECTORY ${folder})
  file(CREATE_LINK ${PROJECT_BINARY_DIR}/orva/Vandu ${folder}/Vandu SYMBOLIC)
  add_dependencies(${program} orva_ui_engine orva-screen orva-input)
endfunction()

# A room is a folder of src/: one static library of its sources, and one test program of the
# files that end in _test.cpp. Run them with ctest, which starts a process for each test: the library
# has one life in a process.
#
#   orva_room(core LINKS orva_base)
function(orva_room name)
  cmake_parse_arguments(ROOM "" "" "LINKS;TEST_LINKS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  set(tests ${sources})
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")

  if(sources)
    add_library(orva_${name} STATIC ${sources})
    set_property(GLOBAL APPEND PROPERTY ORVA_ROOMS orva_${name})  # the library holds them all
    target_link_libraries(orva_${name} PUBLIC ${ROOM_LINKS})
  else()
    add_library(orva_${name} INTERFACE)
    target_link_libraries(orva_${name} INTERFACE ${ROOM_LINKS})
  endif()

  if(tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE orva_${name} ${ROOM_TEST_LINKS}
                                               GTest::gmock GTest::gtest_main)
    target_compile_definitions(${name}_test PRIVATE ORVA_SANDBOX="${PROJECT_SOURCE_DIR}/sandbox")
    if(PROJECT_IS_TOP_LEVEL)
      gtest_discover_tests(${name}_test TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST
                           PROPERTIES TIMEOUT 300)
    endif()
  endif()
endfunction()
