# What the build for Windows needs beyond the others. tools/windows makes it on Debian.
enable_language(RC)
add_compile_definitions(_WIN32_WINNT=0x0A00 NOMINMAX WIN32_LEAN_AND_MEAN)
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Wa,-mbig-obj>)
# No library beside the program, and as much stack for deeply nested texts as on the other systems.
add_link_options(-static -Wl,--stack,8388608)
# With symbols each of the hundred test programs would take up to 120 MB.
add_link_options(-s)
set(OPENSSL_USE_STATIC_LIBS ON)

# Every program takes names as UTF-8, and long ones.
add_library(manifest OBJECT cmake/program.rc)
set_source_files_properties(cmake/program.rc PROPERTIES OBJECT_DEPENDS ${PROJECT_SOURCE_DIR}/cmake/program.manifest)
set_target_properties(manifest PROPERTIES COMPILE_OPTIONS "")
link_libraries($<TARGET_OBJECTS:manifest>)
