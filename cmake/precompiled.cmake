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

function(add_precompiled name)
  file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
  add_library(${name} OBJECT EXCLUDE_FROM_ALL ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
  target_link_libraries(${name} PRIVATE common)
  target_precompile_headers(${name} PRIVATE ${precompiled_headers} ${ARGN})
  # ccache reads this digest in place of the header's 120 MB, which it would otherwise hash for every unit.
  set(header CMakeFiles/${name}.dir/cmake_pch.hxx.gch)
  add_custom_command(OUTPUT ${header}.sum COMMAND ${CMAKE_COMMAND} -E md5sum ${header} > ${header}.sum
                     DEPENDS ${name} ${CMAKE_CURRENT_BINARY_DIR}/${header})
  add_custom_target(${name}_digest DEPENDS ${header}.sum)
endfunction()

function(use_precompiled target name)
  target_precompile_headers(${target} REUSE_FROM ${name})
  if(CCACHE AND CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_dependencies(${target} ${name}_digest)
  endif()
endfunction()

add_precompiled(precompiled)
if(GTest_FOUND)
  add_precompiled(precompiled_for_tests <future> <random> <gtest/gtest.h>)
  target_link_libraries(precompiled_for_tests PRIVATE GTest::gtest)
endif()
