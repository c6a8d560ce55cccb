# Compiler, linker and sanitizers, the same for every target.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Debug CACHE STRING "" FORCE)
endif()
set(CMAKE_CXX_FLAGS_DEBUG "-Og -g1")
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1")
# For the tests, which render most of the time: as fast as a release. Qt's own checks come with nubrix_qt_checks.
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")

add_compile_options(-Wall)
add_compile_definitions(QT_NO_KEYWORDS)

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER
      ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      # Precompiled headers need these; they are large, so nobody hashes them twice.
      CCACHE_SLOPPINESS=pch_defines,time_macros CCACHE_INODECACHE=1 ${CCACHE})
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

if(NUBRIX_SANITIZE STREQUAL "address")
  set(sanitizers -fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
elseif(NUBRIX_SANITIZE STREQUAL "thread")
  set(sanitizers -fsanitize=thread)
elseif(NUBRIX_SANITIZE)
  message(FATAL_ERROR "NUBRIX_SANITIZE is address or thread, not ${NUBRIX_SANITIZE}")
endif()
add_compile_options(${sanitizers})
add_link_options(${sanitizers})

if(NUBRIX_LOOSE)
  add_link_options(-Wl,-z,undefs -Wl,--unresolved-symbols=ignore-all)
elseif(NOT NUBRIX_SANITIZE)
  add_link_options(-Wl,--no-undefined)
endif()
