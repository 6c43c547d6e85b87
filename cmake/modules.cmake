# tarnvel_module(NAME [FOLDER folder] [USES module…] [LIBS library…])
#
# The library of one module: NAME.cpp, or the sources of the folder NAME/ (or FOLDER) behind the one header
# NAME.h. Its tests, NAME_test.cpp or *_test.cpp in that folder, become the program and the test NAME_test.
# USES names the modules whose headers it includes, each made by a line above; LIBS what else it links.
# Everything above the base may use all of it.
function(tarnvel_module name)
  cmake_parse_arguments(arg "" "FOLDER" "USES;LIBS" ${ARGN})
  if(NOT arg_FOLDER)
    set(arg_FOLDER ${name})
  endif()
  file(GLOB sources CONFIGURE_DEPENDS ${name}.cpp ${arg_FOLDER}/*.cpp)
  list(REMOVE_DUPLICATES sources)
  list(FILTER sources EXCLUDE REGEX "/program\\.cpp$")
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  file(GLOB single_test CONFIGURE_DEPENDS ${name}_test.cpp)
  list(APPEND tests ${single_test})
  list(REMOVE_DUPLICATES tests)

  foreach(use IN LISTS arg_USES)
    if(NOT TARGET ${use})
      message(FATAL_ERROR "${name} uses ${use}, which no line above its own makes")
    endif()
  endforeach()

  add_library(${name} STATIC ${sources})
  set_target_properties(${name} PROPERTIES OUTPUT_NAME tarnvel_${name})
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${arg_USES} PRIVATE ${arg_LIBS})
  if(NOT CMAKE_CURRENT_SOURCE_DIR STREQUAL "${PROJECT_SOURCE_DIR}/tarnvel/base")
    target_link_libraries(${name} PUBLIC base)
  endif()

  if(BUILD_TESTING AND tests)
    add_executable(${name}_test ${tests})
    target_link_libraries(${name}_test PRIVATE ${name} test_support)
    add_test(NAME ${name} COMMAND ${name}_test)
  endif()
endfunction()
