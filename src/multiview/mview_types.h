// Enumerations of the thumbnail views.
#pragma once

#include <cstdint>

#include <QString>

#include "platform/set.h"

namespace pixolan {

// Where a cell puts its picture and its three texts.
enum TPXMStyle : uint8_t {
    pxmsFlat,        // the top text above the picture, the others below
    pxmsFlatAndWide, // the texts to the right of the picture
    pxmsColumns,     // a line for each entry: a small picture, and a column for each text
    pxmsFilenames,   // a small picture and one text
    pxmsLargeFlat    // as pxmsFlat; the commands show it at twice the zoom
};

enum TPXMDisplayMode : uint8_t { mdGrid, mdSingle };

// What the view keeps of a picture that was loaded from its file at full size.
enum TPXStoreType : uint8_t {
    pxtNormal,   // the list keeps it
    pxtThumb,    // only its thumbnail stays, unless it was edited
    pxtFastThumb // the same, but a thumbnail embedded in the file may be used
};

enum TPXFolderImageType : uint8_t { pxftUnknown, pxftSupportedImage, pxftFile, pxftFolder };

enum TPXMMouseInteractItem : uint8_t { mmiScroll, mmiSelect };
using TPXMMouseInteract = TSet<TPXMMouseInteractItem, uint8_t>;
enum TPXMKeyInteractItem : uint8_t { mkiMoveSelected };
using TPXMKeyInteract = TSet<TPXMKeyInteractItem, uint8_t>;

enum TPXMultiSelectionOption : uint8_t { pxmoDontSelectOnAdd };
using TPXMultiSelectionOptions = TSet<TPXMultiSelectionOption, uint8_t>;

// The first two lead to the previous and the next entry. These change sides in a window that runs from right
// to left.
enum TPXSeek : uint8_t { iskLeft, iskRight, iskUp, iskDown, iskFirst, iskLast, iskPageUp, iskPageDown };

// The library's popup menus: for a click on empty space, and for one on an entry.
enum TPXMViewMenu : uint8_t { pxmvDefault, pxmvSelection };
using TPXMViewMenus = TSet<TPXMViewMenu, uint8_t>;

enum TPXPixolanMViewSortBy : uint8_t {
    pxsbNone,
    pxsbFilename,
    pxsbFilenameWithoutPath,
    pxsbFileType,
    pxsbFileSize,
    pxsbCreateDate,
    pxsbEditDate,
    pxsbImageSize // the number of pixels
};

// The text of a cell whose entry has none of its own.
enum TPXPixolanMViewDefaultText : uint8_t {
    pxdtNone,
    pxdtFilename,
    pxdtFilePath, // the folder
    pxdtImageDimensions,
    pxdtImageDimAndSize,
    pxdtFileSize,
    pxdtFileCreateDate,
    pxdtFileEditDate,
    pxdtFileType,
    pxdtLayerNameKind,
    pxdtLayerDescription,
    pxdtLayerKind,
    pxdtLayerSizeAndPos
};

QString GetMViewColumnName(TPXPixolanMViewDefaultText column);
// Returns pxsbNone for a column by which entries can't be sorted.
TPXPixolanMViewSortBy SortKeyOfColumn(TPXPixolanMViewDefaultText column);

}
