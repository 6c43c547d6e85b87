# Read by CPack before each kind of package.
if(CPACK_GENERATOR MATCHES "TGZ|ZIP")
  set(CPACK_INSTALLED_DIRECTORIES "${CPACK_TARNVEL_RELEASE_FOLDER};.")
endif()
