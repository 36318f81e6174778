# The desktop comes as libraries that the program loads when it needs them: every other command starts without.
function(tarv_desktop_library name folder entry)
  set(exports ${CMAKE_BINARY_DIR}/${name}.map)
  file(WRITE ${exports} "{ global: ${entry}; local: *; };\n")
  add_library(${name} SHARED ${exports})
  set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
  tarv_target_name(${folder} code)
  target_link_libraries(${name} PRIVATE ${code})
  target_link_options(${name} PRIVATE -Wl,-u,${entry} -Wl,--version-script=${exports})
  if(NOT TARV_CHECK OR TARV_QUICK)  # the sanitizers' functions come with the program
    target_link_options(${name} PRIVATE -Wl,-z,defs)
  endif()
  # Their own libraries bring the shared C++ library along: a second one would get in its way.
  get_target_property(options ${name} LINK_OPTIONS)
  list(REMOVE_ITEM options -static-libstdc++ -static-libgcc)
  set_target_properties(${name} PROPERTIES LINK_OPTIONS "${options}")
endfunction()

tarv_folder(src/commands DEPS src/accounts engine/auth/sign_in ${services} src/ui engine/base native)
tarv_desktop_library(tarv_commands src/commands tarvDesktopCommand)

tarv_folder(src/launch DEPS src/views src/backdrop src/app src/client src/state ${services} src/ui/qt src/ui engine/base native)
tarv_desktop_library(tarv_desktop src/launch tarvOpenDesktop)
if(TARGET tarv_src_launch_test)
  add_dependencies(tarv_src_launch_test tarv)  # its engine
endif()

# What it shows lies in share/, beside the program.
file(MAKE_DIRECTORY ${CMAKE_BINARY_DIR}/share)
foreach(assets icon icons locales skills)
  file(CREATE_LINK ${CMAKE_SOURCE_DIR}/assets/${assets} ${CMAKE_BINARY_DIR}/share/${assets} SYMBOLIC)
endforeach()
file(CREATE_LINK ${CMAKE_BINARY_DIR}/character ${CMAKE_BINARY_DIR}/share/character SYMBOLIC)
if(CMAKE_BUILD_TYPE STREQUAL Release)
  add_dependencies(tarv_desktop character_packs)  # drawing them takes a while
endif()
