# Compiler, cache and linker: the same flags for every folder, so that one precompiled header serves all.
set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

# -fPIC everywhere: the desktop links the engine into a shared library.
add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers -fPIC -fno-plt)

if(TARV_CHECK)
  # Not optimized: most of a build's time would go there. Warnings that need the optimizer come with the release build.
  add_compile_options(-O0 -g1 -fno-omit-frame-pointer)
  if(NOT TARV_QUICK)
    # Null pointers crash anyhow, and x86 reads unaligned values: their checks would be half of each program's size.
    add_compile_options(-fsanitize=address,undefined -fno-sanitize=null,alignment -fno-sanitize-recover=undefined)
    add_link_options(-fsanitize=address,undefined)
  endif()
else()
  # g++ 12, when it optimizes, sees overflows in plain std::string insertions.
  add_compile_options(-Wno-stringop-overflow -Wno-array-bounds -Wno-restrict)
  # ... and uninitialized values in every other std::optional: worth a look, not a stop.
  add_compile_options(-Wno-error=maybe-uninitialized)
  add_compile_options(-ffunction-sections -fdata-sections)
  add_link_options(-Wl,--gc-sections -Wl,--as-needed -static-libstdc++ -static-libgcc)
endif()

if(TARV_FUZZ)
  add_compile_options(-fsanitize-coverage=trace-pc,trace-cmp)
endif()

find_program(CCACHE ccache)
if(CCACHE)
  # The precompiled header and absolute paths must not keep checkouts from sharing one cache.
  get_filename_component(above ${CMAKE_SOURCE_DIR} DIRECTORY)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${above} CCACHE_NOHASHDIR=1 CCACHE_PCH_EXTSUM=1 CCACHE_DEPEND=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  add_compile_options(-fpch-preprocess)
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Archives that name their objects instead of holding copies.
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qcT <TARGET> <LINK_FLAGS> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_APPEND "<CMAKE_AR> qT <TARGET> <LINK_FLAGS> <OBJECTS>")
