# Two precompiled headers, `precompiled` and `precompiled_for_tests`, which targets take with use_precompiled.
# They hold none of the project's own headers: a change to one of those would rebuild every unit, and their absolute
# paths would keep a clone in another folder from using the compiler cache. Sources still include what they use.
set(precompiled_headers
    <algorithm> <array> <atomic> <charconv> <chrono> <condition_variable> <deque> <filesystem> <functional> <map>
    <memory> <mutex> <optional> <set> <shared_mutex> <span> <stdexcept> <stop_token> <string> <string_view> <thread>
    <unordered_map> <unordered_set> <variant> <vector>
    <boost/describe.hpp> <boost/json/value.hpp> <boost/mp11.hpp> <fmt/format.h>)

# libstdc++ and Boost switch off false warnings of the optimiser with pragmas, which GCC drops from a precompiled header.
string(TOUPPER ${CMAKE_BUILD_TYPE} build_type)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND "${CMAKE_CXX_FLAGS} ${CMAKE_CXX_FLAGS_${build_type}}" MATCHES "-O[^0]")
  target_compile_options(common INTERFACE -Wno-array-bounds -Wno-stringop-overflow -Wno-stringop-overread
                                          -Wno-error=maybe-uninitialized)
endif()

# Clang writes the path of its folder into a precompiled header, which therefore can't come from the compiler cache. Units
# can, as long as no argument holds that path: CMake would also name the header's source.
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
endif()

function(add_precompiled name)
  file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
  add_library(${name} OBJECT EXCLUDE_FROM_ALL ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
  target_link_libraries(${name} PRIVATE common)
  target_precompile_headers(${name} PRIVATE ${precompiled_headers} ${ARGN})
  if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER "")
  endif()
  # ccache reads this digest of the header's text in place of the precompiled form, which is large and, with Clang, differs
  # between folders.
  set(header CMakeFiles/${name}.dir/cmake_pch.hxx)
  set(digest ${header}${CMAKE_PCH_EXTENSION}.sum)
  add_custom_command(OUTPUT ${digest}
    COMMAND ${CMAKE_CXX_COMPILER} -std=c++20 "-I$<JOIN:$<TARGET_PROPERTY:${name},INCLUDE_DIRECTORIES>,;-I>"
            -E -P -w ${header} -o ${header}.txt
    COMMAND ${CMAKE_COMMAND} -E md5sum ${header}.txt > ${digest}
    DEPENDS ${name} ${CMAKE_CURRENT_BINARY_DIR}/${header}${CMAKE_PCH_EXTENSION} COMMAND_EXPAND_LISTS)
  add_custom_target(${name}_digest DEPENDS ${digest})
endfunction()

function(use_precompiled target name)
  target_precompile_headers(${target} REUSE_FROM ${name})
  if(CCACHE)
    add_dependencies(${target} ${name}_digest)
  endif()
endfunction()

add_precompiled(precompiled)
if(GTest_FOUND)
  add_precompiled(precompiled_for_tests <future> <random> <gtest/gtest.h>)
  target_link_libraries(precompiled_for_tests PRIVATE GTest::gtest)
endif()
