// The settings that TWAIN and WIA share, converted to the terms of the selected API.
#include "acquisition/pxtwain.h"
#include "acquisition/pxwia.h"
#include "acquisition/pxxAcquire.h"

namespace pixolan {

// TWAIN keeps this flag in its own parameters. For WIA it is a field of this class, and without a
// selected API the answer is false.
bool TPXAcquireParams::VisibleDialog() {
    return Twain() ? Twain()->VisibleDialog : Wia() && fWIAVisibleDialog;
}

void TPXAcquireParams::SetVisibleDialog(bool visible) {
    if (Twain())
        Twain()->VisibleDialog = visible;
    else if (Wia())
        fWIAVisibleDialog = visible;
}

// A count of 0 is reported as -1, which covers WIA, where 0 pages means all pages, and also the
// case that no API is selected.
int TPXAcquireParams::AcquireCount() {
    const int count = Twain() ? Twain()->AcceptedImages()
                      : Wia() ? Wia()->GetItemProperty(WIA_DPS_PAGES).toInt()
                              : 0;
    return count == 0 ? -1 : count;
}

void TPXAcquireParams::SetAcquireCount(int count) {
    if (Twain())
        Twain()->SetAcceptedImages(count);
    else if (Wia())
        Wia()->SetItemProperty(WIA_DPS_PAGES, std::max(count, -1));
}

// Without a selected API the device counts as online. For WIA the lowest bit of the connection
// status decides.
bool TPXAcquireParams::DeviceOnline() {
    return Twain() ? Twain()->DeviceOnline() : !Wia() || WiaHas(WIA_DPA_CONNECT_STATUS, 1);
}

// Numbers

struct TPXAcquireParams::TNumber {
    // Pointer to the accessor of `TPXTwainParams` that returns the list for this setting. Together
    // with the WIA property it lets one getter and one setter serve all numeric settings.
    TPXDoubleList& (TPXTwainParams::*List)();
    uint32_t Property;
};

// Reads the current value of the TWAIN list or the WIA property; 0 if no API is selected.
double TPXAcquireParams::Number(const TNumber& setting) {
    if (Twain())
        return (Twain()->*setting.List)().CurrentValue();
    return Wia() ? Wia()->GetItemProperty(setting.Property).toDouble() : 0;
}

void TPXAcquireParams::SetNumber(const TNumber& setting, double value) {
    // Only the two scalings reach WIA with their fraction. Other numbers are cut towards zero, so
    // a resolution of 299.9 is written as 299. TWAIN receives each value unchanged.
    const bool hasFraction = setting.Property == WIA_IPS_XSCALING || setting.Property == WIA_IPS_YSCALING;
    if (Twain())
        (Twain()->*setting.List)().SetCurrentValue(value);
    else if (Wia())
        Wia()->SetItemPropertyVariant(setting.Property, hasFraction ? value : std::trunc(value));
}

double TPXAcquireParams::XResolution() {
    return Number({&TPXTwainParams::XResolution, WIA_IPS_XRES});
}

void TPXAcquireParams::SetXResolution(double dpi) {
    SetNumber({&TPXTwainParams::XResolution, WIA_IPS_XRES}, dpi);
}

double TPXAcquireParams::YResolution() {
    return Number({&TPXTwainParams::YResolution, WIA_IPS_YRES});
}

void TPXAcquireParams::SetYResolution(double dpi) {
    SetNumber({&TPXTwainParams::YResolution, WIA_IPS_YRES}, dpi);
}

double TPXAcquireParams::XScaling() {
    return Number({&TPXTwainParams::XScaling, WIA_IPS_XSCALING});
}

void TPXAcquireParams::SetXScaling(double value) {
    SetNumber({&TPXTwainParams::XScaling, WIA_IPS_XSCALING}, value);
}

double TPXAcquireParams::YScaling() {
    return Number({&TPXTwainParams::YScaling, WIA_IPS_YSCALING});
}

void TPXAcquireParams::SetYScaling(double value) {
    SetNumber({&TPXTwainParams::YScaling, WIA_IPS_YSCALING}, value);
}

double TPXAcquireParams::Contrast() {
    return Number({&TPXTwainParams::Contrast, WIA_IPS_CONTRAST});
}

void TPXAcquireParams::SetContrast(double value) {
    SetNumber({&TPXTwainParams::Contrast, WIA_IPS_CONTRAST}, value);
}

double TPXAcquireParams::Brightness() {
    return Number({&TPXTwainParams::Brightness, WIA_IPS_BRIGHTNESS});
}

void TPXAcquireParams::SetBrightness(double value) {
    SetNumber({&TPXTwainParams::Brightness, WIA_IPS_BRIGHTNESS}, value);
}

double TPXAcquireParams::Threshold() {
    return Number({&TPXTwainParams::Threshold, WIA_IPS_THRESHOLD});
}

void TPXAcquireParams::SetThreshold(double value) {
    SetNumber({&TPXTwainParams::Threshold, WIA_IPS_THRESHOLD}, value);
}

// Pixels

namespace {

// One row says how a pixel type is expressed in both APIs. `Bits` counts one channel, so the depth
// of a whole pixel is `Bits * Channels`, for example 8 * 3 = 24.
struct TPixelLayout {
    int TwainType;
    int Bits; // per channel
    int Channels;
    int WiaType;
};

// Indexed by TPXAcquirePixelType.
constexpr TPixelLayout PixelLayouts[] = {{TWPT_BW, 1, 1, WIA_DATA_THRESHOLD},
                                         {TWPT_GRAY, 8, 1, WIA_DATA_GRAYSCALE},
                                         {TWPT_GRAY, 16, 1, WIA_DATA_GRAYSCALE},
                                         {TWPT_RGB, 8, 3, WIA_DATA_COLOR},
                                         {TWPT_RGB, 16, 3, WIA_DATA_COLOR}};

}

// TWAIN sources differ in whether they count the bits of a channel or of a pixel. The last entry
// of the depth list decides: {8, 16} is per channel, whereas {8, 24} is per pixel. An empty list
// is taken as per channel.
static bool BitDepthIsPerChannel(TPXTwainParams& twain) {
    const std::vector<int32_t>& depths = twain.BitDepth().Items();
    return depths.empty() || (depths.back() != 24 && depths.back() != 48);
}

// Gives the depth in the source's own counting. For colour with 16 bits per channel this is 16 if
// the source counts channels and 48 if it counts pixels.
static int TwainDepthOf(const TPixelLayout& layout, TPXTwainParams& twain) {
    return layout.Bits * (BitDepthIsPerChannel(twain) ? 1 : layout.Channels);
}

// Searches the table for the row that matches the current settings. Without a selected API the
// result is full colour, and a combination that no row describes gives `pxapOther`.
TPXAcquirePixelType TPXAcquireParams::PixelType() {
    TPXTwainParams* twain = Twain();
    TPXWia* wia = Wia();
    if (!twain && !wia)
        return pxapFullColor;
    const auto isCurrent = [&](const TPixelLayout& layout) {
        if (wia)
            return wia->GetItemProperty(WIA_IPA_BITS_PER_CHANNEL) == layout.Bits &&
                   wia->GetItemProperty(WIA_IPA_CHANNELS_PER_PIXEL) == layout.Channels;
        // For black and white the TWAIN pixel type alone decides, and the bit depth is not
        // compared.
        return twain->PixelType().CurrentValue() == layout.TwainType &&
               (layout.Bits == 1 || twain->BitDepth().CurrentValue() == TwainDepthOf(layout, *twain));
    };
    // If nothing matches, the search ends at the index 5, one past the last row. That must be the
    // value of `pxapOther`, so a new pixel type needs a new row at the same position.
    static_assert(std::size(PixelLayouts) == pxapOther);
    return TPXAcquirePixelType(std::ranges::find_if(PixelLayouts, isCurrent) - PixelLayouts);
}

// `pxapOther` stands for no particular layout, so setting it changes nothing.
void TPXAcquireParams::SetPixelType(TPXAcquirePixelType type) {
    if (type >= pxapOther)
        return;
    const TPixelLayout& layout = PixelLayouts[type];
    if (TPXTwainParams* twain = Twain()) {
        // The pixel type has to be set before the depth, because in TWAIN the available bit depths
        // depend on the current pixel type.
        twain->PixelType().SetCurrentValue(layout.TwainType);
        // The depth is written only if the source lists it; otherwise the source keeps the depth
        // it has. Black and white needs no depth.
        if (const int depth = TwainDepthOf(layout, *twain);
            layout.Bits > 1 && twain->BitDepth().IndexOf(depth) >= 0)
            twain->BitDepth().SetCurrentValue(depth);
    } else if (TPXWia* wia = Wia()) {
        wia->SetItemProperty(WIA_IPA_BITS_PER_CHANNEL, layout.Bits);
        wia->SetItemProperty(WIA_IPA_CHANNELS_PER_PIXEL, layout.Channels);
        wia->SetItemProperty(WIA_IPA_DATATYPE, layout.WiaType);
        wia->SetItemProperty(WIA_IPS_CUR_INTENT,
                             layout.Channels == 3 ? WIA_INTENT_COLOR : WIA_INTENT_GRAYSCALE);
        // WIA wants the depth of the whole pixel here: 48 for colour with 16 bits per channel,
        // although `WIA_IPA_BITS_PER_CHANNEL` was set to 16.
        wia->SetItemProperty(WIA_IPA_DEPTH, layout.Bits * layout.Channels);
    }
}

// `pxapOther` is always supported. WIA is assumed to support every type, and without a selected
// API no other type is supported.
bool TPXAcquireParams::IsPixelTypeSupported(TPXAcquirePixelType type) {
    TPXTwainParams* twain = Twain();
    if (type >= pxapOther || !twain)
        return type == pxapOther || Wia();
    const TPixelLayout& layout = PixelLayouts[type];
    // A depth of 1 or 8 bits is taken for granted once the pixel type is listed. Only 16 bits per
    // channel must also appear in the depth list, as 16 or 48.
    return twain->PixelType().IndexOf(layout.TwainType) >= 0 &&
           (layout.Bits < 16 || twain->BitDepth().IndexOf(TwainDepthOf(layout, *twain)) >= 0);
}

// Returns the depth as the selected API counts it, which for TWAIN may be per channel or per
// pixel. The fallback without an API is 8.
int TPXAcquireParams::BitDepth() {
    return Twain() ? Twain()->BitDepth().CurrentValue()
           : Wia() ? Wia()->GetItemProperty(WIA_IPA_DEPTH).toInt()
                   : 8;
}

void TPXAcquireParams::SetBitDepth(int depth) {
    if (Twain())
        Twain()->BitDepth().SetCurrentValue(depth);
    else if (Wia())
        Wia()->SetItemProperty(WIA_IPA_DEPTH, depth);
}

// Rotation and orientation

// The codes of TWAIN and WIA, indexed by the ordinals of our enumerations.
using TCodes = std::array<int, 4>;
// WIA counts quarter turns in the opposite direction, so ordinal 1, which TWAIN gets as 90
// degrees, is code 3 here, and ordinal 3 is code 1.
static constexpr TCodes WiaRotations{0, 3, 2, 1};
// Ordinal 2 is code 1 in TWAIN but code 3 in WIA, again because the quarter turns run in opposite
// directions. Ordinal 3, the half turn, is code 2 in both.
static constexpr TCodes TwainOrientations{0, 3, 1, 2};
static constexpr TCodes WiaOrientations{0, 1, 3, 2};

// Returns the first enumerator for an unknown code.
template <typename E>
static E Decode(const TCodes& codes, int code) {
    // The position of the code is the ordinal: code 3 is found in `WiaRotations` at index 1. An
    // unknown code yields index 4, which the remainder turns into 0.
    return E((std::ranges::find(codes, code) - codes.begin()) % 4);
}

TPXAcquireRotation TPXAcquireParams::Rotation() {
    if (!Twain())
        return Decode<TPXAcquireRotation>(WiaRotations,
                                          Wia() ? Wia()->GetItemProperty(WIA_IPS_ROTATION).toInt() : 0);
    const int degrees = int(Twain()->Rotation().CurrentValue());
    // TWAIN angles may be negative: -90 becomes 270 and thus ordinal 3. An angle between the
    // quarter turns, such as 45, is decoded as no rotation.
    return Decode<TPXAcquireRotation>({0, 90, 180, 270}, degrees < 0 ? degrees + 360 : degrees);
}

// For TWAIN the ordinal times 90 gives the angle, so the order of the enumeration must stay 0, 90,
// 180, 270. For WIA, `at` throws if the ordinal is outside the table.
void TPXAcquireParams::SetRotation(TPXAcquireRotation rotation) {
    if (Twain())
        Twain()->Rotation().SetCurrentValue(rotation * 90);
    else if (Wia())
        Wia()->SetItemProperty(WIA_IPS_ROTATION, WiaRotations.at(rotation));
}

TPXAcquireOrientation TPXAcquireParams::Orientation() {
    if (Twain())
        return Decode<TPXAcquireOrientation>(TwainOrientations, Twain()->Orientation().CurrentValue());
    return Decode<TPXAcquireOrientation>(WiaOrientations,
                                         Wia() ? Wia()->GetItemProperty(WIA_IPS_ORIENTATION).toInt() : 0);
}

void TPXAcquireParams::SetOrientation(TPXAcquireOrientation orientation) {
    if (Twain())
        Twain()->Orientation().SetCurrentValue(TwainOrientations.at(orientation));
    else if (Wia())
        Wia()->SetItemProperty(WIA_IPS_ORIENTATION, WiaOrientations.at(orientation));
}

bool TPXAcquireParams::AutoDeskew() {
    return Twain() ? Twain()->AutoDeskew() : Wia() && Wia()->GetItemProperty(WIA_IPS_AUTO_DESKEW).toBool();
}

void TPXAcquireParams::SetAutoDeskew(bool on) {
    if (Twain())
        Twain()->SetAutoDeskew(on);
    else if (Wia())
        Wia()->SetItemProperty(WIA_IPS_AUTO_DESKEW, on);
}

// Size

static int LookUpSize(std::span<const int8_t> sizes, int size, const char* failure) {
    // A negative size turns into a huge unsigned number and fails the range check as well. A
    // negative table entry marks a size that has no counterpart.
    if (size_t(size) >= sizes.size() || sizes[size_t(size)] < 0)
        throw EPlatformError(failure + QString::number(size));
    return sizes[size_t(size)];
}

// A size that WIA lacks becomes 2, "custom".
int TwainSizeToWia(int size) {
    // The index is the TWAIN size and the entry the WIA size: 3 becomes 1, and 52 becomes 5. Sizes
    // stored as 2 do not survive a round trip, since `WiaSizeToTwain` turns 2 into 0. The entry at
    // index 8 is -1, so that size throws.
    static constexpr int8_t Sizes[] = {2,  0,  44, 1,  3,  11, 21, 23, -1, 4,  2,  10, 20, 12,
                                       32, 33, 34, 2,  2,  7,  8,  9,  13, 14, 15, 16, 17, 18,
                                       19, 22, 24, 25, 26, 27, 39, 40, 41, 42, 43, 45, 46, 47,
                                       48, 49, 28, 29, 30, 31, 35, 36, 37, 38, 5,  6,  2};
    return LookUpSize(Sizes, size, "Unknown TWAIN constant: ");
}

int WiaSizeToTwain(int size) {
    // The inverse table, indexed by the WIA size: 1 becomes 3, and 5 becomes 52. It has no
    // negative entries, so only a number outside 0 to 49 throws. An entry changed here usually
    // needs the matching change in `TwainSizeToWia`.
    static constexpr int8_t Sizes[] = {1,  3,  0,  4,  9,  52, 53, 19, 20, 21, 11, 5,  13, 22, 23, 24, 25,
                                       26, 27, 28, 12, 6,  29, 7,  30, 31, 32, 33, 44, 45, 46, 47, 14, 15,
                                       16, 48, 49, 50, 51, 34, 35, 36, 37, 38, 2,  39, 40, 41, 42, 43};
    return LookUpSize(Sizes, size, "Unsupported WIA constant: ");
}

int TPXAcquireParams::StandardSize() {
    if (Twain())
        return Twain()->StandardSize().CurrentValue();
    const QVariant size = Wia() ? Wia()->GetItemProperty(WIA_DPS_PAGE_SIZE) : QVariant();
    // An invalid value, which is also what a missing API leaves, is reported as 0. Any other value
    // must be in the table, or the lookup throws.
    return size.isValid() ? WiaSizeToTwain(size.toInt()) : 0;
}

void TPXAcquireParams::SetStandardSize(int size) {
    if (Twain())
        Twain()->StandardSize().SetCurrentValue(size);
    else if (Wia())
        Wia()->SetItemProperty(WIA_DPS_PAGE_SIZE, TwainSizeToWia(size));
}

double TPXAcquireParams::PhysicalWidth() {
    if (Twain())
        return Twain()->PhysicalWidth();
    // WIA gives the size of the bed in thousandths of an inch, so 8500 becomes 8.5.
    return Wia() ? Wia()->GetDeviceProperty(WIA_DPS_HORIZONTAL_BED_SIZE).toDouble() / 1000 : 0;
}

double TPXAcquireParams::PhysicalHeight() {
    if (Twain())
        return Twain()->PhysicalHeight();
    return Wia() ? Wia()->GetDeviceProperty(WIA_DPS_VERTICAL_BED_SIZE).toDouble() / 1000 : 0;
}

// Only TWAIN can switch the frame off. In other cases it counts as enabled, and the setter does
// nothing.
bool TPXAcquireParams::AcquireFrameEnabled() {
    return !Twain() || Twain()->AcquireFrameEnabled();
}

void TPXAcquireParams::SetAcquireFrameEnabled(bool on) {
    if (Twain())
        Twain()->SetAcquireFrameEnabled(on);
}

double TPXAcquireParams::AcquireFrame(int side) {
    return Twain() ? Twain()->AcquireFrame(side) : Wia() ? Wia()->AcquireFrame(side) : 0;
}

void TPXAcquireParams::SetAcquireFrame(int side, double inches) {
    if (Twain())
        Twain()->SetAcquireFrame(side, inches);
    else if (Wia())
        Wia()->SetAcquireFrame(side, inches);
}

// Paper

bool TPXAcquireParams::WiaHas(uint32_t property, int bits) {
    // All bits of the mask must be set. The result is false without WIA, and an invalid property
    // value reads as 0, which has no bits.
    return Wia() && (Wia()->GetDeviceProperty(property).toInt() & bits) == bits;
}

void TPXAcquireParams::SetWiaHandling(int bit, bool on) {
    // The setters below call this after their TWAIN branch without an `else`, so it must do
    // nothing when WIA is not selected.
    if (!Wia())
        return;
    // The property holds several flags, so it is read and written back as a whole to keep those
    // that are not being changed.
    int bits = Wia()->GetDeviceProperty(WIA_DPS_DOCUMENT_HANDLING_SELECT).toInt();
    bits = on ? bits | bit : bits & ~bit;
    // Feeder and flatbed exclude each other. With flatbed and duplex set (2 + 4 = 6), switching
    // the feeder on gives 1 + 4 = 5, and switching it off again gives 6.
    if (bit == WIA_FEEDER)
        bits = on ? bits & ~WIA_FLATBED : bits | WIA_FLATBED;
    Wia()->SetDeviceProperty(WIA_DPS_DOCUMENT_HANDLING_SELECT, bits);
}

bool TPXAcquireParams::FeederEnabled() {
    return Twain() ? Twain()->FeederEnabled() : WiaHas(WIA_DPS_DOCUMENT_HANDLING_SELECT, WIA_FEEDER);
}

void TPXAcquireParams::SetFeederEnabled(bool on) {
    if (Twain())
        Twain()->SetFeederEnabled(on);
    SetWiaHandling(WIA_FEEDER, on);
}

bool TPXAcquireParams::AutoFeed() {
    return Twain() ? Twain()->AutoFeed() : WiaHas(WIA_DPS_DOCUMENT_HANDLING_SELECT, WIA_AUTO_ADVANCE);
}

void TPXAcquireParams::SetAutoFeed(bool on) {
    if (Twain())
        Twain()->SetAutoFeed(on);
    SetWiaHandling(WIA_AUTO_ADVANCE, on);
}

bool TPXAcquireParams::FeederLoaded() {
    // In the status property the lowest bit means that paper is ready; it has the same value as
    // `WIA_FEEDER`.
    return Twain() ? Twain()->FeederLoaded() : WiaHas(WIA_DPS_DOCUMENT_HANDLING_STATUS, WIA_FEEDER);
}

bool TPXAcquireParams::PaperDetectable() {
    return Twain() ? Twain()->PaperDetectable()
                   : WiaHas(WIA_DPS_DOCUMENT_HANDLING_CAPABILITIES, WIA_DETECT_FEED);
}

bool TPXAcquireParams::DuplexEnabled() {
    return Twain() ? Twain()->DuplexEnabled() : WiaHas(WIA_DPS_DOCUMENT_HANDLING_SELECT, WIA_DUPLEX);
}

void TPXAcquireParams::SetDuplexEnabled(bool on) {
    // The wish is remembered whichever API is selected, even if there is none.
    fDuplex = on;
    if (Twain())
        Twain()->SetDuplexEnabled(on);
    SetWiaHandling(WIA_DUPLEX, on);
}

bool TPXAcquireParams::DuplexSupported() {
    return Twain() ? Twain()->DuplexSupported() : WiaHas(WIA_DPS_DOCUMENT_HANDLING_CAPABILITIES, WIA_DUPLEX);
}

}
