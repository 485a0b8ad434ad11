# What `cmake --install` installs beside the engines. Another project then says `find_package(Pixolan)` and links
# `Pixolan::Pixolan`.
set(package_folder ${CMAKE_INSTALL_LIBDIR}/cmake/Pixolan)

install(TARGETS pixolan)
install(TARGETS Pixolan EXPORT PixolanTargets)
install(EXPORT PixolanTargets NAMESPACE Pixolan:: DESTINATION ${package_folder})
install(FILES ${CMAKE_CURRENT_LIST_DIR}/PixolanConfig.cmake DESTINATION ${package_folder})
install(DIRECTORY ${PROJECT_SOURCE_DIR}/src/ DESTINATION ${CMAKE_INSTALL_INCLUDEDIR}/pixolan
  FILES_MATCHING PATTERN *.h PATTERN *.inc PATTERN adapters EXCLUDE PATTERN demo EXCLUDE)
