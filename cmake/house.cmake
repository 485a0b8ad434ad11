# The folders of src/ by level. A folder includes headers of its own level and of lower ones only;
# scripts/check-levels reads this list too.
set(PIXOLAN_LEVELS
  0:platform
  1:foundation
  2:bitmap
  3:processing 3:params
  4:layers
  5:codecs
  6:io
  7:viewer
  8:effects 8:multiview 8:pdf 8:acquisition
  9:dialogs
  10:actions
  11:demo)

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
