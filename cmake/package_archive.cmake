# Read by CPack before each kind of package.
if(CPACK_GENERATOR STREQUAL "TGZ")
  set(CPACK_INSTALLED_DIRECTORIES "${CPACK_TARNVEL_RELEASE_FOLDER};.")
endif()
