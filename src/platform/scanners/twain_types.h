// The numbers and records that a program and a source of pictures exchange, with the names of the TWAIN
// standard.
#pragma once

#include <cstdint>
#include <span>
#include <variant>
#include <vector>

#include <QString>

namespace pixolan {

// clang-format off
enum TTwainResult : int16_t {
    // Numbered from 0 by position, up to TWRC_ENDOFLIST = 7. Programs exchange these numbers, so a
    // new name must not shift the others.
    TWRC_SUCCESS, TWRC_FAILURE, TWRC_CHECKSTATUS, TWRC_CANCEL, TWRC_DSEVENT, TWRC_NOTDSEVENT, TWRC_XFERDONE,
    TWRC_ENDOFLIST
};

enum TTwainCondition : uint16_t {
    TWCC_SUCCESS, TWCC_BUMMER, TWCC_LOWMEMORY, TWCC_NODS, TWCC_MAXCONNECTIONS, TWCC_OPERATIONERROR,
    // A number is written out wherever the standard's sequence has a gap; the names after it count
    // on, so TWCC_BADVALUE is 10 and TWCC_SEQERROR 11.
    TWCC_BADPROTOCOL = 9, TWCC_BADVALUE, TWCC_SEQERROR, TWCC_CAPUNSUPPORTED = 13, TWCC_CAPBADOPERATION,
    TWCC_DENIED = 16, TWCC_PAPERJAM = 20, TWCC_PAPERDOUBLEFEED, TWCC_FILEWRITEERROR, TWCC_CHECKDEVICEONLINE,
    TWCC_INTERLOCK, TWCC_NOMEDIA = 29
};

// An operation is named by a group, a kind of data and a message.
enum TTwainGroup : uint32_t { DG_CONTROL = 1, DG_IMAGE = 2 };

enum TTwainData : uint16_t {
    DAT_CAPABILITY = 1, DAT_EVENT, DAT_IDENTITY, DAT_PARENT, DAT_PENDINGXFERS, DAT_SETUPMEMXFER,
    // The image kinds count from 0x101, so DAT_IMAGEFILEXFER is 0x105.
    DAT_SETUPFILEXFER, DAT_STATUS, DAT_USERINTERFACE, DAT_CUSTOMDSDATA = 0xC, DAT_IMAGEINFO = 0x101,
    DAT_IMAGELAYOUT, DAT_IMAGEMEMXFER, DAT_IMAGENATIVEXFER, DAT_IMAGEFILEXFER
};

enum TTwainMessage : uint16_t {
    MSG_NULL, MSG_GET, MSG_GETDEFAULT = 3, MSG_GETFIRST, MSG_GETNEXT, MSG_SET, MSG_RESET,
    MSG_XFERREADY = 0x101, MSG_CLOSEDSREQ, MSG_CLOSEDSOK, MSG_OPENDSM = 0x301, MSG_CLOSEDSM,
    MSG_OPENDS = 0x401, MSG_CLOSEDS, MSG_USERSELECT, MSG_DISABLEDS = 0x501, MSG_ENABLEDS, MSG_ENABLEDSUIONLY,
    MSG_PROCESSEVENT = 0x601, MSG_ENDXFER = 0x701
};

enum TTwainItemType : int8_t {
    TWTY_INT8, TWTY_INT16, TWTY_INT32, TWTY_UINT8, TWTY_UINT16, TWTY_UINT32, TWTY_BOOL, TWTY_FIX32, TWTY_FRAME,
    TWTY_STR32, TWTY_STR64, TWTY_STR128, TWTY_STR255
};

enum TTwainCapabilityCode : uint16_t {
    // The same counting applies: CAP_FEEDERLOADED is 0x1003. A name put in the middle of a run
    // would renumber those behind it.
    CAP_XFERCOUNT = 0x0001, CAP_CAPTION = 0x1001, CAP_FEEDERENABLED, CAP_FEEDERLOADED,
    CAP_SUPPORTEDCAPS = 0x1005, CAP_AUTOFEED = 0x1007, CAP_INDICATORS = 0x100B, CAP_PAPERDETECTABLE = 0x100D,
    CAP_UICONTROLLABLE, CAP_DEVICEONLINE, CAP_AUTOSCAN, CAP_DUPLEX = 0x1012, CAP_DUPLEXENABLED,
    CAP_ENABLEDSUIONLY, CAP_CUSTOMDSDATA, CAP_DOUBLEFEEDDETECTION = 0x103F,
    ICAP_COMPRESSION = 0x0100, ICAP_PIXELTYPE, ICAP_UNITS, ICAP_XFERMECH, ICAP_AUTOBRIGHT = 0x1100,
    ICAP_BRIGHTNESS, ICAP_CONTRAST = 0x1103, ICAP_FILTER = 0x1106, ICAP_GAMMA = 0x1108, ICAP_HIGHLIGHT = 0x110A,
    ICAP_ORIENTATION = 0x1110, ICAP_PHYSICALWIDTH, ICAP_PHYSICALHEIGHT, ICAP_SHADOW, ICAP_XRESOLUTION = 0x1118,
    ICAP_YRESOLUTION, ICAP_PIXELFLAVOR = 0x111F, ICAP_PLANARCHUNKY, ICAP_ROTATION, ICAP_SUPPORTEDSIZES,
    ICAP_THRESHOLD, ICAP_XSCALING, ICAP_YSCALING, ICAP_BITDEPTH = 0x112B, ICAP_UNDEFINEDIMAGESIZE = 0x112D,
    ICAP_AUTODISCARDBLANKPAGES = 0x1134, ICAP_AUTOMATICBORDERDETECTION = 0x1150, ICAP_AUTOMATICDESKEW,
    ICAP_AUTOMATICROTATE, ICAP_AUTOSIZE = 0x1156, ICAP_AUTOMATICCOLORENABLED = 0x1159
};
// clang-format on

inline constexpr int TWPT_BW = 0, TWPT_GRAY = 1, TWPT_RGB = 2;
inline constexpr int TWSX_NATIVE = 0, TWSX_FILE = 1, TWSX_MEMORY = 2;
inline constexpr int TWFF_TIFF = 0, TWFF_BMP = 2, TWFF_JFIF = 4, TWFF_PNG = 7;
inline constexpr int TWUN_INCHES = 0, TWCP_NONE = 0, TWPC_CHUNKY = 0;
inline constexpr int TWPF_CHOCOLATE = 0, TWPF_VANILLA = 1; // CHOCOLATE: 0 is black; VANILLA: 0 is white
inline constexpr int TWBP_DISABLE = -2, TWBP_AUTO = -1;
inline constexpr uint16_t TWLG_USERLOCALE = 0xFFFF, TWCY_USA = 1;

// Describe sets the id, the version and the three names; the other members keep the defaults given
// here.
struct TTwainIdentity {
    // The position in the scanner list plus 1. OpenSource doesn't look at it, but finds the
    // scanner by ProductName.
    uint32_t Id = 0;
    uint16_t Language = TWLG_USERLOCALE;
    uint16_t Country = TWCY_USA;
    QString VersionInfo;
    uint16_t ProtocolMajor = 1;
    uint16_t ProtocolMinor = 9;
    uint32_t SupportedGroups = uint32_t(DG_CONTROL) | DG_IMAGE;
    QString Manufacturer;
    QString ProductFamily;
    QString ProductName;
};

// The four containers. All numbers are stored as doubles, which hold every type exactly.
struct TTwainOneValue {
    // A double has 53 bits of precision, enough for 32-bit integers and for TWTY_FIX32 with its 16
    // bits on each side of the point.
    double Item = 0;
    QString Text; // for the string types
};
struct TTwainArray {
    std::vector<double> Items;
};
struct TTwainEnumeration {
    std::vector<double> Items;
    // A position, not a value: with Items 100, 200 and 300, index 1 means 200. It must be adjusted
    // when Items changes.
    int CurrentIndex = 0;
};
struct TTwainRange {
    double MinValue = 0;
    double MaxValue = 0;
    double StepSize = 0;
    // A value itself, unlike the index in an enumeration. A range from 100 to 600 with step 50
    // stands for 11 values.
    double CurrentValue = 0;
};

struct TTwainCapability {
    // Tells how the doubles in the container are to be converted, as they don't carry their type
    // themselves.
    TTwainItemType ItemType = TWTY_UINT16;
    std::variant<TTwainOneValue, TTwainArray, TTwainEnumeration, TTwainRange> Container;
};

struct TTwainImageInfo {
    double XResolution = 0;
    double YResolution = 0;
    int ImageWidth = 0; // either is negative while it is unknown
    int ImageLength = 0;
    int SamplesPerPixel = 0;
    // Of all samples together: 3 samples of 8 bits give 24.
    int BitsPerPixel = 0;
    // GetImageInfo leaves this and Compression at their defaults: samples lie side by side,
    // uncompressed.
    bool Planar = false;
    int PixelType = TWPT_BW;
    int Compression = TWCP_NONE;
};

struct TTwainBufferSizes {
    // TransferMemory refuses a buffer smaller than the page needs, so this is worth asking again
    // in state 6, when the page is known.
    uint32_t MinBufSize = 0;
    uint32_t MaxBufSize = 0;
    uint32_t Preferred = 0;
};

// The caller sets `Memory`; the source fills it and sets the other members.
struct TTwainStrip {
    // Doesn't own the bytes, so the caller's buffer must outlive the call that fills it.
    std::span<uint8_t> Memory;
    uint32_t Compression = TWCP_NONE;
    uint32_t BytesPerRow = 0;
    uint32_t Columns = 0;
    uint32_t Rows = 0;
    // Stays 0, as strips span the full width; YOffset counts the rows of the page delivered
    // before.
    uint32_t XOffset = 0;
    uint32_t YOffset = 0;
    // Rows times BytesPerRow, which can be less than the size of Memory: 50 rows of 2550 bytes
    // give 127500.
    uint32_t BytesWritten = 0;
};

struct TTwainFileSetup {
    // Empty until SetFileSetup is called, so that has to come before TransferFile.
    QString FileName;
    int Format = TWFF_BMP;
};

}
