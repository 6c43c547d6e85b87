# What is installed, and the packages that CPack makes of it: `cpack` in the build folder writes
# dovrask-engine.deb and an archive of the same tree.
install(TARGETS tarnvel RUNTIME DESTINATION bin)
if(WIN32)
  install(TARGETS tarnvelw RUNTIME DESTINATION bin)
  install(PROGRAMS $<TARGET_FILE:tarnvel> DESTINATION bin RENAME dovrask.exe)
  install(DIRECTORY ${TARNVEL_WINDOWS_LIBRARIES}/licences DESTINATION share/doc/dovrask-engine)
else()
  install(CODE "file(CREATE_LINK tarnvel \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin/dovrask\" SYMBOLIC)")
endif()
# The data folders lie among the sources that use them.
install(DIRECTORY tarnvel/packs tarnvel/procedures tarnvel/dovrask_content DESTINATION share/tarnvel)
install(DIRECTORY tarnvel/site tarnvel/python DESTINATION share/tarnvel
        PATTERN "*_test.py" EXCLUDE PATTERN __pycache__ EXCLUDE)
file(REAL_PATH ${TARNVEL_CHART_JS} chart_js)
install(FILES ${chart_js} DESTINATION share/tarnvel/site RENAME chart.min.js)

# The licences of the libraries that the program and its pages carry, from the Debian packages they came in.
set(licensed boost=libboost1.74-dev chart.js=libjs-chart.js marked=libjs-marked rapidjson=rapidjson-dev)
if(NOT WIN32)
  list(APPEND licensed fmt=libfmt-dev gcc=libstdc++6 icu=libicu-dev libyaml=libyaml-dev openssl=libssl-dev
       pcre2=libpcre2-dev)
endif()
foreach(entry IN LISTS licensed)
  string(REGEX MATCH "(.*)=(.*)" entry ${entry})
  install(FILES /usr/share/doc/${CMAKE_MATCH_2}/copyright DESTINATION share/doc/dovrask-engine/licences
          RENAME ${CMAKE_MATCH_1} OPTIONAL)
endforeach()

if(WIN32)
  set(CPACK_GENERATOR ZIP)
elseif(APPLE)
  set(CPACK_GENERATOR TGZ)
else()
  set(CPACK_GENERATOR DEB TGZ)
endif()
set(CPACK_PACKAGE_NAME dovrask-engine)
set(CPACK_PACKAGE_VENDOR Dovrask)
set(CPACK_PACKAGE_CONTACT "Dovrask <engine@dovrask.example>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Local engine for work shared by people and AI agents")
set(CPACK_PACKAGE_DESCRIPTION
    "Keeps a team's cards as markdown files in a git repository and serves them to people and AI agents:
on the command line, over MCP, on a web board and a dashboard site.")
set(CPACK_PACKAGE_HOMEPAGE_URL ${TARNVEL_HOMEPAGE})
set(CPACK_PACKAGE_FILE_NAME "dovrask-engine-${PROJECT_VERSION}-${CMAKE_SYSTEM_NAME}-${CMAKE_SYSTEM_PROCESSOR}")
set(CPACK_STRIP_FILES ON)
set(CPACK_THREADS 0)
set(CPACK_PROJECT_CONFIG_FILE ${PROJECT_SOURCE_DIR}/cmake/package_archive.cmake)

set(CPACK_DEBIAN_FILE_NAME dovrask-engine.deb)
set(CPACK_DEBIAN_PACKAGE_SECTION devel)
set(CPACK_DEBIAN_PACKAGE_DEPENDS "git, ca-certificates")
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "mkdocs, mkdocs-material, xdg-utils, libdbus-1-3")

# By this file the program knows that it comes from the archive.
file(WRITE ${PROJECT_BINARY_DIR}/release/release.json "{\"version\": \"${PROJECT_VERSION}\"}\n")
set(CPACK_TARNVEL_RELEASE_FOLDER ${PROJECT_BINARY_DIR}/release)
include(CPack)
