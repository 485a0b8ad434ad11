# What `cmake --install` installs beside the engines. Another project then says `find_package(Pixolan)` and links
# `Pixolan::Pixolan`.
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Pixolan)

install(TARGETS pixolan pixolan-workbench)
# By these a file manager offers the workbench for its types.
set(desktop ${PROJECT_SOURCE_DIR}/src/workbench/desktop)
install(FILES ${desktop}/pixolan-workbench.desktop DESTINATION ${CMAKE_INSTALL_DATADIR}/applications)
install(FILES ${desktop}/pixolan-workbench.svg
  DESTINATION ${CMAKE_INSTALL_DATADIR}/icons/hicolor/scalable/apps)
install(FILES ${desktop}/pixolan.xml DESTINATION ${CMAKE_INSTALL_DATADIR}/mime/packages)
# Without its list of types the entry isn't found. A distribution's package makes the list where it is installed.
install(CODE "
  if(\"\$ENV{DESTDIR}\" STREQUAL \"\")
    set(shared \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_DATADIR}\")
    execute_process(COMMAND update-mime-database \"\${shared}/mime\")
    execute_process(COMMAND update-desktop-database \"\${shared}/applications\")
  endif()")
install(TARGETS Pixolan EXPORT PixolanTargets)
install(EXPORT PixolanTargets NAMESPACE Pixolan:: DESTINATION ${package_folder})
install(FILES ${CMAKE_CURRENT_LIST_DIR}/PixolanConfig.cmake DESTINATION ${package_folder})
# The library tells its version itself.
file(STRINGS ${PROJECT_SOURCE_DIR}/src/foundation/pxsettings.h version REGEX "QString VersionStr\\(")
string(REGEX MATCH "[0-9]+(\\.[0-9]+)+" version "${version}")
include(CMakePackageConfigHelpers)
write_basic_package_version_file(${PROJECT_BINARY_DIR}/PixolanConfigVersion.cmake
  VERSION ${version} COMPATIBILITY AnyNewerVersion)
install(FILES ${PROJECT_BINARY_DIR}/PixolanConfigVersion.cmake DESTINATION ${package_folder})
set(headers ${CMAKE_INSTALL_INCLUDEDIR}/pixolan)
install(DIRECTORY ${PROJECT_SOURCE_DIR}/src/ DESTINATION ${headers}
  FILES_MATCHING PATTERN *.h PATTERN *.inc PATTERN adapters EXCLUDE PATTERN demo EXCLUDE
  PATTERN workbench EXCLUDE)
# There the headers name each other by paths that begin with "pixolan/": a program may have a "platform/events.h"
# of its own.
install(CODE "set(headers \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${headers}\")")
install(CODE [[
  file(GLOB_RECURSE headers "${headers}/*.h" "${headers}/*.inc")
  foreach(header IN LISTS headers)
    file(READ "${header}" text)
    string(REGEX REPLACE "#include \"(pixolan/)?" "#include \"pixolan/" text "${text}")
    file(WRITE "${header}" "${text}")
  endforeach()]])
