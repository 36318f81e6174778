# The desktop is a library that the program loads when it opens its window: every other command starts without it.
tarv_folder(src/launch DEPS src/views src/app src/client src/state ${services} src/ui/qt src/ui engine/base native)
add_library(tarv_desktop SHARED ${CMAKE_SOURCE_DIR}/src/launch/exports.map)
set_target_properties(tarv_desktop PROPERTIES LINKER_LANGUAGE CXX)
target_link_libraries(tarv_desktop PRIVATE tarv_src_launch)
target_link_options(tarv_desktop PRIVATE -Wl,-u,tarvOpenDesktop
  -Wl,--version-script=${CMAKE_SOURCE_DIR}/src/launch/exports.map)
# Qt brings the shared C++ library along: a second one of our own would get in its way.
get_target_property(options tarv_desktop LINK_OPTIONS)
list(REMOVE_ITEM options -static-libstdc++ -static-libgcc)
set_target_properties(tarv_desktop PROPERTIES LINK_OPTIONS "${options}")

# What it shows lies in share/, beside the program.
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/share)
foreach(assets icon icons)
  file(CREATE_LINK ${CMAKE_SOURCE_DIR}/assets/${assets} ${CMAKE_BINARY_DIR}/share/${assets} SYMBOLIC)
endforeach()
