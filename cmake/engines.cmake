# The outside libraries, each named beside the folder whose adapter calls it.
find_package(JPEG REQUIRED)
find_package(PNG REQUIRED)
find_package(ZLIB REQUIRED)
find_package(CURL REQUIRED)
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(LCMS2 REQUIRED IMPORTED_TARGET lcms2)
pkg_check_modules(QPDF REQUIRED IMPORTED_TARGET libqpdf)
pkg_check_modules(XCB REQUIRED IMPORTED_TARGET xcb xcb-composite xcb-randr xcb-xfixes)

set(PIXOLAN_ENGINES_platform
  JPEG::JPEG PNG::PNG ZLIB::ZLIB CURL::libcurl PkgConfig::LCMS2 PkgConfig::QPDF PkgConfig::XCB Threads::Threads)
