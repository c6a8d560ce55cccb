# A library of the sources below its folders; a new file is picked up by the next build.
function(nubrix_sources result)
  set(all "")
  foreach(pattern IN LISTS ARGN)
    file(GLOB_RECURSE found CONFIGURE_DEPENDS ${pattern}/*.cpp)
    list(APPEND all ${found})
  endforeach()
  set(${result} ${all} PARENT_SCOPE)
endfunction()

# nubrix_shared(NAME SOURCES files… LINK libraries… PRIVATE_LINK libraries…): a shared library of the platform;
# whoever links it finds its headers through the two include roots.
function(nubrix_shared name)
  cmake_parse_arguments(arg "" "" "SOURCES;LINK;PRIVATE_LINK" ${ARGN})
  add_library(${name} SHARED ${arg_SOURCES})
  target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/platform ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(${name} PUBLIC ${arg_LINK} PRIVATE ${arg_PRIVATE_LINK})
endfunction()

# nubrix_texts(SOURCE files…): SOURCE can include the files, in Python or GLSL, as texts: "NAME.py.inc".
function(nubrix_texts source)
  set(folder ${CMAKE_CURRENT_BINARY_DIR}/texts)
  foreach(file IN LISTS ARGN)
    cmake_path(GET file FILENAME name)
    file(READ ${file} code)
    file(CONFIGURE OUTPUT ${folder}/${name}.inc CONTENT "R\"text(@code@)text\"\n" @ONLY)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${file})
  endforeach()
  set_source_files_properties(${source} PROPERTIES INCLUDE_DIRECTORIES ${folder})
endfunction()

# nubrix_precompiled(NAME flags…): the standard headers that nearly all sources read, read once. Targets compiled with
# these flags take them by `target_precompile_headers(… REUSE_FROM NAME)`. None of our own headers are among them: editing
# one compiles only what includes it.
function(nubrix_precompiled name)
  set(source ${CMAKE_BINARY_DIR}/precompiled/${name}.cpp)
  file(CONFIGURE OUTPUT ${source} CONTENT "// Only its precompiled headers count.\n")
  add_library(${name} OBJECT ${source})
  target_compile_options(${name} PRIVATE ${ARGN})
  target_precompile_headers(${name} PRIVATE
    <algorithm> <array> <atomic> <cmath> <cstdio> <cstdlib> <cstring> <functional> <limits> <memory> <mutex> <optional>
    <shared_mutex> <span> <string> <string_view> <thread> <typeindex> <unordered_map> <utility> <variant> <vector>)
endfunction()

# nubrix_qt_checks(FOLDER…): Qt's own checks for the sources that see Qt, themselves or through our headers. All others
# compile as for a release, so that ccache has them when either was built before.
function(nubrix_qt_checks)
  set(includes "<Q")
  set(former "")
  while(TRUE)
    execute_process(COMMAND grep -rlE --include=*.h --include=*.cpp "^#include (${includes})" ${ARGN}
                    WORKING_DIRECTORY ${CMAKE_SOURCE_DIR} OUTPUT_VARIABLE found OUTPUT_STRIP_TRAILING_WHITESPACE)
    if(found STREQUAL former)
      break()
    endif()
    set(former "${found}")
    string(REGEX MATCHALL "[^/\n]+\\.h" headers "${found}")
    list(JOIN headers "|" headers)
    set(includes "<Q|\"(.*/)?(${headers})\"")
  endwhile()
  string(REGEX MATCHALL "[^\n]+\\.cpp" sources "${found}")
  list(TRANSFORM sources PREPEND ${CMAKE_SOURCE_DIR}/)
  set_property(SOURCE ${sources} DIRECTORY ${ARGN} APPEND PROPERTY COMPILE_DEFINITIONS QT_FORCE_ASSERTS)
endfunction()
