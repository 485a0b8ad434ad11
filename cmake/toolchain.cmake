# What every source file is compiled with, and the faster tools where they are installed.

# Results next to a truncation depend on each operation being rounded by itself.
add_compile_options(-ffp-contract=off -Wall -Wextra -Wno-missing-field-initializers)
# Qt wants position-independent code, which by itself would keep every public function from being inlined.
add_compile_options(-fno-semantic-interposition)
add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,GNU>:-fpch-preprocess>)
if(PIXOLAN_WARNINGS_AS_ERRORS)
  add_compile_options(-Werror)
endif()

if(PIXOLAN_SANITIZE)
  add_compile_options(-fsanitize=${PIXOLAN_SANITIZE} -fno-omit-frame-pointer -fno-sanitize-recover=all)
  add_link_options(-fsanitize=${PIXOLAN_SANITIZE})
endif()

# The static libraries become parts of shared ones. Some versions of Qt ask for this themselves.
add_compile_options(-fPIC)

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_C_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/cached-compile)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/cached-compile)
endif()

find_program(MOLD mold)
if(MOLD)
  add_link_options(-fuse-ld=mold)
endif()
