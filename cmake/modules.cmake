# tarnvel_module(NAME [USES module…] [LIBS library…])
#
# The library of one module: NAME.cpp, or the sources of the folder NAME/ behind the one header NAME.h.
# Its tests, NAME_test.cpp or NAME/*_test.cpp, become the program and the test NAME_test. USES names the
# modules it stands on, LIBS what else it links. Everything above the base may use all of it.
function(tarnvel_module name)
  cmake_parse_arguments(arg "" "" "USES;LIBS" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${name}.cpp ${name}/*.cpp)
  set(tests ${sources})
  list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  list(FILTER sources EXCLUDE REGEX "_test\\.cpp$")
  file(GLOB single_test CONFIGURE_DEPENDS ${name}_test.cpp)
  list(APPEND tests ${single_test})

  if(NOT sources)
    return()
  endif()
  # While the house is being built: leave out rooms that are not there yet.
  set(uses)
  foreach(use IN LISTS arg_USES)
    if(TARGET ${use})
      list(APPEND uses ${use})
    endif()
  endforeach()
  set(arg_USES ${uses})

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
