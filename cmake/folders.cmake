# A folder of src/ (or local/) is one library, one test program and one benchmark program.
#
#   tessary_folder(wire USES foundation LIBRARIES ... TESTS_USE ...)
#
# src/wire/*.cpp   -> library wire           #include "wire/..." works only for those who name it in USES
# tests/wire/*.cpp -> program wire_tests     every test case is a test of CTest
# bench/wire.cpp, bench/wire/*.cpp -> program bench_wire
# TESTS_USE names what only tests and benchmarks may include, such as a local server.
# FIXTURES names sources in the tests of other folders that these tests need too.
# Folders that do not exist yet are passed over.

include(GoogleTest)
add_custom_target(tests)             # all test programs
add_custom_target(concurrent_tests)  # those with a suite whose name begins with Concurrent
set(TESSARY_INCLUDES ${CMAKE_SOURCE_DIR}/build/include)  # one place for all presets, so that ccache serves them all

# Reading the headers of the standard library and of the test framework is half of the work for most files, so it is
# done once. Tests are not optimised, which would take longer than running them; what they test is.
set(common_headers <algorithm> <any> <array> <atomic> <bitset> <chrono> <cmath> <coroutine> <deque> <filesystem>
    <functional> <map> <memory> <mutex> <optional> <ranges> <set> <span> <stop_token> <string> <thread> <unordered_map>
    <unordered_set> <variant> <vector> <glm/gtc/quaternion.hpp>)
add_library(precompiled OBJECT ${CMAKE_SOURCE_DIR}/cmake/precompiled.cpp)
target_precompile_headers(precompiled PRIVATE ${common_headers})
add_library(precompiled_for_tests OBJECT ${CMAKE_SOURCE_DIR}/cmake/precompiled.cpp)
target_precompile_headers(precompiled_for_tests PRIVATE ${common_headers} <random> <gmock/gmock.h>)
target_compile_options(precompiled_for_tests PRIVATE -O0)
target_link_libraries(precompiled_for_tests PRIVATE GTest::gmock)

# With TESSARY_JOIN_SOURCES, the files of one subfolder are compiled as one, some 70 kB at a time. That takes a third of
# the time, most of which goes into templates that a file's neighbours use too. So the names in their anonymous
# namespaces must differ. CMake's own way to join files writes absolute paths, which the compiler cache cannot share.
function(tessary_join_sources list)
    if(NOT TESSARY_JOIN_SOURCES)
        return()
    endif()
    set(joined ${CMAKE_BINARY_DIR}/joined)
    set(groups)
    foreach(file ${${list}})
        cmake_path(ABSOLUTE_PATH file BASE_DIRECTORY ${CMAKE_SOURCE_DIR})
        cmake_path(GET file PARENT_PATH folder)
        file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${folder})
        string(MAKE_C_IDENTIFIER ${folder} folder)
        file(SIZE ${file} size)
        math(EXPR size_${folder} "0${size_${folder}} + ${size}")
        math(EXPR piece "${size_${folder}} / 70000")
        set(group ${folder}_${piece})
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

# The test program of tests/FOLDER. PROPERTIES are those of CTest, for each of its tests.
function(tessary_tests folder)
    cmake_parse_arguments(ARG "" "" "USES;FIXTURES;PROPERTIES" ${ARGN})
    string(REPLACE "/" "_" name ${folder})
    file(GLOB_RECURSE tests CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tests/${folder}/*.cpp)
    if(NOT tests)
        return()
    endif()
    execute_process(COMMAND grep -qE "^TEST(_F|_P)?\\(Concurrent" ${tests} RESULT_VARIABLE is_sequential)
    if(NOT is_sequential)
        add_dependencies(concurrent_tests ${name}_tests)
    endif()
    tessary_join_sources(tests)
    add_executable(${name}_tests ${tests} ${ARG_FIXTURES})
    target_include_directories(${name}_tests PRIVATE ${CMAKE_SOURCE_DIR})
    target_compile_options(${name}_tests PRIVATE -O0)
    target_precompile_headers(${name}_tests REUSE_FROM precompiled_for_tests)
    target_link_libraries(${name}_tests PRIVATE ${ARG_USES} GTest::gmock GTest::gtest_main)
    add_dependencies(tests ${name}_tests)
    gtest_discover_tests(${name}_tests TEST_PREFIX "${folder}: " DISCOVERY_MODE PRE_TEST
        PROPERTIES TIMEOUT 120 ${ARG_PROPERTIES})
endfunction()

function(tessary_folder folder)
    cmake_parse_arguments(ARG "" "" "USES;LIBRARIES;TESTS_USE;FIXTURES" ${ARGN})
    if(folder MATCHES "^local/")
        set(source ${CMAKE_SOURCE_DIR}/${folder})
    else()
        set(source ${CMAKE_SOURCE_DIR}/src/${folder})
    endif()
    if(NOT IS_DIRECTORY ${source})
        return()
    endif()
    string(REPLACE "/" "_" name ${folder})

    list(TRANSFORM ARG_USES REPLACE "/" "_")
    list(TRANSFORM ARG_TESTS_USE REPLACE "/" "_")
    set(uses)
    foreach(used ${ARG_USES})
        list(APPEND uses $<TARGET_NAME_IF_EXISTS:${used}>)
    endforeach()
    set(tests_use)
    foreach(used ${ARG_TESTS_USE})
        list(APPEND tests_use $<TARGET_NAME_IF_EXISTS:${used}>)
    endforeach()

    # The folder's headers stand alone under their own include path: an include of a folder that is not linked fails.
    get_filename_component(parent ${folder} DIRECTORY)
    file(MAKE_DIRECTORY ${TESSARY_INCLUDES}/${name}/${parent})
    if(NOT EXISTS ${TESSARY_INCLUDES}/${name}/${folder})
        file(CREATE_LINK ${source} ${TESSARY_INCLUDES}/${name}/${folder} SYMBOLIC)
    endif()

    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${source}/*.cpp)
    list(FILTER files EXCLUDE REGEX "/main\\.cpp$")
    if(files)
        tessary_join_sources(files)
        add_library(${name} STATIC ${files})
        target_precompile_headers(${name} REUSE_FROM precompiled)
        set(scope PUBLIC)
    else()
        add_library(${name} INTERFACE)
        set(scope INTERFACE)
    endif()
    target_include_directories(${name} ${scope} ${TESSARY_INCLUDES}/${name})
    target_link_libraries(${name} ${scope} ${uses} ${ARG_LIBRARIES})

    tessary_tests(${folder} USES ${name} ${tests_use} FIXTURES ${ARG_FIXTURES})

    file(GLOB benches CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/bench/${name}.cpp ${CMAKE_SOURCE_DIR}/bench/${name}/*.cpp)
    if(benches)
        add_executable(bench_${name} ${benches} ${CMAKE_SOURCE_DIR}/bench/support.cpp)
        target_include_directories(bench_${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_link_libraries(bench_${name} PRIVATE ${name} ${tests_use} benchmark::benchmark)
        target_precompile_headers(bench_${name} REUSE_FROM precompiled)
    endif()
endfunction()

# Main programs: apps/NAME.cpp opens with the line "// uses: folder folder", and becomes the program NAME.
# Lines "// with: path path" add sources that it shares with tests.
function(tessary_programs)
    file(GLOB programs CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/apps/*.cpp)
    foreach(program ${programs})
        get_filename_component(name ${program} NAME_WE)
        string(REPLACE "_" "-" name ${name})
        set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${program})  # its first line may change
        file(STRINGS ${program} uses REGEX "^// uses: " LIMIT_COUNT 1)
        string(REGEX REPLACE "^// uses: +" "" uses "${uses}")
        string(REPLACE " " ";" uses "${uses}")
        file(STRINGS ${program} shared REGEX "^// with: ")
        string(REGEX REPLACE "// with: +" "" shared "${shared}")
        string(REPLACE " " ";" shared "${shared}")
        add_executable(${name} ${program} ${shared})
        target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR})
        target_precompile_headers(${name} REUSE_FROM precompiled)
        target_link_libraries(${name} PRIVATE ${uses})
    endforeach()
endfunction()
