# The folders of src/ by level. A folder includes its own headers and those of the folders before it in this
# list, which scripts/check-levels reads too.
set(PIXOLAN_LEVELS
  0:platform
  1:foundation
  2:bitmap
  3:params 3:processing
  4:layers
  5:codecs
  6:io
  7:viewer
  8:acquisition 8:effects 8:multiview 8:pdf
  9:dialogs
  10:actions
  11:demo 11:workbench)

# The libraries of all folders up to `level`, as one link group: methods of a low class may be defined in a
# higher folder, so the archives refer to each other.
function(pixolan_libraries_up_to level result)
  set(libraries "")
  foreach(entry IN LISTS PIXOLAN_LEVELS)
    string(REPLACE ":" ";" entry ${entry})
    list(GET entry 0 folder_level)
    list(GET entry 1 folder)
    if(folder_level LESS_EQUAL level AND TARGET pixolan_${folder})
      list(APPEND libraries pixolan_${folder})
    endif()
  endforeach()
  list(JOIN libraries "," libraries)
  set(${result} "$<LINK_GROUP:RESCAN,${libraries}>" PARENT_SCOPE)
endfunction()

# A source file with the list of what starts in the folders up to `level`: each src/<folder>/startup.cpp defines
# `Add<Folder>StartUp`. Without the explicit call the linker would leave those files out of the libraries.
function(pixolan_start_list level result)
  set(declarations "")
  set(calls "")
  foreach(entry IN LISTS PIXOLAN_LEVELS)
    string(REPLACE ":" ";" entry ${entry})
    list(GET entry 0 folder_level)
    list(GET entry 1 folder)
    file(GLOB startup CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${folder}/startup.cpp)
    if(folder_level GREATER_EQUAL 2 AND folder_level LESS_EQUAL level AND startup)
      string(SUBSTRING ${folder} 0 1 initial)
      string(SUBSTRING ${folder} 1 -1 rest)
      string(TOUPPER ${initial} initial)
      string(APPEND declarations "void Add${initial}${rest}StartUp();\n")
      string(APPEND calls "    Add${initial}${rest}StartUp();\n")
    endif()
  endforeach()
  set(file ${CMAKE_BINARY_DIR}/start_list_${level}.cpp)
  file(CONFIGURE OUTPUT ${file} @ONLY CONTENT
    "#include \"foundation/startup.h\"\n\nnamespace pixolan {\n\n${declarations}\nvoid AddLinkedSubsystems() {\n${calls}}\n\n}\n")
  set(${result} ${file} PARENT_SCOPE)
endfunction()
