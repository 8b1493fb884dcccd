# How the engine is compiled and linked.
#
#   engine_folder([FLOOR] [LIBRARIES lib...] [OPTIONS option...])
#                                       a folder of engine sources
#   engine_tests([FLOOR] [LIBRARIES lib...])
#                                       a folder of tests: one executable, registered with CTest
#   engine_shaders(text...)             shader texts that the GPU layer shall know, of such a folder or of a game's
#
# Every engine source is compiled once and linked twice: into QuarnPlayer, which exports only its entry and the
# allocation operators, and into QuarnPlayerVisible, which shows everything to the tests. Objects go into both
# directly: an archive would drop the files that only register something.
#
# FLOOR folders are what all others stand on: strings, containers, memory, threads, jobs, mathematics, the log. They link
# without the rest, as EngineFloor, and so do their tests: a change there is tried long before the engine is built. What
# scripts call of them ("*Calls.cpp") belongs to the rest, with its tests ("*CallsTest.cpp").

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS ON)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

set(ENGINE_SANITIZER "" CACHE STRING "address, thread or nothing")
option(ENGINE_ASSERTIONS "check what headers promise while the game runs (Runtime/Core/Assert.h)")

# Other clones share the cache as long as their build folder lies in the same place inside them.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1
    CCACHE_DEPEND=1 CCACHE_PCH_EXTSUM=1 CCACHE_SLOPPINESS=pch_defines,time_macros ${CCACHE})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_C_COMPILER_LAUNCHER})
endif()
find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()

include_directories(${CMAKE_SOURCE_DIR})
add_compile_options(
  -ffile-prefix-map=${CMAKE_SOURCE_DIR}/= -fmacro-prefix-map=../../=
  -fno-semantic-interposition -ftls-model=initial-exec
  -mcx16 -msse4.1
  -ffp-contract=off # results are the same to the last digit, whatever the compiler fuses
  -fexceptions -fasynchronous-unwind-tables # script exceptions cross engine frames, C ones included
  -Wall -Wextra -Werror -Wno-unused-parameter -Wno-missing-field-initializers
  # g++ 12 warns falsely about plain use of the standard library
  -Wno-restrict -Wno-error=array-bounds -Wno-error=stringop-overflow -Wno-error=stringop-overread
  -Wno-error=maybe-uninitialized -Wno-error=free-nonheap-object
  $<$<COMPILE_LANGUAGE:CXX>:-Wno-error=dangling-pointer>)
add_compile_definitions(RAPIDJSON_WRITE_DEFAULT_FLAGS=2)
if(ENGINE_ASSERTIONS)
  add_compile_definitions(ENGINE_ASSERTIONS=1 _GLIBCXX_ASSERTIONS)
endif()
if(ENGINE_SANITIZER)
  add_compile_options(-fsanitize=${ENGINE_SANITIZER} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${ENGINE_SANITIZER})
  add_compile_definitions(ENGINE_SANITIZER=1)
endif()

# Tests/Support/EngineTrace.h hears of it.
option(ENGINE_TRACED "engine sources tell which ways they take")
function(engine_trace target)
  if(ENGINE_TRACED AND TARGET ${target})
    target_compile_options(${target} PRIVATE -fsanitize-coverage=trace-pc,trace-cmp)
  endif()
endfunction()

# Headers that many sources include are read once. Sources still include what they use: -DENGINE_PRECOMPILED=OFF tells
# where one doesn't.
option(ENGINE_PRECOMPILED "read standard headers once for all sources" ON)
set(standardHeaders <algorithm> <array> <atomic> <bit> <cmath> <cstring> <functional> <map> <memory> <optional> <span>
  <string> <vector>)

function(engine_precompile name)
  if(NOT ENGINE_PRECOMPILED)
    return()
  endif()
  set(folder ${CMAKE_BINARY_DIR}/precompiled)
  file(CONFIGURE OUTPUT ${folder}/${name}.cpp CONTENT "")
  add_library(${name} OBJECT ${folder}/${name}.cpp)
  target_precompile_headers(${name} PRIVATE ${ARGN})
  # The result differs from clone to clone. The compiler cache takes this in its place.
  string(MD5 sum "${ARGN} ${CMAKE_CXX_COMPILER_VERSION} ${CMAKE_CXX_FLAGS} ${ENGINE_SANITIZER}")
  file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/CMakeFiles/${name}.dir/cmake_pch.hxx.gch.sum CONTENT ${sum})
endfunction()
engine_precompile(StandardHeaders ${standardHeaders})
engine_trace(StandardHeaders)
engine_precompile(TestHeaders ${standardHeaders} <gtest/gtest.h> <gmock/gmock.h>)
if(TARGET TestHeaders)
  target_compile_options(TestHeaders PRIVATE -fPIE) # as programs are compiled
endif()

function(engine_use_precompiled target name)
  if(ENGINE_PRECOMPILED)
    target_precompile_headers(${target} REUSE_FROM ${name})
  endif()
endfunction()

# What tools/setup has built
if(DEFINED ENV{ENGINE_KITS})
  set(kits $ENV{ENGINE_KITS})
else()
  set(kits $ENV{HOME}/.cache/quarn-kits)
endif()
set(setup "tools/setup")
set(physx ${kits}/PhysX)
if(ENGINE_SANITIZER STREQUAL thread)
  set(setup "PRESET=tsan tools/setup")
  set(physx ${kits}/PhysX-thread)
endif()
function(engine_kit name folder)
  if(NOT EXISTS ${folder}/lib/recipe)
    message(FATAL_ERROR "${name} is missing: \"${setup}\" builds it")
  endif()
  add_library(${name} STATIC IMPORTED GLOBAL)
  set_target_properties(${name} PROPERTIES IMPORTED_LOCATION ${folder}/lib/lib${name}.a
    INTERFACE_INCLUDE_DIRECTORIES ${folder}/include)
endfunction()
engine_kit(PhysX ${physx})
engine_kit(tess2 ${kits}/tess2)
engine_kit(mbedtls ${kits}/mbedtls)
engine_kit(curl ${kits}/curl)
target_compile_definitions(mbedtls INTERFACE MBEDTLS_USER_CONFIG_FILE=<engine_config.h>)
target_compile_definitions(curl INTERFACE CURL_STATICLIB)
target_link_libraries(curl INTERFACE z)
# For tests that look into PhysX: the engine has the rest
add_library(PhysXHeaders INTERFACE)
target_include_directories(PhysXHeaders SYSTEM INTERFACE ${physx}/include)
# For the file that gives curl its TLS
add_library(CurlPrivate INTERFACE)
target_include_directories(CurlPrivate SYSTEM INTERFACE ${kits}/curl/private)
target_compile_definitions(CurlPrivate INTERFACE HAVE_CONFIG_H BUILDING_LIBCURL)
target_link_libraries(CurlPrivate INTERFACE curl)

function(engine_name_of_folder out)
  file(RELATIVE_PATH name ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(MAKE_C_IDENTIFIER ${name} name) # games may lie in folders with any name
  set(${out} ${name} PARENT_SCOPE)
endfunction()

function(engine_folder)
  cmake_parse_arguments(ARG "FLOOR" "" "LIBRARIES;OPTIONS" ${ARGN})
  engine_name_of_folder(name)
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(ARG_FLOOR)
    set_property(GLOBAL APPEND PROPERTY ENGINE_FLOOR ${name})
    set_property(GLOBAL APPEND PROPERTY ENGINE_FLOOR_LIBRARIES ${ARG_LIBRARIES})
    set(calls ${sources})
    list(FILTER calls INCLUDE REGEX "Calls\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "Calls\\.cpp$")
    if(calls)
      add_library(${name}_Calls OBJECT ${calls})
      engine_use_precompiled(${name}_Calls StandardHeaders)
      engine_trace(${name}_Calls)
      set_property(GLOBAL APPEND PROPERTY ENGINE_FOLDERS ${name}_Calls)
    endif()
  endif()
  file(GLOB plain CONFIGURE_DEPENDS *.c)
  set_source_files_properties(${plain} PROPERTIES SKIP_PRECOMPILE_HEADERS ON)
  add_library(${name} OBJECT ${sources} ${plain})
  if(ARG_OPTIONS) # the precompiled headers want the same
    target_compile_options(${name} PRIVATE ${ARG_OPTIONS})
  else()
    engine_use_precompiled(${name} StandardHeaders)
  endif()
  engine_trace(${name})
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES})
  set_property(GLOBAL APPEND PROPERTY ENGINE_FOLDERS ${name})
  set_property(GLOBAL APPEND PROPERTY ENGINE_LIBRARIES ${ARG_LIBRARIES})
endfunction()

function(engine_tests)
  cmake_parse_arguments(ARG "FLOOR" "" "LIBRARIES" ${ARGN})
  engine_name_of_folder(name)
  file(GLOB sources CONFIGURE_DEPENDS *.cpp)
  if(ARG_FLOOR)
    set(calls ${sources})
    list(FILTER calls INCLUDE REGEX "CallsTest\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "CallsTest\\.cpp$")
    engine_test_program(${name} "${sources}" EngineFloor FloorTestSupport ${ARG_LIBRARIES})
    if(calls)
      string(REGEX REPLACE "_Tests$" "_Calls_Tests" name ${name})
      engine_test_program(${name} "${calls}" QuarnPlayerVisible TestSupport)
    endif()
  else()
    engine_test_program(${name} "${sources}" QuarnPlayerVisible TestSupport ${ARG_LIBRARIES})
  endif()
endfunction()

function(engine_test_program name sources)
  add_executable(${name} ${sources})
  engine_use_precompiled(${name} TestHeaders)
  target_link_libraries(${name} PRIVATE ${ARGN} gtest gmock)
  add_test(NAME ${name} COMMAND ${name})
endfunction()

# Of "Clear.metal" the folder's sources may include "Clear.metal.h", which has the text as kClearShader. Of
# "Colored.shader" all Metal texts are known to the layer.
function(engine_shaders)
  engine_name_of_folder(name)
  if(NOT TARGET ${name})
    add_library(${name} OBJECT)
    set_property(GLOBAL APPEND PROPERTY ENGINE_FOLDERS ${name})
  endif()
  file(GLOB included CONFIGURE_DEPENDS *.glsl ${CMAKE_SOURCE_DIR}/Resources/Shaders/*.glsl)
  set(options -O2 -g1 -fsingle-precision-constant -Wno-unused-variable -Wno-unused-but-set-variable)
  if(ENGINE_SANITIZER STREQUAL "address") # it would take minutes for each
    list(APPEND options -fno-sanitize=address)
  endif()
  foreach(text ${ARGN})
    set(twin ${CMAKE_CURRENT_BINARY_DIR}/${text})
    set(source ${CMAKE_CURRENT_SOURCE_DIR}/${text})
    if(text MATCHES "\\.(shader|compute)$")
      add_custom_command(OUTPUT ${twin}.metal COMMAND WriteMetalTexts ${source} ${twin}.metal
        DEPENDS WriteMetalTexts ${source} ${included} VERBATIM)
      set(source ${twin}.metal)
    endif()
    add_custom_command(OUTPUT ${twin}.cpp ${twin}.h COMMAND WriteShaderTwin ${source} ${twin}
      DEPENDS WriteShaderTwin ${source} VERBATIM)
    target_sources(${name} PRIVATE ${twin}.cpp ${twin}.h)
    set_source_files_properties(${twin}.cpp PROPERTIES SKIP_PRECOMPILE_HEADERS ON
      COMPILE_OPTIONS "${options}")
  endforeach()
  target_include_directories(${name} PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
endfunction()

function(engine_objects out)
  set(objects ${ARGN})
  list(TRANSFORM objects REPLACE "(.+)" "$<TARGET_OBJECTS:\\1>")
  set(${out} ${objects} PARENT_SCOPE)
endfunction()

function(engine_libraries)
  get_property(folders GLOBAL PROPERTY ENGINE_FOLDERS)
  get_property(libraries GLOBAL PROPERTY ENGINE_LIBRARIES)
  engine_objects(objects ${folders})

  set(exports ${CMAKE_SOURCE_DIR}/cmake/QuarnPlayer.exports)
  add_library(QuarnPlayer SHARED ${objects})
  target_link_options(QuarnPlayer PRIVATE -Wl,--version-script=${exports} -Wl,-z,defs)
  set_target_properties(QuarnPlayer PROPERTIES LINK_DEPENDS ${exports} PREFIX "" SUFFIX ".dylib")

  get_property(floor GLOBAL PROPERTY ENGINE_FLOOR)
  get_property(floorLibraries GLOBAL PROPERTY ENGINE_FLOOR_LIBRARIES)
  engine_objects(floorObjects ${floor})
  add_library(EngineFloor SHARED ${floorObjects})
  target_link_options(EngineFloor PRIVATE -Wl,-z,defs) # nothing in it may need what stands above
  target_link_libraries(EngineFloor PRIVATE ${floorLibraries} dl pthread)
  set_target_properties(EngineFloor PROPERTIES LINKER_LANGUAGE CXX)

  add_library(QuarnPlayerVisible SHARED ${objects})
  foreach(library QuarnPlayer QuarnPlayerVisible)
    target_link_libraries(${library} PRIVATE ${libraries} dl pthread)
    set_target_properties(${library} PROPERTIES LINKER_LANGUAGE CXX)
  endforeach()
endfunction()
