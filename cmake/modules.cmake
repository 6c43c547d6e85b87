if(WIN32)
  set(SYSTEM_ENDING win32)
  set(OTHER_SYSTEM_ENDING posix)
else()
  set(SYSTEM_ENDING posix)
  set(OTHER_SYSTEM_ENDING win32)
endif()

# tarnvel_module(NAME [APART] [FOLDER folder] [USES module…] [LIBS library…] [TESTED_IN parts])
#
# The library of one module: NAME.cpp, or the sources of the folder NAME/ (or FOLDER) behind the one header
# NAME.h. Its tests, NAME_test.cpp or *_test.cpp in that folder, become the program and the test NAME_test.
# USES names the modules whose headers it includes, each made by a line above; LIBS what else it links.
# Sources of a module that is kept APART name things alike, and are never compiled together.
# Tests that take long run in several parts side by side, NAME_0 and so on.
# Everything above the base may use all of it. Sources that end in _posix.cpp, _win32.cpp or _mac.mm, and tests
# in _posix_test.cpp or _win32_test.cpp, are built on that system only.
# A module in a folder below is named with it: api/web_cards.
function(tarnvel_module path)
  cmake_path(GET path FILENAME name)
  cmake_parse_arguments(arg "APART" "FOLDER;TESTED_IN" "USES;LIBS" ${ARGN})
  if(NOT arg_FOLDER)
    set(arg_FOLDER ${path})
  endif()
  file(GLOB sources CONFIGURE_DEPENDS ${path}.cpp ${path}_test.cpp ${path}_${SYSTEM_ENDING}.cpp
       ${path}_${SYSTEM_ENDING}_test.cpp ${arg_FOLDER}/*.cpp)
  list(REMOVE_DUPLICATES sources)
  list(FILTER sources EXCLUDE REGEX "_${OTHER_SYSTEM_ENDING}(_test)?\\.cpp$|/program\\.cpp$")
  if(APPLE)
    file(GLOB cocoa_sources CONFIGURE_DEPENDS ${path}_mac.mm ${arg_FOLDER}/*_mac.mm)
    list(APPEND sources ${cocoa_sources})
  endif()
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")

  foreach(use IN LISTS arg_USES)
    if(NOT TARGET ${use})
      message(FATAL_ERROR "${name} uses ${use}, which no line above its own makes")
    endif()
  endforeach()

  add_library(${name} STATIC ${sources})
  set_target_properties(${name} PROPERTIES OUTPUT_NAME tarnvel_${name})
  if(arg_APART)
    set_target_properties(${name} PROPERTIES UNITY_BUILD OFF)
  endif()
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${arg_USES} PRIVATE ${arg_LIBS})
  if(cocoa_sources)
    target_link_libraries(${name} PRIVATE "-framework AppKit" "-framework WebKit")
  endif()
  if(NOT CMAKE_CURRENT_SOURCE_DIR STREQUAL "${PROJECT_SOURCE_DIR}/tarnvel/base")
    target_link_libraries(${name} PUBLIC base)
  endif()

  if(BUILD_TESTING AND tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} test_support)
    # Quick to build; what they test is optimised all the same.
    target_compile_options(${name}_test PRIVATE -O0)
    target_precompile_headers(${name}_test REUSE_FROM test_support)
    if(NOT arg_TESTED_IN)
      add_test(NAME ${name} COMMAND ${name}_test)
    else()
      math(EXPR last "${arg_TESTED_IN} - 1")
      foreach(part RANGE ${last})
        add_test(NAME ${name}_${part} COMMAND ${name}_test)
        set_tests_properties(${name}_${part} PROPERTIES COST 50
                             ENVIRONMENT "GTEST_TOTAL_SHARDS=${arg_TESTED_IN};GTEST_SHARD_INDEX=${part}")
      endforeach()
    endif()
  endif()
endfunction()
