# How every library, test and program of Kolva is built.

find_package(Threads REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(OpenSSL REQUIRED)
find_package(ZLIB REQUIRED)
find_package(JPEG REQUIRED)
find_package(PNG REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(GTest REQUIRED)
find_package(Qt6 REQUIRED COMPONENTS Core DBus Network Svg Test Widgets)
find_package(PkgConfig REQUIRED)
pkg_check_modules(IBUS REQUIRED IMPORTED_TARGET ibus-1.0)
pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb)
pkg_check_modules(FONTCONFIG REQUIRED IMPORTED_TARGET fontconfig)

# The library that runs neural models, as script/bootstrap leaves it. Without it
# everything still builds, and answers that there is no model.
set(cache "$ENV{XDG_CACHE_HOME}")
if(NOT cache)
  set(cache "$ENV{HOME}/.cache")
endif()
set(KOLVA_ONNX_RUNTIME "${cache}/kolva/onnxruntime-1.26.0" CACHE PATH "Folder of ONNX Runtime")

option(KOLVA_WERROR "Treat warnings as errors" OFF)
option(KOLVA_BENCH "Build the benchmarks" OFF)
if(KOLVA_BENCH)
  find_package(benchmark REQUIRED)
  add_custom_target(benches)
endif()
set(KOLVA_SANITIZE "" CACHE STRING "Empty, 'address' (with undefined behaviour) or 'thread'")

add_compile_options(-Wall -Wextra -Wno-missing-field-initializers)
if(KOLVA_WERROR)
  add_compile_options(-Werror)
endif()
if(KOLVA_SANITIZE STREQUAL "address")
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
elseif(KOLVA_SANITIZE STREQUAL "thread")
  add_compile_options(-fsanitize=thread)
  add_link_options(-fsanitize=thread)
endif()

find_program(KOLVA_MOLD mold)
if(KOLVA_MOLD)
  add_link_options(-fuse-ld=mold)
endif()
find_program(KOLVA_CCACHE ccache)
if(KOLVA_CCACHE)
  # Build folders of several checkouts share one cache only with these.
  set(CMAKE_CXX_COMPILER_LAUNCHER
      env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
      CCACHE_SLOPPINESS=pch_defines,time_macros ${KOLVA_CCACHE})
endif()

# The application folder. Path rules of the program count on this layout.
set(KOLVA_CONTENTS "${CMAKE_BINARY_DIR}/KolvaIME.app/Contents")
set(KOLVA_DATA "${KOLVA_CONTENTS}/Resources/data")
# Tests find it from their build folder, in which they start.
file(RELATIVE_PATH KOLVA_TEST_DATA "${CMAKE_BINARY_DIR}" "${KOLVA_DATA}")
set(KOLVA_TEST_START "${CMAKE_SOURCE_DIR}/cmake/test_start.cpp")
set_source_files_properties("${KOLVA_TEST_START}" PROPERTIES SKIP_PRECOMPILE_HEADERS ON)

# kolva_library(name SOURCES folder... [EXCEPT folder...] LINKS target...
#               [TEST_LINKS target...] [MOC])
#
# One static library from every .cpp below the folders, and one test program
# `name_test` from every x_test.cpp. Tests in x_threads_test.cpp also run under
# the thread sanitizer, and are the only ones built there. A main.cpp belongs
# to a program, an x_bench.cpp to the benchmarks. MOC: for Qt classes with signals
# or slots; one that a .cpp file declares needs `#include "x.moc"` at its end.
function(kolva_library name)
  cmake_parse_arguments(PARSE_ARGV 1 ARG "MOC" "" "SOURCES;EXCEPT;LINKS;TEST_LINKS")
  set(files)
  foreach(folder IN LISTS ARG_SOURCES)
    file(GLOB_RECURSE found CONFIGURE_DEPENDS "${CMAKE_SOURCE_DIR}/${folder}/*.cpp")
    list(APPEND files ${found})
  endforeach()
  foreach(folder IN LISTS ARG_EXCEPT)
    list(FILTER files EXCLUDE REGEX "^${CMAKE_SOURCE_DIR}/${folder}/")
  endforeach()
  set(tests ${files})
  set(benches ${files})
  list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
  list(FILTER files EXCLUDE REGEX "(_test|_bench|/main)\\.cpp$")
  if(KOLVA_SANITIZE STREQUAL "thread")
    list(FILTER tests INCLUDE REGEX "_threads_test\\.cpp$")
  else()
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
  endif()

  if(files)
    add_library(${name} STATIC ${files})
    set(scope PUBLIC)
  else()
    add_library(${name} INTERFACE)
    set(scope INTERFACE)
  endif()
  target_include_directories(${name} ${scope} "${CMAKE_SOURCE_DIR}")
  target_link_libraries(${name} ${scope} ${ARG_LINKS} Threads::Threads)
  if(ARG_MOC AND files)
    # GLib's headers use Qt's short keywords as names.
    set_target_properties(${name} PROPERTIES AUTOMOC ON)
    target_compile_definitions(${name} PUBLIC QT_NO_KEYWORDS)
  endif()

  if(tests)
    add_executable(${name}_test ${tests} "${KOLVA_TEST_START}")
    target_link_libraries(${name}_test PRIVATE ${name} ${ARG_TEST_LINKS} GTest::gmock GTest::gtest_main)
    target_precompile_headers(${name}_test PRIVATE <gmock/gmock.h> <gtest/gtest.h>)
    target_compile_definitions(${name}_test PRIVATE KOLVA_TEST_DATA="${KOLVA_TEST_DATA}")
    add_test(NAME ${name} COMMAND ${name}_test)
    set_tests_properties(${name} PROPERTIES TIMEOUT 600)
  endif()

  if(benches AND KOLVA_BENCH)
    add_executable(${name}_bench ${benches} "${KOLVA_TEST_START}")
    target_link_libraries(${name}_bench PRIVATE ${name} ${ARG_TEST_LINKS} benchmark::benchmark_main)
    target_compile_definitions(${name}_bench PRIVATE KOLVA_TEST_DATA="${KOLVA_TEST_DATA}")
    add_dependencies(benches ${name}_bench)
  endif()
endfunction()

# kolva_program(name IN MacOS|Helpers SOURCES file... LINKS target...)
function(kolva_program name)
  cmake_parse_arguments(PARSE_ARGV 1 ARG "" "IN" "SOURCES;LINKS")
  add_executable(${name} ${ARG_SOURCES})
  target_link_libraries(${name} PRIVATE ${ARG_LINKS})
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY "${KOLVA_CONTENTS}/${ARG_IN}")
endfunction()
