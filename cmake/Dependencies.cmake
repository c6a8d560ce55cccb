# Debian's packages; cmake/install-packages installs them.
find_package(Qt6 REQUIRED COMPONENTS Core Gui Network Widgets)
find_package(OpenGL REQUIRED COMPONENTS OpenGL EGL)
find_package(embree 3 REQUIRED)
find_package(TBB REQUIRED)
find_library(IMATH NAMES Imath-3_1 Imath REQUIRED)  # its CMake package wants the Python module too
find_library(OPENVDB openvdb REQUIRED)
find_library(BLOSC blosc REQUIRED)  # packs the values of its files, as does zlib
find_package(ZLIB REQUIRED)
find_library(DEFLATE deflate REQUIRED)  # packs and unpacks PNG pictures
find_package(JPEG REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(OpenImageIO REQUIRED IMPORTED_TARGET OpenImageIO)
pkg_check_modules(Python REQUIRED IMPORTED_TARGET python3-embed)
