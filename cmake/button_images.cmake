# The pictures of buttons are drawings of two installed icon themes. They go into the library's resources as
# <prefix><number>.svg, and for dark desktops as <prefix><number>-dark.svg.
find_path(COLIBRE_FOLDER images_colibre_svg.zip PATH_SUFFIXES share/libreoffice/share/config REQUIRED)
find_path(BREEZE_FOLDER breeze/actions/22 PATH_SUFFIXES share/icons REQUIRED)

# From 2000 on. Plain names are Colibre's; "-" leaves a number out. 2078 is a line's start shape, which stands
# where the mouse ended.
set(toolbar_images
  # 2000
  charfontname bold italic underline scaletext alignleft alignright alignhorizontalcenter alignblock
  defaultbullet
  # 2010
  defaultnumbering cut copy paste pasteunformatted undo redo open save saveas
  # 2020
  firstrecord lastrecord prevrecord nextrecord print breeze:color-picker zoom100percent zoomin zoomout
  zoompanning
  # 2030
  breeze:select-rectangular measureline formatobjectmenu duplicatepage rotateleft rotateright mirror
  mirrorvert crop graphicdialog
  # 2040
  outputqualitygrayscale graphicfilterinvert colorsettings graphicfilterpopart breeze:draw-brush
  breeze:tool_spraycan breeze:edit-clone backgroundcolor breeze:draw-eraser toggleobjectrotatemode
  # 2050
  insertdraw merge setobjecttobackground deletepage breeze:trim-to-selection imagecontrol breeze:link
  breeze:remove-link bezierfill framelinecolor
  # 2060
  transformdialog breeze:transform-scale breeze:zoom-original selectobject text drawcaption changepicture
  bezierclose breeze:exchange-positions-clockwise breeze:tool_curve
  # 2070
  breeze:draw-line sendtoback objectbackone objectforwardone bringtofront objectalignleft breeze:snap-angle
  breeze:snap-angle linearrowend linearrowstart
  # 2080
  bmpmask combine editdoc selectall viewformasgrid formatcolumns sortascending - breeze:folder-new
  setdocumentproperties
  # 2090
  exportto saveacopy delete renamepage reload breeze:go-parent-folder zoompage breeze:tools-wizard
  breeze:adjustlevels graphicfiltersmooth
  # 2100
  recsearch downsearch searchdialog insertplugin insertgraphic showmultiplepages orientation zoompagewidth
  spellonline printpreview
  # 2110
  insertdoc moveup movedown newwindow breeze:edit-line-width breeze:edit-select-lasso polygon
  breeze:tool_elliptical_selection breeze:zoom-select rect_unfilled
  # 2120
  circle_unfilled polygon_unfilled line_diagonal breeze:draw-polyline breeze:snap-angle
  breeze:fingerprint breeze:blurimage breeze:blurfx graphicfiltermosaic breeze:brightness-high
  # 2130
  graphicfilterremovenoise breeze:distortionfx breeze:tool_color_eraser)
# From 4000 on.
set(device_images breeze:scanner breeze:camera-photo breeze:drive-removable-media breeze:multimedia-player)
# Two commands share a drawing, and get a sign in its corner.
set(sign_2076 "M14 5h7M17.5 1.5v7")
set(sign_2077 "M14 5h7")

set(button_folder ${CMAKE_CURRENT_BINARY_DIR}/buttons)
set(button_entries "")

function(pixolan_add_button_images prefix number breeze_folder ending colibre breeze)
  set(wanted ${ARGN})
  list(FILTER wanted EXCLUDE REGEX "^(-|breeze:.*)$")
  list(TRANSFORM wanted REPLACE "(.+)" "cmd/lc_\\1.svg")
  if(wanted)
    file(ARCHIVE_EXTRACT INPUT ${COLIBRE_FOLDER}/images_${colibre}_svg.zip
      DESTINATION ${button_folder}/${colibre} PATTERNS ${wanted})
  endif()
  foreach(name IN LISTS ARGN)
    if(name MATCHES "^breeze:(.*)")
      file(READ ${BREEZE_FOLDER}/${breeze}/${breeze_folder}/${CMAKE_MATCH_1}.svg drawing)
    elseif(NOT name STREQUAL "-")
      file(READ ${button_folder}/${colibre}/cmd/lc_${name}.svg drawing)
    endif()
    if(sign_${number})
      string(REPLACE "</svg>" "<path d='${sign_${number}}' stroke='#1e8bcd' stroke-width='2'/></svg>"
        drawing "${drawing}")
    endif()
    if(NOT name STREQUAL "-")
      file(CONFIGURE OUTPUT ${button_folder}/${prefix}${number}${ending}.svg CONTENT "@drawing@" @ONLY)
      string(APPEND button_entries "<file>${prefix}${number}${ending}.svg</file>\n")
    endif()
    math(EXPR number "${number} + 1")
  endforeach()
  set(button_entries "${button_entries}" PARENT_SCOPE)
endfunction()

pixolan_add_button_images(PXTB_ 2000 actions/22 "" colibre breeze ${toolbar_images})
pixolan_add_button_images(PXTB_ 2000 actions/22 -dark colibre_dark breeze-dark ${toolbar_images})
pixolan_add_button_images(PXACQ_ 4000 devices/64 "" colibre breeze ${device_images})
pixolan_add_button_images(PXACQ_ 4000 devices/64 -dark colibre_dark breeze-dark ${device_images})

file(CONFIGURE OUTPUT ${button_folder}/buttons.qrc @ONLY
  CONTENT "<RCC><qresource prefix='/pixolan/buttons'>\n@button_entries@</qresource></RCC>\n")
# The first format has no dates in it, so that every checkout compiles the same.
qt_add_resources(button_source ${button_folder}/buttons.qrc OPTIONS --format-version 1 --no-zstd)
target_sources(pixolan_processing PRIVATE ${button_source})
