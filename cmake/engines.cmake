# The outside libraries.
find_package(PkgConfig REQUIRED)

# What the road from an everyday file to the window needs is linked directly.
find_package(JPEG REQUIRED)
find_package(PNG REQUIRED)
find_package(ZLIB REQUIRED)
find_package(Threads REQUIRED)
pkg_check_modules(DEFLATE REQUIRED IMPORTED_TARGET libdeflate)
pkg_check_modules(LCMS2 REQUIRED IMPORTED_TARGET lcms2)
pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb xcb-composite xcb-randr xcb-xfixes)
target_link_libraries(pixolan_platform PUBLIC
  JPEG::JPEG PNG::PNG ZLIB::ZLIB PkgConfig::DEFLATE PkgConfig::LCMS2 PkgConfig::XCB
  Threads::Threads ${CMAKE_DL_LIBS})
# Some packages ask for -pthread. It would reach this folder alone, and the others couldn't use its precompiled
# header.
foreach(package DEFLATE LCMS2 XCB)
  set_property(TARGET PkgConfig::${package} PROPERTY INTERFACE_COMPILE_OPTIONS)
endforeach()

# Everything else is loaded on first use (platform/engines/engine.h): platform/adapters/<name>.cpp becomes
# pixolan-engines/pixolan-<name>.so. PACKAGES are names of pkg-config; LIBRARIES and INCLUDES serve a library
# that it doesn't know, and NEEDS the variable that is false without it.
add_custom_target(engines)
function(pixolan_engine name)
  cmake_parse_arguments(PARSE_ARGV 1 engine "" "" "PACKAGES;NEEDS;LIBRARIES;INCLUDES")
  set(target engine_${name})
  if(engine_PACKAGES)
    pkg_check_modules(${target} QUIET IMPORTED_TARGET ${engine_PACKAGES})
    set(engine_NEEDS ${target}_FOUND)
    set(engine_LIBRARIES PkgConfig::${target})
  endif()
  if(engine_NEEDS AND NOT ${engine_NEEDS})
    message(NOTICE "Left out, as its library isn't installed: ${name}")
    return()
  endif()
  # A large adapter has further files in a folder of its name.
  file(GLOB further CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/src/platform/adapters/${name}/*.cpp)
  add_library(${target} MODULE ${PROJECT_SOURCE_DIR}/src/platform/adapters/${name}.cpp ${further})
  target_link_libraries(${target} PRIVATE pixolan_platform ${engine_LIBRARIES})
  target_include_directories(${target} SYSTEM PRIVATE ${engine_INCLUDES})
  target_link_options(${target} PRIVATE LINKER:--exclude-libs,ALL LINKER:--no-undefined LINKER:--as-needed)
  set_target_properties(${target} PROPERTIES
    PREFIX "" OUTPUT_NAME pixolan-${name} LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/pixolan-engines)
  add_dependencies(engines ${target})
  install(TARGETS ${target} LIBRARY DESTINATION ${CMAKE_INSTALL_LIBDIR}/pixolan-engines)
endfunction()

# Adapters that read in a process of their own (platform/engines/reader_process.h) find it beside them.
add_executable(pixolan_reader ${PROJECT_SOURCE_DIR}/src/platform/adapters/reader.cpp)
target_link_libraries(pixolan_reader PRIVATE ${CMAKE_DL_LIBS})
target_link_options(pixolan_reader PRIVATE LINKER:--as-needed)
set_target_properties(pixolan_reader PROPERTIES
  OUTPUT_NAME pixolan-reader RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/pixolan-engines)
add_dependencies(engines pixolan_reader)
install(TARGETS pixolan_reader RUNTIME DESTINATION ${CMAKE_INSTALL_LIBDIR}/pixolan-engines)

pixolan_engine(archive PACKAGES libarchive)
pixolan_engine(camera PACKAGES libgphoto2)
pixolan_engine(camera_raw PACKAGES libraw_r)
pixolan_engine(download PACKAGES libcurl)
pixolan_engine(heif PACKAGES libheif)
pixolan_engine(jpeg_xr PACKAGES libjxr)
pixolan_engine(jpeg2000 PACKAGES libopenjp2)
pixolan_engine(spelling PACKAGES hunspell)
pixolan_engine(svg PACKAGES librsvg-2.0)
pixolan_engine(svg_reader PACKAGES librsvg-2.0)
find_package(Qt6 REQUIRED COMPONENTS PrintSupport OPTIONAL_COMPONENTS Pdf)
pixolan_engine(print LIBRARIES Qt6::PrintSupport)
pixolan_engine(pdf_display)
pixolan_engine(pdf_reader NEEDS Qt6Pdf_FOUND LIBRARIES Qt6::Pdf)
pixolan_engine(pdf_structure PACKAGES libqpdf)
# OpenCV's package for pkg-config would bring all its modules along.
find_path(OPENCV_INCLUDE_DIR opencv2/photo.hpp PATH_SUFFIXES opencv4)
pixolan_engine(vision NEEDS OPENCV_INCLUDE_DIR
  LIBRARIES opencv_core opencv_imgproc opencv_photo INCLUDES ${OPENCV_INCLUDE_DIR})
pixolan_engine(sound PACKAGES alsa)
pixolan_engine(video PACKAGES libavformat libavcodec libavutil libswscale libswresample)
pixolan_engine(scanner PACKAGES sane-backends)
pixolan_engine(webp PACKAGES libwebp libwebpdemux)
pixolan_engine(magick PACKAGES MagickWand)
