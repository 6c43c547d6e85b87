# What is installed, and the packages that CPack makes of it: `cpack` in the build folder writes
# dovrask-engine.deb and an archive of the same tree.
install(TARGETS tarnvel RUNTIME DESTINATION bin)
install(CODE "file(CREATE_LINK tarnvel \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/bin/dovrask\" SYMBOLIC)")
# The data folders lie among the sources that use them.
install(DIRECTORY tarnvel/packs tarnvel/procedures tarnvel/dovrask_content DESTINATION share/tarnvel)

set(CPACK_GENERATOR DEB TGZ)
set(CPACK_PACKAGE_NAME dovrask-engine)
set(CPACK_PACKAGE_VENDOR Dovrask)
set(CPACK_PACKAGE_CONTACT "Dovrask <engine@dovrask.example>")
set(CPACK_PACKAGE_DESCRIPTION_SUMMARY "Local engine for work shared by people and AI agents")
set(CPACK_PACKAGE_DESCRIPTION
    "Keeps a team's cards as markdown files in a git repository and serves them to people and AI agents:
on the command line and over MCP.")
set(CPACK_PACKAGE_HOMEPAGE_URL ${TARNVEL_HOMEPAGE})
set(CPACK_PACKAGE_FILE_NAME "dovrask-engine-${PROJECT_VERSION}-${CMAKE_SYSTEM_NAME}-${CMAKE_SYSTEM_PROCESSOR}")
set(CPACK_STRIP_FILES ON)
set(CPACK_THREADS 0)
set(CPACK_PROJECT_CONFIG_FILE ${PROJECT_SOURCE_DIR}/cmake/package_archive.cmake)

set(CPACK_DEBIAN_FILE_NAME dovrask-engine.deb)
set(CPACK_DEBIAN_PACKAGE_SECTION devel)
set(CPACK_DEBIAN_PACKAGE_DEPENDS "git, ca-certificates")
set(CPACK_DEBIAN_PACKAGE_SHLIBDEPS ON)
set(CPACK_DEBIAN_PACKAGE_RECOMMENDS "mkdocs, mkdocs-material, xdg-utils")

# By this file the program knows that it comes from the archive.
file(WRITE ${PROJECT_BINARY_DIR}/release/release.json "{\"version\": \"${PROJECT_VERSION}\"}\n")
set(CPACK_TARNVEL_RELEASE_FOLDER ${PROJECT_BINARY_DIR}/release)
include(CPack)
