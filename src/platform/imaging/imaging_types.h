// The numbers of items, properties and transfers of imaging devices, as the WIA standard names them.
#pragma once

#include <cstdint>

#include <QUuid>

namespace pixolan {

// clang-format off
enum TImagingProperty : uint32_t {
    // Names without a number continue from the one before, so WIA_DIP_VEND_DESC is 3. A name
    // inserted into such a run would shift those after it.
    WIA_DIP_DEV_ID = 2, WIA_DIP_VEND_DESC, WIA_DIP_DEV_TYPE = 5, WIA_DIP_PORT_NAME, WIA_DIP_DEV_NAME,
    WIA_DIP_SERVER_NAME, WIA_DIP_DRIVER_VERSION = 15, WIA_DPA_CONNECT_STATUS = 1027,
    WIA_DPS_HORIZONTAL_BED_SIZE = 3074, WIA_DPS_VERTICAL_BED_SIZE, // thousandths of an inch
    WIA_DPS_DOCUMENT_HANDLING_CAPABILITIES = 3086, WIA_DPS_DOCUMENT_HANDLING_STATUS,
    WIA_DPS_DOCUMENT_HANDLING_SELECT, WIA_DPS_PAGES = 3096, WIA_DPS_PAGE_SIZE, WIA_IPS_AUTO_DESKEW = 3107,
    WIA_IPS_XSCALING = 3109, WIA_IPS_YSCALING,
    WIA_IPA_ITEM_NAME = 4098, WIA_IPA_FULL_ITEM_NAME, WIA_IPA_ITEM_TIME, WIA_IPA_DATATYPE = 4103, WIA_IPA_DEPTH,
    WIA_IPA_FORMAT = 4106, WIA_IPA_TYMED = 4108, WIA_IPA_CHANNELS_PER_PIXEL, WIA_IPA_BITS_PER_CHANNEL,
    // The three thumbnail numbers must stay adjacent, because camera items test for them as a
    // range.
    WIA_IPA_ITEM_SIZE = 4116, WIA_IPC_THUMBNAIL = 5122, WIA_IPC_THUMB_WIDTH, WIA_IPC_THUMB_HEIGHT,
    WIA_IPS_CUR_INTENT = 6146, WIA_IPS_XRES, WIA_IPS_YRES,
    // These depend on the resolution: at 300 dots per inch, an extent of 2550 pixels covers 8.5
    // inches, which is 8500 in the bed sizes.
    WIA_IPS_XPOS, WIA_IPS_YPOS, WIA_IPS_XEXTENT, WIA_IPS_YEXTENT, // pixels
    WIA_IPS_BRIGHTNESS = 6154, WIA_IPS_CONTRAST, WIA_IPS_ORIENTATION, WIA_IPS_ROTATION, WIA_IPS_THRESHOLD = 6159
};

// Single bits that are combined, except for the mask, which covers them all. The highest bit needs
// the unsigned type.
enum TImagingItemFlag : uint32_t {
    WiaItemTypeImage = 0x1, WiaItemTypeFile = 0x2, WiaItemTypeFolder = 0x4, WiaItemTypeRoot = 0x8,
    WiaItemTypeAudio = 0x20, WiaItemTypeDevice = 0x40, WiaItemTypeDeleted = 0x80, WiaItemTypeStorage = 0x1000,
    WiaItemTypeTransfer = 0x2000, WiaItemTypeVideo = 0x10000, WiaItemTypeRemoved = 0x80000000,
    WiaItemTypeMask = 0x8003FFFF
};

// The range, list and flag bits tell how the valid values of a property are laid out. A writable
// list has 0x23.
enum TImagingAccess : uint32_t {
    WIA_PROP_READ = 0x1, WIA_PROP_WRITE = 0x2, WIA_PROP_SYNC_REQUIRED = 0x4, WIA_PROP_NONE = 0x8,
    WIA_PROP_RANGE = 0x10, WIA_PROP_LIST = 0x20, WIA_PROP_FLAG = 0x40, WIA_PROP_CACHEABLE = 0x10000
};

enum TImagingMessage : uint8_t {
    IT_MSG_DATA_HEADER = 1, IT_MSG_DATA, IT_MSG_STATUS, IT_MSG_TERMINATION, IT_MSG_NEW_PAGE
};
// clang-format on

// Bits of the three properties on document handling.
inline constexpr int WIA_FEEDER = 1, WIA_FLATBED = 2, WIA_DUPLEX = 4, WIA_DETECT_FEED = 32,
                     WIA_AUTO_ADVANCE = 512;
// Alternatives and not bits: 3 isn't a combination of others.
inline constexpr int WIA_DATA_THRESHOLD = 0, WIA_DATA_GRAYSCALE = 2, WIA_DATA_COLOR = 3;
inline constexpr int WIA_INTENT_COLOR = 1, WIA_INTENT_GRAYSCALE = 2, WIA_INTENT_TEXT = 4;
// Camera items offer only the first, as they send a file as a single page.
inline constexpr int TYMED_CALLBACK = 128, TYMED_MULTIPAGE_CALLBACK = 512;

// The image formats differ only in their first 32 bits and share the rest.
constexpr QUuid ImagingFormat(uint32_t number) {
    return {number, 0x0728, 0x11D3, 0x9D, 0x7B, 0x00, 0x00, 0xF8, 0x1E, 0xF3, 0x2E};
}
// This isn't a null QUuid, so `isNull` doesn't detect it; compare with this constant instead.
inline constexpr QUuid WiaImgFmt_UNDEFINED = ImagingFormat(0xB96B3CA9);
inline constexpr QUuid WiaImgFmt_MEMORYBMP = ImagingFormat(0xB96B3CAA); // a packed DIB
inline constexpr QUuid WiaImgFmt_BMP = ImagingFormat(0xB96B3CAB);
inline constexpr QUuid WiaImgFmt_JPEG = ImagingFormat(0xB96B3CAE);

}
