# The functions with which CMakeLists.txt declares libraries, tests, benchmarks and programs.
#
# Most of the tree needs only tessary_folder(wire USES foundation):
#
#   src/wire/*.cpp                     -> the library wire
#   tests/wire/*.cpp                   -> the program wire_tests; each test case is a test of CTest
#   bench/wire.cpp or bench/wire/*.cpp -> the program bench_wire
#
# USES lists libraries, ours or the system's. A target can include the headers of the libraries that it uses, directly
# or through others, and no others. Only tests and benchmarks can include tests/.

set(TESSARY_INCLUDES ${PROJECT_SOURCE_DIR}/build/include)  # one place for all presets, so that ccache serves them all

# Most files would spend half of their time on the headers of the standard library and the test framework, so these are
# precompiled. Tests are not optimised, because that would take longer than running them. The libraries under test are.
set(common_headers <algorithm> <any> <array> <atomic> <bitset> <chrono> <cmath> <coroutine> <deque> <filesystem>
    <functional> <map> <memory> <mutex> <optional> <ranges> <set> <span> <stop_token> <string> <thread> <unordered_map>
    <unordered_set> <variant> <vector> <glm/gtc/quaternion.hpp>)
add_library(precompiled OBJECT ${PROJECT_SOURCE_DIR}/cmake/precompiled.cpp)
target_precompile_headers(precompiled PRIVATE ${common_headers})

# A project that uses these libraries with add_subdirectory has targets and tests of its own.
if(PROJECT_IS_TOP_LEVEL)
    find_package(GTest REQUIRED)
    find_package(benchmark REQUIRED)
    include(GoogleTest)
    enable_testing()
    add_custom_target(tests)             # all test programs
    add_custom_target(concurrent_tests)  # those with a suite whose name begins with Concurrent
    add_library(precompiled_for_tests OBJECT ${PROJECT_SOURCE_DIR}/cmake/precompiled.cpp)
    target_precompile_headers(precompiled_for_tests PRIVATE ${common_headers} <random> <gmock/gmock.h>)
    target_compile_options(precompiled_for_tests PRIVATE -O0)
    target_link_libraries(precompiled_for_tests PRIVATE GTest::gmock)
endif()

# With TESSARY_JOIN_SOURCES, the files of a subfolder are compiled together, about 70 kB at a time. That takes a third
# of the time, because neighbouring files mostly need the same headers and templates. Names in anonymous namespaces
# must therefore be unique within a subfolder. CMake's own way to join sources uses absolute paths, which ccache cannot
# share between clones.
function(tessary_join_sources list target)
    if(NOT TESSARY_JOIN_SOURCES)
        return()
    endif()
    set(joined ${PROJECT_BINARY_DIR}/joined)
    set(groups)
    foreach(file ${${list}})
        cmake_path(GET file PARENT_PATH folder)
        file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${folder})
        string(MAKE_C_IDENTIFIER ${folder} folder)
        file(SIZE ${file} size)
        math(EXPR size_${folder} "0${size_${folder}} + ${size}")
        math(EXPR piece "${size_${folder}} / 70000")
        set(group ${target}.${folder}_${piece})
        file(RELATIVE_PATH path ${joined} ${file})
        string(APPEND text_${group} "#include \"${path}\"\n")
        list(APPEND groups ${group})
    endforeach()
    list(REMOVE_DUPLICATES groups)
    foreach(group ${groups})
        file(CONFIGURE OUTPUT ${joined}/${group}.cpp CONTENT "${text_${group}}")
    endforeach()
    list(TRANSFORM groups REPLACE "(.+)" "${joined}/\\1.cpp")
    set(${list} ${groups} PARENT_SCOPE)
endfunction()

# Sets the variable to the sources that match the patterns. A pattern without a match is an error.
function(tessary_find_sources variable)
    set(sources)
    foreach(pattern ${ARGN})
        file(GLOB_RECURSE found CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${pattern})
        if(NOT found)
            message(FATAL_ERROR "No source matches ${pattern}")
        endif()
        list(APPEND sources ${found})
    endforeach()
    set(${variable} ${sources} PARENT_SCOPE)
endfunction()

# Makes one folder includable, as "wire/..." for src/wire and under its own path for any other. The include directory
# holds nothing but a link to that folder, so an include of a library that is not used fails.
function(tessary_include_folder target scope folder)
    string(REGEX REPLACE "^src/" "" path ${folder})
    string(REPLACE "/" "_" name ${path})
    set(link ${TESSARY_INCLUDES}/${name}/${path})
    get_filename_component(linked ${link} REALPATH)
    if(NOT linked STREQUAL ${PROJECT_SOURCE_DIR}/${folder})  # none yet, or the project has been copied
        cmake_path(GET link PARENT_PATH parent)
        file(MAKE_DIRECTORY ${parent})
        file(CREATE_LINK ${PROJECT_SOURCE_DIR}/${folder} ${link} SYMBOLIC)
    endif()
    target_include_directories(${target} ${scope} ${TESSARY_INCLUDES}/${name})
endfunction()

# A library of the sources in FOLDER: all of them, or those that SOURCES lists.
function(tessary_library name)
    cmake_parse_arguments(ARG "" "FOLDER" "SOURCES;USES" ${ARGN})
    if(NOT ARG_SOURCES)
        set(ARG_SOURCES *.cpp)
    endif()
    list(TRANSFORM ARG_SOURCES PREPEND ${ARG_FOLDER}/)
    tessary_find_sources(sources ${ARG_SOURCES})
    tessary_join_sources(sources ${name})
    add_library(${name} STATIC ${sources})
    tessary_include_folder(${name} PUBLIC ${ARG_FOLDER})
    target_link_libraries(${name} PUBLIC ${ARG_USES})
    target_precompile_headers(${name} REUSE_FROM precompiled)
endfunction()

function(tessary_compile_as_test target)
    target_include_directories(${target} PRIVATE ${PROJECT_SOURCE_DIR})
    target_compile_options(${target} PRIVATE -O0)
    target_precompile_headers(${target} REUSE_FROM precompiled_for_tests)
endfunction()

# Test code that several programs share.
function(tessary_test_library name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    tessary_find_sources(sources ${ARG_SOURCES})
    add_library(${name} STATIC ${sources})
    tessary_compile_as_test(${name})
    target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${ARG_USES} GTest::gmock)
endfunction()

# The test program of tests/FOLDER: of all its sources, or of those that match SOURCES. PROPERTIES are those of CTest,
# for each of its tests.
function(tessary_tests folder)
    cmake_parse_arguments(ARG "" "SOURCES" "USES;PROPERTIES" ${ARGN})
    if(NOT ARG_SOURCES)
        set(ARG_SOURCES *.cpp)
    endif()
    string(REPLACE "/" "_" name ${folder}_tests)
    tessary_find_sources(sources tests/${folder}/${ARG_SOURCES})
    execute_process(COMMAND grep -qE "^TEST(_F|_P)?\\(Concurrent" ${sources} RESULT_VARIABLE is_sequential)
    tessary_join_sources(sources ${name})
    add_executable(${name} ${sources})
    tessary_compile_as_test(${name})
    target_link_libraries(${name} PRIVATE ${ARG_USES} GTest::gmock GTest::gtest_main)
    add_dependencies(tests ${name})
    if(NOT is_sequential)
        add_dependencies(concurrent_tests ${name})
    endif()
    gtest_discover_tests(${name} TEST_PREFIX "${folder}: " DISCOVERY_MODE PRE_TEST
        PROPERTIES TIMEOUT 600 ${ARG_PROPERTIES})
endfunction()

# A folder of src/ or local/ with its tests and, if it has one, its benchmark. Only those two use TESTS_USE.
function(tessary_folder folder)
    cmake_parse_arguments(ARG "" "" "USES;TESTS_USE" ${ARGN})
    string(REGEX REPLACE "^src/" "" path ${folder})
    string(REPLACE "/" "_" name ${path})
    tessary_library(${name} FOLDER ${folder} USES ${ARG_USES})
    if(NOT PROJECT_IS_TOP_LEVEL)
        return()
    endif()
    tessary_tests(${path} USES ${name} ${ARG_TESTS_USE})

    set(bench ${PROJECT_SOURCE_DIR}/bench)
    file(GLOB benches CONFIGURE_DEPENDS ${bench}/${name}.cpp ${bench}/${name}/*.cpp)
    if(benches)
        add_executable(bench_${name} ${benches} ${bench}/support.cpp)
        target_include_directories(bench_${name} PRIVATE ${PROJECT_SOURCE_DIR})
        target_link_libraries(bench_${name} PRIVATE ${name} ${ARG_TESTS_USE} benchmark::benchmark)
        target_precompile_headers(bench_${name} REUSE_FROM precompiled)
    endif()
endfunction()

# A program. It can include the top folder of its first source: apps, examples or tests.
function(tessary_program name)
    cmake_parse_arguments(ARG "" "" "SOURCES;USES" ${ARGN})
    tessary_find_sources(sources ${ARG_SOURCES})
    add_executable(${name} ${sources})
    string(REGEX MATCH "^[^/]+" top "${ARG_SOURCES}")
    tessary_include_folder(${name} PRIVATE ${top})
    target_link_libraries(${name} PRIVATE ${ARG_USES})
    target_precompile_headers(${name} REUSE_FROM precompiled)
endfunction()
