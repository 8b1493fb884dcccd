# How a game is built.
#
#   engine_game(name SCRIPTS source... DATA source... [LIBRARIES library...])
#
# has a target "nameBundle", which puts "name.app" into the build folder. The sources of DATA are a program that writes
# the game's data into the folder that it is given, with the help of GameData and of the libraries, and knows the name as
# GAME_NAME. It runs in the game's own folder, when it or a file in there has changed, or a shader.
#
#   engine_scripts(name FOLDER folder [ASSEMBLY assembly] SOURCES source...)
#
# builds the sources, the scripting runtime and the engine's classes into "GameAssembly.dylib" in the folder, which the
# player opens by path.
# Classes that name no assembly of their own belong to the given one, "Game.dll" unless said otherwise.

include_guard(GLOBAL)

add_library(ScriptOptions INTERFACE)
target_compile_options(ScriptOptions INTERFACE
  -flifetime-dse=1      # constructors find what the allocation set
  -fnon-call-exceptions # following a null reference throws
  $<$<STREQUAL:${CMAKE_SYSTEM_PROCESSOR},x86_64>:-mno-red-zone>) # and needs a place on the stack for that

function(engine_scripts name)
  cmake_parse_arguments(ARG "" "FOLDER;ASSEMBLY" "SOURCES" ${ARGN})
  if(NOT ARG_ASSEMBLY)
    set(ARG_ASSEMBLY Game.dll)
  endif()
  set(folder ${CMAKE_SOURCE_DIR}/Host/ScriptingRuntime)
  add_library(${name} SHARED ${ARG_SOURCES} ${folder}/Library/GameAssembly.cpp $<TARGET_OBJECTS:ScriptingRuntime>
    $<TARGET_OBJECTS:ScriptClasses>)
  target_compile_definitions(${name} PRIVATE SCRIPT_ASSEMBLY="${ARG_ASSEMBLY}")
  target_link_options(${name} PRIVATE -Wl,--version-script=${folder}/Library/GameAssembly.exports
    -Wl,--wrap=dl_iterate_phdr # SourcePlace.cpp has its own
    -gz=none                   # the first exception reads all debug information, while the game waits
    -Wl,-z,defs)               # the player cannot say which function a library lacks
  target_link_libraries(${name} PRIVATE ScriptOptions backtrace gc dl pthread)
  set_target_properties(${name} PROPERTIES
    OUTPUT_NAME GameAssembly PREFIX "" SUFFIX ".dylib" LIBRARY_OUTPUT_DIRECTORY ${ARG_FOLDER}
    LINK_DEPENDS ${folder}/Library/GameAssembly.exports)
endfunction()

function(engine_game name)
  cmake_parse_arguments(ARG "" "" "SCRIPTS;DATA;LIBRARIES" ${ARGN})
  set(contents ${CMAKE_BINARY_DIR}/${name}.app/Contents)
  engine_scripts(${name}Scripts FOLDER ${contents}/Frameworks SOURCES ${ARG_SCRIPTS})
  add_executable(${name}Data ${ARG_DATA})
  target_link_libraries(${name}Data PRIVATE GameData ${ARG_LIBRARIES})
  target_compile_definitions(${name}Data PRIVATE GAME_NAME="${name}")

  # The program reads them while it runs: shaders, and what else lies in the game's folder, as levels, words and fonts.
  set(inputs)
  foreach(folder ${CMAKE_SOURCE_DIR}/Resources ${CMAKE_SOURCE_DIR}/Samples)
    file(GLOB_RECURSE texts CONFIGURE_DEPENDS ${folder}/*.shader ${folder}/*.glsl ${folder}/*.compute)
    list(APPEND inputs ${texts})
  endforeach()
  set(visible ${CMAKE_CURRENT_SOURCE_DIR}/[^.]*) # not those of git
  file(GLOB files CONFIGURE_DEPENDS LIST_DIRECTORIES false ${visible})
  file(GLOB_RECURSE deeper CONFIGURE_DEPENDS ${visible}/*)
  list(APPEND files ${deeper})
  list(FILTER files EXCLUDE REGEX "(\\.(cpp|h)|/CMakeLists\\.txt)$")
  list(APPEND inputs ${files})

  set(executable ${contents}/MacOS/${name})
  set(info ${CMAKE_CURRENT_SOURCE_DIR}/Info.plist) # names and versions, for games that care
  if(EXISTS ${info})
    configure_file(${info} ${contents}/Info.plist COPYONLY)
  else() # the window's title
    file(CONFIGURE OUTPUT ${contents}/Info.plist CONTENT "<?xml version=\"1.0\" encoding=\"UTF-8\"?>
<plist version=\"1.0\"><dict><key>CFBundleName</key><string>${name}</string></dict></plist>
")
  endif()
  add_custom_command(OUTPUT ${executable}
    COMMAND ${CMAKE_COMMAND} -E make_directory ${contents}/MacOS ${contents}/Frameworks
    COMMAND ${CMAKE_COMMAND} -E create_symlink ../../../lib/QuarnPlayer.dylib ${contents}/Frameworks/QuarnPlayer.dylib
    COMMAND ${CMAKE_COMMAND} -E rm -rf ${contents}/Resources/Data # else the game keeps what is no longer in its data
    COMMAND ${name}Data ${contents}/Resources/Data
    COMMAND ${CMAKE_COMMAND} -E create_symlink
      "../../../Resources/quarn default resources" "${contents}/Resources/quarn default resources"
    COMMAND ${CMAKE_COMMAND} -E copy $<TARGET_FILE:Launcher> ${executable}
    DEPENDS ${name}Data Launcher ${inputs} WORKING_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR} VERBATIM)
  add_custom_target(${name}Bundle ALL DEPENDS ${executable} QuarnPlayer DefaultResources ${name}Scripts)
endfunction()
